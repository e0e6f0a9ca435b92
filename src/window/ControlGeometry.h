#pragma once

#include "runtime/Event.h"
#include "window/ControlTypes.h"

namespace meshlo {

/// The smallest and largest size of a control; 0 is no limit.
class TSizeConstraints {
 public:
  TNotifyEvent OnChange;

  explicit TSizeConstraints(TControl* control) : control_(control) {}
  void Assign(const TSizeConstraints& source);

  int MaxHeight() const { return values_[0]; }
  int MaxWidth() const { return values_[1]; }
  int MinHeight() const { return values_[2]; }
  int MinWidth() const { return values_[3]; }
  /// These pull the opposite limit along when the two would cross.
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

  /// The control's bounds with the margins around them: 0 left, 1 top, 2 width, 3 height; 4 to 7 the same of the
  /// explicit bounds.
  int GetControlBound(int index) const;
  /// Gives the control this place less the margins. With `aligning` the new bounds are no explicit ones and leave the
  /// anchors alone.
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
