/*
 * Checks the geometry and painting of labels, paint boxes and bevels on the fixture's host. Labels
 * come from one helper that gives them a known box before the options under test take effect. The
 * tests then change text, options or borders and compare the edges, the reported rectangles or the
 * pixels of an offscreen image.
 */
#include <gmock/gmock.h>

#include "support/ToolkitFixture.h"
#include "toolkit/painting/QuickPaintBox.h"
#include "toolkit/painting/VectorBevel.h"
#include "toolkit/text/QuickLabel.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class Label : public ToolkitTest {
 protected:
  // The options are cleared before the box is set again, because an automatic size may have
  // changed it while the font was set up. The wanted options come last and so act on a 60 by 20
  // label with its alignment already in place.
  TQuickLabel* AddLabel(TQuickLabelOptions options, TAlignment alignment = taLeftJustify) {
    auto* label = Add<TQuickLabel>({50, 20, 110, 40});
    label->QuickFont()->SetName("P_Normal");
    label->QuickFont()->SetColor(0xFFFFFF);
    label->SetColor(0x800000);
    label->SetOptions(0);
    label->SetBounds(50, 20, 60, 20);
    label->SetAlignment(alignment);
    label->SetOptions(options);
    return label;
  }
};

}  // namespace

TEST_F(Label, KeepsItsAlignedEdgeWhenItsTextChanges) {
  for (const TAlignment alignment : {taLeftJustify, taRightJustify, taCenter}) {
    TQuickLabel* label = AddLabel(0, alignment);
    label->SetOptions(loAutoWidth);
    // Returns the coordinate that the alignment should hold still: the left edge, the right edge
    // or the center.
    const auto place = [&] {
      const TRect r = label->BoundsRect();
      return alignment == taLeftJustify ? r.Left : alignment == taRightJustify ? r.Right : (r.Left + r.Right) / 2;
    };
    label->SetCaption(u"Short");
    const int before = place(), width = label->Width();
    label->SetCaption(u"A longer text");
    EXPECT_GT(label->Width(), width);
    // The center is halved in integers, so an odd change in width can shift it by one pixel.
    EXPECT_NEAR(place(), before, alignment == taCenter ? 1 : 0);
    EXPECT_EQ(label->Height(), 20) << "only the width changes";
    label->Free();
  }
}

TEST_F(Label, RepaintRectCoversAllPaintedPixels) {
  constexpr TQuickLabelOptions all[] = {0,
                                        loTransparent,
                                        loAutoSize,
                                        loAutoSize | loTransparent,
                                        loAutoWidth | loTransparent,
                                        loAutoSize | loTransparent | loShowDisabled,
                                        loAutoWidth | loVCenter | loTransparent | loNoMoveUp};
  for (const TQuickLabelOptions options : all) {
    TQuickLabel* label = AddLabel(options);
    // The text mixes descenders, a ring above a capital and a tall bar, to reach far up and down.
    label->SetCaption(u"Ggyj\u00C5|");
    const auto image = TDIB::CreateDIB(300, 100);
    constexpr TPixel paper = 0xFF202020;
    image->FillRectAlpha(image->BoundsRect(), paper);
    // Paint without the clipping of PaintQuickControlToDIB.
    image->OffsetOrigin(100, 40);
    label->QuickCanvas().BeginPaint(*image);
    label->PaintBackground();
    label->QuickCanvas().EndPaint();
    const TRect covered = label->GetRepaintRect();
    // Guards against a label that paints nothing, which would otherwise pass the check below.
    bool inside = false;
    for (int y = -40; y < 60; ++y) {
      for (int x = -100; x < 200; ++x) {
        if (image->GetPixel(x, y) == paper) continue;
        inside = true;
        ASSERT_TRUE(covered.Contains({x, y})) << options << ": " << x << ", " << y;
      }
    }
    EXPECT_TRUE(inside);
    label->Free();
  }
}

TEST_F(Label, LetsTheMouseThrough) {
  TQuickLabel* label = AddLabel(loAutoSize | loNoClicks);
  label->SetCaption(u"Text");
  // The label starts at {50, 20}, so this point is inside it, 2 pixels from the left and 5 from
  // the top.
  EXPECT_EQ(Host->ControlAtPos({52, 25}, true), nullptr);
  label->SetOptions(loAutoSize);
  EXPECT_EQ(Host->ControlAtPos({52, 25}, true), label);
  EXPECT_EQ(Add<TVectorBevel>({0, 0, 200, 100})->Solid(), false);
}

TEST_F(Label, PaintBoxIsExtendedByItsBorder) {
  auto* box = Add<TQuickPaintBox>({20, 20, 60, 50});
  box->SetBorderStyle(TQuickBorderStyle::bsDouble);
  // The double border adds 2 pixels outside each side of the 40 by 30 box.
  EXPECT_EQ(box->GetRepaintRect(), (TRect{-2, -2, 42, 32}));
  EXPECT_EQ(box->GetOpaqueRect(), (TRect{-2, -2, 42, 32}));
  box->SetTransparent(true);
  EXPECT_TRUE(box->GetOpaqueRect().Empty());
  box->SetBorderStyle(TQuickBorderStyle::bsNone);
  EXPECT_EQ(box->GetRepaintRect(), (TRect{0, 0, 40, 30}));
}

TEST_F(Label, SoftBevelFadesAwayFromItsLine) {
  auto* bevel = Add<TVectorBevel>({0, 0, 100, 10});
  bevel->SetColor(0xFFFFFF);
  bevel->SetStyle(VB_ShadowSplit_Up);
  Host->SetColor(0);
  const auto image = TDIB::CreateDIB(100, 10);
  PaintQuickControlToDIB(bevel, *image, 0, 0);
  // Reads the lowest byte of a pixel. The bevel is white on black, so one channel is enough to
  // tell the brightness.
  const auto light = [&](int y) { return image->GetPixel(50, y) & 0xFF; };
  // The line is expected in the bottom row, with the light fading upwards.
  EXPECT_GT(light(9), light(8));
  EXPECT_GT(light(8), light(4));
  EXPECT_GT(light(4), light(0));
}
