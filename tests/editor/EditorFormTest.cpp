/*
 * Drives the graph editor through its real form, with a small fake plug-in object standing in for
 * the owner of the graph. Simulated mouse, key, menu and drop events go into the form, and the
 * tests then read what reached the fake: added modules, host requests, hints and the pending
 * module request. The fixture embeds one form in the toolkit's test window, while several tests
 * create further window or headless editors on the same owner to see what is shared and what is
 * not. Work that the editor defers runs when a test empties the main queue or settles it, so
 * checks on such work must come after that.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "bindings/BridgeObjects.h"
#include "bindings/abi/Translator.h"
#include "controls/DropSourceEx.h"
#include "editor/HeadlessEditor.h"
#include "editor/ModuleVisualObject.h"
#include "editor/WindowEditor.h"
#include "editor/WrapperWindow.h"
#include "modules/ModularPlugin.h"
#include "platform/Files.h"
#include "platform/Numbers.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "runtime/Streams.h"
#include "settings/TranslationInstance.h"
#include "support/FakeWindow.h"
#include "support/GraphModules.h"
#include "support/HomeFolder.h"
#include "support/ModuleOwner.h"
#include "support/ToolkitFixture.h"
#include "support/Wrapper.h"
#include "toolkit/painting/CursorDrag.h"
#include "vantic/PathManagerWrapper.h"

using namespace meshlo;
using namespace meshlo::testing;
using ::testing::ElementsAre;

namespace {

/// A main plug-in object for the editor under test.
class FakeMain final : public TEditorOwner {
 public:
  TestGraph Graph;
  // AskHost hands out the address of the characters in these strings, so they are members rather
  // than locals of the call. Changing one may invalidate an address given out before.
  std::string EffectsFolder, GeneratorsFolder;
  PluginMenuLayout Layout = PluginMenuLayout::Titles;
  std::vector<TPluginLoadParams> Added;
  std::vector<std::int64_t> Requests;
  // Makes AddModuleWithParams fail without recording anything, so Added lists accepted modules
  // only.
  bool Refuses = false;
  String DragPath, Hint, HintDuringDrag;

  TModularMap& GetMap() override { return Graph.Map; }
  TPathManagerWrapper& GetPathManager() override { return paths_; }
  // Every request is recorded before it is answered, including those that get the neutral answer
  // 0. For GetFolder a nonzero value selects the generators and zero the effects.
  std::int64_t AskHost(std::int64_t request, std::int64_t, std::int64_t value) override {
    Requests.push_back(request);
    if (request == HostRequest::PluginMenuLayout) return static_cast<std::int64_t>(Layout);
    if (request != HostRequest::GetFolder) return 0;
    return AddressOf((value ? GeneratorsFolder : EffectsFolder).c_str());
  }
  bool ShowRenameDialog(int, int, StringView, String&) override { return false; }
  void ShowHint(StringView text, StringView) override { Hint = text; }
  void ShowApplicationHint(TObject*) { Hint = Application->Hint(); }
  // Acts as a port under the pointer that announces its own hint. Reading Hint straight afterwards
  // shows whether that hint got through while the drag was still running.
  void DragOverPort(TObject*, std::int32_t, bool&) {
    Application->SetHint(u"In 1");
    HintDuringDrag = Hint;
  }
  String DragFolder() const override { return DragPath; }
  bool IsHostActive() const override { return true; }
  bool IsEditorHidden() const override { return false; }
  std::int32_t GetTickRate() const override { return 48; }
  bool GetLinkVelocity() const override { return linkVelocity_; }
  void SetLinkVelocity(bool link) override { linkVelocity_ = link; }
  std::recursive_mutex& LinkLock() override { return lock_; }
  std::int32_t IndexOfParamLink(const TModularIO*) const override { return -1; }
  void FlushParamNotifications() override {}
  bool AddModuleWithParams(const TPluginLoadParams& params) override {
    if (Refuses) return false;
    Added.push_back(params);
    return true;
  }
  void DeleteModule(std::size_t index, bool, bool) override {
    Graph.Map.RemoveModule(Graph.Map.Modules()[index].get());
  }
  TModularIO* EnableHostEventPort(bool, std::int32_t) override {
    auto port = std::make_unique<TModularOutput>(Graph.Map.FromNode.get(), u"MIDI", PortType::Event, 0);
    // The pointer is taken before the move, because the map owns the port from then on and the
    // unique pointer is empty.
    TModularIO* const midi = port.get();
    Graph.Map.AddHostPort(std::move(port));
    return midi;
  }

 private:
  TPathManagerWrapper paths_{nullptr};
  std::recursive_mutex lock_;
  bool linkVelocity_ = true;
};

/// Returns the captions of a menu, with those of submenus in brackets.
String Describe(const TMenuItem& menu) {
  String text;
  for (int i = 0; i < menu.Count(); ++i) {
    if (menu[i]->Break() != mbNone) text += u"| ";
    text += menu[i]->Caption() + (menu[i]->Count() > 0 ? u"[" + Describe(*menu[i]) + u"] " : u" ");
  }
  return text;
}

// Searches depth first, so an entry's submenu is searched before its next sibling and the first
// match wins. Captions must match exactly, including the hotkey mark, as in "Add &plugin". Returns
// null if there is no match.
TMenuItem* Find(const TMenuItem& menu, StringView caption) {
  for (int i = 0; i < menu.Count(); ++i) {
    if (menu[i]->Caption() == caption) return menu[i];
    if (TMenuItem* below = Find(*menu[i], caption)) return below;
  }
  return nullptr;
}

class EditorForm : public ToolkitTest {
 protected:
  // The form keeps working with main_, so main_ is created first, and TearDown frees the form
  // before it.
  void SetUp() override {
    ToolkitTest::SetUp();
    main_ = std::make_unique<FakeMain>();
    form_ = New<TSynthEditorForm>(*main_);
    Form->SetBounds(100, 100, 800, 600);
    form_->SetParent(Form);
    Resize(800, 600);
    form_->ShownChanged(true);
  }
  void TearDown() override {
    FreeAndNil(form_);
    main_.reset();
    ToolkitTest::TearDown();
  }
  void Resize(int width, int height) { form_->SetBounds(0, 0, width, height); }
  // Creates the missing parent folders first, then an empty file. Tests that only list or drop
  // files need no contents.
  void AddFile(const std::string& name) {
    const String file = folder_.File(ToUtf16(name));
    ForceDirectories(ExtractFilePath(file));
    ReplaceFile(file, {});
  }
  /// Opens the menu at a point of the scene, as the user does.
  const TMenuItem& OpenRootMenu() {
    // DoPopup is called directly, so the component and the point that the handlers read have to be
    // set by hand. Tests compare the resulting place with PlaceAt({300, 200}), which must stay the
    // same point as here.
    form_->RootPopup->SetPopupComponent(form_->Scene);
    form_->RootPopup->SetPopupPoint(form_->Scene->ClientToScreen({300, 200}));
    form_->RootPopup->DoPopup(nullptr);
    return *form_->RootPopup->Items();
  }
  /// Adds modules that have a page each, and returns them in the order of the pages.
  std::vector<std::unique_ptr<TModularPlugin>> AddDashboards(int count) {
    std::vector<std::unique_ptr<TModularPlugin>> modules;
    for (int i = 0; i < count; ++i) {
      // The caller owns these modules; they are not added to the module list of the map. The form
      // learns of them through UpdateDashboardSheet alone.
      modules.push_back(std::make_unique<TModularPlugin>(&main_->Graph.Map, owner_));
      form_->UpdateDashboardSheet(*modules.back(), DashboardAction::Added);
    }
    return modules;
  }
  std::vector<bool> ShownTypes() const {
    return {form_->Scene->Shows(PortType::Audio), form_->Scene->Shows(PortType::Event),
            form_->Scene->Shows(PortType::Param)};
  }

  HomeFolder folder_;
  ModuleOwner owner_;
  std::unique_ptr<FakeMain> main_;
  TSynthEditorForm* form_ = nullptr;
};

}  // namespace

TEST_F(EditorForm, ListsTheDatabaseInTheLayoutOfTheHost) {
  // Both X files count, whatever the case of their extension. The "(delete)" file, the wrapper and
  // the .nfo file must not appear in any layout.
  AddFile("Effects/A/X.ovs");
  AddFile("Effects/B/X.OVS");
  AddFile("Effects/B/(delete).ovs");
  AddFile("Effects/B/Vantic Wrapper.ovs");
  AddFile("Effects/B/X.nfo");
  main_->EffectsFolder = ToUtf8(folder_.File(u"Effects"));
  const String commands = u"Open plugin picker Browse plugin database More... - ";
  // A leading "-" marks a heading. With titles or submenus, both X files are listed under their
  // folders; the flat list merges them into a single X.
  const std::pair<PluginMenuLayout, StringView> lists[] = {{PluginMenuLayout::Titles, u"-A X -B X "},
                                                           {PluginMenuLayout::SubMenus, u"A[X ] B[X ] "},
                                                           {PluginMenuLayout::Flat, u"X "}};
  for (const auto& [layout, list] : lists) {
    main_->Layout = layout;
    const TMenuItem& menu = *Find(OpenRootMenu(), u"Add &plugin");
    EXPECT_EQ(ToUtf8(Describe(menu)), ToUtf8(u"-Generators " + commands + u"| -Effects " + commands + String(list)));
  }
  // The layout is still Flat from the last round of the loop, so there is one X, which has to
  // stand for the file in folder A.
  Find(OpenRootMenu(), u"X")->Click();
  ASSERT_EQ(main_->Added.size(), 1u);
  EXPECT_EQ(main_->Added[0].FileName, folder_.File(u"Effects/A/X.ovs")) << "the first of two files with the same name";
  EXPECT_EQ(main_->Added[0].Place, form_->Scene->PlaceAt({300, 200}));
}

TEST_F(EditorForm, RequestsPluginsForThePlaceWhereTheMenuOpened) {
  TQuickMenuItem* const item = InsertQuickMenuItem(form_->PresetPopup->Items(), -1, u"Insert", {});
  // The port, the kinds and the place given here must reach the module request only once the
  // picker is opened from this item.
  form_->Scene->OnInsertPlugin(*item, main_->Graph.HostOut(), pkEffects, {7, 8});
  Find(*item, u"Open plugin picker")->Click();
  EXPECT_EQ(main_->ModuleRequest.ConnectPort, &main_->Graph.HostOut());
  EXPECT_EQ(main_->ModuleRequest.Place, (TScenePoint{7, 8}));
  EXPECT_EQ(main_->ModuleRequest.Kinds, RequestedKinds::Effects);
  // A click on an empty part of the graph drops the pending request, so a module added later is
  // not connected to the old port.
  const TPoint empty = Form->ScreenToClient(form_->Scene->ClientToScreen({300, 300}));
  Click(Form, empty.X, empty.Y);
  EXPECT_EQ(main_->ModuleRequest.ConnectPort, nullptr) << "the picker was closed without a choice";
  OpenRootMenu();  // the user chooses nothing
  // The popup point is still {300, 200} from the menu that was just opened. The shortcut must not
  // use it and asks for an automatic place, while the menu entry clicked below does use it.
  TWMKey key{WM_KEYDOWN, 0, VK_F8, 0, 0};
  EXPECT_TRUE(form_->RootPopup->HandleShortCut(key));
  EXPECT_EQ(main_->ModuleRequest.ConnectPort, nullptr);
  EXPECT_EQ(main_->ModuleRequest.Place, AutomaticPlace);
  EXPECT_EQ(main_->ModuleRequest.Kinds, RequestedKinds::AsNamed);
  Find(OpenRootMenu(), u"Show plugin picker")->Click();
  EXPECT_EQ(main_->ModuleRequest.Place, form_->Scene->PlaceAt({300, 200}));
}

TEST_F(EditorForm, ConnectsInsertedPluginsToTheLastPressedPort) {
  AddFile("Effects/Delay.ovs");
  main_->EffectsFolder = ToUtf8(folder_.File(u"Effects"));
  // Inserts the same plug-in at the given port and returns the second port it would be connected
  // to. A second port exists only if the active port is a different one, and the new module can
  // sit between the two without closing a loop.
  const auto insertAt = [this](TModularIO& port) {
    TQuickMenuItem* const item = InsertQuickMenuItem(form_->PresetPopup->Items(), -1, u"Insert", {});
    form_->Scene->OnInsertPlugin(*item, port, pkEffects, {7, 8});
    Find(*item, u"Delay")->Click();
    EXPECT_EQ(main_->Added.back().ConnectPort, &port);
    return main_->Added.back().SecondPort;
  };
  TModularIO &out = main_->Graph.HostOut(), &in = main_->Graph.HostIn();
  EXPECT_EQ(insertAt(out), nullptr);
  form_->Scene->SetActiveIO(&out);
  EXPECT_EQ(insertAt(out), nullptr);
  form_->Scene->SetActiveIO(&in);
  // HostIn supplies a signal and HostOut takes one, so the module fits between them. With echo's
  // input active instead, both ends would take a signal, and nothing can be put between those.
  EXPECT_EQ(insertAt(out), &in);
  TestModule& echo = main_->Graph.Add(u"Echo", 1, 1);
  form_->Scene->SetActiveIO(&echo.In());
  EXPECT_EQ(insertAt(echo.Out()), nullptr) << "this would create a loop";
  EXPECT_EQ(insertAt(out), nullptr) << "nothing fits between two inputs";
}

TEST_F(EditorForm, WheelOverTheTabsWrapsAround) {
  const auto modules = AddDashboards(2);
  const TPoint overBar = form_->TopWP->ClientToScreen({400, 10});
  // There are three pages, the graph and two modules, and each turn starts at page 0. A notch is
  // 120 and a positive turn goes back: 240 goes two back to page 1, 480 goes four back and ends at
  // 2, and -360 goes once round to 0. Half a notch moves nothing.
  constexpr std::pair<int, int> turns[] = {{120, 2}, {-120, 1}, {60, 0}, {240, 1}, {480, 2}, {-360, 0}};
  for (const auto& [delta, page] : turns) {
    form_->MainSelector->SetActiveIndex(0);
    form_->DoMouseWheel(0, delta, overBar);
    EXPECT_EQ(form_->MainSelector->GetActiveIndex(), page) << delta;
  }
}

TEST_F(EditorForm, EscapeCancelsADragThatHasLeftTheGraph) {
  const TSceneItem& box = *form_->Scene->FindBox(&main_->Graph.Add(u"Organ"));
  const TPoint at = form_->Scene->ClientToScreen({RoundToInt(box.Anchor().X), RoundToInt(box.Anchor().Y)});
  // The drag ends in the strip above the graph, at the same horizontal position, so the pointer
  // has left the scene while the button is still down.
  const TPoint from = Form->ScreenToClient(at), toolBar{from.X, 5};
  const TPointF before = box.Position();
  Mouse(Form, MouseAction::Move, from.X, from.Y);
  Mouse(Form, MouseAction::Down, from.X, from.Y, 0, MouseFlag::Left);
  Mouse(Form, MouseAction::Move, toolBar.X, toolBar.Y, 0, MouseFlag::Left);
  EXPECT_NE(box.Position(), before);
  TWMKey picker{WM_KEYDOWN, 0, VK_F8, 0, 0};
  // The shortcut must be ignored during a drag, so no picker request may reach the host.
  form_->RootPopup->HandleShortCut(picker);
  EXPECT_EQ(std::ranges::count(main_->Requests, HostRequest::ShowPluginPicker), 0);
  std::uint16_t key = VK_ESCAPE;
  // The key goes to the form instead of the scene, and still has to end the scene's drag and put
  // the box back where it was.
  form_->KeyDown(key, 0);
  EXPECT_EQ(form_->Scene->DragMode(), dmNone);
  EXPECT_EQ(box.Position(), before);
}

TEST_F(EditorForm, ShowsNoPickerWhileTheViewIsMoved) {
  main_->Graph.Add(u"Organ");
  form_->Scene->SetZoom(4, 4);
  const TPoint at = Form->ScreenToClient(form_->Scene->ClientToScreen({300, 300}));
  // Button 2 is the middle one. The scene holds the mouse capture from here to the release, and
  // the same shortcut that sends no request now sends exactly one afterwards.
  Mouse(Form, MouseAction::Down, at.X, at.Y, 2);
  EXPECT_EQ(GetCaptureControl(), form_->Scene);
  TWMKey picker{WM_KEYDOWN, 0, VK_F8, 0, 0};
  form_->RootPopup->HandleShortCut(picker);
  EXPECT_EQ(std::ranges::count(main_->Requests, HostRequest::ShowPluginPicker), 0);
  Mouse(Form, MouseAction::Up, at.X, at.Y, 2);
  form_->RootPopup->HandleShortCut(picker);
  EXPECT_EQ(std::ranges::count(main_->Requests, HostRequest::ShowPluginPicker), 1);
}

TEST_F(EditorForm, EndsOnlyItsOwnDragWhenTheHostHidesItOrLoadsAnotherProject) {
  TWindowEditor other(*main_);
  // The drag state is shared by all forms in the process, so an editor that ends a drag has to
  // check that it is its own.
  const auto isDragging = [] { return CursorDragReturn() != nullptr; };  // the pointer is invisible
  const auto press = [this](TSynthEditorForm& form) {
    const TPoint at = Form->ScreenToClient(form.Scene->ClientToScreen({300, 300}));
    Mouse(Form, MouseAction::Down, at.X, at.Y, 0, MouseFlag::Left);
  };
  other.Show(Form->Handle());
  // Hide comes last because the press in each round needs a visible form, and ClearScene leaves
  // the window open.
  for (const auto end : {&TWindowEditor::ClearScene, &TWindowEditor::Hide}) {
    press(other.Form());
    EXPECT_TRUE(isDragging());
    (other.*end)();
    EXPECT_FALSE(isDragging());
    EXPECT_EQ(GetCaptureControl(), nullptr);
  }

  // Now the drag belongs to the fixture's form, so showing and hiding the other editor must leave
  // it running until the button is released.
  press(*form_);
  other.Show(Form->Handle());
  other.Hide();
  EXPECT_TRUE(isDragging());
  Mouse(Form, MouseAction::Up, 0, 0);
  EXPECT_FALSE(isDragging());
}

TEST_F(EditorForm, AddsAndRemovesPagesWithTheirModules) {
  auto modules = AddDashboards(3);
  // Page 0 is the graph, so module i has page i + 1. Removing the first module moves the active
  // page from 2 to 1, while the same module stays active.
  form_->MainSelector->SetActiveIndex(2);
  EXPECT_EQ(form_->ActiveDashboard(), modules[1].get());
  EXPECT_FALSE(form_->MapContextPanel->Visible());
  form_->UpdateDashboardSheet(*modules[0], DashboardAction::Removed);
  EXPECT_EQ(form_->ActiveDashboard(), modules[1].get());
  EXPECT_EQ(form_->MainSelector->GetActiveIndex(), 1);
  form_->UpdateDashboardSheet(*modules[0], DashboardAction::Removed);  // its page has already been removed
  modules[1]->SetCaption(u"Mixer");
  form_->UpdateDashboardSheet(*modules[1], DashboardAction::Renamed);
  EXPECT_EQ(form_->MainSelector->GetTab(1)->Caption(), u"Mixer");
  // Removing the active page falls back to the graph and brings its context panel back. One module
  // is left on page 1, so the page added next gets index 2.
  form_->UpdateDashboardSheet(*modules[1], DashboardAction::Removed);
  EXPECT_EQ(form_->MainSelector->GetActiveIndex(), 0);
  EXPECT_TRUE(form_->MapContextPanel->Visible());
  const auto added = AddDashboards(1);
  form_->MainSelector->SetActiveIndex(2);
  EXPECT_EQ(form_->ActiveDashboard(), added[0].get()) << "new pages come last";
}

TEST_F(EditorForm, OpensNoMoreWindowsAfterAllWereHidden) {
  // Replaces the function that creates plug-in windows for as long as this object lives. It is
  // declared first and thus destroyed last, after the editor.
  const During windows(CreatePluginWindow, [] { return std::unique_ptr<TPluginWindow>(new FakeWindow); });
  std::vector<TModularPlugin*> modules;
  for (int i = 0; i < 3; ++i)
    modules.push_back(AddHostedModule(main_->Graph.Map, owner_, {.Info = TestPluginRecord("Gain")}));
  const auto countOpen = [&] {
    return std::ranges::count_if(modules, [](auto* module) { return module->FormCallback().IsOpen(); });
  };
  TWindowEditor editor(*main_);
  editor.SetPendingEditors(modules);
  editor.OpenPendingEditors();
  // One run of the queue opens one window and leaves two pending. Hiding all windows must also
  // cancel those two, which Settle would otherwise open.
  MainQueue::RunQueued();
  EXPECT_EQ(countOpen(), 1);
  editor.Form().Run(TEditorCommand::HideAllPluginWindows);
  Settle();
  EXPECT_EQ(countOpen(), 0);
  // The modules are removed while the editor and the replaced window function still exist.
  main_->Graph.Map.ClearModules();
}

TEST_F(EditorForm, LeavesTheKeyboardWhereItWasWhenAStateIsLoaded) {
  const During windows(CreatePluginWindow, CreateWrapperWindow);
  std::vector<TModularPlugin*> modules;
  for (int i = 0; i < 3; ++i)
    modules.push_back(AddHostedModule(main_->Graph.Map, owner_, {.Info = TestPluginRecord("Gain")}));
  TWindowEditor editor(*main_);
  // Goes through the steps of loading a state: the scene is cleared, the editors are hidden, and
  // the same modules are queued to open again. Nothing opens until the queue runs.
  const auto load = [&] {
    editor.ClearScene();
    for (TModularPlugin* module : modules) module->ShowEditor(EditorMode::Hide);
    editor.SetPendingEditors(modules);
    editor.OpenPendingEditors();
  };
  const auto openAll = [] {
    while (MainQueue::RunQueued()) {
    }
  };
  const auto isInFront = [&](const TModularPlugin* module) {
    // The first window in the application's list is taken to be the frontmost one.
    const TBridgeList shown(Cocoa.QNApplicationGetWindows(Application->Handle()));
    return reinterpret_cast<TViewHandle>(shown->Items()[0]) == module->FormCallback().GetEditorHandle();
  };
  load();
  openAll();
  EXPECT_TRUE(std::ranges::all_of(modules, [](auto* module) { return module->FormCallback().IsOpen(); }));
  // No plug-in window had the keyboard before the first load, so opening three of them must leave
  // it with the main window.
  EXPECT_TRUE(Form->HoldsActiveForm());
  for (const int loads : {1, 2}) {
    for (const TModularPlugin* module : modules) {
      module->FormCallback().Window()->BringToFront();
      // With two loads in a row, the second starts while all windows are hidden. It must not
      // overwrite the memory of which window had the focus before the first.
      for (int i = 0; i < loads; ++i) load();
      openAll();
      EXPECT_TRUE(module->FormCallback().IsEditorFocused());
      EXPECT_TRUE(isInFront(module));
    }
  }

  load();
  // modules[2] had the focus at the end of the loop, and one run of the queue is enough to give it
  // back. A window opened by the user after that takes precedence over the remembered one, even
  // though others are still to open.
  MainQueue::RunQueued();
  EXPECT_TRUE(modules[2]->FormCallback().IsEditorFocused());
  modules[1]->ShowEditor(EditorMode::Show);
  openAll();
  EXPECT_TRUE(modules[1]->FormCallback().IsEditorFocused()) << "the user has opened it in the meantime";
  EXPECT_TRUE(isInFront(modules[1]));
  main_->Graph.Map.ClearModules();
}

TEST_F(EditorForm, RemembersTheSizeOfEachPage) {
  const auto modules = AddDashboards(1);
  const auto sizeOn = [this](int page) {
    form_->MainSelector->SetActiveIndex(page);
    return TPoint{form_->Width(), form_->Height()};
  };
  EXPECT_EQ(sizeOn(1), (TPoint{800, 600})) << "no size is remembered yet";
  Resize(700, 500);
  main_->Requests.clear();
  EXPECT_EQ(sizeOn(0), (TPoint{800, 600}));
  // Changing to a page with another size tells the host exactly once.
  EXPECT_THAT(main_->Requests, ElementsAre(HostRequest::EditorResized));
  EXPECT_EQ(sizeOn(1), (TPoint{700, 500}));
  // Leaving a page at a height of 399 also discards the 700 by 500 remembered before, so the page
  // comes back with the current size of the form, 800 by 600.
  Resize(700, 399);
  sizeOn(0);
  EXPECT_EQ(sizeOn(1), (TPoint{800, 600})) << "too small to be remembered";
  Resize(700, 500);
  // The command is a toggle. Switching it off and on again empties the memory, so page 0 keeps the
  // 700 by 500 set on page 1.
  form_->Run(TEditorCommand::RememberTabSizes);
  form_->Run(TEditorCommand::RememberTabSizes);
  EXPECT_EQ(sizeOn(0), (TPoint{700, 500})) << "the sizes of other pages are forgotten";
}

TEST_F(EditorForm, MiddleButtonShowsOnlyOnePortType) {
  const auto click = [this](PortType type, int button) {
    TVectorCheckBox* box = form_->PortTypeBoxes[static_cast<std::size_t>(type)];
    const TPoint at = Form->ScreenToClient(box->ClientToScreen({10, 10}));
    Click(Form, at.X, at.Y, button);
  };
  constexpr int left = 0, middle = 2;
  click(PortType::Event, left);
  EXPECT_THAT(ShownTypes(), ElementsAre(true, false, true));
  // A middle click shows the clicked type alone, even if others were hidden before. A second one
  // on the only visible type shows all three again.
  click(PortType::Param, middle);
  EXPECT_THAT(ShownTypes(), ElementsAre(false, false, true));
  click(PortType::Param, middle);
  EXPECT_THAT(ShownTypes(), ElementsAre(true, true, true));
  click(PortType::Event, left);
  const TPoint events = Form->ScreenToClient(form_->PortTypeBoxes[1]->ClientToScreen({10, 10}));
  // The left button is pressed on the box and held while the pointer moves out to y = 300. The
  // middle click there must not be taken for a click on the box, so events stay hidden as they
  // were.
  Mouse(Form, MouseAction::Down, events.X, events.Y, left, MouseFlag::Left);
  Mouse(Form, MouseAction::Move, events.X, 300, left, MouseFlag::Left);
  Click(Form, events.X, 300, middle, MouseFlag::Left);
  Mouse(Form, MouseAction::Up, events.X, 300);
  EXPECT_THAT(ShownTypes(), ElementsAre(true, false, true)) << "it only cancels the press of another button";
  EXPECT_FALSE(form_->PortTypeBoxes[1]->Checked());
  click(PortType::Event, left);
  // The menu entry and the check box stand for the same setting, so changing one must update the
  // other.
  Find(OpenRootMenu(), u"Audio")->Click();
  EXPECT_THAT(ShownTypes(), ElementsAre(false, true, true));
  EXPECT_FALSE(form_->PortTypeBoxes[0]->Checked());
}

TEST_F(EditorForm, RestoresEveryFlagOfTheSavedState) {
  // Shifting visits every bit from Labels to ShowPerformance. Each is set alone, so a flag that is
  // lost or stored as its neighbour fails. Page 7 does not exist and falls back to the graph.
  for (std::uint32_t flag = EditorFlag::Labels; flag <= EditorFlag::ShowPerformance; flag <<= 1) {
    form_->SetState({.Page = 7, .Flags = flag, .TabSizes = {}});
    EXPECT_EQ(form_->GetState().Flags, flag);
    EXPECT_EQ(form_->GetState().Page, 0);
  }
}

TEST_F(EditorForm, MenusShowTheCurrentSettings) {
  form_->Scene->Minimap()->Command(mcTopLeft);
  // BeforePopup takes a point by reference. Dereferencing the temporary pointer yields an object
  // that lives until the end of the statement, which is long enough for the call.
  form_->MinimapBtn->BeforePopup(form_->MinimapBtn, *std::make_unique<TPoint>());
  const TMenuItem& minimap = *form_->MinimapPopup->Items();
  EXPECT_TRUE(Find(minimap, u"Top Left")->Checked());
  EXPECT_FALSE(Find(minimap, u"Bottom Right")->Checked());
  Find(minimap, u"Minimap")->Click();
  EXPECT_FALSE(form_->Scene->Minimap()->Visible());
  // The entries are brought up to date just before the menu opens, so it is prepared again. With
  // the minimap hidden, its size cannot be chosen, but the entry that brings it back stays
  // enabled.
  form_->MinimapBtn->BeforePopup(form_->MinimapBtn, *std::make_unique<TPoint>());
  EXPECT_FALSE(Find(minimap, u"Large")->Enabled());
  EXPECT_TRUE(Find(minimap, u"Minimap")->Enabled());
  EXPECT_FALSE(Find(OpenRootMenu(), u"Hide all plugin windows")->Enabled());
  EXPECT_TRUE(Find(OpenRootMenu(), u"Link velocity")->Checked());
  Find(OpenRootMenu(), u"Link velocity")->Click();
  EXPECT_FALSE(main_->GetLinkVelocity());
}

TEST_F(EditorForm, ShowsACrashUntilTheMessageIsClicked) {
  TModularPlugin* const plugin = AddHostedModule(main_->Graph.Map, owner_, {.Info = TestPluginRecord("Faulty")});
  plugin->SetCaption(u"Drum & Bass");
  // The plug-in gets a signal from the host's input, and the fault is switched on for a single
  // render call only.
  main_->Graph.HostIn().ConnectTo(plugin->ActiveInputs[0]);
  EXPECT_FALSE(form_->ProblemBtn->Visible());
  ::setenv("MESHLO_TEST_FAULT", "render:throw", 1);
  main_->Graph.Process({1, 1});
  ::unsetenv("MESHLO_TEST_FAULT");
  Settle();
  EXPECT_TRUE(form_->ProblemBtn->Visible());
  // The caption contains "&", which a button would read as a hotkey mark. It has to be escaped so
  // that the full name is left once the marks are stripped.
  EXPECT_TRUE(StripHotkeys(form_->ProblemBtn->Caption()).starts_with(plugin->Caption));
  EXPECT_TRUE(form_->Scene->FindBox(plugin)->IsSilent());
  // An editor created after the crash must show the message too, so the state cannot live in the
  // first form alone.
  TWindowEditor editor(*main_);
  EXPECT_TRUE(editor.Form().ProblemBtn->Visible());
  editor.ClearScene();
  EXPECT_FALSE(editor.Form().ProblemBtn->Visible()) << "another project is loaded";
  form_->ProblemBtn->Click();
  // A later update of the box must not bring back a message that was already dismissed.
  form_->Scene->FindBox(plugin)->UpdateThumbnail();
  EXPECT_FALSE(form_->ProblemBtn->Visible());
  main_->Graph.Map.RemoveModule(plugin);
}

/// A new port may have the same address as the one for which the menu was opened.
TEST_F(EditorForm, ClosesItsMenuWhenAnotherProjectIsLoaded) {
  TWindowEditor editor(*main_);
  bool isClosed = false;
  // This runs from the queue while PopupEx is still showing the menu. CloseActiveQuickMenu is
  // called in any case, so a menu that ClearScene failed to close makes the test fail rather than
  // wait for ever.
  MainQueue::Queue([&] {
    editor.ClearScene();
    isClosed = ActiveQuickMenu && ActiveQuickMenu->Windows().empty();
    CloseActiveQuickMenu();
  });
  const TPoint at = form_->Scene->ClientToScreen({300, 200});
  form_->RootPopup->PopupEx(at.X, at.Y, form_->Scene, nullptr);
  EXPECT_TRUE(isClosed);
}

TEST_F(EditorForm, AddsModulesForDroppedStateFiles) {
  AddFile("Delay.ovs");
  AddFile("Delay.txt");
  TDropFileTarget& target = *form_->DropFileTarget;
  target.Target = form_->Scene;
  // Follows the order of a real drop: OnDragOver may change the effect, and OnDrop runs only if
  // something is left of it. The result is what the source of the drag would be told.
  const auto drop = [&](StringView name, std::int32_t effect) {
    target.Files = {folder_.File(name)};
    target.OnDragOver(&target, 0, {300, 200}, effect);
    if (effect != DropEffect::None) target.OnDrop(&target, 0, {300, 200}, effect);
    return effect;
  };
  EXPECT_EQ(drop(u"Delay.txt", DropEffect::Copy), DropEffect::None);
  EXPECT_EQ(drop(u"None.ovs", DropEffect::Copy), DropEffect::None);
  EXPECT_TRUE(main_->Added.empty());
  EXPECT_EQ(drop(u"Delay.ovs", DropEffect::Link), DropEffect::Copy);
  main_->Refuses = true;
  EXPECT_EQ(drop(u"Delay.ovs", DropEffect::Move), DropEffect::None);
  main_->Refuses = false;
  // The answer is Copy although a move was requested, so that the file manager does not delete the
  // user's file.
  EXPECT_EQ(drop(u"Delay.ovs", DropEffect::Move), DropEffect::Copy) << "from a file manager";
  EXPECT_TRUE(FileExistsNotDir(folder_.File(u"Delay.ovs")));
  // From here on, the file lies in the folder that the owner reports for its own drags, so a move
  // is carried out and the file goes away.
  main_->DragPath = ExtractFilePath(folder_.File(u"Delay.ovs"));
  EXPECT_EQ(drop(u"Delay.ovs", DropEffect::Copy), DropEffect::Copy);
  EXPECT_EQ(drop(u"Delay.ovs", DropEffect::Move), DropEffect::Move);
  EXPECT_FALSE(FileExistsNotDir(folder_.File(u"Delay.ovs"))) << "moved to the trash";
  // The four entries are the link, the move from the file manager, the copy and the last move. The
  // two unsuitable files and the refused one left none.
  ASSERT_EQ(main_->Added.size(), 4u);
  EXPECT_EQ(main_->Added[0].Place, form_->Scene->PlaceAt({300, 200}));
  EXPECT_EQ(main_->Added[0].ConnectPort, nullptr);
  EXPECT_TRUE(main_->Added[2].CaptionFromFileName) << "a file of the user in the same folder";
  EXPECT_FALSE(main_->Added[3].CaptionFromFileName) << "a copy of a plug-in";
}

TEST_F(EditorForm, ConnectsNothingIfAltIsHeldDuringADrop) {
  AddFile("Delay.ovs");
  const TBridgeList files(NewBridgeArray(1, true));
  files->Items()[0] = NewBridgeString(folder_.File(u"Delay.ovs"));
  BridgeDragData data;
  data.Files = files.get();
  for (const std::uint64_t keys : {std::uint64_t{0}, MouseFlag::Option}) {
    // The drag record below has no field set for modifier keys, so they are passed with a mouse
    // move beforehand.
    Mouse(Form, MouseAction::Move, 300, 200, 0, keys);
    BridgeDrag drop;
    drop.Phase = DragPhase::Over;
    drop.X = 300;
    drop.Y = 200;
    drop.Action = BridgeDrag::Dropped;
    drop.Allowed = DropEffect::Copy;
    drop.Data = &data;
    Cocoa.QNSendDrag(Form->NativeWindow(), &drop);
  }
  ASSERT_EQ(main_->Added.size(), 2u);
  EXPECT_FALSE(main_->Added[0].NoAutoConnect);
  EXPECT_TRUE(main_->Added[1].NoAutoConnect);
}

TEST_F(EditorForm, NamesThePresetThatIsDragged) {
  TModularPlugin* const gain = AddHostedModule(main_->Graph.Map, owner_, {.Info = TestPluginRecord("Gain")});
  main_->DragPath = folder_.File(u"");
  // Application hints are passed on to main_->Hint, just as the real owner would display them.
  Application->OnHint = On<&FakeMain::ShowApplicationHint>(main_.get());
  form_->DropFileSource->OnFeedback = On<&FakeMain::DragOverPort>(main_.get());
  // The outcome of the drag is fixed in advance, because DragModulePreset returns only when the
  // drag is over.
  Cocoa.QNPrepareDrag(DropEffect::Move);
  form_->DragModulePreset(*gain, *form_->RootPopup);
  // The port's hint is held back while the preset is dragged, and appears once the drag has ended.
  EXPECT_EQ(main_->HintDuringDrag, u"Dragging Gain.ovs");
  EXPECT_EQ(main_->Hint, u"In 1");
  // The handler points to main_, which TearDown frees, so it must not stay registered.
  Application->OnHint = nullptr;
  main_->Graph.Map.RemoveModule(gain);
}

TEST_F(EditorForm, SavesPresetFilesAndLoadsThemWhenDropped) {
  UseBuiltWrapper();
  const TPluginRecord record =
      MakePluginRecord(PluginKind::Vst2Effect, u"Probe", ToUtf16(TestPluginsDir() + "/Vst2Probe.so"));
  TModularPlugin* const plugin = AddHostedModule(main_->Graph.Map, owner_, {.Info = record});
  ASSERT_TRUE(plugin);
  EXPECT_EQ(plugin->PresetFormats(), pfVstProgram | pfVstBank);
  // Two folders that look the same, and two files.
  for (const StringView twin : {u"Caf\u00E9", u"Cafe\u0301"})
    std::filesystem::create_directory(ToUtf8(folder_.File(twin)));
  // One name uses a single character for the accented letter, the other an "e" followed by a
  // combining accent. They look alike but are different files, and saving must write only the one
  // that was chosen.
  const String file = folder_.File(u"Cafe\u0301/Cafe\u0301.fxp"), other = folder_.File(u"Cafe\u0301/Caf\u00E9.fxp");
  for (const String& twin : {file, other}) std::ofstream(ToUtf8(twin)).close();
  plugin->SetParamValue(0, 0, 0.75f);
  const TBridgeList chosen(NewBridgeArray(1, true));
  // The chosen name has no extension. The second file type adds ".fxp", which leads to the
  // existing file.
  chosen->Items()[0] = NewBridgeString(folder_.File(u"Cafe\u0301/Cafe\u0301"));
  Cocoa.QNPreparePanel(chosen.get(), 1);  // the second type
  form_->SaveModulePreset(*plugin);
  ASSERT_GT(FileSizeByName(file), 0);
  EXPECT_EQ(FileSizeByName(other), 0);
  // Resetting the value makes sure that a later 0.75 can only come from the dropped file.
  plugin->SetParamValue(0, 0, 0);

  TDropFileTarget& target = *form_->DropFileTarget;
  target.Target = form_->Scene;
  target.Files = {file};
  const auto drop = [&](TPoint point) {
    std::int32_t effect = DropEffect::Copy;
    target.OnDragOver(&target, 0, point, effect);
    if (effect != DropEffect::None) target.OnDrop(&target, 0, point, effect);
    return effect;
  };
  const TPointF box = form_->Scene->FindBox(plugin)->Anchor();
  const TPoint center{static_cast<int>(box.X), static_cast<int>(box.Y)};
  // A .fxp file holds settings for an existing plug-in, so 150 below the box there is nothing that
  // could take it.
  EXPECT_EQ(drop({center.X, center.Y + 150}), DropEffect::None);
  EXPECT_EQ(plugin->GetParamValue(0), 0);
  EXPECT_EQ(drop(center), DropEffect::Copy);
  EXPECT_EQ(plugin->GetParamValue(0), 0.75f);

  const String state = folder_.File(u"Anywhere/Soft.ovs");
  ForceDirectories(ExtractFilePath(state));
  plugin->SetParamValue(0, 0, 0.25f);
  plugin->SavePreset(state);
  plugin->SetParamValue(0, 0, 0);
  target.Files = {state};
  // A state of the same plug-in dropped on its box is loaded into it instead of adding a module.
  EXPECT_EQ(drop(center), DropEffect::Copy);
  EXPECT_EQ(plugin->GetParamValue(0), 0.25f);
  EXPECT_TRUE(main_->Added.empty());

  TModularPlugin* const gain = AddHostedModule(main_->Graph.Map, owner_, {.Info = TestPluginRecord("Gain")});
  // Overwrites the same path with a state of another plug-in, so target.Files needs no change.
  gain->SavePreset(state);
  EXPECT_EQ(drop(center), DropEffect::Copy);
  EXPECT_EQ(main_->Added.size(), 1u) << "a preset of another plug-in becomes a module";
  EXPECT_TRUE(gain->IsOwnStateFile(state));
  EXPECT_TRUE(owner_.Messages.empty());
  EXPECT_FALSE(plugin->LoadDroppedPreset(state)) << "dropped on the plug-in's window";
  EXPECT_EQ(owner_.Messages.size(), 1u);
  EXPECT_EQ(plugin->GetParamValue(0), 0.25f);

  const TBridgeList unwritable(NewBridgeArray(1, true));
  // The folder "Bass" does not exist, so the file cannot be written, and the owner gets a second
  // message.
  unwritable->Items()[0] = NewBridgeString(folder_.File(u"Bass/Lead"));
  Cocoa.QNPreparePanel(unwritable.get(), 0);
  form_->SaveModulePreset(*gain);
  EXPECT_EQ(owner_.Messages.size(), 2u);
  main_->Graph.Map.RemoveModule(gain);
  main_->Graph.Map.RemoveModule(plugin);
}

TEST_F(EditorForm, ArrangesModulesThatWereAddedBeforeTheGraphWasShown) {
  main_->Graph.HostOut().IsMain = true;
  TWindowEditor editor(*main_);
  for (int i = 0; i < 3; ++i) {
    TestModule& module = main_->Graph.Add();
    editor.BeforeModuleRequest();
    EXPECT_EQ(main_->ModuleRequest.ConnectPort, &main_->Graph.HostOut());
    editor.PlaceModule(module, AutomaticPlace, true);
  }
  editor.PlaceHostNodes();
  // Host inputs, modules and host outputs must form a row from left to right, in the order of the
  // map, with more than 40 between neighbours.
  float x = editor.GetPosition(*main_->Graph.Map.FromNode).X;
  for (const auto& module : main_->Graph.Map.Modules()) {
    EXPECT_GT(editor.GetPosition(*module).X, x + 40);
    x = editor.GetPosition(*module).X;
  }
  EXPECT_GT(editor.GetPosition(*main_->Graph.Map.ToNode).X, x + 40);

  // These six go straight into the graph without PlaceModule, so PlaceHostNodes has to find room
  // for them as well. Comparing each item with every other catches an overlap anywhere.
  for (int i = 0; i < 6; ++i) main_->Graph.Add(u"A plug-in with a long name");
  editor.PlaceHostNodes();
  for (const auto& item : editor.Form().Scene->Items()) {
    for (const auto& other : editor.Form().Scene->Items()) {
      EXPECT_TRUE(item == other || Intersection(item->ControlRect(), other->ControlRect()).Empty());
    }
  }
}

/// As for "meshlo-host edit --state song.state --add MVerb", and for "render".
TEST_F(EditorForm, PlacesModulesAddedToALoadedGraphBeforeItsOutputs) {
  TestGraph& graph = main_->Graph;
  graph.HostOut().IsMain = true;
  TestModule& organ = graph.Add(u"Organ", 0);
  TWindowEditor window(*main_);
  THeadlessEditor headless(*main_);
  // Both kinds of editor must give the same layout, so the window and the headless one go through
  // identical steps.
  for (TGraphEditor* editor : {static_cast<TGraphEditor*>(&window), static_cast<TGraphEditor*>(&headless)}) {
    editor->ClearScene();
    // The outputs are only 120 to the right of the organ, a gap whose middle is 1760 but which is
    // too narrow for the long name inserted first.
    editor->SetPosition(*graph.Map.FromNode, {40, 100});
    editor->SetPosition(organ, {1700, 100});
    editor->SetPosition(*graph.Map.ToNode, {1820, 100});
    editor->FinishLoad();
    organ.Out().ConnectTo(&graph.HostOut());
    const auto insert = [&](StringView name, TestModule& source) -> TestModule& {
      editor->BeforeModuleRequest();
      // Takes the request and clears it, so that the next insertion cannot reuse the place of this
      // one.
      const TModuleRequest request = std::exchange(main_->ModuleRequest, {});
      TestModule& effect = graph.Add(name);
      // The effect is wired between the source and the outputs before it is placed, so its
      // neighbours are known by then.
      source.Out().Disconnect(&graph.HostOut());
      source.Out().ConnectTo(&effect.In());
      effect.Out().ConnectTo(&graph.HostOut());
      editor->PlaceModule(effect, request.Place, true);
      return effect;
    };
    TestModule& effect = insert(u"Multiband Compressor Stereo", organ);
    const TScenePoint at = editor->GetPosition(effect);
    const TScenePoint left = editor->GetPosition(organ), right = editor->GetPosition(*graph.Map.ToNode);
    EXPECT_NEAR(at.X, (left.X + right.X) / 2, 10);
    EXPECT_GT(std::abs(at.Y - left.Y), 40) << "the name is wider than the gap";
    // Only 60 are left before the outputs. Hall therefore has to go past them at another height,
    // and Echo follows it to the right at the same height.
    editor->SetPosition(effect, {right.X - 60, right.Y});
    TestModule &hall = insert(u"Hall", effect), &echo = insert(u"Echo", hall);  // there is no room before the outputs
    const TScenePoint first = editor->GetPosition(hall), second = editor->GetPosition(echo);
    EXPECT_GT(std::abs(first.Y - right.Y), 40) << "the outputs would cover the wires";
    EXPECT_GT(first.X, right.X + 80);
    EXPECT_EQ(second.Y, first.Y);
    EXPECT_GT(second.X, first.X + 100);
    // Leaves the graph as it was, so the second editor starts with the organ alone.
    graph.Map.RemoveModule(&echo);
    graph.Map.RemoveModule(&hall);
    graph.Map.RemoveModule(&effect);
  }
}

TEST_F(EditorForm, LeavesRoomForNamesWithoutADisplay) {
  constexpr StringView name = u"A plug-in with a long name";
  THeadlessEditor editor(*main_);
  std::vector<TScenePoint> places{{200, 40}};
  editor.SetPosition(main_->Graph.Add(name), places[0]);  // a damaged project may lack the positions of the others
  for (int i = 0; i < 8; ++i) {
    TestModule& module = main_->Graph.Add(name);
    editor.PlaceModule(module, AutomaticPlace, false);
    const TScenePoint at = editor.GetPosition(module);
    for (const TScenePoint& other : places) {
      // The name has 26 characters, so two modules must be at least 80 apart in height or more
      // than 6 * 26 = 156 apart sideways.
      EXPECT_TRUE(std::abs(at.Y - other.Y) >= 80 || std::abs(at.X - other.X) > 6 * name.size());
    }
    places.push_back(at);
    EXPECT_LT(at.X, editor.GetPosition(*main_->Graph.Map.ToNode).X);
  }
  EXPECT_LT(places[1].X, 250) << "next to the host's inputs";
}

TEST_F(EditorForm, LeavesRoomForTheHostsNotesWithoutADisplay) {
  THeadlessEditor editor(*main_);
  std::vector<TestModule*> modules;
  for (const bool takesNotes : {true, false, true, false}) {
    TestModule& module = *modules.emplace_back(&main_->Graph.Add());
    // The event input is added before the module is placed, so that it can count when the height
    // is chosen.
    if (takesNotes) module.AddIO(std::make_unique<TModularInput>(&module, u"Notes", PortType::Event, 0));
    editor.PlaceModule(module, AutomaticPlace, true);
  }
  std::vector<float> heights;
  for (TestModule* module : modules) heights.push_back(editor.GetPosition(*module).Y);
  // The first two modules share the height 85 and the last two 40, so an event input does not
  // decide the height by itself.
  EXPECT_THAT(heights, ElementsAre(85, 85, 40, 40));
}

TEST_F(EditorForm, HasRoomForLongerTranslations) {
  class Doubled final : public ITranslator {
    void Translate(const char* text, char* buffer, std::int32_t size) override {
      // Doubles each text to imitate a long language. A result that does not fit is cut off at the
      // size of the buffer.
      std::snprintf(buffer, static_cast<std::size_t>(size), "%s%s", text, text);
    }
  } doubled;
  const auto margins = [](TSynthEditorForm& form) {
    // Collects the space left around each caption rather than the widths. If every control grows
    // with its text, the numbers are equal in both languages.
    std::vector<int> widths{form.MinimapBtn->Left()};
    for (TVectorCheckBox* box : form.PortTypeBoxes) widths.push_back(box->Width() - box->GetCaptionWidth());
    widths.push_back(form.DashboardPresetsBtn->Width() - form.DashboardPresetsBtn->GetCaptionWidth());
    return widths;
  };
  DefaultInstance().SetHostTranslator(u"default", &doubled);
  // Removes the translator even if the ASSERT below ends the test early. The instance would
  // otherwise keep a pointer to a local object.
  const AtExit restore([] { DefaultInstance().SetHostTranslator(u"default", nullptr); });
  TWindowEditor translated(*main_);
  ASSERT_EQ(translated.Form().PortTypeBoxes[0]->Caption(), u"AudioAudio");
  EXPECT_EQ(margins(translated.Form()), margins(*form_));
}

/// Writes pictures to look at.
TEST_F(EditorForm, FitsEveryScale) {
  std::filesystem::create_directories(BinDir() + "/pictures");
  for (const int ppi : {96, 144, 192}) {
    // The scale is set before the editor is created. At 144 everything is 1.5 times as large: the
    // form is 900 by 600 and the graph starts at 45.
    DefaultDispMetrics->SetSinglePPI(ppi);
    TWindowEditor editor(*main_);
    TSynthEditorForm& form = editor.Form();
    form.SetBounds(0, 0, 600 * ppi / 96, 400 * ppi / 96);
    form.SetParent(Form);
    editor.PlaceHostNodes();
    const auto image = TDIB::CreateDIB(form.Width(), form.Height());
    PaintHostToDIB(&form, *image, 0, 0);
    image->SaveToFile(ToUtf16(BinDir() + "/pictures/editor-" + std::to_string(ppi) + ".png"));
    EXPECT_EQ(form.MapSheet->Top(), 30 * ppi / 96);
    // The first tab must end before the panel on its right begins, or the two would overlap.
    EXPECT_LE(form.MainSelector->GetTab(0)->Width() + form.MainSelector->Left(), form.MapContextPanel->Left());
  }
  // The scale is shared by the whole process, so later tests need it back at 96.
  DefaultDispMetrics->SetSinglePPI(96);
}
