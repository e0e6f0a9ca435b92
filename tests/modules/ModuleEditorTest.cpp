/*
 * Opens, hides, moves and closes a module's editor through ShowEditor and the interface returned
 * by FormCallback, and checks what reaches the window. The fixture puts a factory into the global
 * CreatePluginWindow, so an opened editor gets a FakeWindow, which the tests find through
 * FakeWindow::Last. Last and Taken are static and outlive a single test, so a test that sets Taken
 * has to clear it again. Calls through the window's Callback go the other way, from the window to
 * the module.
 */
#include <gmock/gmock.h>

#include "modules/VanticPluginEditor.h"
#include "runtime/MainQueue.h"
#include "support/FakeWindow.h"
#include "support/GraphModules.h"
#include "support/ModuleOwner.h"

// The editor of a module in a window of its own.

namespace meshlo {
namespace {

class ModuleEditor : public testing::Test {
 protected:
  ModuleEditor() {
    CreatePluginWindow = []() -> std::unique_ptr<TPluginWindow> { return std::make_unique<FakeWindow>(); };
    module_ = AddHostedModule(graph_.Map, owner_, {.Info = TestPluginRecord("Gain")});
  }
  // This body runs before the members are destroyed, so the factory is already gone while the
  // graph is torn down.
  ~ModuleEditor() override { CreatePluginWindow = nullptr; }

  // Declared before graph_ and so destroyed after it, because the module in the graph was created
  // with this owner.
  ModuleOwner owner_;
  TestGraph graph_{64};
  TModularPlugin* module_ = nullptr;
};

TEST_F(ModuleEditor, ReopensWhereItWasClosed) {
  EXPECT_EQ(module_->FormCallback().GetEditorSheet(), 0);
  module_->FormCallback().SetEditorSheet(2);
  module_->ShowEditor(EditorMode::Toggle, 0, {.Anchor = 7});
  ASSERT_TRUE(FakeWindow::Last);
  EXPECT_TRUE(module_->FormCallback().IsOpen());
  EXPECT_EQ(FakeWindow::Last->Neighbor, 7u);
  EXPECT_EQ(FakeWindow::Last->Sheet, 2);
  FakeWindow::Last->SetBounds({200, 100, 500, 300});
  // Toggle destroys the open window, but the module keeps its last bounds for the next opening.
  module_->ShowEditor(EditorMode::Toggle);
  EXPECT_FALSE(FakeWindow::Last);
  EXPECT_FALSE(module_->FormCallback().IsOpen());
  module_->ShowEditor(EditorMode::Toggle);
  EXPECT_EQ(FakeWindow::Last->Place, (TRect{200, 100, 500, 300}));
  EXPECT_EQ(FakeWindow::Last->Sheet, 0) << "the page from the project is used only once";

  // The window can also be hidden without closing the editor, by the user or together with other windows.
  FakeWindow* const window = FakeWindow::Last;
  // Hiding keeps the window object, which the pointer comparison below proves, although IsOpen
  // already answers false.
  module_->FormCallback().HideWindow();
  EXPECT_FALSE(module_->FormCallback().IsOpen());
  module_->ShowEditor(EditorMode::Show, 0, {.KeepOpen = true});
  EXPECT_TRUE(window == FakeWindow::Last && window->Visible);
  module_->ShowEditor(EditorMode::Hide, 0, {.KeepOpen = true});
  EXPECT_FALSE(FakeWindow::Last);
  EXPECT_FALSE(module_->Plugin()->Editor->IsOpen);
}

TEST_F(ModuleEditor, LeavesATakenPlaceOnlyWhenTheUserOpensIt) {
  const TRect place{200, 100, 500, 300};
  module_->FormCallback().SetEditorPosition(place.Left, place.Top);
  const auto show = [&](TViewHandle anchor) {
    module_->ShowEditor(EditorMode::Show, 0, {.Anchor = anchor});
    return FakeWindow::Last->Neighbor;
  };
  // Only a taken place together with anchor 7 moves the window to its neighbour. With anchor 0 it
  // returns to the stored place even if that is taken.
  for (const bool isTaken : {false, true}) {
    for (const TViewHandle anchor : {0, 7}) {
      FakeWindow::Taken = isTaken ? place : TRect();
      EXPECT_EQ(show(anchor), isTaken ? anchor : 0) << "a project restores its windows exactly";
      EXPECT_EQ(FakeWindow::Last->Place == place, !isTaken || !anchor);
      // Hiding stores the current bounds, so the place is put back first. Taken is cleared before
      // hiding too, because an overlap that exists on closing is accepted on the next opening.
      FakeWindow::Last->Place = place;
      FakeWindow::Taken = {};
      module_->ShowEditor(EditorMode::Hide);
    }
  }
  show(7);
  FakeWindow::Taken = place;
  module_->ShowEditor(EditorMode::Hide);
  EXPECT_EQ(show(7), 0) << "it was over the other window before";
  FakeWindow::Taken = {};
}

TEST_F(ModuleEditor, ShowsThatAPluginIsMissing) {
  // Created here and not through the graph, so that the test can destroy it while its window is
  // open.
  auto missing = std::make_unique<TModularPlugin>(&graph_.Map, owner_, 50);
  missing->LoadPlaceholder(u"Lost", {});
  TPluginFormCallbackIntf& module = missing->FormCallback();
  missing->ShowEditor(EditorMode::Show);
  ASSERT_TRUE(FakeWindow::Last && FakeWindow::Last->Visible);
  EXPECT_NE(module.GetProblem(), u"");
  EXPECT_FALSE(module.HasPresets(true) || module.HasSettings() || module.PlaysSample() ||
               module.GetKeystrokePriority());
  missing.reset();
  EXPECT_FALSE(FakeWindow::Last);
}

TEST_F(ModuleEditor, HasAFixedSizeByDefault) {
  module_->ShowEditor(EditorMode::Show);
  EXPECT_EQ(module_->FormCallback().EditorSizeLimits().MinWidth, 300);
  EXPECT_EQ(module_->FormCallback().EditorSizeLimits().MaxHeight, 200);
  EXPECT_EQ(module_->FormCallback().EditorSizeStep().X, 1);
}

TEST_F(ModuleEditor, MovesIntoTheVisibleArea) {
  module_->ShowEditor(EditorMode::Show);
  // Puts x into the lower and y into the upper 32 bits. x must not be negative, or its sign bits
  // would cover y.
  const auto packed = [](std::int64_t x, std::int64_t y) { return x | y << 32; };
  FakeWindow::Last->SetBounds({750, 10, 1050, 210});
  // The window is 300 wide and ends at 1050, so it moves left by 50 and down by 10 and keeps its
  // size.
  module_->FormCallback().FitEditorToArea(packed(0, 20), packed(1000, 600));
  EXPECT_EQ(FakeWindow::Last->Place, (TRect{700, 20, 1000, 220}));
  module_->FormCallback().FitEditorToArea(packed(0, 0), packed(250, 600));
  EXPECT_EQ(FakeWindow::Last->Place, (TRect{0, 20, 250, 220})) << "cut, because the window is wider than the area";
}

TEST_F(ModuleEditor, ForwardsKeysWithoutAWindow) {
  owner_.Host.WindowRequest = [](std::int64_t request, std::int64_t, std::int64_t) {
    return std::optional<std::int64_t>(request == HostRequest::ForwardKey);
  };
  const std::int64_t key = 'S' << 16 | KeyFlag::Down | KeyFlag::Ctrl;
  EXPECT_EQ(module_->Plugin()->HostObject().HandleMessage(0, HostRequest::ForwardKey, key, 0), 1);
}

TEST_F(ModuleEditor, WrapsAroundThePresets) {
  module_->ShowEditor(EditorMode::Show);
  EXPECT_FALSE(FakeWindow::Last->Callback->HasPresets(true));
  FakeWindow::Last->Callback->StepPreset(1);
  EXPECT_EQ(module_->GetCurrentPreset(), -1);
  FakeWindow::Last->PresetName = u"before";
  module_->Plugin()->HostObject().HandleMessage(0, HostRequest::ProgramCount, 0, 5);
  MainQueue::RunQueued();
  EXPECT_EQ(FakeWindow::Last->PresetName, u"") << "an open window shows new programs";
  // No preset is selected yet (-1), so a step back wraps to the last of five, and the next step
  // forward wraps from 4 to 0.
  FakeWindow::Last->Callback->StepPreset(-1);
  EXPECT_EQ(module_->GetCurrentPreset(), 4);
  FakeWindow::Last->Callback->StepPreset(1);
  EXPECT_EQ(module_->GetCurrentPreset(), 0);
  module_->RestoreCurrentPreset(3, {});  // the programs have no names
  EXPECT_EQ(module_->GetCurrentPreset(), 3);
  // Preset 2 exists but has no name that matches, and 7 is outside 0 to 4, so the selection stays.
  module_->RestoreCurrentPreset(2, u"Hall");
  module_->RestoreCurrentPreset(7, {});
  EXPECT_EQ(module_->GetCurrentPreset(), 3) << "neither preset exists";
}

}  // namespace
}  // namespace meshlo
