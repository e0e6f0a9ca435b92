#pragma once

#include "runtime/Event.h"
#include "window/ControlTypes.h"

namespace meshlo {

/// The smallest and largest size of a control; 0 means no limit.
class TSizeConstraints {
 public:
  TNotifyEvent OnChange;

  explicit TSizeConstraints(TControl* control) : control_(control) {}
  void Assign(const TSizeConstraints& source);

  int MaxHeight() const { return values_[0]; }
  int MaxWidth() const { return values_[1]; }
  int MinHeight() const { return values_[2]; }
  int MinWidth() const { return values_[3]; }
  /// The setters keep a minimum from exceeding its maximum: if necessary, they change both to the same value.
  void SetMaxHeight(int value) { SetLimit(0, value); }
  void SetMaxWidth(int value) { SetLimit(1, value); }
  void SetMinHeight(int value) { SetLimit(2, value); }
  void SetMinWidth(int value) { SetLimit(3, value); }
  void Scale(int m, int d);

 private:
  void SetLimit(int index, int value);

  TControl* control_;
  int values_[4] = {};
};

/// The space around a control that is aligned with AlignWithMargins.
class TMargins {
 public:
  TNotifyEvent OnChange;

  explicit TMargins(TControl* control, int all = 3) : control_(control), values_{all, all, all, all} {}
  void Assign(const TMargins& source) { SetBounds(source.Left(), source.Top(), source.Right(), source.Bottom()); }

  int Left() const { return values_[0]; }
  int Top() const { return values_[1]; }
  int Right() const { return values_[2]; }
  int Bottom() const { return values_[3]; }
  /// 0 left, 1 top, 2 right, 3 bottom.
  int Margin(int index) const { return values_[index]; }
  void SetMargin(int index, int value);
  void SetBounds(int left, int top, int right, int bottom);

  /// Returns one value of the control's bounds: 0 left, 1 top, 2 width, 3 height, or 4 to 7 for the same values of the
  /// explicit bounds. The margins are included if AlignWithMargins is set.
  int GetControlBound(int index) const;
  /// Places the control in this area, inside the margins if AlignWithMargins is set. With `aligning`, the explicit
  /// bounds and the anchor rules do not change.
  void SetControlBounds(int left, int top, int width, int height, bool aligning);

 private:
  TControl* control_;
  int values_[4];
};

/// The space that a container keeps free inside its edges.
class TPadding : public TMargins {
 public:
  explicit TPadding(TControl* control) : TMargins(control, 0) {}
};

}  // namespace meshlo
