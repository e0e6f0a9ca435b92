#pragma once

#include "support/Sheet.h"
#include "support/ToolkitFixture.h"

namespace meshlo::testing {

/// Draws pictures of controls for visual inspection, at the scale that is the test's parameter.
class ControlPictures : public ToolkitTest, public ::testing::WithParamInterface<float> {
 protected:
  /// Draws a control into the next cell. `size` is in pixels at 96 pixels per inch. `prepare(control)` sets its
  /// properties.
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
