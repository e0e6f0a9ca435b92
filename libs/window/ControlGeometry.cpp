/*
 * Stores a control's size limits and margins, and converts between the control's own bounds and
 * the outer rectangle that includes its margins. Changes are reported through OnChange with the
 * owning control. GetControlBound adds the margins for the layout code, and SetControlBounds takes
 * them off again before it calls the control's SetBounds.
 */
#include "window/ControlGeometry.h"

#include <algorithm>

#include "runtime/Scope.h"
#include "window/Control.h"

namespace meshlo {

void TSizeConstraints::Assign(const TSizeConstraints& source) {
  std::ranges::copy(source.values_, values_);
  OnChange(control_);
}

void TSizeConstraints::Scale(int m, int d) {
  for (int& value : values_) value = MulDiv(value, m, d);
  OnChange(control_);
}

void TSizeConstraints::SetLimit(int index, int value) {
  if (values_[index] == value) return;
  values_[index] = value;
  // The indexes of a minimum and its maximum differ by two.
  const bool maximum = index < 2;
  int& opposite = values_[maximum ? index + 2 : index - 2];
  // The limit set last wins: a maximum of 50 lowers a minimum of 80 to 50. A 0 means no limit and
  // leaves the opposite value alone.
  if (value != 0 && opposite != 0 && (maximum ? value < opposite : value > opposite)) opposite = value;
  OnChange(control_);
}

void TMargins::SetMargin(int index, int value) {
  if (index < 0 || index > 3 || values_[index] == value) return;
  values_[index] = value;
  OnChange(control_);
}

void TMargins::SetBounds(int left, int top, int right, int bottom) {
  const int values[] = {left, top, right, bottom};
  if (std::ranges::equal(values, values_)) return;
  std::ranges::copy(values, values_);
  OnChange(control_);
}

int TMargins::GetControlBound(int index) const {
  const TControl& c = *control_;
  const int bounds[] = {c.Left(),         c.Top(),         c.Width(),         c.Height(),
                        c.ExplicitLeft(), c.ExplicitTop(), c.ExplicitWidth(), c.ExplicitHeight()};
  if (index < 0 || index > 7) return 0;
  if (!c.AlignWithMargins || !c.Parent()) return bounds[index];
  // Indexes 4 to 7 are the explicit bounds in the same order, so 6 is treated as a width, like 2.
  switch (index & 3) {
    case 0:
      return bounds[index] - Left();
    case 1:
      return bounds[index] - Top();
    case 2:
      return bounds[index] + Left() + Right();
    default:
      return bounds[index] + Top() + Bottom();
  }
}

void TMargins::SetControlBounds(int left, int top, int width, int height, bool aligning) {
  TControl& c = *control_;
  if (c.AlignWithMargins && c.Parent()) {
    left += Left();
    top += Top();
    // An outer width of 100 with margins of 3 leaves 94 for the control, which starts 3 further
    // right.
    width -= Left() + Right();
    height -= Top() + Bottom();
  }
  if (!aligning) return c.SetBounds(left, top, width, height);
  // The first guard keeps the anchor rules and the second the explicit bounds while SetBounds
  // runs.
  const DeletionSafeDuring keepAnchors(&c, c.AligningBounds, true);
  const auto placing = c.HoldState(csAligning);
  c.SetBounds(left, top, width, height);
}

}  // namespace meshlo
