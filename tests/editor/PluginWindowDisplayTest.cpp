/*
 * Opens the windows of hosted plug-ins on a real display and checks what a fake editor cannot
 * show: sizes that real editors report, painted pixels, display scaling, run loops and hints for
 * the window manager. The tests add a module to the graph, call `ShowEditor` and look up the
 * resulting window among the forms of the screen. Where the order of calls matters, they load a
 * probe plug-in whose library exports a record of the calls it received. Modules have to be
 * removed before such a library is freed.
 */
#include <gtest/gtest.h>

#include "bindings/DynamicLibrary.h"
#include "editor/WrapperPluginForm.h"
#include "editor/WrapperWindow.h"
#include "hosting/PluginKinds.h"
#include "modules/VanticPluginEditor.h"
#include "plugins/Vst2Probe/Vst2Probe.h"
#include "plugins/Vst3Probe/Vst3Probe.h"
#include "support/DisplayFixture.h"
#include "support/GraphModules.h"
#include "support/HomeFolder.h"
#include "support/ModuleOwner.h"
#include "support/Paths.h"
#include "support/ToolkitFixture.h"
#include "support/Wrapper.h"

// Windows of modules with installed plug-ins, on a display.

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class InstalledPluginWindow : public Displayed<ToolkitTest> {
 protected:
  void SetUp() override {
    Displayed::SetUp();
    // `Form` stays null if the base class has not set up a display. `TearDown` checks the same, so
    // that it undoes only what was done.
    if (!Form) return;
    UseBuiltWrapper();
    // Modules create their windows through this global hook, so it is cleared again after each
    // test.
    CreatePluginWindow = CreateWrapperWindow;
  }
  void TearDown() override {
    if (!Form) return;
    CreatePluginWindow = nullptr;
    Settle();
    Displayed::TearDown();
  }

  TModularPlugin& Add(std::int32_t kind, const char16_t* path) {
    return *AddHostedModule(graph_.Map, owner_, {.Info = MakePluginRecord(kind, u"Plug-in", path)});
  }
  // A closed form can stay in the list of the screen until its deletion is processed, so released
  // ones are left out.
  static std::vector<TWrapperPluginForm*> Windows() {
    std::vector<TWrapperPluginForm*> windows;
    for (TCustomForm* form : Screen->CustomForms()) {
      auto* const window = dynamic_cast<TWrapperPluginForm*>(form);
      if (window && !window->Released()) windows.push_back(window);
    }
    return windows;
  }

  // The graph is declared last and therefore destroyed first, while the owner passed along with
  // its modules still exists.
  HomeFolder home_;
  ModuleOwner owner_;
  TestGraph graph_;
};

}  // namespace

TEST_F(InstalledPluginWindow, ShowsEditorsOfBothFormats) {
  TModularPlugin& vst2 = Add(PluginKind::Vst2Effect, u"/usr/lib/vst/ZaMaximX2-vst.so");
  TModularPlugin& vst3 = Add(PluginKind::Vst3Effect, u"/usr/lib/vst3/ZamComp.vst3");
  vst2.ShowEditor(EditorMode::Show);
  vst3.ShowEditor(EditorMode::Show);
  ASSERT_EQ(Windows().size(), 2u);
  const auto showsEditor = [](const TWrapperPluginForm& window, int width, int height) {
    return window.EditorArea->Width() == width && window.EditorArea->Height() == height &&
           window.PluginSheet->Width() == width && window.PluginSheet->Height() == height;
  };
  // The order of the windows is not fixed, so a window with the given size is searched for. Both
  // the area of the editor and the sheet around it must have that size.
  const auto find = [&](int width, int height) {
    const auto windows = Windows();
    return std::ranges::any_of(windows, [&](const auto* window) { return showsEditor(*window, width, height); });
  };
  // The editors may reach their final size only after events have been processed, so the sizes are
  // awaited instead of checked once.
  EXPECT_TRUE(RunUntil([&] { return find(561, 107) && find(800, 107); }));

  // As when a project is loaded: the module gets another plug-in, and other modules are removed.
  const std::uint32_t black = 0;
  EXPECT_TRUE(RunUntil([&] {
    const TWrapperPluginForm& window = *Windows().front();
    const TPoint middle = window.EditorArea->ClientToScreen({window.EditorArea->Width() / 4, 50});
    return ScreenPixel(middle.X, middle.Y) != black;
  })) << "nothing is painted";
  // Loading another plug-in into the module closes its window, so only that of the second module
  // remains.
  vst2.Load({.Info = MakePluginRecord(PluginKind::Vst3Effect, u"ZamVerb", u"/usr/lib/vst3/ZamVerb.vst3")});
  EXPECT_TRUE(vst2.Loaded());
  EXPECT_EQ(Windows().size(), 1u);
  graph_.Map.RemoveModule(&vst3);
  EXPECT_TRUE(Windows().empty());
  vst2.ShowEditor(EditorMode::Show);
  ASSERT_EQ(Windows().size(), 1u);
  Windows().front()->Close();
  // Closing the window by hand must reach both the module and the editor, or the next `ShowEditor`
  // would take the editor for open.
  EXPECT_FALSE(vst2.FormCallback().IsOpen());
  EXPECT_FALSE(vst2.Plugin()->Editor->IsOpen);
  vst2.ShowEditor(EditorMode::Show);
  EXPECT_TRUE(vst2.Plugin()->Editor->IsOpen);
  EXPECT_FALSE(vst2.Disabled());
  graph_.Map.RemoveModule(&vst2);
  EXPECT_TRUE(Windows().empty());
}

TEST_F(InstalledPluginWindow, ShowsEditorsAtTheScaleOfTheDisplay) {
  // The variable must be set before the modules below are loaded and open their editors.
  setenv("QT_SCALE_FACTOR", "2", 1);
  const auto widthOf = [this](std::int32_t kind, const char16_t* path) {
    TModularPlugin& module = Add(kind, path);
    module.ShowEditor(EditorMode::Show);
    // A missing window gives 0, which fails the comparison instead of reading from an empty list.
    const int width = Windows().empty() ? 0 : Windows().front()->EditorArea->Width();
    graph_.Map.RemoveModule(&module);
    return width;
  };
  EXPECT_EQ(widthOf(PluginKind::Vst2Effect, u"/usr/lib/vst/ZaMaximX2-vst.so"), 2 * 561);

  const String path = ToUtf16(TestPluginsDir() + "/Vst3Probe.so");
  // The test holds the library itself, so the probe and the calls it recorded stay valid after
  // `widthOf` has removed the module.
  const LibraryHandle library = LoadLibrary(path);
  Vst3Probe& probe = *Entry<GetVst3Probe>(library, "GetProbe")();
  // The probe applies the scale either before or while it is attached. In both cases the window
  // must be twice as wide as the view, 600 for 300, and the scale must not be applied twice.
  for (const bool isLate : {false, true}) {
    probe = {};
    probe.ViewWidth = 300;
    probe.IsScaledWhenAttached = isLate;
    // The calls are not cleared between the two windows, so the expected count equals the number
    // of windows opened so far.
    for (const int windows : {1, 2}) {
      EXPECT_EQ(widthOf(PluginKind::Vst3Effect, path.c_str()), 2 * 300);
      EXPECT_EQ(std::ranges::count(probe.Calls, isLate ? "attached" : "attached with scale"), windows);
    }
    EXPECT_EQ(std::ranges::count(probe.Calls, "scale without frame"), 0);
    EXPECT_EQ(std::ranges::count(probe.Calls, isLate ? "removed" : "removed with scale"), 2)
        << "views that remember their size would grow";
  }
  probe = {};
  probe.ViewWidth = 300;
  // A view may report no size when it is attached. The window must still end up with the width of
  // 300, scaled once.
  probe.HasNoSizeWhenAttached = true;
  EXPECT_EQ(widthOf(PluginKind::Vst3Effect, path.c_str()), 2 * 300);
  FreeLibrary(library);
}

TEST_F(InstalledPluginWindow, HasItsOwnRunLoop) {
  const String path = ToUtf16(TestPluginsDir() + "/Vst3Probe.so");
  const LibraryHandle library = LoadLibrary(path);
  Vst3Probe& probe = *Entry<GetVst3Probe>(library, "GetProbe")();
  probe = {};
  probe.ViewWidth = 300;
  // Both modules use the same plug-in, so they share one probe, which records the run loop given
  // to each editor.
  for (int i = 0; i < 2; ++i) Add(PluginKind::Vst3Effect, path.c_str()).ShowEditor(EditorMode::Show);
  ASSERT_EQ(probe.RunLoops.size(), 2u);
  EXPECT_NE(probe.RunLoops[0], probe.RunLoops[1]) << "otherwise, some plug-ins stop all windows when one is closed";
  // The editors run code of the library, so they have to go before it is freed.
  graph_.Map.ClearModules();
  FreeLibrary(library);
}

TEST_F(InstalledPluginWindow, KeepsItsPlaceWhenHiddenWhileRolledUp) {
  TModularPlugin& module = Add(PluginKind::Vst2Effect, u"/usr/lib/vst/ZaMaximX2-vst.so");
  module.ShowEditor(EditorMode::Show);
  ASSERT_EQ(Windows().size(), 1u);
  TWrapperPluginForm& form = *Windows().front();
  form.SetBounds(200, 150, form.Width(), form.Height());
  form.SetRolledUp(true, true);
  const TRect before = form.BoundsRect();
  // Rolling up moves the left edge to the right, so a place restored from the normal size would
  // differ from the rolled-up one.
  EXPECT_GT(before.Left, 200);
  // Hiding through the module and closing the form are separate paths. The same form is used after
  // both, so neither may delete it.
  for (const bool closes : {false, true}) {
    closes ? form.Close() : module.FormCallback().HideWindow();
    module.ShowEditor(EditorMode::Show);
    EXPECT_EQ(form.BoundsRect(), before) << closes;
  }
  graph_.Map.RemoveModule(&module);
}

TEST_F(InstalledPluginWindow, ReportsAFixedSizeToTheWindowManager) {
  TModularPlugin& module = Add(PluginKind::Vst2Effect, u"/usr/lib/vst/ZaMaximX2-vst.so");
  module.ShowEditor(EditorMode::Show);
  ASSERT_EQ(Windows().size(), 1u);
  TWrapperPluginForm& form = *Windows().front();
  for (const bool rolledUp : {false, true, false}) {
    form.SetRolledUp(rolledUp);
    EXPECT_EQ(form.Height() < 40, rolledUp);
    // The window manager learns of the change with a delay, so its value is awaited. A minimum
    // height equal to the current height keeps the user from making the window smaller.
    EXPECT_TRUE(RunUntil([&] { return MinHeightOfWindow(form.Left() + 5, form.Top() + 5) == form.Height(); }));
  }
  graph_.Map.RemoveModule(&module);
}

TEST_F(InstalledPluginWindow, CallsItsEditorBeforeItCanBeClosed) {
  const String path = ToUtf16(TestPluginsDir() + "/Vst2Probe.so");
  const LibraryHandle library = LoadLibrary(path);
  Vst2Probe& probe = *Entry<GetVst2Probe>(library, "GetProbe")();
  probe = {};
  probe.HasEditor = true;
  TModularPlugin& module = Add(PluginKind::Vst2Effect, path.c_str());
  module.ShowEditor(EditorMode::Show);
  ASSERT_EQ(Windows().size(), 1u);
  // No events are processed between showing and closing, so the idle call has to come from these
  // two steps themselves.
  Windows().front()->Close();
  const auto calls = [&](int opcode) { return std::ranges::count(probe.Calls, Vst2Call(opcode, 0, 0)); };
  EXPECT_GT(calls(vst2::effEditIdle), 0) << "some editors crash if they are closed without it";
  EXPECT_EQ(calls(vst2::effEditClose), 1);

  // Earlier calls are cleared, so the count below covers only this window. The one idle call is
  // the one that crashes, and closing must not add another.
  probe.CrashWhenIdle = true;
  probe.Calls.clear();
  module.ShowEditor(EditorMode::Show);
  Windows().front()->Close();
  EXPECT_EQ(calls(vst2::effEditIdle), 1) << "after the crash, another call could deadlock";
  graph_.Map.RemoveModule(&module);
  FreeLibrary(library);
}
