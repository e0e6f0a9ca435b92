/*
 * Opens plug-in editors in windows and checks their sizes, painting, keys, timers and what remains
 * usable after a crash. The base fixture sets the wrapper's paths and holds a recording host;
 * tests built on it open installed plug-ins, directly through TVanticPlugin or through a hosted
 * module. ProbeEditor loads a probe module instead, whose shared Vst3Probe structure lets a test
 * choose its behaviour, read the calls it received and reach its host. Plug-ins have to be deleted
 * before the library that contains their probe is freed. As much of this happens in the event
 * loop, tests often wait for a condition with RunUntil.
 */
#include <gmock/gmock.h>

#include <array>
#include <filesystem>
#include <set>
#include <stdexcept>
#include <thread>

#include "bindings/DynamicLibrary.h"
#include "bundle/CocoaFixture.h"
#include "hosting/GenericPlugin.h"
#include "hosting/PluginKinds.h"
#include "modules/NativeHost.h"
#include "modules/VanticPluginEditor.h"
#include "plugins/Vst2Probe/Vst2Probe.h"
#include "plugins/Vst3Probe/Vst3Probe.h"
#include "runtime/MainQueue.h"
#include "support/DisplayFixture.h"
#include "support/GraphModules.h"
#include "support/HomeFolder.h"
#include "support/ModuleOwner.h"
#include "vst/FourCC.h"
#include "vst/Vst3Objects.h"
#include "window/WindowApi.h"

// Editors of installed plug-ins in real windows. Each plug-in runs inside the wrapper, as in a module.

namespace meshlo {
namespace {

// One installed plug-in and the size that its editor must have. Name becomes part of the test's
// name, so it must be unique and consist of letters, digits or underscores.
struct EditorCase {
  const char* Name;
  std::int32_t Kind;
  std::string Path;
  int Width;
  int Height;
};

// GoogleTest finds this function by argument-dependent lookup and prints the name instead of the
// bytes of the structure.
void PrintTo(const EditorCase& editor, std::ostream* stream) { *stream << editor.Name; }

/// A window with an empty view, in which an editor can open.
class EditorPlace {
 public:
  // The window's rectangle gives its edges: from 20 to 1220 makes 1200, the width of the view.
  // OpensAtFullSize reads screen pixels from the same origin.
  explicit EditorPlace(BridgeHandle app)
      : window_(app, {20, 20, 1220, 720}), view_(Cocoa.QNControlCreateEmptyNSView(app, {0, 0, 1200, 700})) {
    window_.Show();
    Cocoa.QNControlSetParent(view_, window_.Root, nullptr);
  }
  TViewHandle View() const { return reinterpret_cast<TViewHandle>(view_); }

 private:
  testing::TestWindow window_;
  BridgeHandle view_;
};

class EditorTest : public testing::Displayed<testing::CocoaTest> {
 protected:
  void SetUp() override {
    // The wrapper has the same file name in two folders, one for effects and one for generators.
    const String file = u"/Vantic Wrapper/Vantic Wrapper_x64.dylib";
    SetVanticWrapperPaths(ToUtf16(PluginsDir()) + u"/Effects" + file, ToUtf16(PluginsDir()) + u"/Generators" + file);
    Displayed::SetUp();
  }

  HomeFolder home_;
  // Plug-ins get a pointer to this owner, so they have to be deleted before the fixture is.
  test::RecordingOwner host_;
  test::RecordingModule module_;
};

// Runs its tests once for each entry of Cases. The alias after it gives a test outside that table
// a suite name of its own with the same fixture.
class Editor : public EditorTest, public ::testing::WithParamInterface<EditorCase> {};
using InstalledEditors = EditorTest;

TEST_P(Editor, OpensAtFullSize) {
  const EditorCase& expected = GetParam();
  // Declared before the plug-in, so that the view outlives the editor in it.
  const EditorPlace place(app_);

  const auto plugin = TVanticPlugin::CreateVanticPlugin(
      &host_, MakePluginRecord(expected.Kind, ToUtf16(expected.Name), ToUtf16(expected.Path)), THostSettings(),
      module_);
  ASSERT_TRUE(plugin);
  TVanticPluginEditor& editor = *plugin->Editor;
  for (int round = 0; round < 2; ++round) {  // the second time, the editor is opened again after it was closed
    editor.Open(place.View(), 0, 0);
    EXPECT_TRUE(editor.IsOpen);
    // Gives the plug-in time, then checks the size and takes a sample every 16 pixels. More than
    // three colors are needed, because an area that has not been painted would be plainer.
    const auto isPainted = [&] {
      plugin->Idle();
      editor.RefreshBounds();
      std::set<std::uint32_t> colors;
      for (int x = 0; x < editor.Width; x += 16) {
        for (int y = 0; y < editor.Height; y += 16) colors.insert(ScreenPixel(20 + x, 20 + y));
      }
      return editor.Width == expected.Width && editor.Height == expected.Height && colors.size() > 3;
    };
    EXPECT_TRUE(RunUntil(isPainted)) << editor.Width << " x " << editor.Height;
    int width = 200, height = 150;  // smaller than the editor can become
    // SetBounds takes variables because it can change them, as in NegotiatesItsSizeWithTheHost.
    // The editor has to return to its full size afterwards.
    editor.SetBounds(0, 0, width, height);
    EXPECT_TRUE(RunUntil(isPainted)) << editor.Width << " x " << editor.Height;
    // An X11 error just before closing must not count as a failure of the plug-in; Failures is
    // checked at the end.
    MakeX11Error();
    editor.Close();
    EXPECT_FALSE(editor.IsOpen);
  }
  EXPECT_TRUE(host_.Failures.empty());
}

TEST_F(InstalledEditors, ReplaceEachOther) {
  testing::TestWindow window(app_, {20, 20, 1220, 720});
  window.Show();
  const auto load = [&](std::int32_t kind, const char16_t* path) {
    return TVanticPlugin::CreateVanticPlugin(&host_, MakePluginRecord(kind, u"Plug-in", path), THostSettings(),
                                             module_);
  };
  const auto first = load(PluginKind::Vst3Effect, u"/usr/lib/vst3/ZamComp.vst3");
  const auto second = load(PluginKind::Vst2Effect, u"/usr/lib/vst/ZaMaximX2-vst.so");
  ASSERT_TRUE(first && second);
  TVanticPluginEditor& editor = *first->Editor;
  editor.Open(reinterpret_cast<TViewHandle>(window.Root), 0, 0);
  EXPECT_EQ(editor.Width, 800);
  TMemoryStream state;
  second->SaveRestoreState(state, true);
  // Rewinds, so that the first wrapper reads what the second has written. That state belongs to
  // another plug-in, which takes the place of ZamComp while the editor stays open.
  state.SetPosition(0);
  first->SaveRestoreState(state, false);
  first->Idle();
  // The width changes from 800 to 561, the widths of these two plug-ins in Cases, without another
  // call to Open.
  EXPECT_EQ(editor.Width, 561);
}

/// Hosts the probe plug-in. The tests call the probe's host as the plug-in would.
class ProbeEditor : public EditorTest {
 protected:
  // Loads the module for the test as well, which gives access to the probe structure that the
  // plug-in uses and keeps it valid after plugin_ is deleted. The structure is reset before
  // LoadProbe, because loading sets the Handler that is read afterwards.
  void SetUp() override {
    EditorTest::SetUp();
    library_ = LoadLibrary(path_);
    probe_ = Entry<GetVst3Probe>(library_, "GetProbe")();
    *probe_ = {};
    plugin_ = LoadProbe(path_);
    ASSERT_TRUE(plugin_);
    // PluginRef takes over a reference, as it does with the result of createContextMenu, so one is
    // added for it here. The handler then stays alive when a test deletes plugin_.
    probe_->Handler->addRef();
    hostOfProbe_ = PluginRef(probe_->Handler);
  }
  std::unique_ptr<TVanticPlugin> LoadProbe(StringView path) {
    return TVanticPlugin::CreateVanticPlugin(&host_, MakePluginRecord(PluginKind::Vst3Effect, u"Probe", path),
                                             THostSettings(), module_);
  }
  // The order matters: first the reference to the handler, then the plug-in, and last the library
  // with its code and the probe structure.
  void TearDown() override {
    hostOfProbe_.Reset();
    plugin_.reset();
    FreeLibrary(library_);
    EditorTest::TearDown();
  }

  const String path_ = ToUtf16(TestPluginsDir() + "/Vst3Probe.so");
  LibraryHandle library_ = nullptr;
  Vst3Probe* probe_ = nullptr;
  std::unique_ptr<TVanticPlugin> plugin_;
  PluginRef<vst3::IComponentHandler> hostOfProbe_;
};

TEST_F(ProbeEditor, ReceivesTheKeyOfACommand) {
  testing::TestWindow window(app_, {20, 20, 620, 420});
  window.Show();
  probe_->ViewWidth = 100;
  plugin_->Editor->Open(reinterpret_cast<TViewHandle>(window.Root), 0, 0);
  // Drops the calls that were made while the editor opened.
  probe_->Calls.clear();
  EXPECT_TRUE(plugin_->KeyDown({.Key = 'V', .Shift = ssCtrl, .Character = u'v'}));
  // 118 is the character 'v', and 4 is the command modifier of VST 3, which Ctrl is translated to.
  EXPECT_THAT(probe_->Calls, ::testing::ElementsAre("key 118 166 4"));
}

TEST_F(ProbeEditor, LimitsSizeRequestsThatAreMadeWhileItIsResized) {
  testing::TestWindow window(app_, {20, 20, 620, 420});
  window.Show();
  probe_->ViewWidth = 100;
  plugin_->Editor->Open(reinterpret_cast<TViewHandle>(window.Root), 0, 0);
  // The object that serves the view as its run loop is its frame, too.
  const auto frame = QueryInterface<vst3::IPlugFrame>(probe_->RunLoops.back());
  const auto request = [&](std::int32_t width) {
    vst3::ViewRect size{0, 0, width, 50};
    return frame->resizeView(nullptr, &size) == vst3::kResultOk;
  };
  std::vector<std::int32_t> widths;  // received by the view
  // Makes one request from outside and lets `then` react inside OnSize, so that further requests
  // arrive while the first is in progress. In the end, the window must have the last width that
  // the view received.
  const auto resize = [&](std::int32_t width, const std::function<void(std::int32_t)>& then) {
    // `then` is copied, because OnSize stays set after this call has returned.
    probe_->OnSize = [&, then](vst3::ViewRect size) {
      widths.push_back(size.right);
      then(size.right);
    };
    widths.clear();
    EXPECT_TRUE(request(width));
    EXPECT_EQ(GetVstWindowSize(reinterpret_cast<VstWindow>(plugin_->Editor->GetViewHandle())).X, widths.back());
  };
  // The second pass shows that the limit applies to one outer request and starts anew with the
  // next.
  for (int i = 0; i < 2; ++i) {
    // 205 is not a multiple of 10, so the view asks for 205 / 10 * 10 = 200. At 200 it makes no
    // further request.
    resize(205, [&](std::int32_t width) { EXPECT_TRUE(width % 10 == 0 || request(width / 10 * 10)); });
    EXPECT_THAT(widths, ::testing::ElementsAre(205, 200)) << "the view has corrected its size";
    // This view asks for one more each time and would never stop. After 300, three more sizes get
    // through, and the request for 304 does not reach the view.
    resize(300, [&](std::int32_t width) { request(width + 1); });
    EXPECT_THAT(widths, ::testing::ElementsAre(300, 301, 302, 303));
  }
}

TEST_F(ProbeEditor, ClosesItsMenuWithItsPlugin) {
  const vst3::ParamID level = Vst3Probe::Level;
  // This is not a view, so the host must not call it.
  auto* anyView = reinterpret_cast<vst3::IPlugView*>(this);
  const PluginRef<vst3::IContextMenu> menu(
      hostOfProbe_.Query<vst3::IComponentHandler3>()->createContextMenu(anyView, &level));
  const BridgeHandle timer = Cocoa.QNTimerCreate(100);
  {
    // The inner scope ends the log before its timer is disposed of.
    testing::EventLog whileOpen(timer);
    // The timer fires after 100 ms, while popup is still waiting for the menu. Deleting the
    // plug-in has to close the menu, or popup would not return.
    whileOpen.Then = [&](TEventData&) { plugin_.reset(); };
    menu->popup(0, 0);
  }
  Cocoa.QNObjectDispose(timer);
  EXPECT_FALSE(plugin_);
}

// A timer handler whose action is set by the test. Its reference count also shows whether the host
// still holds it.
struct TimerHandler : Vst3Object<vst3::ITimerHandler> {
  std::function<void()> Then;
  void onTimer() override { Then(); }
};

TEST_F(ProbeEditor, MakesNoCallsToAPluginRemovedInItsOwnCallback) {
  const auto handler = MakeVst3Object<TimerHandler>();
  handler->Then = [&] {
    // Cleared first, so that whatever is recorded afterwards comes from the deletion.
    probe_->Calls.clear();
    plugin_.reset();
  };
  hostOfProbe_.Query<vst3::IRunLoop>()->registerTimer(handler.get(), 1);
  EXPECT_TRUE(RunUntil([&] { return !plugin_; }));
  EXPECT_TRUE(probe_->Calls.empty());  // the plug-in has not returned from its handler yet
}

TEST_F(ProbeEditor, RunsTheTimersOfAModuleUntilItsLastPluginIsDeleted) {
  int calls = 0;
  const auto handler = MakeVst3Object<TimerHandler>();
  handler->Then = [&] { ++calls; };
  const auto runs = [&] {
    // Starts again at 0, so that calls from before a deletion do not pass for new ones.
    calls = 0;
    return RunUntil([&] { return calls > 0; });
  };
  const TemporaryFolder folder;
  const String link = folder.File(u"Link.so");
  // The link gives the module a second path. The loader recognizes the same file, so both plug-ins
  // share one module, and its timers must last as long as either of them.
  std::filesystem::create_symlink(ToUtf8(path_), ToUtf8(link));
  auto second = LoadProbe(link);
  const auto runLoop = QueryInterface<vst3::IRunLoop>(probe_->Context);
  ASSERT_TRUE(runLoop);
  // The join makes sure that the registration has been queued before Idle runs.
  std::thread([&] { runLoop->registerTimer(handler.get(), 1); }).join();
  plugin_->Idle();  // runs what other threads have queued for the main thread
  EXPECT_TRUE(runs());
  second.reset();
  EXPECT_TRUE(runs());
  plugin_.reset();
  // addRef returns the new count: the test's own reference and this one make 2, so the host holds
  // none.
  EXPECT_EQ(handler->addRef(), 2u) << "the module has been released, but its handler has not";
  handler->release();
  // With no plug-in left, the run loop refuses new timers.
  EXPECT_NE(runLoop->registerTimer(handler.get(), 1), vst3::kResultOk);
}

TEST_F(ProbeEditor, RemovesForgottenTimersWithTheLastWindowOfAModule) {
  testing::TestWindow window(app_, {20, 20, 620, 420});
  window.Show();
  int calls = 0;
  const auto handler = MakeVst3Object<TimerHandler>();
  handler->Then = [&] { ++calls; };
  probe_->ViewWidth = 100;
  const auto second = LoadProbe(path_);
  second->Editor->Open(reinterpret_cast<TViewHandle>(window.Root), 0, 0);
  plugin_->Editor->Open(reinterpret_cast<TViewHandle>(window.Root), 0, 0);
  ASSERT_EQ(probe_->RunLoops.size(), 2u);
  // This run loop comes from the window that was opened last and is closed first. The timer must
  // survive that, and then go with the other window, although both plug-ins still exist.
  probe_->RunLoops.back()->registerTimer(handler.get(), 1);
  plugin_->Editor->Close();
  calls = 0;
  EXPECT_TRUE(RunUntil([&] { return calls > 0; })) << "the other window may need the timer";
  second->Editor->Close();
  EXPECT_EQ(handler->addRef(), 2u) << "the handler has not been released";
  handler->release();
}

TEST_F(ProbeEditor, KeepsAWindowOfAModuleMadeWithVstguiUntilTheProcessExits) {
  const String path = ToUtf16(TestPluginsDir() + "/Vst3VstguiProbe.so");
  const LibraryHandle library = LoadLibrary(path);
  // Static, so that the exit handler, which cannot have captures, can use it.
  static Vst3Probe& probe = *Entry<GetVst3Probe>(library, "GetProbe")();
  probe = {};
  probe.ViewWidth = 100;
  const auto count = [](const char* call) { return std::ranges::count(probe.Calls, call); };
  // Exit handlers run in reverse order, so this one runs after the window has been closed.
  std::atexit([] {
    // Three windows are attached in this test, so by now the third must have been removed, too.
    if (std::ranges::count(probe.Calls, "removed") == 3 && probe.LiveObjects == 0) return;
    std::fputs("The module's static objects are deleted while its window still uses them.\n", stderr);
    // The results have already been reported, so the exit code has to show the failure. An exit
    // handler must not call std::exit again.
    std::_Exit(EXIT_FAILURE);
  });
  testing::TestWindow window(app_, {20, 20, 620, 420});
  window.Show();
  // The exit handler has to be registered before these plug-ins are loaded, so that handlers added
  // from here on run before it. Each plug-in is a temporary, deleted at the end of the statement
  // with its editor still open.
  for (int i = 0; i < 2; ++i) {
    LoadProbe(path)->Editor->Open(reinterpret_cast<TViewHandle>(window.Root), 0, 0);
  }
  EXPECT_EQ(count("attached"), 3);
  // Three attached and two removed leave one window open.
  EXPECT_EQ(count("removed"), 2);

  // The plug-ins are deleted, but the remaining window still needs its run loop.
  int calls = 0;
  const auto handler = MakeVst3Object<TimerHandler>();
  handler->Then = [&] { ++calls; };
  probe.RunLoops[1]->registerTimer(handler.get(), 1);
  EXPECT_TRUE(RunUntil([&] { return calls > 0; }));
  // The window outlives the test, so a timer left behind would write to `calls` after its
  // lifetime.
  probe.RunLoops[1]->unregisterTimer(handler.get());
  FreeLibrary(library);
}

TEST_F(ProbeEditor, MakesNoCallsToTheWindowsOfAModuleAfterOneHasCrashed) {
  testing::TestWindow window(app_, {20, 20, 620, 420});
  window.Show();
  const auto opens = [&](TVanticPlugin& plugin) {
    plugin.Editor->Open(reinterpret_cast<TViewHandle>(window.Root), 0, 0);
    return plugin.Editor->IsOpen;
  };
  probe_->ViewWidth = 100;
  auto second = LoadProbe(path_);
  EXPECT_TRUE(opens(*second));
  // The setting is shared by the plug-ins of the module, so it is taken back as soon as the crash
  // has happened.
  probe_->Attach = Vst3Probe::Crash;
  EXPECT_FALSE(opens(*plugin_));
  probe_->Attach = Vst3Probe::None;
  // The crash is reported later, here through the Idle call of the plug-in that has not crashed.
  EXPECT_TRUE(RunUntil([&] {
    second->Idle();
    return !host_.MessageBoxes.empty();
  }));
  probe_->Calls.clear();
  // This window did not crash, but it belongs to the same module. Closing it makes no call, and it
  // cannot be opened again.
  second->Editor->Close();
  EXPECT_FALSE(opens(*second));
  EXPECT_TRUE(probe_->Calls.empty()) << "the module may wait forever for a lock";
  second->SetActive(true);
  EXPECT_FALSE(probe_->Calls.empty()) << "the plug-in continues to play";
  probe_->Calls.clear();
  // Deleting the plug-in makes no call either, although SetActive still did.
  second.reset();
  EXPECT_TRUE(probe_->Calls.empty());
}

TEST_F(ProbeEditor, RunsTheTimersOfAModuleUntilAllItsPluginsHaveFailed) {
  int calls = 0;
  const auto handler = MakeVst3Object<TimerHandler>();
  handler->Then = [&] { ++calls; };
  hostOfProbe_.Query<vst3::IRunLoop>()->registerTimer(handler.get(), 1);
  const auto second = LoadProbe(path_);
  // Makes a plug-in crash while it processes audio. The eight buses share one buffer for input and
  // output, and its 128 floats hold 64 frames of two channels. The count is reset last, so that it
  // shows timer calls made after the crash.
  const auto crash = [&](TVanticPlugin& plugin) {
    std::array<float, 128> buffer{};
    std::array<float*, 8> buses;
    buses.fill(buffer.data());
    probe_->CrashInProcess = true;
    plugin.SetActive(true);
    EXPECT_THROW(plugin.Process(buses.data(), buses.data(), 64), EForeignCode);
    calls = 0;
  };
  crash(*plugin_);
  // The timer was registered through the plug-in that has just failed, but the second one still
  // keeps the module in use.
  EXPECT_TRUE(RunUntil([&] { return calls > 0; }));
  crash(*second);
  // 50 ms are many intervals of this 1 ms timer, so a count of 0 shows that it has stopped.
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(50);
  RunUntil([&] { return std::chrono::steady_clock::now() > end; });
  EXPECT_EQ(calls, 0);
}

TEST_F(ProbeEditor, ReportsACrashInAWindowWithoutDisablingAPlugin) {
  const auto handler = MakeVst3Object<TimerHandler>();
  // An exception that leaves the handler is treated as a crash of the module.
  handler->Then = [] { throw std::runtime_error("Broken"); };
  hostOfProbe_.Query<vst3::IRunLoop>()->registerTimer(handler.get(), 1);
  EXPECT_TRUE(RunUntil([&] {
    plugin_->Idle();
    return !host_.MessageBoxes.empty();
  }));
  // The message has the name of the module's file, not the "Probe" of the plug-in record.
  EXPECT_THAT(host_.MessageBoxes.front(), ::testing::HasSubstr("The plugin \"Vst3Probe\" crashed"));
  EXPECT_TRUE(host_.Failures.empty());
  probe_->Calls.clear();
  plugin_->SetActive(true);
  EXPECT_FALSE(probe_->Calls.empty());
}

TEST_F(EditorTest, ReceivesKeysAndWheelFromItsModule) {
  const String path = ToUtf16(TestPluginsDir() + "/Vst2Probe.so");
  const LibraryHandle library = LoadLibrary(path);
  Vst2Probe& probe = *Entry<GetVst2Probe>(library, "GetProbe")();
  probe = {};
  probe.HasEditor = true;
  {
    // The inner scope deletes the module and its window before the library with their probe is
    // freed.
    const EditorPlace place(app_);
    ModuleOwner owner;
    TestGraph graph;
    TLoadPluginRec request;
    request.Info = MakePluginRecord(PluginKind::Vst2Effect, u"Probe", path);
    TModularPlugin* const module = AddHostedModule(graph.Map, owner, request);
    ASSERT_TRUE(module);
    EXPECT_FALSE(module->ForwardKeyEvent(true, 'A', 0));  // the editor is closed
    module->ShowEditor(EditorMode::Show, place.View());
    probe.Calls.clear();
    EXPECT_TRUE(module->ForwardKeyEvent(true, 'A', 0));
    EXPECT_TRUE(module->ForwardKeyEvent(false, 116, 0));  // F5
    // This is shared state, so it is set back after the key; otherwise later keys would see the
    // character, too.
    GlobalState().KeyChar = U'1';
    EXPECT_TRUE(module->ForwardKeyEvent(true, VK_NUMPAD0 + 1, 0));
    GlobalState().KeyChar = 0;
    module->ForwardMouseWheel(0, 0, 120, 0);
    // Idle calls come at times that the test does not control, so they are left out of the
    // comparison.
    std::erase(probe.Calls, Vst2Call(vst2::effIdle, 0, 0));
    // The letter arrives in lower case, without a virtual key. 44 and 25 are the VST 2 codes of F5
    // and of 1 on the numeric keypad.
    EXPECT_THAT(probe.Calls,
                ::testing::ElementsAre(Vst2Call(vst2::effEditKeyDown, 'a', 0), Vst2Call(vst2::effEditKeyUp, 116, 44),
                                       Vst2Call(vst2::effEditKeyDown, '1', 25),
                                       Vst2Call(vst2::effVendorSpecific, FourCCToInt("stCA"), FourCCToInt("Whee"))));

    // The plug-in claims to use every key, and yet the host receives the shortcut for saving.
    bool saved = false;
    owner.Host.WindowRequest = [&](std::int64_t request, std::int64_t index, std::int64_t) {
      // The index holds the key above bit 16 and the flags below it. The host answers 1 when
      // Ctrl+S goes down and 0 otherwise, so C goes on to the plug-in and S does not.
      saved = request == HostRequest::ForwardKey && index == ('S' << 16 | KeyFlag::Down | KeyFlag::Ctrl);
      return std::optional<std::int64_t>(saved);
    };
    probe.Calls.clear();
    for (const int key : {'C', 'S'}) EXPECT_TRUE(module->FormCallback().OfferKey(true, key, ssCtrl, 0));
    EXPECT_TRUE(saved);
    std::erase(probe.Calls, Vst2Call(vst2::effIdle, 0, 0));
    EXPECT_THAT(probe.Calls, ::testing::ElementsAre(Vst2Call(vst2::effEditKeyDown, 'c', 0)));
  }
  FreeLibrary(library);
}

TEST_F(EditorTest, NegotiatesItsSizeWithTheHost) {
  testing::TestWindow window(app_, {20, 20, 820, 420});
  window.Show();
  TGenericPlugin plugin(&host_, MakePluginRecord(PluginKind::AudioUnitEffect, u"Level", u""), THostSettings(),
                        ToUtf16(TestPluginFile("Generic")));
  TBaseAudioPluginEditor& editor = *plugin.Editor;
  editor.Open(reinterpret_cast<TViewHandle>(window.Root), 0, 0);
  ASSERT_TRUE(editor.IsOpen);
  const auto size = [&] { return GetVstWindowSize(reinterpret_cast<VstWindow>(editor.GetViewHandle())); };
  EXPECT_EQ(size(), (TPoint{300, 150}));
  int width = 500, height = 400;
  // The host proposes 500 x 400. The editor keeps the ratio of 300 x 150, so the height comes back
  // as 500 / 2 = 250.
  editor.SetBounds(0, 0, width, height);
  EXPECT_EQ(height, 250);
  EXPECT_EQ(size(), (TPoint{500, 250}));
}

TEST_F(EditorTest, ReceivesIdleCallsWhileItIsOpen) {
  const EditorPlace place(app_);
  TGenericPlugin plugin(&host_, MakePluginRecord(PluginKind::AudioUnitEffect, u"Level", u""), THostSettings(),
                        ToUtf16(TestPluginFile("Generic")));
  plugin.Editor->Open(place.View(), 0, 0);
  plugin.Idle();
  plugin.Editor->Close();
  plugin.Idle();
  // Idle ran twice, but the plug-in received one pair of calls, since its editor was closed the
  // second time.
  EXPECT_THAT(host_.Hints, ::testing::ElementsAre("Idle", "AfterIdle"));
}

/// Opens the editor through the module, inside a view of the owner.
TEST_P(Editor, OpensInsideAView) {
  const EditorCase& expected = GetParam();
  const EditorPlace place(app_);

  ModuleOwner owner;
  TestGraph graph;
  TLoadPluginRec request;
  request.Info = MakePluginRecord(expected.Kind, ToUtf16(expected.Name), ToUtf16(expected.Path));
  TModularPlugin* const module = AddHostedModule(graph.Map, owner, request);
  ASSERT_TRUE(module);
  // Toggle opens a closed editor and, at the end of the test, closes the open one.
  module->ShowEditor(EditorMode::Toggle, place.View());
  EXPECT_TRUE(module->FormCallback().IsOpen());
  const std::pair size{expected.Width, expected.Height};
  // The size can take several rounds of Idle and the main queue to reach the module. For an editor
  // of fixed size, the lower and the upper limits both equal that size.
  const auto hasFullSize = [&] {
    module->Idle();
    MainQueue::RunQueued();
    const TEditorSizeLimits& limits = module->FormCallback().EditorSizeLimits();  // none of them is resizable
    return module->FormCallback().GetEditorSize() == size && std::pair(limits.MinWidth, limits.MinHeight) == size &&
           std::pair(limits.MaxWidth, limits.MaxHeight) == size;
  };
  EXPECT_TRUE(RunUntil(hasFullSize)) << module->FormCallback().GetEditorSize().first << " x "
                                     << module->FormCallback().GetEditorSize().second << " in "
                                     << module->FormCallback().EditorSizeLimits().MinWidth << " to "
                                     << module->FormCallback().EditorSizeLimits().MaxWidth;
  module->ShowEditor(EditorMode::Toggle);
  EXPECT_FALSE(module->FormCallback().IsOpen());
  EXPECT_FALSE(module->Disabled());
}

// ReplaceEachOther relies on the widths of the first two entries as well. The LSP editors have
// different sizes depending on the installed release.
const EditorCase Cases[] = {
    {"ZamCompVst3", PluginKind::Vst3Effect, "/usr/lib/vst3/ZamComp.vst3", 800, 107},
    {"ZaMaximX2", PluginKind::Vst2Effect, "/usr/lib/vst/ZaMaximX2-vst.so", 561, 107},
    {"DragonflyHall", PluginKind::Vst2Effect, "/usr/lib/lxvst/DragonflyHallReverb-vst.so", 920, 345},
    {"Amsynth", PluginKind::Vst2Generator, "/usr/lib/vst/amsynth_vst.so", 600, 400},
    {"LspCompressor", PluginKind::Vst2Effect, LspPluginFile("compressor-stereo"), IsLspOfDebian13() ? 1082 : 972, 525},
    {"LspCompDelay", PluginKind::Vst2Effect, LspPluginFile("comp-delay-stereo"), IsLspOfDebian13() ? 910 : 812,
     IsLspOfDebian13() ? 212 : 210},
};
// Both parameterized tests run for each entry, under names such as
// Installed/Editor.OpensAtFullSize/Amsynth.
INSTANTIATE_TEST_SUITE_P(Installed, Editor, ::testing::ValuesIn(Cases),
                         [](const auto& info) { return std::string(info.param.Name); });

}  // namespace
}  // namespace meshlo
