#pragma once

#include "support/Sheet.h"
#include "support/ToolkitFixture.h"

namespace meshlo::testing {

/// Pictures of controls at the scale that the test is run for, for people to look at.
class ControlPictures : public ToolkitTest, public ::testing::WithParamInterface<float> {
 protected:
  /// A control of this size at 96 pixels per inch, in the middle of a cell. `prepare(control)` gives it its look.
  template <class T, class Prepare>
  void Cell(Sheet& sheet, StringView caption, TPoint size, Prepare prepare) {
    sheet.Cell(caption, [&](TDIB& image, const TRect& area) {
      T* control = Add<T>({0, 0, 1, 1});
      SetControlDispMetrics(control, &sheet.Metrics());
      control->SetBounds(0, 0, sheet.S(float(size.X)), sheet.S(float(size.Y)));
      control->QuickFont()->SetName("P_Normal");
      control->QuickFont()->SetHeight(sheet.Metrics().ScaleFloat(12));
      control->QuickFont()->SetColor(0xE0D8D0);
      prepare(*control);
      PaintQuickControlToDIB(control, image, area.Left + (area.Width() - control->Width()) / 2,
                             area.Top + (area.Height() - control->Height()) / 2);
      control->Free();
    });
  }
};

}  // namespace meshlo::testing
