/*
 * Keeps a tree of rows and columns for the controls docked in one site, and turns it into bounds.
 * Docking, undocking and visibility changes edit the tree first and then call ResetBounds, which
 * computes the areas of the visible zones and moves their controls. Sizes are stored in the zones,
 * so they survive while a control is hidden. Moving a control can run handlers that edit the tree
 * again; placing_ blocks a nested placement, and changed_ makes the outer one start over.
 */
#include "window/DockTree.h"

#include <algorithm>

#include "window/ControlCanvas.h"
#include "window/WinControl.h"

// The zones of docked controls, and how they share the site.

namespace meshlo {
namespace {

bool IsAfter(TAlign side) { return side == alBottom || side == alRight; }

TDockOrientation OrientationOf(TAlign side) {
  if (side == alTop || side == alBottom) return doHorizontal;
  return side == alLeft || side == alRight ? doVertical : doNone;
}

/// Returns the side of `other` on which to dock a control that was hidden before, based on the bounds of both.
TAlign SideOf(const TRect& own, const TRect& other) {
  if (own.Top <= other.Top && own.Bottom < other.Bottom && own.Right >= other.Right) return alTop;
  if (own.Left <= other.Left && own.Right < other.Right && own.Bottom >= other.Bottom) return alLeft;
  // Neither above nor to the left, so the vertical middle decides: beside a control from 0 to 200,
  // a top of 100 or more means below, and less means to the right.
  return own.Top >= (other.Top + other.Bottom) / 2 ? alBottom : alRight;
}

// Needs a zone that has a parent, so it must not be called for top_.
std::size_t IndexOf(const TDockZone& zone) {
  const auto& siblings = zone.Parent->Children;
  return static_cast<std::size_t>(std::ranges::find(siblings, &zone, &std::unique_ptr<TDockZone>::get) -
                                  siblings.begin());
}

/// Returns the size of each zone. The last zone takes the remaining space. Only if nothing remains do the other zones
/// shrink, and they grow back when there is room.
std::vector<int> FitSizes(const std::vector<TDockZone*>& zones, int extent) {
  // One zone without a size resets all of them: three zones in 300 get 100 each. The minimum of 1
  // keeps a new size distinct from 0, which means unset.
  if (std::ranges::any_of(zones, [](const TDockZone* zone) { return zone->Size <= 0; })) {
    for (TDockZone* zone : zones) zone->Size = std::max(extent / static_cast<int>(zones.size()), 1);
  }
  std::vector<int> sizes;
  std::int64_t before = 0;
  for (const TDockZone* zone : zones) {
    sizes.push_back(zone->Size);
    if (zone != zones.back()) before += zone->Size;
  }
  // The smallest size that dragging a splitter leaves for the last zone.
  constexpr int smallestSize = TDockTree::GrabberSize - TDockTree::BorderWidth / 2;
  // With sizes 100, 120 and 150 in 300, the last zone becomes 80. In 200 there is no room for it,
  // so the returned sizes shrink to 54, 64 and 81. The stored sizes stay as they are then, which
  // lets the zones grow back.
  if (before + smallestSize <= extent) {
    zones.back()->Size = sizes.back() = extent - static_cast<int>(before);
    return sizes;
  }
  const std::int64_t total = before + sizes.back();
  for (int& size : sizes) size = static_cast<int>(size * std::int64_t{extent} / total);
  return sizes;
}

}  // namespace

bool TDockZone::Visible() const {
  return Control ? Control->Visible() : std::ranges::any_of(Children, [](auto& child) { return child->Visible(); });
}

std::vector<TDockZone*> TDockZone::VisibleChildren() const {
  std::vector<TDockZone*> visible;
  for (const auto& child : Children) {
    if (child->Visible()) visible.push_back(child.get());
  }
  return visible;
}

// Compares addresses and not visibility to find the zone itself, so it also works for a zone that
// has just been hidden.
TDockZone* TDockZone::Neighbor() const {
  TDockZone* before = nullptr;
  bool passed = false;
  for (const auto& sibling : Parent->Children) {
    if (sibling.get() == this) {
      if (before) return before;
      passed = true;
    } else if (sibling->Visible()) {
      if (passed) return sibling.get();
      before = sibling.get();
    }
  }
  return nullptr;
}

TDockTree::TDockTree(TWinControl& site)
    : site_(site), canvas_(New<TControlCanvas>()), top_(std::make_unique<TDockZone>()) {
  canvas_->Control = &site;
  // The destructor puts this handler back into the site, so the site must still exist when the
  // tree is deleted.
  siteProc_ = std::exchange(site.WindowProc, On<&TDockTree::WndProc>(this));
}

TDockTree::~TDockTree() {
  site_.WindowProc = siteProc_;
  canvas_->Free();
}

TDockZone* TDockTree::FindZone(const TControl* control) const {
  const auto find = [&](const auto& self, TDockZone& zone) -> TDockZone* {
    if (zone.Control == control) return &zone;
    for (const auto& child : zone.Children) {
      if (TDockZone* found = self(self, *child)) return found;
    }
    return nullptr;
  };
  // Containers have a null Control, so a search for null would wrongly find top_.
  return control ? find(find, *top_) : nullptr;
}

void TDockTree::InsertZone(TDockZone& parent, std::size_t index, std::unique_ptr<TDockZone> zone) {
  zone->Parent = &parent;
  parent.Children.insert(parent.Children.begin() + static_cast<std::ptrdiff_t>(index), std::move(zone));
  // A new sibling discards the old proportions: at the next placement, the visible children get
  // equal shares.
  for (const auto& child : parent.Children) child->Size = 0;
}

void TDockTree::InsertControl(TControl* control, TAlign side, TControl* dropControl) {
  if (!control->Visible()) return;
  // This must precede the search for the drop zone, because removal can restructure the tree. A
  // control dropped on itself then finds no drop zone and docks beside all the others.
  if (TDockZone* old = FindZone(control)) RemoveZone(*old);
  if (side == alNone || side == alClient) side = alRight;
  auto zone = std::make_unique<TDockZone>();
  zone->Control = control;
  TDockZone* const drop = FindZone(dropControl);
  TDockZone* parent = drop ? drop->Parent : top_.get();
  const TDockOrientation wanted = OrientationOf(side) ? OrientationOf(side) : parent->Orientation;
  // With fewer than two children the direction is still free, so the container adopts the wanted
  // one.
  if (parent->Children.size() < 2) parent->Orientation = wanted ? wanted : doVertical;
  std::size_t index = drop ? IndexOf(*drop) + IsAfter(side) : IsAfter(side) ? parent->Children.size() : 0;
  if (parent->Orientation != wanted && parent->Children.size() > 1) {
    // The directions differ: put the existing zone and the new control into a new zone.
    auto pair = std::make_unique<TDockZone>();
    pair->Orientation = wanted;
    // Docking X below B in the row A, B, C gives A, (B over X), C. The new zone inherits the size
    // of B, so A and C keep theirs. Without a drop zone, the whole old tree moves into a new top_.
    std::unique_ptr<TDockZone>& place = drop ? parent->Children[IndexOf(*drop)] : top_;
    pair->Parent = place->Parent;
    pair->Size = place->Size;
    TDockZone* const shared = pair.get();
    InsertZone(*shared, 0, std::exchange(place, std::move(pair)));
    parent = shared;
    index = IsAfter(side);
  }
  InsertZone(*parent, index, std::move(zone));
  changed_ = true;
  ResetBounds();
}

void TDockTree::RemoveControl(TControl* control) {
  TDockZone* zone = FindZone(control);
  if (!zone) return;
  RemoveZone(*zone);
  ResetBounds();
}

void TDockTree::RemoveZone(TDockZone& zone) {
  // The dragged splitter may belong to the zone that is about to be freed.
  splitter_ = nullptr;
  changed_ = true;
  // Must run before the erase, while the siblings can still be found from the zone. A hidden zone
  // gave its space away when it was hidden.
  if (zone.Visible()) GiveSpaceToNeighbor(zone);
  TDockZone& parent = *zone.Parent;
  parent.Children.erase(parent.Children.begin() + static_cast<std::ptrdiff_t>(IndexOf(zone)));
  Simplify(parent);
}

void TDockTree::Simplify(TDockZone& parent) {
  if (parent.Children.size() != 1) return;
  std::unique_ptr<TDockZone>& only = parent.Children.front();
  if (&parent == top_.get()) {
    // A lone control stays inside top_, which has to remain a container.
    if (only->Control) return;
    std::unique_ptr<TDockZone> inner = std::move(only);
    inner->Parent = nullptr;
    top_ = std::move(inner);
    return;
  }
  TDockZone& above = *parent.Parent;
  const std::size_t index = IndexOf(parent);
  only->Parent = &above;
  only->Size = parent.Size;
  // Moved to a local first, because the assignment destroys the parent, and `only` refers into it.
  std::unique_ptr<TDockZone> inner = std::move(only);
  above.Children[index] = std::move(inner);
}

void TDockTree::GiveSpaceToNeighbor(const TDockZone& zone) {
  TDockZone* neighbor = zone.Neighbor();
  // A neighbor of size 0 has an equal share, and adding to it would turn that into a real size.
  // The zone keeps its own size, to claim it back later.
  if (neighbor && neighbor->Size > 0) neighbor->Size += zone.Size;
}

void TDockTree::TakeSpaceFromNeighbor(TDockZone& zone) {
  TDockZone* neighbor = zone.Neighbor();
  // If the neighbor has 300 and the zone had 200, the neighbor keeps 100. If it has only 220, 20
  // would remain, which is below SmallestZone (30), so all siblings get equal shares.
  if (neighbor && zone.Size > 0 && neighbor->Size - zone.Size >= SmallestZone) {
    neighbor->Size -= zone.Size;
  } else {
    for (const auto& child : zone.Parent->Children) child->Size = 0;
  }
}

void TDockTree::ControlVisibilityChanged(TControl* control) {
  TDockZone* zone = FindZone(control);
  if (!zone) {
    // A control that was hidden when it was docked has no zone yet. Its own top left corner tells
    // which control it belongs beside.
    const Hit hit = HitTest({control->Left(), control->Top()});
    TControl* const beside = hit.Zone ? hit.Zone->Control : nullptr;
    return InsertControl(control, beside ? SideOf(control->BoundsRect(), beside->BoundsRect()) : alRight, beside);
  }
  // If no sibling is visible, the parent zone appears or disappears with this one.
  while (zone->Parent != top_.get() && !zone->Neighbor()) zone = zone->Parent;
  control->Visible() ? TakeSpaceFromNeighbor(*zone) : GiveSpaceToNeighbor(*zone);
  ResetBounds();
}

void TDockTree::ResetBounds() {
  if (placing_ || site_.IsLoading() || site_.IsDestroying()) return;
  // Cleared before the placement, so that afterwards it reports only edits made by handlers during
  // it.
  changed_ = false;
  grabbersOnTop_ = site_.Align() != alTop && site_.Align() != alBottom;
  TRect area = site_.GetClientRect();
  site_.AdjustClientRect(area);
  // An empty site with an automatic size gets the size of its first control.
  if (const auto zones = top_->VisibleChildren(); zones.size() == 1 && zones[0]->Control && site_.AutoSize()) {
    if (area.Width() <= 0) area.Right = area.Left + zones[0]->Control->UndockWidth();
    if (area.Height() <= 0) area.Bottom = area.Top + zones[0]->Control->UndockHeight();
  }
  if (area.Empty()) return;
  std::vector<TDockZone*> leaves;
  Place(*top_, area, leaves);
  // Controls and bounds are copied, because a handler can destroy the zones while the loop below
  // runs.
  std::vector<std::pair<TControl*, TRect>> places;
  for (const TDockZone* leaf : leaves) {
    leaf->Control->DockOrientation = leaf->Parent->Children.size() > 1 ? leaf->Parent->Orientation : doNone;
    places.emplace_back(leaf->Control, Content(leaf->Area));
  }
  // Handlers may undock or free a control, or free the site.
  const TControlWatch alive(&site_);
  {
    const DeletionSafeDuring placing(&site_, placing_, true);
    for (const auto& [control, bounds] : places) {
      // FindZone only compares the pointer, so this also skips a control that was freed after it
      // left the tree.
      if (FindZone(control)) control->SetBoundsRect(bounds);
      if (!alive) return;
    }
  }
  site_.Invalidate();
  // Has to follow the block above: while placing_ is set, the call would return at once.
  if (changed_) ResetBounds();
}

void TDockTree::Place(TDockZone& zone, const TRect& area, std::vector<TDockZone*>& leaves) {
  zone.Area = area;
  if (zone.Control) return leaves.push_back(&zone);
  const std::vector<TDockZone*> children = zone.VisibleChildren();
  if (children.empty()) return;
  const bool stacked = zone.Orientation == doHorizontal;
  const std::vector<int> sizes = FitSizes(children, stacked ? area.Height() : area.Width());
  int at = stacked ? area.Top : area.Left;
  for (std::size_t i = 0; i < children.size(); ++i) {
    const bool last = i + 1 == children.size();
    // The gap before the next zone is the splitter: sizes 100 and 200 in 0 to 300 give 0 to 96 and
    // 100 to 300. The max prevents a negative extent for tiny sizes, and the last zone runs to the
    // edge, which absorbs rounding.
    const int end = last ? (stacked ? area.Bottom : area.Right) : std::max(at + sizes[i] - BorderWidth, at);
    Place(*children[i], stacked ? TRect{area.Left, at, area.Right, end} : TRect{at, area.Top, end, area.Bottom},
          leaves);
    at += sizes[i];
  }
}

TRect TDockTree::Grabber(const TRect& area) const {
  return grabbersOnTop_ ? TRect{area.Left, area.Top, area.Right, std::min(area.Top + GrabberSize, area.Bottom)}
                        : TRect{area.Left, area.Top, std::min(area.Left + GrabberSize, area.Right), area.Bottom};
}

/// Returns the square at the right end of a horizontal grabber, or at the top of a vertical one.
TRect TDockTree::CloseButton(const TRect& area) const {
  const TRect grabber = Grabber(area);
  // In an area 200 wide with the grabber on top, the button spans 188 to 200. In a narrower area
  // than GrabberSize it is clipped to the grabber.
  return grabbersOnTop_
             ? TRect{std::max(grabber.Right - GrabberSize, grabber.Left), grabber.Top, grabber.Right, grabber.Bottom}
             : TRect{grabber.Left, grabber.Top, grabber.Right, std::min(grabber.Top + GrabberSize, grabber.Bottom)};
}

TRect TDockTree::Content(const TRect& area) const {
  const TRect grabber = Grabber(area);
  return grabbersOnTop_ ? TRect{area.Left, grabber.Bottom, area.Right, area.Bottom}
                        : TRect{grabber.Right, area.Top, area.Right, area.Bottom};
}

// This is the place from the last layout and not the current bounds of the control.
// TCustomDockForm compares the two to detect that the control has resized itself.
TRect TDockTree::GetControlBounds(const TControl* control) const {
  const TDockZone* zone = FindZone(control);
  return zone ? Content(zone->Area) : TRect();
}

TRect TDockTree::PositionDockRect(const TControl* dropControl, TAlign side) const {
  const TDockZone* drop = FindZone(dropControl);
  TRect rect = drop ? drop->Area : site_.GetClientRect();
  if (!drop) site_.AdjustClientRect(rect);
  // The first visible control gets the whole area. Otherwise the side selects half of it: alRight
  // in 0 to 200 gives 100 to 200. Values other than the four sides leave the rectangle whole.
  if (top_->VisibleChildren().empty()) return rect;
  const int middleX = (rect.Left + rect.Right) / 2, middleY = (rect.Top + rect.Bottom) / 2;
  if (side == alTop) rect.Bottom = middleY;
  if (side == alBottom) rect.Top = middleY;
  if (side == alLeft) rect.Right = middleX;
  if (side == alRight) rect.Left = middleX;
  return rect;
}

}  // namespace meshlo
