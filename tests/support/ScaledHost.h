#pragma once

#include <filesystem>

#include "support/Paths.h"
#include "support/Sheet.h"
#include "support/ToolkitFixture.h"

namespace meshlo::testing {

/// A paint host at the scale that is the test's parameter, with pictures of it for visual inspection.
class ScaledHostTest : public ToolkitTest, public ::testing::WithParamInterface<float> {
 protected:
  void SetUp() override {
    ToolkitTest::SetUp();
    metrics_.SetSinglePPI(static_cast<int>(96 * GetParam()));
    Host->SetColor(0x403830);
    SetControlDispMetrics(Host, &metrics_);
  }
  int S(double length) const { return metrics_.ScaleFloor(static_cast<float>(length)); }
  TRect S(const TRect& r) const { return {S(r.Left), S(r.Top), S(r.Right), S(r.Bottom)}; }

  /// Saves a picture of the host, whose size is given without the scale. A check fails if the picture does not show a
  /// visible control.
  void Save(const char* name, int width, int height) {
    constexpr TPixel background = 0xFF303840;  // also the color of the host
    const auto image = TDIB::CreateDIB(S(width), S(height));
    image->FillRectAlpha(image->BoundsRect(), background);
    Host->SetBounds(0, 0, S(width), S(height));
    PaintHostToDIB(Host, *image, 0, 0);
    for (const TControl* control : Host->Children()) {
      if (!control->Visible()) continue;
      const TRect area = Intersection(control->BoundsRect(), image->BoundsRect());
      EXPECT_TRUE(ShowsAnything(*image, area, background)) << name << ": " << area.Left << ", " << area.Top;
    }
    const std::string folder = BinDir() + "/pictures";
    std::filesystem::create_directories(folder);
    image->SaveToFile(ToUtf16(folder + "/" + name + "-" + std::to_string(metrics_.GraphicsPPI) + ".png"));
  }

  TDispMetrics metrics_;
};

}  // namespace meshlo::testing
