/*
 * Decides where a control sits: its bounds, alignment, anchors, scaling and place among its
 * siblings. The edge and size setters, alignment and scaling all go through SetBounds, where
 * CheckNewSize may correct or refuse the size before the view is moved or the fields are stored.
 * StoreBounds then refreshes two records: the anchor rules, and the explicit bounds to which
 * SetAlign and SetAnchors can return. Event handlers run along the way and may free the control,
 * so methods hold a watch and test it before they touch members again.
 */
#include <algorithm>

#include "raster/GraphicsObjects.h"
#include "window/Control.h"
#include "window/WinControl.h"

namespace meshlo {
namespace {

// Indexed by the TAlign value, so the rows must stay in the order of that enumeration.
constexpr TAnchors AnchorAlign[] = {
    akLeft | akTop,                       // alNone
    akLeft | akTop | akRight,             // alTop
    akLeft | akRight | akBottom,          // alBottom
    akLeft | akTop | akBottom,            // alLeft
    akTop | akRight | akBottom,           // alRight
    akLeft | akTop | akRight | akBottom,  // alClient
    akLeft | akTop,                       // alCustom
};

constexpr TScalingFlags AllScaled = sfLeft | sfTop | sfWidth | sfHeight | sfFont;

bool IsEdge(TAlign align) { return align >= alTop && align <= alRight; }
bool IsHorizontalEdge(TAlign align) { return align == alTop || align == alBottom; }

/// Applies the limits to a value. For a value above the maximum, the minimum is ignored.
int Constrain(int value, int minimum, int maximum) {
  // A limit of 0 means no limit: with a minimum of 20 and a maximum of 0, 5 becomes 20 and 500
  // stays.
  if (maximum > 0 && value > maximum) return maximum;
  return minimum > 0 && value < minimum ? minimum : value;
}

}  // namespace

TAnchors AnchorsOfAlign(TAlign align) { return AnchorAlign[align]; }

void TControl::SetLeft(int value) {
  const TWatch self(this);
  SetBounds(value, top_, width_, height_);
  if (!self) return;
  // Marks the value as set, because ChangeScaleDpi scales just the marked values while the form
  // loads.
  scalingFlags_ |= sfLeft;
  // UpdateExplicitBounds does nothing during reading, so the setter records the value itself. It
  // takes the stored field, as SetBounds may have refused the change.
  if (IsReading()) explicit_.X = left_;
}

void TControl::SetTop(int value) {
  const TWatch self(this);
  SetBounds(left_, value, width_, height_);
  if (!self) return;
  scalingFlags_ |= sfTop;
  if (IsReading()) explicit_.Y = top_;
}

void TControl::SetWidth(int value) {
  const TWatch self(this);
  SetBounds(left_, top_, value, height_);
  if (!self) return;
  scalingFlags_ |= sfWidth;
  if (IsReading()) explicitSize_.X = width_;
}

void TControl::SetHeight(int value) {
  const TWatch self(this);
  SetBounds(left_, top_, width_, value);
  if (!self) return;
  scalingFlags_ |= sfHeight;
  if (IsReading()) explicitSize_.Y = height_;
}

void TControl::SetBounds(int left, int top, int width, int height) {
  // A refused size cancels the move too, even if only the position was to change.
  if (!CheckNewSize(width, height)) return;
  const TRect bounds{left, top, left + width, top + height};
  if (bounds == BoundsRect()) return;
  // The view reports its new frame before SetViewBounds returns, and this updates the fields.
  if (handle_) return SetViewBounds(bounds);
  StoreBounds(bounds);
}

void TControl::StoreBounds(const TRect& rect) {
  left_ = rect.Left;
  top_ = rect.Top;
  width_ = rect.Width();
  height_ = rect.Height();
  UpdateAnchorRules();
  UpdateExplicitBounds();
}

void TControl::UpdateExplicitBounds() {
  // Bounds assigned by alignment are not recorded, so that the control can later return to the
  // ones it had before.
  if ((ControlState & csAligning) || IsReading()) return;
  explicit_ = {left_, top_};
  explicitSize_ = {width_, height_};
}

bool TControl::CanResize(int& newWidth, int& newHeight) {
  bool resize = true;
  OnCanResize(this, newWidth, newHeight, resize);
  return resize;
}

bool TControl::CanAutoSize(int&, int&) { return true; }

void TControl::ConstrainedResize(int& minWidth, int& minHeight, int& maxWidth, int& maxHeight) {
  OnConstrainedResize(this, minWidth, minHeight, maxWidth, maxHeight);
}

// The handler runs before the limits are applied, so it cannot exceed them. ConstrainedResize
// works on local copies and leaves the stored constraints alone.
bool TControl::DoCanResize(int& newWidth, int& newHeight) {
  const TControlWatch self(this);
  if (!CanResize(newWidth, newHeight) || !self) return false;
  int minWidth = std::max(Constraints.MinWidth(), 0), maxWidth = std::max(Constraints.MaxWidth(), 0);
  int minHeight = std::max(Constraints.MinHeight(), 0), maxHeight = std::max(Constraints.MaxHeight(), 0);
  ConstrainedResize(minWidth, minHeight, maxWidth, maxHeight);
  if (!self) return false;
  newWidth = Constrain(newWidth, minWidth, maxWidth);
  newHeight = Constrain(newHeight, minHeight, maxHeight);
  return true;
}

bool TControl::CheckNewSize(int& newWidth, int& newHeight) {
  if (!DoCanResize(newWidth, newHeight)) return false;
  if (!autoSize_ || align_ == alClient) return true;
  int width = newWidth, height = newHeight;
  const TControlWatch self(this);
  const bool fits = CanAutoSize(width, height);
  if (!self) return false;
  // The automatic size may change only the dimension that alignment leaves free: the height for
  // alTop and alBottom, the width for alLeft and alRight, both for alNone.
  if (align_ != alNone && align_ != alLeft && align_ != alRight) width = newWidth;
  if (align_ != alNone && align_ != alTop && align_ != alBottom) height = newHeight;
  if (fits && width == newWidth && height == newHeight) return true;
  // The automatic size differs from the one already checked, so it has to pass the handler and the
  // limits as well.
  if (!DoCanResize(width, height)) return false;
  newWidth = width;
  newHeight = height;
  return true;
}

void TControl::RequestAlign() {
  if (parent_) parent_->AlignControl(this);
}

void TControl::UpdateAnchorRules() {
  // A move made by alignment must not become the new reference from which the anchors are
  // computed.
  if (AligningBounds || IsLoading()) return;
  const int left = Margins.GetControlBound(0), top = Margins.GetControlBound(1);
  const int width = Margins.GetControlBound(2), height = Margins.GetControlBound(3);
  if (anchors_ == (akLeft | akTop)) {
    anchorParentSize_ = {};
    return;
  }
  // Keep the size if both edges are anchored, the near edge if only the far one is, and otherwise the center.
  anchorRules_.X = !(anchors_ & akRight) ? left + width / 2 : anchors_ & akLeft ? width : left;
  // With top 10 and height 40, this stores 40 for both anchors, 10 for akBottom alone and 30
  // without akBottom.
  anchorRules_.Y = !(anchors_ & akBottom) ? top + height / 2 : anchors_ & akTop ? height : top;
  if (parent_) parent_->UpdateControlOriginalParentSize(this, anchorParentSize_);
}

void TControl::SetAlign(TAlign value) {
  if (align_ == value) return;
  const TControlWatch self(this);
  // Stored before SetAnchors, which can resize the control and so reach CheckNewSize, which reads
  // align_.
  const TAlign old = std::exchange(align_, value);
  SetAnchors(AnchorAlign[value]);
  if (!self || IsLoading()) return;
  if (old != alCustom && value != alCustom) {
    if (IsEdge(old) && IsEdge(value) && IsHorizontalEdge(old) != IsHorizontalEdge(value)) {
      // Keeps the thickness when the control turns: 200 by 30 at the top asks for 30 by 200 at the
      // left.
      SetBounds(left_, top_, height_, width_);
    } else if (value == alNone) {
      SetBounds(explicit_.X, explicit_.Y, explicitSize_.X, explicitSize_.Y);
    } else {
      // The bounds are the same, but the new alignment can change which dimension follows the
      // automatic size.
      AdjustSize();
    }
  }
  if (self) RequestAlign();
}

void TControl::SetAnchors(TAnchors value) {
  if (anchors_ == value) return;
  const TAnchors old = std::exchange(anchors_, value);
  if (IsLoading()) return;
  const TRect bounds{explicit_.X, explicit_.Y, explicit_.X + explicitSize_.X, explicit_.Y + explicitSize_.Y};
  // Going back to the default anchors restores the explicit bounds. Storing those refreshes the
  // anchor rules, so only the other branch does it directly.
  if (old != (akLeft | akTop) && value == (akLeft | akTop) && bounds != BoundsRect()) {
    SetBoundsRect(bounds);
  } else {
    UpdateAnchorRules();
  }
}

void TControl::ChangeScaleDpi(int m, int d, bool) {
  // The marks are used up even when the scale is unchanged, so a later call does not apply them.
  const TScalingFlags flags = std::exchange(scalingFlags_, 0);
  if (m == d) return;
  const TScalingFlags scaled = IsLoading() ? flags : AllScaled;
  const auto scale = [m, d](int value) { return MulDiv(value, m, d); };
  const int left = scaled & sfLeft ? scale(left_) : left_;
  const int top = scaled & sfTop ? scale(top_) : top_;
  int width = width_, height = height_;
  // Scale the far edge instead of the size, so that adjacent controls still touch.
  if ((scaled & sfWidth) && !(ControlStyle & csFixedWidth))
    width = scaled & sfLeft ? scale(left_ + width_) - left : scale(width_);
  // At 4/3, top 2 and height 2 give edges 3 and 5, hence height 2. Rounded separately, the height
  // would be 3 and the control would end at 6.
  if ((scaled & sfHeight) && !(ControlStyle & csFixedHeight))
    height = scaled & sfTop ? scale(top_ + height_) - top : scale(height_);
  const TControlWatch self(this);
  // The limits are scaled before SetBounds, which would otherwise check the new size against the
  // old limits.
  Constraints.Scale(m, d);
  for (int side = 0; self && side < 4; ++side) Margins.SetMargin(side, scale(Margins.Margin(side)));
  if (self) SetBounds(left, top, width, height);
  if (!self) return;
  if (scaled & (sfLeft | sfWidth)) anchorParentSize_.X = scale(anchorParentSize_.X);
  if (scaled & (sfTop | sfHeight)) anchorParentSize_.Y = scale(anchorParentSize_.Y);
  if (!parentFont_ && (scaled & sfFont)) font_->SetHeight(scale(font_->Height()));
  // Handlers called above may have set marks again through SetLeft and the like; those values must
  // not be scaled a second time.
  scalingFlags_ = 0;
}

TPoint TControl::GetClientOrigin() {
  const TPoint parent = parent_ ? parent_->GetClientOrigin() : TPoint();
  return {parent.X + left_, parent.Y + top_};
}

TPoint TControl::ClientToScreen(TPoint point) {
  const TPoint origin = GetClientOrigin();
  return {point.X + origin.X, point.Y + origin.Y};
}

TPoint TControl::ScreenToClient(TPoint point) {
  const TPoint origin = GetClientOrigin();
  return {point.X - origin.X, point.Y - origin.Y};
}

void TControl::SetZOrderPosition(int position) {
  if (!parent_) return;
  auto& siblings = parent_->controls_;
  const auto self = std::ranges::find(siblings, this);
  if (self == siblings.end()) return;
  const auto target = siblings.begin() + std::clamp(position, 0, static_cast<int>(siblings.size()) - 1);
  if (self == target) return;
  // Moves the control by one rotation, which keeps the order of the others: in A B C D, moving A
  // to position 2 gives B C A D.
  if (self < target) {
    std::rotate(self, self + 1, target + 1);
  } else {
    std::rotate(target, self, self + 1);
  }
  InvalidateControl(visible_, true);
}

void TControl::SetZOrder(bool topMost) {
  if (handle_) Cocoa.QNControlSetZOrder(handle_, topMost ? -1 : 0);
  if (parent_) SetZOrderPosition(topMost ? static_cast<int>(parent_->controls_.size()) - 1 : 0);
}

void TControl::BringToFront() {
  if (IsWindowed && parent_ && parent_->winControls_.back() == this) return;
  SetZOrder(true);
}

}  // namespace meshlo
