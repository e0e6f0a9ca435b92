/*
 * Checks the title bar of the vector dialog and the placing of tagged controls on it, for
 * interface scales of 96, 144 and 192. Every test gets a fresh dialog, which is freed before the
 * base fixture is torn down.
 */
#include "controls/BaseVectorForm.h"

#include "support/DialogFixture.h"
#include "toolkit/forms/NewCaption.h"

using namespace meshlo;
using namespace meshlo::testing;

class BaseVectorForm : public ScaledDialogTest {
 protected:
  void SetUp() override {
    ScaledDialogTest::SetUp();
    Dialog = New<TOVBaseVectorForm>(nullptr);
    Dialog->SetCaption(u"A small dialog");
  }
  void TearDown() override {
    FreeAndNil(Dialog);
    ScaledDialogTest::TearDown();
  }
  TOVBaseVectorForm* Dialog = nullptr;
};

TEST_P(BaseVectorForm, ScalesItsTitleBarWithTheInterface) {
  for (TSysBtn* button : {Dialog->MaxBtn, Dialog->MinBtn, Dialog->RollUpBtn, Dialog->MenuBtn}) {
    EXPECT_FALSE(button->Visible());
    button->Show();
  }
  Dialog->MenuBtn->SetCaption(u"Menu");
  Dialog->MenuBtn->SetWidth(58);
  Dialog->NewCaption->SetTextLeft(64);
  UseDefaultDispMetrics(Dialog);
  // A scale of 144 gives 3 halves, so the dialog of 322 becomes 483 wide and the button of 21
  // becomes 31, as the integer division drops the half.
  const int scale = GetParam() / 48;  // in halves
  EXPECT_EQ(Dialog->Width(), 322 * scale / 2);
  EXPECT_FALSE(Dialog->IsSizeable());
  EXPECT_EQ(Dialog->CloseBtn->Width(), 21 * scale / 2);
  EXPECT_GT(Dialog->CloseBtn->Left(), Dialog->MaxBtn->Left());
  Dialog->Show();
  ASSERT_TRUE(RunUntil([&] { return Dialog->ActiveLevel() == 1; }));
  Save(*Dialog, "dialog");
  PressKey(Dialog, MacKey::Escape, 27);
  EXPECT_FALSE(Dialog->Visible());
}

TEST_P(BaseVectorForm, PlacesControlsByTheirTags) {
  const auto place = [&](int tag) {
    auto* control = New<TQuickGraphicControl>(Dialog);
    control->SetBounds(7, 60, 20, 10);
    control->Tag = tag;
    control->SetAlign(alCustom);
    control->SetParent(Dialog);
    return TPoint{control->Left(), control->Top()};
  };
  const int top = Dialog->NewCaption->Height() - 1;
  // Tags 100 and 105 put the control at the left and the right edge, where 302 is the width of 322
  // less the control's 20. Tags 99 and 131 leave its bounds alone.
  EXPECT_EQ(place(100), (TPoint{0, top}));
  EXPECT_EQ(place(105), (TPoint{302, top}));
  EXPECT_EQ(place(99), (TPoint{7, 60}));
  EXPECT_EQ(place(131), (TPoint{7, 60}));
}

INSTANTIATE_TEST_SUITE_P(Scales, BaseVectorForm, ::testing::Values(96, 144, 192));
