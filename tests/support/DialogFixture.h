#pragma once

#include <filesystem>
#include <functional>

#include "runtime/MainQueue.h"
#include "support/Paths.h"
#include "support/ToolkitFixture.h"

namespace meshlo::testing {

/// Opens modal dialogs and operates them.
class DialogTest : public ToolkitTest {
 protected:
  /// Calls `open`, which shows a modal dialog, and then `use` while the dialog is open. Closes the dialog if `use` does
  /// not.
  template <class Dialog>
  void Use(const std::function<void(Dialog&)>& use, const std::function<void()>& open) {
    bool used = false;
    MainQueue::Queue([&] {
      Settle();
      Dialog* dialog = nullptr;
      for (TCustomForm* form : Screen->CustomForms()) {
        if (!dialog) dialog = dynamic_cast<Dialog*>(form);
      }
      ASSERT_NE(dialog, nullptr);
      used = true;
      use(*dialog);
      if (dialog->ModalResult() == mrNone) dialog->Close();
    });
    open();
    EXPECT_TRUE(used);
  }

  /// Clicks the middle of a control in the dialog.
  static void Press(TCustomForm& dialog, TControl* control, int button = 0) {
    const TPoint screen = control->ClientToScreen({control->Width() / 2, control->Height() / 2});
    const TPoint point = dialog.ScreenToClient(screen);
    Click(&dialog, point.X, point.Y, button);
  }
};

/// Runs at the resolution that is the test's parameter, in pixels per inch.
class ScaledDialogTest : public DialogTest, public ::testing::WithParamInterface<int> {
 protected:
  void SetUp() override {
    DialogTest::SetUp();
    DefaultDispMetrics->SetSinglePPI(GetParam());
  }
  void TearDown() override {
    DefaultDispMetrics->SetSinglePPI(96);
    DialogTest::TearDown();
  }
  /// Saves a picture of the dialog for visual inspection.
  static void Save(TWinControl& dialog, const std::string& name) {
    const auto image = TDIB::CreateDIB(dialog.Width(), dialog.Height());
    PaintHostToDIB(&dialog, *image, 0, 0);
    std::filesystem::create_directories(BinDir() + "/pictures");
    image->SaveToFile(ToUtf16(BinDir() + "/pictures/" + name + "-" + std::to_string(GetParam()) + ".png"));
  }
};

}  // namespace meshlo::testing
