#include <algorithm>
#include <map>

#include "runtime/Scope.h"
#include "window/DockTree.h"
#include "window/WinControl.h"

// How a container places its children, and how it takes its own size from them.

namespace meshlo {
namespace {

/// The number of times that one pass may lay out the same control, in case its size never settles.
constexpr int MaxRealignments = 11;

TRect BoundsWithMargins(const TControl* c) {
  const TMargins& m = c->Margins;
  const int left = m.GetControlBound(0), top = m.GetControlBound(1);
  return {left, top, left + m.GetControlBound(2), top + m.GetControlBound(3)};
}

/// Updates the start and size of an anchored child on one axis, after its parent's size has changed.
void PlaceAnchored(bool nearAnchor, bool farAnchor, int rule, int oldParent, int newParent, int& start, int& size) {
  const int grown = newParent - (oldParent - rule);
  if (farAnchor && nearAnchor) {
    size = grown;
  } else if (farAnchor) {
    start = grown;
  } else if (!nearAnchor) {
    start = MulDiv(rule, newParent, oldParent) - size / 2;
  }
}

/// The limits that the children set for the client size of their container, on one axis.
struct AxisLimits {
  int Min = 0, Max = 0;            // for the client area; 0 means no limit
  int MinFound = 0, MaxFound = 0;  // from children that span the axis; 0 means no limit
  int Stacked = 0;                 // the total size of the children beside those

  void Span(int childMin, int childMax) {
    if (childMin > 0 && Min < childMin) MinFound = std::max(MinFound, Min = childMin);
    if (childMax > 0 && childMax < Max) MaxFound = std::max(MaxFound, Max = childMax);
  }
  void Finish(int border) {
    if (MinFound > 0) Min = std::max(Min, MinFound + Stacked);
    if (MaxFound > 0 && (Max == 0 || Max < MaxFound + Stacked)) Max = MaxFound + Stacked;
    if (Min > 0) Min += border;
    if (Max > 0) Max += border;
  }
};

}  // namespace

void TWinControl::EnableAlign() {
  if (--alignLevel_ == 0 && (ControlState & csAlignmentNeeded)) Realign();
}

void TWinControl::AlignControl(TControl* control) {
  if (!HandleAllocated() || IsDestroying()) return;
  if (alignLevel_ > 0) {
    ControlState |= csAlignmentNeeded;
    return;
  }
  const TControlWatch self(this);
  const AtExit aligned([&] {
    if (!self) return;
    ControlState &= ~csAlignmentNeeded;
    --alignLevel_;
  });
  ++alignLevel_;
  TRect rect = GetClientRect();
  AlignControls(control, rect);
}

void TWinControl::AdjustClientRect(TRect& rect) {
  if (HasClientEdge()) rect = rect.Moved(1, 1);
  rect = {rect.Left + Padding.Left(), rect.Top + Padding.Top(), rect.Right - Padding.Right(),
          rect.Bottom - Padding.Bottom()};
}

bool TWinControl::CustomAlignInsertBefore(TControl* first, TControl* second) {
  return OnAlignInsertBefore(this, first, second);
}

void TWinControl::CustomAlignPosition(TControl* control, int& newLeft, int& newTop, int& newWidth, int& newHeight,
                                      TRect& alignRect, const TAlignInfo& info) {
  OnAlignPosition(this, control, newLeft, newTop, newWidth, newHeight, alignRect, info);
}

void TWinControl::AlignControls(TControl* control, TRect& rect) {
  if (dockManager_) dockManager_->ResetBounds();
  unsigned found = 0;  // a bit for each alignment that is used
  for (int i = 0; i < ControlCount(); ++i) {
    const TControl* child = GetControl(i);
    if (child->Align() != alNone || child->Anchors() != (akLeft | akTop)) found |= 1u << child->Align();
  }
  if (!found) {
    if (AutoSize() && showing_) AdjustSizeAfterAlign();
    return;
  }
  // Children whose size changes during this pass are laid out again later, by the outermost container.
  AlignQueue own;
  AlignQueue* outer = alignQueue_ ? alignQueue_ : Parent() ? Parent()->alignQueue_ : nullptr;
  const TControlWatch self(this);  // handlers may free this control or any child
  const TWatch first(control);
  const DeletionSafeDuring queued(this, alignQueue_, outer ? outer : &own);

  AdjustClientRect(rect);
  for (const TAlign align : {alTop, alBottom, alLeft, alRight, alClient, alCustom, alNone}) {
    if (self && (found & 1u << align)) PlaceChildren(first, align, rect);
  }
  if (self) ControlsAligned();
  if (self && showing_) AdjustSizeAfterAlign();
  if (!outer) ProcessAlignQueue(own);
}

void TWinControl::PlaceChildren(TControl* first, TAlign align, TRect& rect) {
  const bool ordered = align != alNone && align != alClient;
  const auto before = [&](TControl* a, TControl* b) {
    if (align == alCustom) return CustomAlignInsertBefore(a, b);
    const TRect x = BoundsWithMargins(a), y = BoundsWithMargins(b);
    switch (align) {
      case alTop:
        return x.Top < y.Top;
      case alBottom:
        return x.Bottom >= y.Bottom;
      case alLeft:
        return x.Left < y.Left;
      default:
        return x.Right >= y.Right;
    }
  };
  std::vector<TControl*> list;
  if (first && first->Align() == align && (align == alNone || first->Visible())) list.push_back(first);
  for (int i = 0; i < ControlCount(); ++i) {
    TControl* child = GetControl(i);
    if (child == first || child->Align() != align) continue;
    if (align != alNone && !child->Visible() && (~child->ControlStyle & (csAcceptsControls | csNoDesignVisible)) != 0) {
      continue;
    }
    const auto behind = [&](TControl* other) { return before(child, other); };
    list.insert(ordered ? std::ranges::find_if(list, behind) : list.end(), child);
  }
  const TControlWatch self(this);
  const std::vector<TWatch<TControl>> watched(list.begin(), list.end());
  for (std::size_t i = 0; i < list.size() && self; ++i) {
    if (watched[i] && watched[i]->Parent() == this) PlaceChild(list[i], rect, {&list, static_cast<int>(i), align});
  }
}

void TWinControl::PlaceChild(TControl* child, TRect& rect, const TAlignInfo& info) {
  rect.Right = std::max(rect.Right, rect.Left);
  rect.Bottom = std::max(rect.Bottom, rect.Top);
  const TAlign align = info.Align;
  const TControlWatch self(this), placed(child);
  TMargins& margins = child->Margins;

  const TPoint old = child->anchorParentSize_;
  if ((align == alNone || child->Anchors() != AnchorsOfAlign(align)) && old.X != 0 && old.Y != 0) {
    const TRect bounds = BoundsWithMargins(child);
    int left = bounds.Left, top = bounds.Top, width = bounds.Width(), height = bounds.Height();
    const TRect client = HandleAllocated() ? GetClientRect() : TRect{0, 0, Width(), Height()};
    const TAnchors anchors = child->Anchors();
    PlaceAnchored(anchors & akLeft, anchors & akRight, child->anchorRules_.X, old.X,
                  client.Right - Padding.Left() - Padding.Right(), left, width);
    PlaceAnchored(anchors & akTop, anchors & akBottom, child->anchorRules_.Y, old.Y,
                  client.Bottom - Padding.Top() - Padding.Bottom(), top, height);
    margins.SetControlBounds(left, top, width, height, true);
  }
  if (align == alNone || !self || !placed) return;

  const bool ownWidth = align == alLeft || align == alRight || align == alCustom;
  const bool ownHeight = align == alTop || align == alBottom || align == alCustom;
  int width = ownWidth ? margins.GetControlBound(2) : rect.Width();
  int height = ownHeight ? margins.GetControlBound(3) : rect.Height();
  int left = rect.Left, top = rect.Top;
  switch (align) {
    case alTop:
      rect.Top += height;
      break;
    case alBottom:
      top = rect.Bottom -= height;
      break;
    case alLeft:
      rect.Left += width;
      break;
    case alRight:
      left = rect.Right -= width;
      break;
    case alCustom:
      left = child->Left();
      top = child->Top();
      CustomAlignPosition(child, left, top, width, height, rect, info);
      if (!self || !placed) return;
      break;
    default:
      break;
  }
  margins.SetControlBounds(left, top, width, height, true);
  if (!self || !placed) return;

  // If the child has refused the size, correct the space for the next ones.
  const int refusedWidth = width - margins.GetControlBound(2);
  const int refusedHeight = height - margins.GetControlBound(3);
  if (align == alTop) rect.Top -= refusedHeight;
  if (align == alBottom || align == alClient) rect.Bottom += refusedHeight;
  if (align == alLeft) rect.Left -= refusedWidth;
  if (align == alRight || align == alClient) rect.Right += refusedWidth;
}

void TWinControl::ProcessAlignQueue(AlignQueue& queue) {
  AlignQueue batch, done;  // `done` has an entry for each layout of a control
  std::map<TWinControl*, int> counts;
  while (!queue.Controls.empty()) {
    std::swap(batch.Controls, queue.Controls);
    while (!batch.Controls.empty()) {
      TWinControl* control = batch.Controls.back();
      batch.Controls.pop_back();
      if (++counts[control] > MaxRealignments) continue;
      done.Controls.push_back(control);
      control->alignQueue_ = &queue;
      const AtExit forget([control, &done] {
        if (std::ranges::find(done.Controls, control) != done.Controls.end()) control->alignQueue_ = nullptr;
      });
      control->Realign();
    }
  }
  while (!done.Controls.empty()) {
    TWinControl* control = done.Controls.back();
    done.Controls.pop_back();
    if (!control->IsLoading()) control->Resize();
  }
}

void TWinControl::RequestAlign() {
  TWinControl* parent = Parent();
  if (!parent || parent->alignQueue_ || !alignQueue_) return Super::RequestAlign();
  const DeletionSafeDuring lent(parent, parent->alignQueue_, alignQueue_);
  Super::RequestAlign();
}

void TWinControl::WMSize(TMessage& message) {
  UpdateExplicitBounds();
  FitParentWindowHost(BoundsRect());
  Super::Dispatch(message);
  AlignQueue* queue = Parent() && Parent()->alignQueue_ ? Parent()->alignQueue_ : alignQueue_;
  if (queue) {
    if (std::ranges::find(queue->Controls, this) == queue->Controls.end()) queue->Controls.push_back(this);
    return;
  }
  const TControlWatch self(this);
  Realign();
  if (self && !IsLoading()) Resize();
}

void TWinControl::AdjustSizeAfterAlign() {
  int width = Width(), height = Height();
  if (CheckNewSize(width, height) && (width != Width() || height != Height())) AdjustSize();
}

void TWinControl::UpdateControlOriginalParentSize(TControl*, TPoint& size) {
  const TWinControl* definition = this;
  while (definition && !definition->IsLoading()) definition = definition->Parent();
  if (definition && DesignSize != TPoint()) {
    size = DesignSize;
  } else if (HandleAllocated()) {
    const TRect client = GetClientRect();
    size = {client.Right, client.Bottom};
  } else {
    size = {Width(), Height()};
  }
  size.X -= Padding.Left() + Padding.Right();
  size.Y -= Padding.Top() + Padding.Bottom();
}

TRect TWinControl::GetControlExtents() {
  TRect extents{MaxInt, MaxInt, 0, 0};
  for (int i = 0; i < ControlCount(); ++i) {
    if (CountsForExtents(GetControl(i))) extents = Union(extents, BoundsWithMargins(GetControl(i)));
  }
  return extents;
}

bool TWinControl::CanAutoSize(int& newWidth, int& newHeight) {
  if (!HandleAllocated() || Align() == alClient) return true;
  const TAlign align = Align();
  const bool horizontal = align == alNone || align == alLeft || align == alRight;
  const bool vertical = align == alNone || align == alTop || align == alBottom;
  TRect extents = GetControlExtents();
  TRect client = GetClientRect();
  AdjustClientRect(client);
  const bool empty = extents.Left == MaxInt;
  if (dockManager_ && !empty) {  // the grabbers of docked controls need their space
    extents.Left = client.Left;
    extents.Top = client.Top;
  }
  if (!empty) {
    const int dx = horizontal ? extents.Left - client.Left : 0;
    const int dy = vertical ? extents.Top - client.Top : 0;
    const auto lock = LockAlign();
    const TControlWatch self(this);
    for (TControl* child : Children()) {
      if (child->Visible()) child->SetBounds(child->Left() - dx, child->Top() - dy, child->Width(), child->Height());
    }
    if (!self) return false;
    ControlState &= ~csAlignmentNeeded;
  }
  const auto size = [empty](int extent, int own, int clientSize) {
    return empty || extent < 1 ? 0 : extent + own - clientSize;
  };
  if (horizontal) {
    newWidth = size(extents.Width(), Width(), client.Width());
    if (align == alRight) RequestAlign();
  }
  if (vertical) {
    newHeight = size(extents.Height(), Height(), client.Height());
    if (align == alBottom) RequestAlign();
  }
  return true;
}

void TWinControl::ConstrainedResize(int& minWidth, int& minHeight, int& maxWidth, int& maxHeight) {
  TRect client;
  if (HandleAllocated() && ControlCount() > 0) {
    client = GetClientRect();
    AdjustClientRect(client);
  }
  if (!client.Empty()) {
    const int borderX = Margins.GetControlBound(2) - client.Width();
    const int borderY = Margins.GetControlBound(3) - client.Height();
    const auto inside = [](int limit, int border) { return limit > 0 ? limit - border : limit; };
    AxisLimits x{inside(minWidth, borderX), inside(maxWidth, borderX)};
    AxisLimits y{inside(minHeight, borderY), inside(maxHeight, borderY)};
    const TControlWatch self(this);
    for (TControl* child : Children()) {
      if (!child->Visible()) continue;
      const TSizeConstraints& limits = child->Constraints;
      int childMinX = std::max(limits.MinWidth(), 0), childMaxX = std::max(limits.MaxWidth(), 0);
      int childMinY = std::max(limits.MinHeight(), 0), childMaxY = std::max(limits.MaxHeight(), 0);
      const TControlWatch alive(child);
      child->ConstrainedResize(childMinX, childMinY, childMaxX, childMaxY);
      if (!self) return;
      if (!alive) continue;
      const TRect bounds = BoundsWithMargins(child);
      const TAlign align = child->Align();
      const auto place = [&](AxisLimits& axis, bool spans, bool stacks, TAnchors both, int childMin, int childMax,
                             int size, int room) {
        if (align == alNone) {
          if ((child->Anchors() & both) != both) return;
          const int beside = room - size;
          axis.Span(childMin > 0 ? childMin + beside : 0, childMax > 0 ? childMax + beside : 0);
        } else if (spans || align == alClient) {
          axis.Span(childMin, childMax);
        } else if (stacks) {
          axis.Stacked += size;
        }
      };
      const bool row = align == alTop || align == alBottom, column = align == alLeft || align == alRight;
      place(x, row, !row, akLeft | akRight, childMinX, childMaxX, bounds.Width(), client.Width());
      place(y, column, !column, akTop | akBottom, childMinY, childMaxY, bounds.Height(), client.Height());
    }
    x.Finish(borderX);
    y.Finish(borderY);
    minWidth = x.Min;
    maxWidth = x.Max;
    minHeight = y.Min;
    maxHeight = y.Max;
  }
  Super::ConstrainedResize(minWidth, minHeight, maxWidth, maxHeight);
}

void TWinControl::DoFlipChildren() {
  const int width = ClientWidth();
  const DeletionSafeList<TControl> children = Children();
  for (TControl* child : children) {
    if (FlipsChild(child)) child->SetLeft(width - child->Width() - child->Left());
  }
  for (TControl* child : children) {
    if (FlipsChild(child)) child->Perform(CM_MIRRORED);
  }
}

void TWinControl::ReadState(FormReader& reader) {
  {
    const auto lock = LockAlign();
    Super::ReadState(reader);
  }
  if (Parent()) Perform(CM_PARENTCTL3DCHANGED);
  UpdateControlState();
}

void TWinControl::Loaded() {
  Super::Loaded();
  if (Parent()) Perform(CM_PARENTCTL3DCHANGED);
  UpdateControlState();
}

}  // namespace meshlo
