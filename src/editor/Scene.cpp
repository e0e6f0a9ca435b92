/*
 * Keeps a scrolling panel of items and brings the items' screen rectangles up to date when the
 * scroll offset, the zoom or the display scale changes. Zooming has each item recompute its
 * rectangles and then unites their extents into the content bounds. The scene owns its items
 * through items_, while selection_, hover_ and dragItem_ hold plain pointers that are cleared
 * before an item leaves. One popup menu serves all scenes: Create and Destroy count its users, and
 * it is filled anew whenever it opens.
 */
#include "editor/Scene.h"

#include <algorithm>
#include <cmath>

#include "toolkit/painting/CursorDrag.h"
#include "window/Application.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TScene)

namespace {

/// The context menu of all scenes. It is filled by the scene or item on which it opens.
class SharedMenu {
 public:
  SharedMenu() : Menu(New<TQuickPopupMenu>(nullptr)) { Menu->OnPopup = On<&SharedMenu::Fill>(this); }

  const Owned<TQuickPopupMenu> Menu;
  TPoint Point;
  int Users = 0;

  /// Clears the menu if the scene has filled it, because its items call that scene.
  void Forget(const TScene& scene) {
    if (filledBy_ != &scene) return;
    Menu->Items()->Clear();
    Menu->OnOpenWindow = {};
  }

 private:
  void Fill(TObject*) {
    TMenuItem& root = *Menu->Items();
    root.Clear();
    // Drops the handler that the previous filler may have set, because the next one need not set
    // its own.
    Menu->OnOpenWindow = {};
    Point = Menu->PopupPoint();
    auto* component = Menu->PopupComponent();
    // The constructor of TSceneItem stores its address in Tag, so a paint box with a Tag of 0 is
    // not treated as an item.
    if (auto* box = dynamic_cast<TQuickPaintBox*>(component); box && box->Tag) {
      auto& item = *reinterpret_cast<TSceneItem*>(box->Tag);
      // A menu filled by an item is recorded under the item's scene, so Forget clears it as well
      // when that scene is destroyed.
      filledBy_ = &item.Scene();
      item.BuildPopupMenu(*Menu);
    } else if (auto* scene = dynamic_cast<TScene*>(component)) {
      filledBy_ = scene;
      scene->BuildPopupMenu(*Menu);
    }
  }

  const TScene* filledBy_ = nullptr;
};

SharedMenu* sharedMenu = nullptr;

}  // namespace

// Valid only between the Create of the first scene and the Destroy of the last, because the
// pointer is not checked.
TQuickPopupMenu& ScenePopupMenu() { return *sharedMenu->Menu; }
TPoint ScenePopupPoint() { return sharedMenu->Point; }

void TScene::Create(TComponent* owner) {
  // Must come before SetPopupMenu below, which takes the address of the shared menu.
  if (!sharedMenu) sharedMenu = new SharedMenu;
  ++sharedMenu->Users;
  Super::Create(owner);
  QuickFont()->SetName("P_Normal");
  SetShowHint(false);
  SetStyle(psSober);
  SetBorderStyle(TQuickBorderStyle::bsNone);
  SetCaptionHeight(0);
  SetTransparent(false);
  UpdateHoverHint();
  SetScrollerStyle(ssSimpleTransparent);
  SetScrollerBtnStyle(FS_Transparent);
  SetPopupMenu(&ScenePopupMenu());
  ControlStyle |= csCaptureMouse;
  SetOptions(options_);
  UpdateMetrics();
}

void TScene::Destroy() {
  if (dragMode_ != dmNone && dragMode_ != dmClicked) EndCursorDrag();
  sharedMenu->Forget(*this);
  Clear();
  Super::Destroy();
  // The count drops only after Super::Destroy, so the menu outlives the base class that was given
  // it by SetPopupMenu.
  if (--sharedMenu->Users == 0) delete std::exchange(sharedMenu, nullptr);
}

void TScene::UpdateMetrics() {
  MarginX = MarginY = EdgeMargin();
  QuickFont()->SetHeight(static_cast<float>(DispMetrics().ScaleFloor(12)));
}

void TScene::ChangeScale(int m, int d) {
  // The base call can end with the scene destroyed. Members may be touched only after the watch
  // confirms that it still exists.
  const TControlWatch self(this);
  Super::ChangeScale(m, d);
  if (!self) return;
  UpdateMetrics();
  // Comes after UpdateMetrics, because each item lays itself out with the new margins and caption
  // font.
  for (const auto& item : items_) item->Rescale();
}

void TScene::SetOptions(TSceneOptions value) {
  options_ = value;
  TQuickScrollBoxOptions scroll = sbInvalidate | sbParentAlphaAlt;
  if (Has(soPanInertia)) scroll |= sbScrollChildren | sbPan | sbAutoHMax | sbAutoVMax | sbElastic | sbInertia;
  SetScrollOptions(scroll);
  Invalidate();
}

// --- Items

template <class Notify>
void TScene::NotifyListeners(Notify notify) {
  // Iterates over a copy, so a listener may change Listeners during the call. One that is removed
  // by an earlier listener is still called in this round and must stay alive until then.
  for (TSceneListener* listener : std::vector(Listeners)) notify(*listener);
}

TSceneItem& TScene::AddItem(std::unique_ptr<TSceneItem> item) {
  TSceneItem& added = *items_.emplace_back(std::move(item));
  // Matches the control's depth to the item's place at the end of items_, which runs from front to
  // back.
  added.paintBox_->SendToBack();
  NotifyListeners([&](TSceneListener& listener) { listener.ItemAdded(*this, added); });
  return added;
}

// Returns null if the item is not in this scene. Listeners run once the item has left items_ and
// the selection, but while `removed` still keeps it alive.
std::unique_ptr<TSceneItem> TScene::RemoveItem(TSceneItem& item) {
  const auto place = std::ranges::find(items_, &item, &std::unique_ptr<TSceneItem>::get);
  if (place == items_.end()) return nullptr;
  std::erase(selection_, &item);
  if (hover_.Object == &item) hover_ = {};
  if (dragItem_ == &item) dragItem_ = nullptr;  // the drag goes on without the item, because it holds the pointer
  auto removed = std::move(*place);
  items_.erase(place);
  UpdateHoverHint();
  NotifyListeners([&](TSceneListener& listener) { listener.ItemRemoved(*this, item); });
  Invalidate();
  return removed;
}

void TScene::Clear() {
  selection_.clear();
  hover_ = {};
  dragItem_ = nullptr;
  DisableAlign();
  // Empties items_ before any control is freed, so code that runs meanwhile finds no items. Unlike
  // RemoveItem, this does not notify listeners.
  const auto removed = std::move(items_);
  items_.clear();
  UpdateHoverHint();
  // The items themselves die when `removed` goes out of scope, after EnableAlign. Freeing their
  // controls here keeps that work inside the alignment lock.
  for (const auto& item : removed) FreeAndNil(item->paintBox_);
  EnableAlign();
  Invalidate();
}

void TScene::BringItemToFront(TSceneItem& item) {
  const auto place = std::ranges::find(items_, &item, &std::unique_ptr<TSceneItem>::get);
  if (place == items_.end() || place == items_.begin()) return;
  // Keeps the order of the others: bringing C to the front turns A, B, C into C, A, B.
  std::rotate(items_.begin(), place, place + 1);
  item.BringToFront();
  NotifyListeners([&](TSceneListener& listener) { listener.ItemMovedToFront(*this, item); });
}

void TScene::UpdateAllItems(bool keepControls) {
  for (const auto& item : items_) item->UpdateScreenPositions(keepControls);
}

// --- Selection

void TScene::SelectItem(TSceneItem& item) {
  // The check of Selected also keeps an item from entering selection_ twice.
  if (!Has(soSelect) || item.Selected()) return;
  selection_.push_back(&item);
  item.SetSelected(true);
}

void TScene::DeselectItem(TSceneItem& item) {
  std::erase(selection_, &item);
  item.SetSelected(false);
}

void TScene::ToggleItemSelection(TSceneItem& item) {
  if (!Has(soSelect)) return;
  if (item.Selected()) {
    DeselectItem(item);
  } else {
    SelectItem(item);
  }
}

void TScene::ClearSelection() {
  for (TSceneItem* item : std::exchange(selection_, {})) item->SetSelected(false);
}

void TScene::SelectInRect(const TRect& rect) {
  for (const auto& item : items_) {
    const TPointF a = item->Anchor();
    // Only the anchor counts, not the item's whole rectangle, and the edges are inclusive.
    // Toggling on a mismatch also deselects items outside.
    const bool inside = a.X >= static_cast<float>(rect.Left) && a.X <= static_cast<float>(rect.Right) &&
                        a.Y >= static_cast<float>(rect.Top) && a.Y <= static_cast<float>(rect.Bottom);
    if (inside != item->Selected()) ToggleItemSelection(*item);
  }
}

void TScene::AlignSelection(TAlignment alignment, const TSceneItem& reference) {
  const bool vertical =
      alignment == TAlignment::Top || alignment == TAlignment::Bottom || alignment == TAlignment::CenterY;
  // Positions count as centers here. To align tops with a reference at Y 100 and height 50, the
  // line is 100 - 25 = 75, and an item of height 30 moves to 75 + 15 = 90.
  const float side = alignment == TAlignment::Top || alignment == TAlignment::Left       ? -0.5f
                     : alignment == TAlignment::Bottom || alignment == TAlignment::Right ? 0.5f
                                                                                         : 0;
  const auto edge = [&](const TSceneItem& item) {  // distance from the center of the item
    const TPointF size = const_cast<TSceneItem&>(item).GetSize();
    return side * (vertical ? size.Y : size.X);
  };
  const TPointF at = reference.Position();
  const float line = (vertical ? at.Y : at.X) + edge(reference);
  for (TSceneItem* item : selection_) {
    const TPointF position = item->Position();
    if (vertical) {
      item->MoveTo(position.X, line - edge(*item));
    } else {
      item->MoveTo(line - edge(*item), position.Y);
    }
  }
}

void TScene::DoSelectionChanged() {
  OnSelectionChanged(this);
  NotifyListeners([this](TSceneListener& listener) { listener.SelectionChanged(*this); });
}

// --- View

void TScene::ChangeUpdateLock(bool lock) {
  const bool before = UpdateLocked();
  // Surplus unlocks stop at 0. Nested calls that go 0, 1, 2, 1, 0 refresh only at the first and
  // last step, where the locked state changes.
  updateLock_ = std::max(updateLock_ + (lock ? 1 : -1), 0);
  if (UpdateLocked() != before) RefreshContent();
}

void TScene::RefreshContent() {
  UpdateContentBounds();
  Invalidate();
}

void TScene::SetZoom(float x, float y) {
  constexpr float min = 1e-6f, max = 1e6f;
  // NaN fails both comparisons and is rejected too. If either axis is unusable, neither changes.
  const auto usable = [](float zoom) { return zoom > min && zoom < max; };
  if (!usable(x) || !usable(y)) return;
  zoomX_ = x;
  zoomY_ = y;
  UpdateAllItems();
  if (Parent()) UpdateContentBounds();
  Invalidate();
}

void TScene::UpdateContentBounds() {
  // Without items, the computation would leave its inverted start rectangle as the result, so the
  // previous bounds stay.
  if (!items_.empty() && !UpdateLocked()) ComputeContentBounds();
}

void TScene::ComputeContentBounds() {
  TRect bounds{MaxInt, MaxInt, -MaxInt, -MaxInt};
  for (const auto& item : items_) {
    const TRectF& extent = item->Extent();
    // Rounds outward for positive positions, so partly covered pixels count: 10.7 to 60.2 becomes
    // 10 to 61.
    bounds = Union(bounds, {static_cast<int>(extent.Left), static_cast<int>(extent.Top),
                            static_cast<int>(std::ceil(extent.Right)), static_cast<int>(std::ceil(extent.Bottom))});
  }
  contentBounds_ = bounds;
}

void TScene::UpdateScrollOffset() { scrollOffset_ = {-HPos(), -VPos()}; }

void TScene::Resize() {
  const TControlWatch self(this);
  Super::Resize();
  if (self) UpdateScrollOffset();
}

void TScene::UpdateScrollers() {
  Super::UpdateScrollers();
  UpdateScrollOffset();
}

void TScene::ScrollerChanged(TObject* sender) {
  Super::ScrollerChanged(sender);
  // Must precede the update of the items, which read ScrollOffset.
  UpdateScrollOffset();
  UpdateAllItems(true);  // the panel has already moved the controls
}

void TScene::UpdateHint() {
  if (Hint() == lastHint_) return;
  lastHint_ = Hint();
  if (Application) Application->SetHint(lastHint_);
}

void TScene::PaintBackground() {
  // The Moved pass draws over an existing background, and the Unmoved pass leaves out the
  // selection frames. PaintContent runs in both, after the frames, so that it covers them.
  if (paintedPart_ != TPart::Moved) Super::PaintBackground();
  if (UpdateLocked()) return;
  TDIB& image = *QuickCanvas().DIB;
  if (paintedPart_ != TPart::Unmoved) {
    for (TSceneItem* item : selection_) item->PaintSelection(image);
  }
  PaintContent(image);
  if (dragMode_ == dmRubberBand) image.FramedFillRect(dragRect_, 0xFFFFB870, 0xFFFFB870, 92, 1);
}

}  // namespace meshlo
