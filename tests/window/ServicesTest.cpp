/*
 * Tests the services around windows, from regions, painting and text fields to timers, the
 * clipboard, dialogs, monitors, dragged files and program starts. What a user would do in a panel
 * or a drag is prepared in advance through Cocoa, or a function of Cocoa is replaced by a lambda
 * that records its arguments or acts in the middle of the call. Those lambdas have no captures and
 * exchange data through static variables. A test that replaces a function puts the real one back
 * at its end, because Cocoa is shared with later tests. RunUntil awaits delayed effects, while
 * RunFor gives unwanted ones time to show up.
 */
#include <fstream>
#include <thread>

#include "bindings/Clipboard.h"
#include "bindings/ShellExecute.h"
#include "platform/Files.h"
#include "raster/Canvas.h"
#include "raster/Regions.h"
#include "support/TemporaryFolder.h"
#include "support/WindowFixture.h"
#include "window/Dialogs.h"
#include "window/DropFiles.h"
#include "window/MessageWindow.h"
#include "window/MouseHelp.h"
#include "window/TextControls.h"
#include "window/Timer.h"

using namespace meshlo;
using namespace meshlo::testing;

class WindowServices : public WindowTest {};

TEST_F(WindowServices, RegionsStoreExactAreas) {
  HRGN a = CreateRectRgn(0, 0, 10, 10), b = CreateRectRgn(20, 0, 30, 10), result = CreateRectRgn(0, 0, 0, 0);
  EXPECT_EQ(CombineRgn(result, a, b, RGN_OR), COMPLEXREGION);
  EXPECT_EQ(GetRegionRects(result), (std::vector<TRect>{{0, 0, 10, 10}, {20, 0, 30, 10}}));
  EXPECT_EQ(GetRgnBox(result), (TRect{0, 0, 30, 10}));
  HRGN band = CreateRectRgn(0, 5, 100, 8);
  // The two stored squares cross the band as two separate pieces. A region reduced to its bounding
  // box would give a single rectangle here.
  EXPECT_EQ(CombineRgn(band, band, result, RGN_AND), COMPLEXREGION) << "not the gap between the two";
  // The old result already contains a, so nothing remains. The second source has to be read
  // completely before the destination is overwritten.
  EXPECT_EQ(CombineRgn(result, a, result, RGN_DIFF), NULLREGION) << "the second source may be the destination";
  TRect part{5, 5, 50, 50};
  EXPECT_TRUE(ClipRectToRegion(a, part));
  EXPECT_EQ(part, (TRect{5, 5, 10, 10}));
  // The dots lie one pixel apart, at 0, 2, 4 and so on, so no two can be merged and 300 rectangles
  // remain.
  for (int i = 0; i < 300; ++i) {
    HRGN dot = CreateRectRgn(i * 2, 0, i * 2 + 1, 1);
    CombineRgn(result, result, dot, RGN_OR);
    DeleteRgn(dot);
  }
  EXPECT_EQ(GetRegionRects(result).size(), 300u);
  DeleteRgn(a);
  HRGN reused = CreateRectRgn(1, 1, 2, 2);
  // A deleted handle is given out again. That is why the cleanup lists reused and not a, which has
  // the same value.
  EXPECT_EQ(reused, a);
  for (HRGN region : {b, result, band, reused}) DeleteRgn(region);
  EXPECT_EQ(LiveRegionCount(), 0);
}

TEST_F(WindowServices, HandlesGiveAccessToWindows) {
  TForm* form = New<TForm>(nullptr);
  form->SetBorderStyle(bsNone);
  form->SetBounds(20, 30, 100, 80);
  TForm* other = ShowForm({0, 0, 100, 100});
  const BridgeHandle handle = form->GetHandle();
  ShowWindow(handle, SW_SHOWNOACTIVATE);
  EXPECT_TRUE(form->Showing());
  EXPECT_TRUE(other->Active());
  ShowWindow(handle, SW_SHOWNORMAL);
  EXPECT_TRUE(form->Visible());
  EXPECT_EQ(GetWindowRect(handle), (TRect{20, 30, 120, 110}));
  EXPECT_EQ(GetClientRect(handle), (TRect{0, 0, 100, 80}));
  ShowWindow(handle, SW_HIDE);
  EXPECT_FALSE(form->Showing());
  other->Free();
  form->Free();
}

TEST_F(WindowServices, ScrollingPaintsOnlyUncoveredAreas) {
  class TPaper : public TWinControl {
   public:
    TRect Painted;
    void PaintWindow(TPaintContext*) override { Painted = GetViewUpdateRect(); }
  };
  TForm* form = ShowForm({0, 0, 100, 100});
  auto* paper = New<TPaper>(form);
  paper->UsesControlView = true;
  paper->SetParent(form);
  paper->SetBounds(10, 10, 60, 50);
  // Waits for the first full paint, so that it does not count towards the measurements below.
  RunUntil([paper] { return !paper->Painted.Empty(); });
  // Clears the record and updates at once, so the result is empty unless this very update painted
  // something.
  const auto painted = [paper] {
    paper->Painted = {};
    Cocoa.QNControlUpdate(paper->Handle());
    return paper->Painted;
  };
  const TRect all{0, 0, 60, 50}, part{5, 5, 20, 20};
  EXPECT_EQ(paper->Painted, all);
  ScrollWindow(paper->Handle(), 0, 10, all, all);
  // Scrolling down by 10 moves the existing pixels, which leaves the top 10 rows to paint.
  EXPECT_EQ(painted(), (TRect{0, 0, 60, 10}));
  InvalidateRect(paper->Handle(), &part);
  EXPECT_EQ(painted(), part);
  RedrawWindow(paper->Handle());
  EXPECT_EQ(painted(), all);
  form->Free();
}

TEST_F(WindowServices, FormsDoNotPaintOverTheirControls) {
  struct Painter {
    std::uint32_t Middle = 0;
    void Paint(TObject* sender) {
      TCanvas& canvas = *static_cast<TForm*>(sender)->Canvas;
      canvas.MoveTo(0, 50);
      canvas.LineTo(100, 50);
      canvas.FrameRect({40, 40, 60, 60});
      const TPaintContext& pixels = *canvas.Handle();
      const auto* row = static_cast<const std::uint8_t*>(pixels.Pixels) + std::ptrdiff_t{50} * pixels.Stride;
      // Reads the pixel in row 50 and column 50, with 4 bytes per pixel. Stride is the distance
      // between rows in bytes.
      std::memcpy(&Middle, row + 50 * 4, sizeof Middle);
    }
  } painter;
  class TBlue : public TWinControl {
   public:
    bool Painted = false;
    void PaintWindow(TPaintContext* context) override {
      for (int y = 0; y < Height(); ++y) {
        auto* row = static_cast<std::uint8_t*>(context->Pixels) + std::ptrdiff_t{y} * context->Stride;
        std::fill_n(reinterpret_cast<std::uint32_t*>(row), Width(), 0xFF0000FF);
      }
      Painted = true;
    }
  };
  TForm* form = ShowForm({0, 0, 100, 100});
  auto* control = New<TBlue>(form);
  control->UsesControlView = true;
  control->SetParent(form);
  control->SetBounds(30, 30, 40, 40);
  // The control's pixels must exist before the form paints alone, or there would be nothing to
  // preserve.
  ASSERT_TRUE(RunUntil([control] { return control->Painted; }));
  form->OnPaint = On<&Painter::Paint>(&painter);
  form->Invalidate();
  Cocoa.QNControlUpdate(form->Handle());
  EXPECT_EQ(painter.Middle, 0xFF0000FF) << "the control is in front and does not paint again";
  form->Free();
}

TEST_F(WindowServices, TextControlsMatchTheirViews) {
  /// Creates the native view, which the base class leaves to derived classes.
  class TField : public TCustomEdit {
   public:
    BridgeHandle CreateControlHandle() override { return TControl::CreateControlHandle(); }
  };
  struct Listener {
    int Changes = 0;
    void Change(TObject*) { ++Changes; }
  } listener;
  TForm* form = ShowForm({0, 0, 200, 100});
  auto* field = New<TField>(form);
  field->SetParent(form);
  field->OnChange = On<&Listener::Change>(&listener);
  // Text set by the program raises OnChange but does not mark the field as modified.
  field->SetCaption(u"program");
  EXPECT_EQ(ObjectGetPropString(field->GetHandle(), ViewProp::Text), u"program");
  EXPECT_EQ(listener.Changes, 1);
  EXPECT_FALSE(field->Modified());
  // Imitates typing: the native text changes first, then the event is delivered by hand. Now
  // Modified has to become true.
  ObjectSetPropString(field->Handle(), ViewProp::Text, u"user");
  TEventData changed(field->Handle(), 1002, nullptr);
  field->HandleEvent(changed);
  EXPECT_EQ(field->Caption(), u"user");
  EXPECT_EQ(listener.Changes, 2);
  EXPECT_TRUE(field->Modified());
  field->SetControlSize(1);
  EXPECT_EQ(field->Height(), 19);

  auto* memo = New<TCustomMemo>(form);
  memo->Lines.Add(u"one");
  memo->Lines.Add(u"two");
  EXPECT_EQ(memo->Caption(), memo->Lines.Text());
  EXPECT_TRUE(memo->Caption().starts_with(u"one"));
  // The text has no line break at its end, so Add has to insert one before the new line.
  memo->SetCaption(u"typed\nhere");
  memo->Lines.Add(u"and added");
  EXPECT_EQ(memo->Caption(), u"typed\nhere\nand added\n");
  form->Free();
}

TEST_F(WindowServices, TimersRunOnlyWhileEnabled) {
  struct Listener {
    int Ticks = 0;
    void Tick(TObject*) { ++Ticks; }
    void FreeTimer(TObject* timer) {
      ++Ticks;
      static_cast<TTimer*>(timer)->Free();
    }
  } listener;
  auto* timer = New<TTimer>(nullptr);
  timer->SetInterval(5);
  timer->SetOnTimer(On<&Listener::Tick>(&listener));
  EXPECT_TRUE(RunUntil([&] { return listener.Ticks >= 3; }));
  timer->SetEnabled(false);
  listener.Ticks = 0;
  RunFor(std::chrono::milliseconds(20));
  EXPECT_EQ(listener.Ticks, 0);
  // The timer frees itself inside its own event. The framework must not touch it after the handler
  // returns, and the test must not free it again.
  timer->SetOnTimer(On<&Listener::FreeTimer>(&listener));
  timer->SetEnabled(true);
  EXPECT_TRUE(RunUntil([&] { return listener.Ticks == 1; }));
  RunFor(std::chrono::milliseconds(20));
  EXPECT_EQ(listener.Ticks, 1);
}

TEST_F(WindowServices, MessageWindowsDropLateMessages) {
  struct Listener {
    std::vector<std::uint64_t> Seen;
    void Handle(TMessage& message) { Seen.push_back(message.WParam); }
  } listener;
  const BridgeHandle window = AllocateHWnd(On<&Listener::Handle>(&listener));
  // Posts from another thread and joins it, so the message is queued before the wait begins. The
  // handler runs later, when messages are pumped.
  std::thread([&] { PostMessage(window, 1234, 7); }).join();
  EXPECT_TRUE(RunUntil([&] { return !listener.Seen.empty(); }));
  EXPECT_EQ(SendMessage(window, 1234), 0) << "no control is behind it";
  // This message is still waiting when the window goes away, so 8 must not appear in Seen. The
  // SendMessage call above adds nothing either.
  PostMessage(window, 1234, 8);
  DeallocateHWnd(window);
  DeallocateHWnd(nullptr);
  RunFor(std::chrono::milliseconds(20));
  EXPECT_EQ(listener.Seen, std::vector<std::uint64_t>{7});
}

TEST_F(WindowServices, ClipboardStoresTextNumbersAndData) {
  Clipboard().SetAsText(u"größe");
  EXPECT_EQ(Clipboard().AsText(), u"größe");
  // ParseValueText reads 50 as 0.5. By that rule 150 is 1.5, which has to be limited to 1.
  CopyFloatToClipboard(150);
  double value = 0;
  EXPECT_TRUE(PasteUnitValueFromClipboard(value));
  EXPECT_EQ(value, 1);

  TMemoryStream data;
  const std::vector<std::byte> bytes(100, std::byte{42});
  data.Put(bytes);
  const std::uint16_t format = RegisterClipboardFormat(u"Meshlo test data");
  EXPECT_EQ(format, RegisterClipboardFormat(u"Meshlo test data"));
  ASSERT_TRUE(PutClipboardData(format, data));
  TMemoryStream part, whole;
  EXPECT_EQ(GetClipboardDataToStream(format, part, 10), 10);
  // The stream is rewound after it is filled, so that a caller can read from the start; ReadRest
  // below relies on it.
  EXPECT_EQ(part.Position(), 0);
  EXPECT_EQ(GetClipboardDataToStream(format, whole), 100);
  EXPECT_EQ(whole.ReadRest(), bytes);
}

TEST(ValueText, ReadsNumbersPercentagesAndFractions) {
  struct Case {
    StringView Text;
    double Value;
  };
  // A whole number such as 50 means percent, while 1 means the full value. A denominator of zero
  // is ignored, so 3/0 gives 3.
  for (const Case& c :
       {Case{u"50%", 0.5}, Case{u"50", 0.5}, Case{u"0.25", 0.25}, Case{u"1", 1}, Case{u"3/4", 0.75}, Case{u"3/0", 3}}) {
    double value = -1;
    EXPECT_TRUE(ParseValueText(c.Text, value));
    EXPECT_EQ(value, c.Value) << ToUtf8(c.Text);
  }
  double value;
  for (const String& text : {String(u"x/4"), String(u"abc%"), String(), String(64, u'1')}) {
    EXPECT_FALSE(ParseValueText(text, value)) << ToUtf8(text);
  }
}

TEST_F(WindowServices, FileDialogsOfferTypesAndRememberFolders) {
  EXPECT_EQ(ParseFilter(u"Audio|*.wav; *.aif|All|*.*"),
            (std::vector<TFileType>{{u"wav", u"Audio"}, {u"aif", u"Audio"}}));
  EXPECT_TRUE(ParseFilter(u"Audio").empty());

  // Prepares what the next panel returns; an empty list stands for canceling it. The type counts
  // from 0, while FilterIndex counts from 1, so 1 becomes 2.
  const auto choose = [](std::initializer_list<StringView> files, int type) {
    const TBridgeList list(NewBridgeArray(static_cast<std::int32_t>(files.size()), true));
    std::int32_t i = 0;
    for (const StringView file : files) list->Items()[i++] = NewBridgeString(file);
    Cocoa.QNPreparePanel(list.get(), type);
  };
  Owned<TOpenDialog> dialog(New<TOpenDialog>(nullptr));
  dialog->SetInitialDir(u"/tmp/");
  EXPECT_EQ(dialog->InitialDir(), u"/tmp");
  dialog->Filter = u"Test|*.x;*.y";
  choose({u"/usr/share/a.y", u"/usr/share/b.y"}, 1);
  EXPECT_TRUE(dialog->Execute());
  EXPECT_EQ(dialog->FileName, u"/usr/share/a.y");
  EXPECT_EQ(dialog->Files.size(), 2u);
  EXPECT_EQ(dialog->FilterIndex, 2);
  EXPECT_EQ(dialog->InitialDir(), u"/usr/share");
  choose({}, 0);
  EXPECT_FALSE(dialog->Execute());
  EXPECT_TRUE(dialog->Files.empty());
  EXPECT_EQ(dialog->FileName, u"/usr/share/a.y");

  Owned<TSaveDialog> second(New<TSaveDialog>(nullptr));
  second->Filter = dialog->Filter;
  // Even a canceled dialog takes up the folder, and a save dialog shares it with an open dialog
  // that has the same filter.
  choose({}, 0);
  second->Execute();
  EXPECT_EQ(second->InitialDir(), u"/usr/share") << "the last folder for this filter";

  static TOpenDialog* open;
  // Gives up ownership, because the replaced panel function frees the dialog while Execute is
  // still running. Execute must then return without touching its members.
  open = dialog.release();
  const auto real = Cocoa.QNRunOpenPanel;
  Cocoa.QNRunOpenPanel = [](BridgePanel*) -> std::int32_t {
    open->Free();
    return -1;
  };
  EXPECT_FALSE(open->Execute()) << "freed while the panel was open";
  Cocoa.QNRunOpenPanel = real;
}

/// On a Mac, letters and their accents can be separate characters in the names of files and folders.
TEST_F(WindowServices, FileDialogsKeepTheExactNamesOfFilesAndFolders) {
  const TemporaryFolder folder;
  // Two spellings of the same visible name: apart has e followed by U+0301, composed has the
  // single character U+00E9.
  const String apart = folder.File(u"Cafe\u0301"), composed = folder.File(u"Caf\u00E9");
  const String file = apart + u"/Cafe\u0301.wav";
  ASSERT_TRUE(ForceDirectories(apart));
  std::ofstream(ToUtf8(file)) << "sound";
  const TBridgeList list(NewBridgeArray(1, true));
  list->Items()[0] = NewBridgeString(file);
  Cocoa.QNPreparePanel(list.get(), 0);
  Owned<TOpenDialog> dialog(New<TOpenDialog>(nullptr));
  dialog->Filter = u"Accents|*.wav";
  ASSERT_TRUE(dialog->Execute());
  // Files keeps the spelling from the panel, while FileName is composed. The composed name must
  // still lead to the file with its 5 bytes.
  EXPECT_EQ(dialog->Files, std::vector{file});
  EXPECT_EQ(dialog->FileName, composed + u"/Caf\u00E9.wav");
  EXPECT_EQ(FileSizeByName(dialog->FileName), 5);

  static String start;
  const auto real = Cocoa.QNRunSavePanel;
  Cocoa.QNRunSavePanel = [](BridgePanel* panel) -> std::int32_t {
    start = CFStringToString(panel->Folder);
    return 0;
  };
  // An empty name falls back on the folder remembered for the filter. A composed name has to be
  // matched to the folder's spelling on disk, so the panel starts in apart both times.
  for (const String& name : {String(), dialog->FileName}) {
    Owned<TSaveDialog> next(New<TSaveDialog>(nullptr));
    next->Filter = dialog->Filter;
    next->FileName = name;
    next->Execute();
    EXPECT_EQ(start, apart) << ToUtf8(name);
  }
  Cocoa.QNRunSavePanel = real;
}

TEST_F(WindowServices, AlertsSplitTextAfterTheFirstSentence) {
  using Parts = std::pair<String, String>;
  EXPECT_EQ(SplitAlertText(u"Not saved. The disk is full."), (Parts{u"Not saved.", u"The disk is full."}));
  // A carriage return inside a sentence becomes a space, and without a sentence end there is no
  // second part.
  EXPECT_EQ(SplitAlertText(u"One\rline"), (Parts{u"One line", u""}));
  EXPECT_EQ(SplitAlertText(u"Really?\r\rIt is gone then."), (Parts{u"Really?", u"It is gone then."}));

  static std::uint8_t type;
  static std::uint16_t buttons;
  const auto real = Cocoa.QNRunAlert;
  Cocoa.QNRunAlert = [](BridgeHandle, BridgeString*, BridgeString*, std::uint8_t t, std::uint16_t b, BridgeArray*) {
    type = t;
    buttons = b;
    return AlertAnswer::Yes;
  };
  EXPECT_EQ(Application->MessageBox(u"?", u"", MB_ICONQUESTION | MB_YESNO), IDYES);
  EXPECT_EQ(type, AlertType::Confirmation);
  EXPECT_EQ(buttons, AlertButton::Yes | AlertButton::No);
  Application->MessageBox(u"!", u"", MB_ICONWARNING);
  EXPECT_EQ(type, AlertType::Warning);
  Cocoa.QNRunAlert = real;
}

TEST_F(WindowServices, ScreenReplacesUnknownCursors) {
  EXPECT_EQ(Screen->GetCursors(1000), Screen->GetCursors(0));
  EXPECT_EQ(Screen->GetCursors(-26), Screen->GetCursors(0));
  const BridgeHandle own = Cocoa.QNCursorCreateStandard(crHandPoint);
  Screen->AddCustomCursor(213, own);
  Screen->AddCustomCursor(213, own);
  // Wait cursors nest: two calls to begin need two to end before the default returns. 213 is the
  // index under which the own cursor was added.
  BeginWaitCursor();
  BeginWaitCursor();
  EXPECT_EQ(Screen->Cursor(), 213);
  EndWaitCursor();
  EXPECT_EQ(Screen->Cursor(), 213);
  EndWaitCursor();
  EXPECT_EQ(Screen->Cursor(), crDefault);
  // Takes the cursor out of Screen's list, which must not dispose of it. Setting and reading a
  // property shows that the object still exists.
  Screen->SetCursors(213, nullptr);
  ObjectSetPropPointer(own, ObjectProp::Owner, this);
  EXPECT_EQ(ObjectGetPropPointer(own, ObjectProp::Owner), this) << "the caller still owns a custom cursor";
  Cocoa.QNObjectDispose(own);
}

TEST_F(WindowServices, MonitorFromPointAlwaysFindsAMonitor) {
  TMonitor* first = Screen->Monitors(0);
  EXPECT_FALSE(first->BoundsRect().Empty());
  EXPECT_EQ(Screen->MonitorFromPoint({-5000, -5000}), first);
  EXPECT_EQ(Screen->DesktopRect().Left, 0);
}

TEST_F(WindowServices, DroppedFilesReachTheRegisteredControl) {
  struct Listener {
    std::vector<String> Files;
    TPoint At;
    void Over(TObject*, TShiftState, TPoint point, std::int32_t& effect) {
      if (point.X > 50) effect = DropEffect::None;
    }
    void Drop(TObject* sender, TShiftState, TPoint point, std::int32_t&) {
      Files = static_cast<TDropFileTarget*>(sender)->Files;
      At = point;
    }
  } listener;
  TForm* form = ShowForm({100, 100, 300, 200});
  auto* panel = New<TWinControl>(form);
  panel->SetParent(form);
  panel->SetBounds(10, 10, 100, 50);
  auto* child = New<TWinControl>(form);
  child->SetParent(panel);
  child->SetBounds(0, 0, 20, 20);
  Owned<TDropFileTarget> target(New<TDropFileTarget>(nullptr));
  target->OnDragOver = On<&Listener::Over>(&listener);
  target->OnDrop = On<&Listener::Drop>(&listener);
  target->Register(panel);
  // Both calls can replace native objects after Register, and the registration has to carry over
  // to the new ones.
  panel->RecreateWnd();
  form->SetBorderStyle(bsSingle);

  const TBridgeList files(NewBridgeArray(1, true));
  files->Items()[0] = NewBridgeString(u"/tmp/a.wav");
  BridgeDragData data;
  data.Files = files.get();
  const auto drag = [&](double x, double y, std::int32_t action, std::int32_t allowed) {
    BridgeDrag event;
    event.Phase = DragPhase::Over;
    event.X = x;
    event.Y = y;
    event.Action = action;
    event.Allowed = allowed;
    event.Data = &data;
    Cocoa.QNSendDrag(form->NativeWindow(), &event);
    return event.Effect;
  };
  constexpr std::int32_t all = DropEffect::Copy | DropEffect::Move | DropEffect::Link;
  EXPECT_EQ(drag(15, 15, 0, all), DropEffect::Copy) << "over a child of the target";
  // The panel starts at 10, so 90 becomes 80, which is above the limit of 50 in Over.
  EXPECT_EQ(drag(90, 15, 0, all), DropEffect::None) << "rejected by OnDragOver";
  // The source permits moving alone, but the target answers with a copy, so no effect remains.
  EXPECT_EQ(drag(15, 15, 0, DropEffect::Move), DropEffect::None);
  EXPECT_EQ(drag(5, 5, 0, all), DropEffect::None) << "beside the target";
  EXPECT_EQ(drag(40, 30, BridgeDrag::Dropped, all), DropEffect::Copy);
  EXPECT_EQ(listener.Files, std::vector<String>{u"/tmp/a.wav"});
  EXPECT_EQ(listener.At, (TPoint{30, 20}));
  panel->Free();
  // The target outlives its panel, so freeing the panel has to end the registration.
  EXPECT_EQ(drag(40, 30, 0, all), DropEffect::None);
  form->Free();
}

TEST_F(WindowServices, DraggedFilesAreWrittenBeforeTheDrop) {
  struct Listener {
    std::string Log;
    bool Allow = true;
    void Over(TObject*, std::int32_t, bool&) { Log += "over "; }
    // Runs once the drop is accepted but before it is completed, so files can be written at this
    // moment. Setting go to false cancels the drag.
    void Drop(TObject*, std::int32_t, bool& go) {
      Log += "write ";
      go = Allow;
    }
    void After(TObject*, TDragResult result) { Log += result == drCancel ? "canceled " : "dropped "; }
  } listener;
  Owned<TDropFileSource> source(New<TDropFileSource>(nullptr));
  source->DragTypes = DropEffect::Copy | DropEffect::Link;
  source->Files = {u"/tmp/a.wav"};
  source->OnFeedback = On<&Listener::Over>(&listener);
  source->OnDrop = On<&Listener::Drop>(&listener);
  source->OnAfterDrop = On<&Listener::After>(&listener);
  const auto drag = [&](std::int32_t effect) {
    Cocoa.QNPrepareDrag(effect);
    listener.Log.clear();
    return source->Execute();
  };
  EXPECT_EQ(drag(DropEffect::Link), drDropLink);
  EXPECT_EQ(listener.Log, "over write dropped ");
  // With no accepted effect, OnDrop is skipped and no files are written.
  EXPECT_EQ(drag(DropEffect::None), drCancel);
  EXPECT_EQ(listener.Log, "over canceled ");
  listener.Allow = false;
  EXPECT_EQ(drag(DropEffect::Link), drCancel);
  EXPECT_EQ(listener.Log, "over write canceled ");
  EXPECT_EQ(GlobalState().DragDropActive, 0);
}

TEST_F(WindowServices, ProgramsReceiveSeparateArguments) {
  static std::vector<String> arguments;
  const auto real = Cocoa.QNShellExecute;
  Cocoa.QNShellExecute = [](BridgeString*, BridgeString*, BridgeString*, BridgeString*, BridgeArray* list,
                            std::int64_t) -> std::int64_t {
    arguments.clear();
    for (std::int32_t i = 0; i < list->Count; ++i) arguments.push_back(CFStringToString(list->StringAt(i)));
    return 33;
  };
  // Quotes group words and are removed, so "b c" arrives as one argument.
  EXPECT_GT(ShellExecute(u"open", u"\"/bin/true\"", u"a \"b c\" d"), ShellErrors);
  EXPECT_EQ(arguments, (std::vector<String>{u"a", u"b c", u"d"}));
  ShellExecute(u"open", u"/bin/true", u"\"x y\"");
  EXPECT_EQ(arguments, std::vector<String>{u"x y"});
  Cocoa.QNShellExecute = real;
}

TEST_F(WindowServices, FormsMoveOntoAnExistingMonitor) {
  TForm* form = ShowForm({100, 100, 300, 200});
  const TRect area = Screen->Monitors(0)->WorkAreaRect();
  // The lowest and rightmost position at which a form of 200 by 100 still fits into the work area.
  const TPoint last{area.Right - 200, area.Bottom - 100};
  const std::pair<TPoint, TPoint> moves[] = {{{-5000, -5000}, {area.Left, area.Top}},
                                             {{area.Right - 20, area.Bottom - 20}, last},
                                             {{area.Left + 30, area.Top + 40}, {area.Left + 30, area.Top + 40}}};
  for (const auto& [from, to] : moves) {
    form->SetBounds(from.X, from.Y, 200, 100);
    form->DisplaysChanged();
    EXPECT_EQ(form->BoundsRect(), (TRect{to.X, to.Y, to.X + 200, to.Y + 100}));
  }
  const int taller = area.Height() + 50;
  // The form is 50 pixels too tall. With a minimum of the same height it must stay so and start at
  // the top; with 0 it shrinks. For a work area 800 high, the heights are 850 and 800.
  for (const int min : {taller, 0}) {
    ObjectSetPropSize(form->NativeWindow(), WindowProp::MinimumSize, 0, min);
    form->SetBounds(area.Left, 90, 200, taller);
    form->DisplaysChanged();
    EXPECT_EQ(form->BoundsRect(),
              (TRect{area.Left, area.Top, area.Left + 200, area.Top + std::max(min, area.Height())}));
  }
  form->Free();
}
