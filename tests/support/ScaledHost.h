#pragma once

#include <filesystem>

#include "support/Paths.h"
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

  /// Saves a picture of the host, whose size is given without the scale.
  void Save(const char* name, int width, int height) {
    const auto image = TDIB::CreateDIB(S(width), S(height));
    image->FillRectAlpha(image->BoundsRect(), 0xFF303840);
    Host->SetBounds(0, 0, S(width), S(height));
    PaintHostToDIB(Host, *image, 0, 0);
    const std::string folder = BinDir() + "/pictures";
    std::filesystem::create_directories(folder);
    image->SaveToFile(ToUtf16(folder + "/" + name + "-" + std::to_string(metrics_.GraphicsPPI) + ".png"));
  }

  TDispMetrics metrics_;
};

}  // namespace meshlo::testing
