/*
 * Tests alerts, file panels, menus, the clipboard and drags in two ways. CocoaDialog tests prepare
 * an answer first and then make the call that would otherwise ask the user. CocoaDisplay tests
 * open real windows: a modal call blocks the test, so a timer created beforehand acts from inside
 * it, presses keys, inspects the screen and closes the dialog. The EventLog of the timer counts
 * the ticks, which lets a handler do something only once or give up after a while. Timers are
 * disposed after the modal call has returned.
 */
#include <QAbstractButton>
#include <QApplication>
#include <QMessageBox>
#include <filesystem>
#include <fstream>

#include "bindings/DragDrop.h"
#include "bundle/CocoaFixture.h"
#include "support/HomeFolder.h"

using namespace meshlo;
using namespace meshlo::testing;

/// Dialogs, menus, the clipboard and drags. Prepared answers take the place of the user.
class CocoaDialog : public CocoaTest {
 protected:
  static TBridgeList Texts(std::initializer_list<StringView> texts) {
    TBridgeList list(NewBridgeArray(static_cast<std::int32_t>(texts.size()), true));
    void** item = list->Items();
    for (const StringView text : texts) *item++ = NewBridgeString(text);
    return list;
  }
};

TEST_F(CocoaDialog, AlertsReturnPreparedAnswersAndNeverWaitWithoutADisplay) {
  const TBridgeText text = StringToCFString(u"Save?");
  const auto ask = [&](std::uint16_t buttons) {
    return Cocoa.QNRunAlert(nullptr, text.get(), nullptr, AlertType::Confirmation, buttons, nullptr);
  };
  // A prepared answer serves one alert only. Later alerts return at once with Cancel if it is
  // offered, otherwise No, otherwise Ok.
  Cocoa.QNPrepareAlert(AlertAnswer::Yes);
  EXPECT_EQ(ask(AlertButton::Yes | AlertButton::No | AlertButton::Cancel), AlertAnswer::Yes);
  EXPECT_EQ(ask(AlertButton::Yes | AlertButton::No | AlertButton::Cancel), AlertAnswer::Cancel);
  EXPECT_EQ(ask(AlertButton::Yes | AlertButton::No), AlertAnswer::No);
  EXPECT_EQ(ask(AlertButton::Ok), AlertAnswer::Ok);
}

TEST_F(CocoaDialog, PanelsReturnTheChosenFiles) {
  BridgePanel panel;
  EXPECT_EQ(Cocoa.QNRunOpenPanel(&panel), 0) << "there is no user to choose a file";
  // The second argument is the index of the file type, which comes back in TypeIndex.
  Cocoa.QNPreparePanel(Texts({u"/a/one.wav", u"/b/zwei ü.wav"}).get(), 1);
  ASSERT_NE(Cocoa.QNRunOpenPanel(&panel), 0);
  const TBridgeList result(panel.Result);
  ASSERT_EQ(result->Count, 2);
  EXPECT_EQ(CFStringToString(result->StringAt(1)), u"/b/zwei ü.wav");
  EXPECT_EQ(panel.TypeIndex, 1);
}

TEST_F(CocoaDialog, MenusReportTheChosenItemUnlessItIsDisabled) {
  const BridgeHandle menu = Cocoa.QNMenuCreate(), submenu = Cocoa.QNMenuCreate();
  const auto addItem = [](BridgeHandle to, StringView caption) {
    const BridgeHandle item = Cocoa.QNMenuItemCreate(StringToCFString(caption).get());
    Cocoa.QNMenuAddItem(to, item);
    return item;
  };
  const BridgeHandle open = addItem(menu, u"Open"), recent = addItem(submenu, u"R&D.ovs");
  ObjectSetPropHandle(addItem(menu, u"Recent"), MenuItemProp::Submenu, submenu);
  EventLog openEvents(open), recentEvents(recent);
  const auto choose = [&](StringView caption) {
    Cocoa.QNPrepareMenu(StringToCFString(caption).get());
    Cocoa.QNMenuPopup(menu, 10, 10);
  };
  choose(u"Open");
  choose(u"R&D.ovs");
  choose(u"");
  // The counts below show that choosing the disabled item again fires nothing: it stays at the one
  // event from before.
  ObjectSetPropBool(open, MenuItemProp::Enabled, false);
  choose(u"Open");
  EXPECT_EQ(openEvents.Count(FiredEvent), 1);
  EXPECT_EQ(recentEvents.Count(FiredEvent), 1);
  // Disposes the item, its submenu and the menu while the popup is still reporting the choice, so
  // the popup must not use them after the handler returns.
  recentEvents.Then = [&](TEventData&) {
    for (const BridgeHandle object : {recent, submenu, menu}) Cocoa.QNObjectDispose(object);
  };
  choose(u"R&D.ovs");
  // The menu no longer exists, and the call must not fire the item again. Its count of 2 comes
  // from one choice before the handler was set and one with it.
  Cocoa.QNMenuPopup(menu, 10, 10);
  EXPECT_EQ(recentEvents.Count(FiredEvent), 2) << "the handler may delete the menu";
  Cocoa.QNObjectDispose(open);
}

TEST_F(CocoaDialog, ClipboardKeepsFormatsOfOneCopyTogether) {
  // Copies the bytes into a new global block and hands that to the clipboard under the given
  // format.
  const auto put = [](std::uint32_t format, std::string_view bytes) {
    const GlobalHandle block = Cocoa.QNGlobalAlloc(2, static_cast<std::int64_t>(bytes.size()));
    std::memcpy(Cocoa.QNGlobalLock(block), bytes.data(), bytes.size());
    return Cocoa.QNClipboardSetData(format, block) != 0;
  };
  const auto name = StringToCFString(u"Meshlo module");
  const std::uint32_t own = Cocoa.QNRegisterClipboardFormat(name.get());
  // The same name must give the same number again, so that separate modules can exchange data.
  EXPECT_EQ(Cocoa.QNRegisterClipboardFormat(name.get()), own);

  // The text and the module's own format follow each other without any processing of messages, and
  // therefore count as one copy.
  Cocoa.QNClipboardSetText(StringToCFString(u"gain 0.5").get());
  ASSERT_TRUE(put(own, "abc"));
  EXPECT_EQ(CFStringToString(TBridgeText(Cocoa.QNClipboardGetText()).get()), u"gain 0.5");
  const GlobalHandle data = Cocoa.QNClipboardGetData(own);
  ASSERT_NE(data, nullptr);
  EXPECT_EQ(Cocoa.QNGlobalSize(data), 3);
  EXPECT_EQ(std::memcmp(Cocoa.QNGlobalLock(data), "abc", 3), 0);
  Cocoa.QNGlobalFree(data);

  // Processing messages ends the current copy. The next format starts a new one, which drops both
  // the text and the module's own format.
  Cocoa.QNApplicationProcessMessages(app_);
  ASSERT_TRUE(put(2, "picture"));
  EXPECT_FALSE(Cocoa.QNClipboardHasFormat(static_cast<std::uint16_t>(own))) << "a new copy replaces the old one";
  EXPECT_EQ(Cocoa.QNClipboardGetText(), nullptr);
}

namespace {

// Records the calls as a string of letters, so that a test can compare their order in one step. It
// accepts each drag as a copy.
class RecordingTarget : public IDropTarget {
 public:
  std::string Calls;
  String File;

  std::int32_t DragEnter(const BridgeDragData&, BridgePoint, std::int32_t) override { return Called('e'); }
  std::int32_t DragOver(BridgePoint, std::int32_t) override { return Called('o'); }
  void DragLeave() override { Called('l'); }
  std::int32_t Drop(const BridgeDragData& data, BridgePoint, std::int32_t) override {
    File = CFStringToString(data.Files->StringAt(0));
    return Called('d');
  }

 private:
  std::int32_t Called(char call) {
    Calls += call;
    return DropEffect::Copy;
  }
};

}  // namespace

TEST_F(CocoaDialog, DragsReachTheDropTargetUnderThePointer) {
  TestWindow window(app_, {0, 0, 200, 100});
  window.Show();
  RecordingTarget targets[2];
  BridgeHandle views[2];
  std::vector<std::unique_ptr<EventLog>> logs;
  for (int i = 0; i < 2; ++i) {
    views[i] = Cocoa.QNControlCreateEmptyNSView(app_, {i * 100.0, 0, 100, 100});
    Cocoa.QNControlSetParent(views[i], window.Root, nullptr);
    EXPECT_EQ(DragDrop().RegisterDragDrop(views[i], &targets[i]), 0);
    logs.push_back(std::make_unique<EventLog>(views[i]));
    // The handler outlives the loop iteration, so it keeps its own copy of the view. It translates
    // a drag event into the call that matches its phase and action, and a drag that ends is passed
    // on without a view.
    logs.back()->Then = [view = views[i]](TEventData& event) {
      auto& drag = event.As<BridgeDrag>();
      const BridgePoint position{drag.X, drag.Y};
      if (drag.Phase == DragPhase::End) return DragDrop().ProcessDragOver(nullptr, position, &drag);
      drag.Action == BridgeDrag::Dropped ? DragDrop().ProcessDragDrop(view, position, &drag)
                                         : DragDrop().ProcessDragOver(view, position, &drag);
    };
  }
  const TBridgeList files = Texts({u"/tmp/kick.wav"});
  const BridgeDragData data{files.get(), nullptr};
  // Sends one drag event to the window, as if the pointer were at x, and returns the effect that
  // the handlers have written into it.
  const auto drag = [&](double x, std::int32_t action) {
    BridgeDrag event;
    event.Phase = DragPhase::Over;
    event.X = x;
    event.Y = 10;
    event.Action = action;
    event.Allowed = DropEffect::Copy;
    event.Data = &data;
    Cocoa.QNSendDrag(window.Window, &event);
    return event.Effect;
  };
  EXPECT_EQ(drag(10, 0), DropEffect::Copy);
  drag(20, 0);
  drag(110, 0);
  EXPECT_EQ(drag(120, BridgeDrag::Dropped), DropEffect::Copy);
  // The first target is entered at 10, which also reports a move, then gets a move at 20 and a
  // leave once the pointer is at 110. The second gets its enter and move there, and at 120 the
  // drop without another move.
  EXPECT_EQ(targets[0].Calls, "eool");
  EXPECT_EQ(targets[1].Calls, "eod");
  EXPECT_EQ(targets[1].File, u"/tmp/kick.wav");
  for (const BridgeHandle view : views) EXPECT_EQ(DragDrop().RevokeDragDrop(view), 0);

  std::int32_t effect = 0;
  // As with alerts, the prepared result is used up by one drag, and the next is cancelled.
  Cocoa.QNPrepareDrag(DropEffect::Move);
  EXPECT_EQ(DragDrop().DoDragDrop(&data, nullptr, nullptr, DropEffect::Move, &effect), DragDropped);
  EXPECT_EQ(effect, DropEffect::Move);
  EXPECT_EQ(DragDrop().DoDragDrop(&data, nullptr, nullptr, DropEffect::Move, &effect), DragCanceled);
}

TEST_F(CocoaDisplay, MakesTheOpenerTheOwnerOfADialog) {
  TestWindow window(app_, {100, 100, 300, 200}), dialog(app_, {400, 100, 500, 200});
  window.Show();
  ASSERT_TRUE(RunUntil([&] { return ObjectGetPropBool(window.Window, WindowProp::Key); }));
  bool belongs = false;
  const BridgeHandle timer = Cocoa.QNTimerCreate(20);
  EventLog ticks(timer);
  ticks.Then = [&](TEventData&) {
    // The first point lies in the dialog and the second in the window. The relation may take a
    // while to appear, so each tick asks again. After 100 ticks the dialog is closed anyway, as
    // the modal call would otherwise not return.
    belongs = WindowBelongsTo(450, 150, 150, 150);
    if (belongs || ticks.Kinds.size() > 100) Cocoa.QNWindowClose(dialog.Window);
  };
  Cocoa.QNWindowShowModal(dialog.Window, 0);
  EXPECT_TRUE(belongs);
  Cocoa.QNObjectDispose(timer);
}

TEST_F(CocoaDisplay, DialogsTakeTheButtonReleaseAndReturnDeclinesAWarning) {
  TestWindow window(app_, {100, 100, 500, 400});
  EventLog events(window.Window);
  std::uint64_t held = 0;
  events.Then = [&](TEventData& event) {
    if (event.Kind == WindowEvent::Mouse) held = event.As<BridgeMouse>().Flags & MouseFlag::Buttons;
  };
  window.Show();
  ASSERT_TRUE(RunUntil([&] { return ObjectGetPropBool(window.Window, WindowProp::Key); }));
  // The button goes down on the window before the alert opens, and comes up while the alert blocks
  // that window.
  UseMouse(PointerEvent::Press, 120, 120);
  ASSERT_TRUE(RunUntil([&] { return held != 0; }));
  const BridgeHandle timer = Cocoa.QNTimerCreate(50);
  EventLog ticks(timer);
  ticks.Then = [&](TEventData&) {
    constexpr int Return = 28;
    if (ticks.Kinds.size() == 1) {
      EXPECT_EQ(Cocoa.QNWindowNumberAtPoint(120, 120, 0), 0) << "the dialog blocks it";
    }
    UseMouse(PointerEvent::Release, 120, 120);
    // This point is the middle of the window, where the alert appears. It needs the focus to
    // receive the key.
    FocusWindowAt(300, 250);
    PressKey(Return);
  };
  const TBridgeText text = StringToCFString(u"Replace it?");
  const std::uint16_t buttons = AlertButton::Yes | AlertButton::No;
  EXPECT_EQ(Cocoa.QNRunAlert(window.Window, text.get(), nullptr, AlertType::Warning, buttons, nullptr),
            AlertAnswer::No);
  // The window must learn after the alert that the button is up. Otherwise, it would go on as if
  // the mouse were still dragging.
  EXPECT_TRUE(RunUntil([&] { return held == 0; }));
  Cocoa.QNObjectDispose(timer);
}

/// Qt's plug-ins for images can cause such a change when the first dialog opens.
TEST_F(CocoaDisplay, QuestionsKeepTheirCaptionsIfTheLanguageChanges) {
  const BridgeHandle timer = Cocoa.QNTimerCreate(50);
  EventLog ticks(timer);
  QString caption;
  ticks.Then = [&](TEventData&) {
    auto* const question = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
    // The timer may tick before the question is on the screen; a later tick then does the work.
    if (!question) return;
    QEvent change(QEvent::LanguageChange);
    QCoreApplication::sendEvent(qApp, &change);
    // Delivers whatever the language change has posted, so that the caption is read only after any
    // such update.
    QCoreApplication::sendPostedEvents();
    caption = question->button(QMessageBox::No)->text();
    question->reject();
  };
  const TBridgeText text = StringToCFString(u"There is unsaved work");
  const TBridgeList captions(NewBridgeArray(2, true));
  captions->Items()[0] = NewBridgeString(u"Open it");
  // The second caption belongs to the second of the offered buttons, No.
  captions->Items()[1] = NewBridgeString(u"Move to trash");
  const std::uint16_t buttons = AlertButton::Yes | AlertButton::No;
  Cocoa.QNRunAlert(nullptr, text.get(), nullptr, AlertType::Confirmation, buttons, captions.get());
  EXPECT_EQ(caption, "Move to trash");
  Cocoa.QNObjectDispose(timer);
}

TEST_F(CocoaDisplay, GivesTheKeyboardBackToTheWindowThatOpenedADialog) {
  TestWindow tool(app_, {250, 200, 350, 300});
  const TBridgeText text = StringToCFString(u"Done");
  for (const bool isReplaced : {false, true}) {
    auto window = std::make_unique<TestWindow>(app_, TRect{100, 100, 500, 400});
    window->Show();
    tool.Show();
    // The tool was shown last, so the window has to be made the key window explicitly before it
    // opens the alert.
    ObjectSetPropBool(window->Window, WindowProp::Key, true);
    const BridgeHandle timer = Cocoa.QNTimerCreate(10);
    EventLog ticks(timer);
    ticks.Then = [&](TEventData&) {
      constexpr int Escape = 1;
      if (isReplaced && ticks.Kinds.size() == 1) {  // as when the host loads a state
        // The new window is complete before the assignment destroys the old one. The alert then
        // has lost the window it was opened for, and the keyboard must go to the replacement.
        window = std::make_unique<TestWindow>(app_, TRect{0, 0, 90, 90});
        window->Show();
      }
      // At 10 ms per tick, this is about 0.4 seconds.
      if (ticks.Kinds.size() < 40) return;  // until reports of earlier changes of the focus have arrived
      // Focuses the dialog and, like some window managers, the tool once the dialog is closed.
      FocusWindowAt(300, 250);
      TypeKey(Escape);
    };
    Cocoa.QNRunAlert(window->Window, text.get(), nullptr, AlertType::Information, AlertButton::Ok, nullptr);
    // In the second round, this asks the replacement, not the window that was passed to the alert.
    EXPECT_TRUE(ObjectGetPropBool(window->Window, WindowProp::Key)) << isReplaced;
    Cocoa.QNObjectDispose(timer);
  }
}

TEST_F(CocoaDisplay, KeepsDialogsInFrontOfWindowsThatOpenLater) {
  constexpr std::uint32_t green = 0x00FF00;
  TestWindow window(app_, {100, 100, 500, 400}), dialog(app_, {250, 200, 350, 300});
  window.Show();
  const TBridgeText text = StringToCFString(u"A plug-in has crashed.");
  for (const auto& [isAlert, becomesKey] : {std::pair{true, false}, {true, true}, {false, false}, {false, true}}) {
    // It has the same bounds as the first window and would hide the dialog completely if it came
    // to the front.
    TestWindow later(app_, {100, 100, 500, 400});
    ObjectSetPropInt(later.Window, WindowProp::BackgroundColor, green);
    ObjectSetPropBool(later.Window, WindowProp::BecomesKey, becomesKey);
    const BridgeHandle timer = Cocoa.QNTimerCreate(50);
    EventLog ticks(timer);
    bool isInFront = false;
    ticks.Then = [&](TEventData&) {
      // The dialog has already been closed, so further ticks must not close it again.
      if (isInFront) return;
      if (ticks.Kinds.size() == 1) {
        later.Show();
        Cocoa.QNWindowSetZOrder(later.Window, -1);
      }
      // The first point lies in the later window but beside the dialog, which proves that this
      // window is visible. The second lies within the dialog and must not be green.
      isInFront = ScreenPixel(110, 110) == green && ScreenPixel(300, 250) != green;
      // Waits for the screen to change, but at tick 100 goes on to close the dialog even without
      // success, so that the test fails instead of hanging.
      if (!isInFront && ticks.Kinds.size() != 100) return;
      // The modal window must keep the keyboard even if the later window could become key. In the
      // rounds with an alert, this window is not shown and must not be key.
      EXPECT_NE(ObjectGetPropBool(dialog.Window, WindowProp::Key), isAlert) << becomesKey;
      isAlert ? void(QApplication::activeModalWidget()->close()) : Cocoa.QNWindowClose(dialog.Window);
    };
    if (isAlert) {
      Cocoa.QNRunAlert(window.Window, text.get(), nullptr, AlertType::Warning, AlertButton::Ok, nullptr);
    } else {
      Cocoa.QNWindowShowModal(dialog.Window, 0);
    }
    EXPECT_TRUE(isInFront) << isAlert << becomesKey;
    Cocoa.QNObjectDispose(timer);
  }
}

TEST_F(CocoaDisplay, KeepsNestedDialogsInFrontOfWindowsThatOpenLater) {
  constexpr std::uint32_t green = 0x00FF00;
  // The dialogs lie side by side, and the later window spans both and another 100 pixels to the
  // right. Each of the three can thus be seen at a point of its own.
  TestWindow outer(app_, {100, 100, 300, 300}), inner(app_, {300, 100, 500, 300}), later(app_, {100, 100, 600, 300});
  ObjectSetPropInt(later.Window, WindowProp::BackgroundColor, green);
  const BridgeHandle opener = Cocoa.QNTimerCreate(10), timer = Cocoa.QNTimerCreate(50);
  EventLog opening(opener), ticks(timer);
  opening.Then = [&](TEventData&) {
    // Runs inside the modal loop of the outer dialog and blocks this handler until the inner one
    // is closed. Only the first tick may do this. The shorter interval normally opens the inner
    // dialog before the other timer ticks.
    if (opening.Kinds.size() == 1) Cocoa.QNWindowShowModal(inner.Window, 0);
  };
  bool areInFront = false;
  ticks.Then = [&](TEventData&) {
    if (ticks.Kinds.size() == 1) {
      later.Show();
      Cocoa.QNWindowSetZOrder(later.Window, -1);
    }
    // At 550 only the later window can be seen, at 350 the inner dialog and at 150 the outer one.
    areInFront = ScreenPixel(550, 110) == green && ScreenPixel(350, 110) != green && ScreenPixel(150, 110) != green;
    if (!areInFront && ticks.Kinds.size() < 100) return;
    // Ends the nested modal loops from the inside out.
    Cocoa.QNWindowClose(inner.Window);
    Cocoa.QNWindowClose(outer.Window);
  };
  Cocoa.QNWindowShowModal(outer.Window, 0);
  EXPECT_TRUE(areInFront);
  Cocoa.QNObjectDispose(opener);
  Cocoa.QNObjectDispose(timer);
}

/// Confirms file dialogs with the Return key.
class DialogConfirmer {
 public:
  // Gives the focus to whatever is at the middle of the dialog and presses Return on each tick.
  // One object thus confirms every dialog that opens during its lifetime.
  DialogConfirmer() {
    ticks_.Then = [](TEventData&) {
      constexpr int Return = 28;
      FocusWindowAt(640, 480);
      PressKey(Return);
    };
  }
  ~DialogConfirmer() { Cocoa.QNObjectDispose(timer_); }
  DialogConfirmer(const DialogConfirmer&) = delete;
  DialogConfirmer& operator=(const DialogConfirmer&) = delete;

 private:
  // Must be declared before the log, which is constructed from it.
  const BridgeHandle timer_ = Cocoa.QNTimerCreate(50);
  EventLog ticks_{timer_};
};

TEST_F(CocoaDisplay, FileDialogsIgnoreTheCurrentFolderAndThoseOfOtherDialogs) {
  const std::filesystem::path start = std::filesystem::current_path();
  // Leaves the starting folder, so that a dialog that used the current one would be noticed.
  std::filesystem::current_path("/");
  const DialogConfirmer confirmer;
  const TBridgeText name = StringToCFString(u"new.state"), otherFolder = StringToCFString(u"/tmp");
  BridgePanel panel;
  panel.FileName = name.get();
  panel.Folder = otherFolder.get();  // as for presets
  EXPECT_NE(Cocoa.QNRunSavePanel(&panel), 0);
  const TBridgeList otherResult(panel.Result);
  // Without a folder, the second dialog must propose the one in which the test started, neither
  // the current folder nor /tmp from the first dialog.
  panel.Folder = nullptr;
  EXPECT_NE(Cocoa.QNRunSavePanel(&panel), 0);
  const TBridgeList result(panel.Result);
  ASSERT_TRUE(result);
  EXPECT_EQ(ToUtf8(CFStringToString(result->StringAt(0))), start / "new.state");
}

TEST_F(CocoaDisplay, FileDialogsFindFilesByTheirTypedPath) {
  const HomeFolder home;
  // The accented letter is stored as an e followed by a combining accent.
  const std::filesystem::path file = home.Path() / "Music/Cafe\u0301/Song.state";
  std::filesystem::create_directories(file.parent_path());
  std::ofstream(file) << "song";
  const DialogConfirmer confirmer;
  // The first name is relative to the dialog's folder and has the accent as a single character.
  // The second starts at the home folder. Both differ from the disk in their case, yet the result
  // must have the spelling on the disk.
  for (const StringView name : {u"caf\u00E9/song.state", u"~/music/CAFE\u0301/Song.state"}) {
    const TBridgeText start = StringToCFString(home.File(u"Music")), typed = StringToCFString(String(name));
    BridgePanel panel;
    panel.Folder = start.get();
    panel.FileName = typed.get();
    ASSERT_NE(Cocoa.QNRunOpenPanel(&panel), 0);
    const TBridgeList result(panel.Result);
    EXPECT_EQ(ToUtf8(CFStringToString(result->StringAt(0))), file);
  }
}

/// Shows the dialog for a new project, and returns the path that the user has chosen.
static String AskForNewProject(const String& folder, StringView proposed) {
  // The panel holds plain pointers to these objects, so they have to live until the dialog
  // returns.
  const TBridgeText start = StringToCFString(folder), name = StringToCFString(String(proposed));
  const TBridgeList types(NewBridgeArray(1, true));
  types->Items()[0] = NewBridgeString(u"state");
  BridgePanel panel;
  panel.FileTypes = types.get();
  panel.Folder = start.get();
  panel.FileName = name.get();
  Cocoa.QNRunSavePanel(&panel);
  const TBridgeList result(panel.Result);
  // A cancelled dialog leaves no result, which becomes an empty path.
  return result ? CFStringToString(result->StringAt(0)) : String();
}

TEST_F(CocoaDisplay, FileDialogsCorrectTheTypedNameOfANewFile) {
  const HomeFolder home;
  std::filesystem::create_directory(home.Path() / "Songs");
  const DialogConfirmer confirmer;
  // From Songs, ../song leads to the home folder. The quotes, which are removed in the second
  // case, do not split the name. Both names lack an extension and get that of the only file type.
  for (const auto& [typed, saved] :
       {std::pair<StringView, StringView>(u"../song", u"song.state"), {u"\"Mix\" 7\"", u"Songs/Mix 7.state"}}) {
    EXPECT_EQ(AskForNewProject(home.File(u"Songs"), typed), home.File(saved));
  }
}

TEST_F(CocoaDisplay, FileDialogsKeepTheTypedNameWhileTheUserOpensAFolder) {
  constexpr int Escape = 1, Tab = 15, O = 24, Return = 28, S = 31, Shift = 42, Alt = 56, Space = 57, Left = 105,
                Down = 108;
  // Keeps the modifier down for the duration of one key.
  const auto type = [](int key, int modifier) {
    HoldKey(modifier, true);
    TypeKey(key);
    HoldKey(modifier, false);
  };
  const HomeFolder home;
  for (const char* name : {"Loops", "Songs/Demos"}) std::filesystem::create_directories(home.Path() / name);
  const String expected = home.File(u"Songs/Demos/ssong.state");
  const BridgeHandle timer = Cocoa.QNTimerCreate(50);
  String saved;
  // Qt lists the folders in the background. If they appear too late, try again and wait longer.
  for (std::size_t wait = 5; wait < 200 && saved != expected; wait *= 4) {
    // Each attempt needs a new log, because the steps are derived from the number of ticks counted
    // in it.
    EventLog ticks(timer);
    ticks.Then = [&](TEventData&) {
      // Acts only on each multiple of the wait. With 5, ticks 5, 10 and 15 perform the three
      // steps.
      if (ticks.Kinds.size() % wait != 0) return;
      FocusWindowAt(640, 480);
      switch (ticks.Kinds.size() / wait) {
        case 1:
          type(Tab, Shift);  // to the list of folders
          TypeKey(Down);
          return type(O, Alt);  // "Open"
        case 2:
          for (const int key : {Down, Tab, Tab, Tab, Space}) TypeKey(key);  // presses the button itself
          return;
        case 3:
          // Left moves to the start only if the name is selected.
          for (const int key : {Left, S, Return}) TypeKey(key);
          return;
        default:
          // The dialog is still open after the last step, so the attempt has failed. Cancelling
          // yields an empty path, and the loop tries again with a longer wait.
          TypeKey(Escape);
      }
    };
    saved = AskForNewProject(home.File(u""), u"song");
  }
  EXPECT_EQ(saved, expected);
  Cocoa.QNObjectDispose(timer);
}
