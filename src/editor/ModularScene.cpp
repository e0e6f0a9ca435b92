#include "editor/ModularScene.h"

#include <charconv>

#include "editor/FreePlace.h"
#include "editor/MapListener.h"
#include "editor/ModularSceneMenus.h"
#include "editor/ModuleVisualObject.h"
#include "editor/SceneLayout.h"
#include "graph/ModularConnection.h"
#include "graph/ModularMap.h"
#include "platform/Numbers.h"
#include "settings/Translation.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TModularScene)

const TIOTypeColors& IOTypeColors(PortType type) {
  const auto shades = [](TPixel base) {
    return TIOTypeColors{ColorAddBrightness(base, -96), base, ColorAddBrightness(base, 48)};
  };
  static const std::array colors{shades(0xFFFFBC10), shades(0xFF10E0B0), shades(0xFFFF2F4E)};
  return colors[static_cast<std::size_t>(type)];
}

String PercentFigure(StringView format, float percent) {
  char buffer[64];
  const auto number = std::to_chars(buffer, std::end(buffer), percent, std::chars_format::fixed, 1);
  const String text = ReplaceAll(TranslateText(format), u"%.1f", ToUtf16({buffer, number.ptr}));
  return ReplaceAll(text, u"%%", u"%");
}

TModularScene::TModularScene() = default;
TModularScene::~TModularScene() = default;

void TModularScene::Create(TComponent* owner) {
  Super::Create(owner);
  listener_ = std::make_unique<TMapListener>(*this);
  menus_ = std::make_unique<TModularSceneMenus>(*this);
  OnMouseLeave = On<&TModularScene::MouseExited>(this);
  Minimap()->OnGetItemColor = On<&TModularScene::MarkHostNodes>(this);
}

void TModularScene::Destroy() {
  if (map_) map_->RemoveListener(listener_.get());
  map_ = nullptr;
  Super::Destroy();
}

/// Called when the mouse leaves any control of the scene. MouseControl is already the control that the mouse has
/// entered.
void TModularScene::MouseExited(TObject*) {
  if (!ContainsControl(GlobalState().MouseControl)) SetHover({});
}

void TModularScene::SetMap(TModularMap* map) {
  if (map == map_) return;
  if (map_) map_->RemoveListener(listener_.get());
  ForgetMap();
  map_ = map;
  if (!map) return;
  map->AddListener(listener_.get());
  AddBox(*map->FromNode);
  AddBox(*map->ToNode);
  PlaceHostNodes();
  ChangeUpdateLock(true);
  for (const auto& module : map->Modules()) AddBox(*module);
  ChangeUpdateLock(false);
}

void TModularScene::ForgetMap() {
  Clear();
  map_ = nullptr;
}

TModuleVisualObject* TModularScene::FindBox(const TModularModule* module) const {
  const auto found = boxes_.find(module);
  return found == boxes_.end() ? nullptr : found->second;
}

TPortScreenPos* TModularScene::FindPort(const TModularIO* port) const {
  const auto found = ports_.find(port);
  return found == ports_.end() ? nullptr : found->second;
}

void TModularScene::AddBox(TModularModule& module) {
  if (FindBox(&module)) return;
  AddItem(std::make_unique<TModuleVisualObject>(*this, module));
  if (Items().size() == HostNodes + 1) UpdateHoverHint();  // the hint for an empty graph no longer applies
  if (!UpdateLocked()) PlaceModule(module);                // otherwise the module is placed later
}

TScenePoint TModularScene::PlaceAt(TPoint clientPoint) const {
  const auto x = static_cast<float>(clientPoint.X), y = static_cast<float>(clientPoint.Y);
  const TRectF at = ClientRectToScene({x, y, x, y});
  return {at.Left, at.Top};
}

TPoint TModularScene::SceneToClient(TScenePoint place) const {
  return {RoundToInt(place.X * ZoomX()) + ScrollOffset().X + MarginX,
          RoundToInt(place.Y * ZoomY()) + ScrollOffset().Y + MarginY};
}

/// Returns the nearest place, in client pixels, where the box covers no other box and no arrow of another wire.
/// A place that is not automatic is often between two modules. The box may then be closer to others, and moves up or
/// down rather than to the side, where its wires would run backwards.
TPoint TModularScene::FindRoom(const TModuleVisualObject& box, TPoint wish, bool automatic) const {
  const TRect around = Grown(box.ControlRect(), DispMetrics().ScaleFloor(automatic ? 12 : 8))
                           .Moved(-RoundToInt(box.Anchor().X), -RoundToInt(box.Anchor().Y));
  std::vector<TRect> taken;  // places where the box would cover something
  const auto keepFree = [&](const TRect& area) {
    taken.push_back(
        {area.Left - around.Right, area.Top - around.Bottom, area.Right - around.Left, area.Bottom - around.Top});
  };
  for (const auto& item : Items()) {
    if (item.get() != &box) keepFree(item->ControlRect());
  }
  for (const auto& [output, start] : ports_) {
    if (output->IsInput || start->Owner == &box) continue;
    for (const TModularConnection* wire : output->Connections) {
      const TPortScreenPos* end = FindPort(wire->Input);
      if (!end || end->Owner == &box) continue;
      const TPoint arrow{(start->Anchor.X + end->Anchor.X) / 2, (start->Anchor.Y + end->Anchor.Y) / 2};
      keepFree({arrow.X, arrow.Y, arrow.X + 1, arrow.Y + 1});
    }
  }
  const TPoint corner{ScrollOffset().X - around.Left, ScrollOffset().Y - around.Top};
  return FindFreePlace(std::move(taken), wish, corner, automatic ? 1 : 6);
}

void TModularScene::PlaceModule(TModularModule& module, TScenePoint place, bool usePending) {
  TModuleVisualObject* box = FindBox(&module);
  if (!box) return;
  if (usePending && place == AutomaticPlace) place = std::exchange(pendingPlacement_, AutomaticPlace);
  const bool automatic = place == AutomaticPlace;
  const TPoint wish = automatic ? TPoint{ClientWidth() / 2, ClientHeight() / 2} : SceneToClient(place);
  // Measure the box away from the left and top edges, where names and ports are moved inward.
  const TRect area = box->ControlRect();
  box->MoveTo(static_cast<float>(area.Width()) / ZoomX(), static_cast<float>(area.Height()) / ZoomY(), false);
  const TPoint room = FindRoom(*box, wish, automatic);
  if (automatic || room != wish) place = PlaceAt(room);
  box->MoveTo(place.X, place.Y);
  RefreshContent();
}

void TModularScene::AutoArrange() {
  LayoutScene(*this);
  RefreshContent();
  BringContentIntoView();
}

/// Places the nodes at the left and right edges of the view, and at its top, where all content begins.
void TModularScene::PlaceHostNodes() {
  if (!map_) return;
  TModuleVisualObject *from = FindBox(map_->FromNode.get()), *to = FindBox(map_->ToNode.get());
  UpdateContentBounds();  // this also updates the margins
  const int inside = MarginX + to->ControlRect().Right - RoundToInt(to->Anchor().X);
  const TScenePoint left = PlaceAt({MarginX + from->ItemRect().Width() / 2, MarginY});
  const TScenePoint right = PlaceAt({ClientWidth() - inside, MarginY});
  from->MoveTo(left.X, left.Y);
  to->MoveTo(std::max(right.X, left.X), right.Y);
  RefreshContent();
}

void TModularScene::PortsChanged() {
  const auto isDeleted = [this](const TModularIO* port) { return port && !FindPort(port); };
  if (isDeleted(activeIO_)) activeIO_ = nullptr;
  if (isDeleted(wireDrag_.Pressed) || isDeleted(wireDrag_.From)) wireDrag_ = {};
  if (Hover().Part == PortPart && isDeleted(static_cast<TModularIO*>(Hover().Object))) SetHover({});
  Invalidate();
}

void TModularScene::ForgetConnection(const TModularConnection* connection) {
  if (wireDrag_.PickedUp == connection) wireDrag_.PickedUp = nullptr;
  if (gainDrag_.Connection == connection) gainDrag_.Connection = nullptr;
  if (clickedWire_ == connection) clickedWire_ = nullptr;
  if (Hover().Part == WirePart && Hover().Object == connection) SetHover({});
  Invalidate();
}

void TModularScene::BuildPopupMenu(TQuickPopupMenu& menu) {
  const TPoint at = ScreenToClient(ScenePopupPoint());
  const TSceneHit hit = HitTest(0, static_cast<float>(at.X), static_cast<float>(at.Y));
  if (hit.Part == PortPart) {
    menus_->BuildPortMenu(menu, *static_cast<TModularIO*>(hit.Object));
  } else if (hit.Part == ItemPart) {
    menus_->BuildModuleMenu(menu, static_cast<TModuleVisualObject&>(*static_cast<TSceneItem*>(hit.Object)));
  }
}

// --- View

void TModularScene::SetViewOptions(TViewOptions value, bool notify) {
  viewOptions_ = value;
  if (value & voPerformance) UpdateFigures();
  UpdateAllItems();
  RefreshContent();
  if (notify) OnViewOptionsChanged(this);
}

/// The margins leave room for the ports and figures beside and above the boxes, which have the same size at every zoom.
/// Names are not included, so that no box moves when another one is renamed.
void TModularScene::ComputeContentBounds() {
  constexpr int beside = 40;
  int above = 0;
  for (const auto& [module, box] : boxes_) above = std::max(above, box->Overhang());
  const TPoint margins{EdgeMargin() + DispMetrics().ScaleFloor(beside), std::min(EdgeMargin() + above, MaxMarginY())};
  if (margins != TPoint{MarginX, MarginY}) {
    MarginX = margins.X;
    MarginY = margins.Y;
    UpdateAllItems();
    Invalidate();
  }
  Super::ComputeContentBounds();
}

void TModularScene::Resize() {
  Super::Resize();
  RefreshContent();
}

void TModularScene::SetUpdateRate(int rate) {
  constexpr float cycles = 0.5f;  // per second
  if (rate >= 1) activityStep_ = cycles / static_cast<float>(rate);
}

void TModularScene::UpdateHint() {
  Super::UpdateHint();
  if (refreshRequested_.exchange(false, std::memory_order_relaxed)) {
    UpdateAllItems();
    RefreshContent();
    if (dragMode_ == dmNone) UpdateHoverHint();  // the object under the mouse may have a new name
  }
  if (!ViewActive()) return;
  constexpr std::uint32_t activityTicks = 2, figureTicks = 16;
  ++ticks_;
  if ((viewOptions_ & voActivity) && ticks_ % activityTicks == 0 && AnimateActivity()) InvalidateDrag();
  if ((viewOptions_ & voPerformance) && ticks_ % figureTicks == 0 && figuresLive_) UpdateFigures();
}

/// Moves the arrows on the wires of all outputs that produce sound. When an output becomes silent, its arrows finish
/// their cycle. Returns whether anything has changed.
bool TModularScene::AnimateActivity() {
  constexpr float silence = 1e-6f;
  bool changed = false;
  for (const auto& [io, port] : ports_) {
    if (io->IsInput || !Shows(io->IOType)) continue;
    const float level = static_cast<const TModularOutput*>(io)->Activity;
    if (level < silence && port->Phase == 0) continue;
    changed = true;
    port->Phase += activityStep_;
    if (port->Phase >= 1) port->Phase = level < silence ? 0 : port->Phase - 1;
  }
  return changed;
}

void TModularScene::UpdateFigures() {
  figures_ = {PercentFigure(u"total: %.1f%%", map_ ? +map_->CPUTotal : 0),
              PercentFigure(u"meshlo: %.1f%%", map_ ? +map_->CPUOther : 0),
              PercentFigure(u"modules: %.1f%%", map_ ? +map_->CPUModules : 0),
              PercentFigure(u"other: %.1f%%", map_ ? +map_->CPUOverhead : 0)};
  for (const auto& [module, box] : boxes_) box->UpdateCpuText();
  Invalidate();
}

}  // namespace meshlo
