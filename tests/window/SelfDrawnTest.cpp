/*
 * Checks how keyboard focus, mouse capture, client coordinates, native parents, form loading and
 * delayed release behave for controls derived from the framework's base classes. The small classes
 * at the top override message and input methods and record what reaches them in plain fields,
 * which the tests compare. Input mostly enters through Click, Mouse and PressKey on a form, so the
 * framework's own routing decides which control receives it. The mouse fields keep their last
 * value, so a comparison has to follow directly after the input it is about.
 */
#include "runtime/MainQueue.h"
#include "support/WindowFixture.h"

// Functions of the window framework that self-drawn forms, menus and editors rely on.

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class TEditor : public TWinControl {
  MESHLO_CLASS(TEditor, TWinControl)
 public:
  String Typed;
  bool Caret = false;

  void Dispatch(TMessage& message) override {
    // Caret follows the focus messages independently of Focused(), so the tests can notice when
    // the two disagree.
    if (message.Msg == WM_SETFOCUS || message.Msg == WM_KILLFOCUS) Caret = message.Msg == WM_SETFOCUS;
    Super::Dispatch(message);
  }
  using Super::Create;
  void Create(TComponent* owner) override {
    Super::Create(owner);
    SetTabStop(true);
  }
  void MouseDown(TMouseButton, TShiftState, int, int) override { SetFocus(); }
  void KeyPress(char16_t& key) override { Typed += key; }
};
MESHLO_DEFINE_CLASS(TEditor)

TEditor* AddEditor(TForm* form, int top) {
  auto* editor = New<TEditor>(form);
  editor->SetBounds(0, top, 50, 20);
  editor->SetParent(form);
  return editor;
}

/// Opens above other windows, which keep the keyboard focus.
class TMenuWindow : public TForm {
  MESHLO_CLASS(TMenuWindow, TForm)
 public:
  TPoint Mouse, Press;
  std::vector<int> Keys;

  void CreateNew(TComponent* owner) override {
    Super::CreateNew(owner);
    SetBorderStyle(bsNone);
    SetFormStyle(fsMacPopupMenu);
    ActivatesWhenShown = false;
  }
  void Dispatch(TMessage& message) override {
    // Answers a click without asking the base class, so the click does not take activation from
    // the form below.
    if (message.Msg != WM_MOUSEACTIVATE) return Super::Dispatch(message);
    message.Result = maNoActivate;
  }
  void MouseMove(TShiftState, int x, int y) override { Mouse = {x, y}; }
  void MouseDown(TMouseButton, TShiftState, int x, int y) override { Press = {x, y}; }
  void KeyDown(std::uint16_t& key, TShiftState) override { Keys.push_back(std::exchange(key, 0)); }
};
MESHLO_DEFINE_CLASS(TMenuWindow)

/// Records whether CreateNew has finished before the form definition is read.
class TPreparedForm : public TForm {
  MESHLO_CLASS(TPreparedForm, TForm)
 public:
  bool Prepared = false, PreparedForChildren = false;

  static void Form(FormReader& f) {
    static_cast<TPreparedForm&>(f.Root).PreparedForChildren = static_cast<TPreparedForm&>(f.Root).Prepared;
  }
  void CreateNew(TComponent* owner) override {
    Super::CreateNew(owner);
    Prepared = true;
  }
};
MESHLO_DEFINE_CLASS(TPreparedForm)

/// A container with a form definition of its own, which other form definitions can contain.
class TFrame : public TWinControl {
  MESHLO_CLASS(TFrame, TWinControl)
 public:
  TEditor* Corner = nullptr;
  int TimesLoaded = 0;

  static void Form(FormReader& f) {
    auto* self = static_cast<TFrame*>(&f.Root);
    self->SetBounds(0, 0, 200, 100);
    self->Corner = &f.Add<TEditor>(u"Corner", [](TEditor& editor) {
      editor.SetBounds(140, 10, 50, 20);
      editor.SetAnchors(akTop | akRight);
    });
  }
  using Super::Create;
  void Create(TComponent* owner) override {
    Super::Create(owner);
    // Reads the frame's own definition during creation, so Corner exists before the containing
    // form's setup function gets the frame.
    LoadForm(*this, TWinControl::Info);
  }
  void Loaded() override {
    Super::Loaded();
    ++TimesLoaded;
  }
};
MESHLO_DEFINE_CLASS(TFrame)

class TFormWithFrame : public TForm {
  MESHLO_CLASS(TFormWithFrame, TForm)
 public:
  TFrame* Frame = nullptr;

  static void Form(FormReader& f) {
    auto* self = static_cast<TFormWithFrame*>(&f.Root);
    self->SetBorderStyle(bsNone);
    self->SetBounds(0, 0, 320, 200);
    self->Frame = &f.Add<TFrame>(u"Frame", [](TFrame& frame) {
      EXPECT_TRUE(frame.IsLoading());
      frame.SetAlign(alClient);
    });
  }
};
MESHLO_DEFINE_CLASS(TFormWithFrame)

/// Receives the mouse up to 5 pixels outside of its bounds.
class TKnob : public TControl {
  MESHLO_CLASS(TKnob, TControl)
 public:
  TPoint Mouse;

  TRect GetClientRect() override { return {-5, -5, Width() + 5, Height() + 5}; }
  void MouseDown(TMouseButton, TShiftState, int x, int y) override { Mouse = {x, y}; }
  void MouseMove(TShiftState, int x, int y) override { Mouse = {x, y}; }
};
MESHLO_DEFINE_CLASS(TKnob)

/// Has a border outside of its client area.
class TBox : public TWinControl {
  MESHLO_CLASS(TBox, TWinControl)
 public:
  TPoint Mouse;
  int NonClient = 0;

  void Dispatch(TMessage& message) override {
    if (message.Msg == WM_NCLBUTTONDOWN) ++NonClient;
    if (message.Msg != WM_NCCALCSIZE) return Super::Dispatch(message);
    // LParam points to the rectangle to change in place. Two pixels less on each side turn a 40
    // pixel wide box into a client area 36 pixels wide.
    auto& rect = *reinterpret_cast<TRect*>(message.LParam);
    rect = Grown(rect, -2);
  }
  void MouseDown(TMouseButton, TShiftState, int x, int y) override { Mouse = {x, y}; }
};
MESHLO_DEFINE_CLASS(TBox)

}  // namespace

class SelfDrawn : public WindowTest {};

TEST_F(SelfDrawn, KeysFollowTheFocusIntoNestedForms) {
  TForm* outer = ShowForm({0, 0, 400, 300});
  TEditor* beside = AddEditor(outer, 0);
  auto* inner = New<TForm>(outer);
  TEditor *first = AddEditor(inner, 0), *second = AddEditor(inner, 30);
  inner->SetParent(outer);
  inner->SetBounds(100, 100, 200, 100);
  inner->Show();

  // Keys are sent to the outer window throughout; the framework has to pass them on to the focused
  // editor, even in the nested form.
  const auto type = [&](char32_t character) { PressKey(outer, MacKey::A, character); };
  Click(outer, 5, 5);
  type(U'1');
  Click(outer, 105, 105);
  type(U'2');
  EXPECT_TRUE(first->Focused());
  EXPECT_FALSE(beside->Focused());
  Click(outer, 5, 5);
  type(U'3');
  EXPECT_FALSE(first->Focused());
  Click(outer, 105, 105);
  type(U'4');
  second->SetFocus();
  type(U'5');

  // Activating another window takes away focus and caret. When it is freed, they must return to
  // the second editor, which had them last, and not to one focused earlier.
  TForm* other = ShowForm({500, 0, 600, 100});
  EXPECT_FALSE(second->Focused() || second->Caret);
  other->Free();
  EXPECT_TRUE(second->Focused() && second->Caret);
  EXPECT_FALSE(first->Caret || beside->Caret);
  inner->Hide();
  // A control inside a hidden form cannot take the focus, so it is set again after Show and before
  // the next key.
  EXPECT_FALSE(second->CanFocus());
  inner->Show();
  second->SetFocus();
  type(U'6');
  EXPECT_EQ(beside->Typed, u"13");
  EXPECT_EQ(first->Typed, u"24");
  EXPECT_EQ(second->Typed, u"56");
}

TEST_F(SelfDrawn, MenusReceiveMouseAndKeysWhileTheFormStaysActive) {
  TForm* form = ShowForm({0, 0, 400, 300});
  AddEditor(form, 0)->SetFocus();
  auto* menu = New<TMenuWindow>(nullptr);
  menu->SetBounds(100, 100, 80, 80);
  menu->Show();
  SetCaptureControl(menu);
  PressKey(form, MacKey::Left);
  PressKey(form, MacKey::Escape, VK_ESCAPE);
  EXPECT_EQ(menu->Keys, (std::vector<int>{VK_LEFT, VK_ESCAPE}));

  Mouse(menu, MouseAction::Move, 5, 6);
  EXPECT_EQ(menu->Mouse, (TPoint{5, 6}));
  Click(menu, 7, 8);
  EXPECT_EQ(menu->Press, (TPoint{7, 8}));
  EXPECT_TRUE(form->Active());
  SetCaptureControl(menu);
  Mouse(form, MouseAction::Down, 10, 20);
  // Relative to the menu at (100, 100), the press at (10, 20) is 10 - 100 = -90 and 20 - 100 =
  // -80.
  EXPECT_EQ(menu->Press, (TPoint{-90, -80})) << "a press outside, which closes the menu";
}

TEST_F(SelfDrawn, ProcessMessagesRunsAllPendingWork) {
  auto* menu = New<TMenuWindow>(nullptr);
  menu->Show();
  menu->Release();
  bool ran = false;
  // The exception has to end up in OnException once, and it must not stop the release that is also
  // pending.
  MainQueue::Queue([&] {
    ran = true;
    throw Exception("handled by the application");
  });
  struct Handler {
    int Exceptions = 0;
    void Handle(TObject*, const Exception&) { ++Exceptions; }
  } handler;
  Application->OnException = On<&Handler::Handle>(&handler);
  Application->ProcessMessages();
  Application->ProcessMessages();
  EXPECT_TRUE(ran);
  EXPECT_EQ(handler.Exceptions, 1);
  EXPECT_TRUE(Screen->CustomForms().empty());
}

TEST_F(SelfDrawn, AReleasedFormExistsUntilItsHandlerReturns) {
  struct Opener {
    TForm* Form;
    bool Clicked = false;
    void Click(TObject*) {
      Form->Release();
      // Pumping messages would normally destroy a released form. Here its own OnClick is still
      // running, so the form has to stay usable until Click returns.
      for (int i = 0; i < 3; ++i) Application->ProcessMessages();
      Clicked = Form->Released() && Form->Visible();
    }
  } opener{ShowForm({0, 0, 100, 100})};
  opener.Form->OnClick = On<&Opener::Click>(&opener);
  Click(opener.Form, 5, 5);
  EXPECT_TRUE(opener.Clicked);
  EXPECT_TRUE(RunUntil([] { return Screen->CustomForms().empty(); }));
}

TEST_F(SelfDrawn, CreateNewRunsBeforeTheFormDefinition) {
  EXPECT_TRUE(New<TPreparedForm>(nullptr)->PreparedForChildren);
}

TEST_F(SelfDrawn, PanelsCanMoveBetweenViewsOfTheHost) {
  const BridgeHandle host = Cocoa.QNWindowCreate(Application->Handle(), 0, {100, 100, 400, 300});
  const BridgeHandle root = Cocoa.QNControlCreateFromWindowRoot(Application->Handle(), host);
  const BridgeHandle plain = Cocoa.QNControlCreateEmptyNSView(Application->Handle(), {50, 60, 200, 200});
  Cocoa.QNControlSetParent(plain, root, nullptr);
  ObjectSetPropBool(host, WindowProp::Shown, true);
  auto* panel = New<TWinControl>(nullptr);
  panel->SetBounds(0, 0, 90, 70);
  panel->SetParentWindow(root);
  // The root view starts at the host's corner. The plain view lies at (50, 60) in it, hence (150,
  // 160) below.
  EXPECT_EQ(panel->ClientToScreen({0, 0}), (TPoint{100, 100}));
  panel->SetParentWindow(plain);
  EXPECT_EQ(panel->ClientToScreen({0, 0}), (TPoint{150, 160}));
  // A panel without a parent control gets one form around it, which moves along when the native
  // parent changes instead of being made again.
  EXPECT_EQ(Screen->CustomForms().size(), 1u);
  ObjectSetPropRect(panel->Handle(), ViewProp::Frame, {0, 0, 150, 120});  // the host resizes it
  const TCustomForm& around = *Screen->CustomForms()[0];
  EXPECT_EQ((TPoint{around.Width(), around.Height()}), (TPoint{150, 120})) << "the whole panel is visible";
  panel->SetParentWindow(root);
  EXPECT_EQ((TPoint{around.Width(), around.Height()}), (TPoint{150, 120})) << "also in another window";

  TForm* form = ShowForm({0, 0, 100, 100});
  panel->SetParentWindow(form->Handle());
  // The view belongs to a form of the framework, so the panel becomes its ordinary child and the
  // form around it goes away. The one form counted next is the new one; around is no longer valid.
  EXPECT_EQ(panel->Parent(), form);
  EXPECT_EQ(Screen->CustomForms().size(), 1u);
  panel->SetParentWindow(nullptr);
  panel->Free();
  Cocoa.QNObjectDispose(plain);
  Cocoa.QNObjectDispose(host);
}

TEST_F(SelfDrawn, FramesAreLoadedWithTheirForm) {
  auto* form = New<TFormWithFrame>(nullptr);
  form->Show();
  // Two definitions take part, the frame's and the form's, yet Loaded may run just once.
  EXPECT_EQ(form->Frame->TimesLoaded, 1);
  EXPECT_EQ(form->Frame->BoundsRect(), (TRect{0, 0, 320, 200}));
  // The frame grows from 200 to 320 pixels. The right anchor moves the editor by the same 120,
  // from 140 to 260.
  EXPECT_EQ(form->Frame->Corner->BoundsRect(), (TRect{260, 10, 310, 30}));
}

TEST_F(SelfDrawn, MouseEventsUseClientCoordinates) {
  TForm* form = ShowForm({0, 0, 400, 300});
  auto* knob = New<TKnob>(form);
  knob->SetBounds(50, 50, 20, 20);
  knob->SetParent(form);
  Mouse(form, MouseAction::Move, 48, 49);
  EXPECT_EQ(knob->Mouse, (TPoint{-2, -1}));
  Mouse(form, MouseAction::Down, 51, 52);
  EXPECT_EQ(knob->Mouse, (TPoint{1, 2}));
  Mouse(form, MouseAction::Move, 61, 52);
  EXPECT_EQ(knob->Mouse, (TPoint{11, 2}));
  struct Listener {
    int Clicks = 0;
    void Click(TObject*) { ++Clicks; }
  } listener;
  knob->OnClick = On<&Listener::Click>(&listener);
  // Cancels the press at (51, 52), so its later release brings no click. The one click counted
  // below comes from (48, 48), outside the bounds but inside the client rectangle.
  knob->Perform(WM_CANCELMODE);
  EXPECT_EQ(listener.Clicks, 0) << "the press was canceled";
  Mouse(form, MouseAction::Up, 61, 52);
  Click(form, 48, 48);
  EXPECT_EQ(listener.Clicks, 1);

  auto* box = New<TBox>(form);
  box->SetBounds(100, 100, 40, 40);
  box->SetParent(form);
  Click(form, 137, 137);  // the last pixel inside the border
  // The client area starts at 102, so 137 - 102 = 35.
  EXPECT_EQ(box->Mouse, (TPoint{35, 35}));
  Click(form, 139, 139);
  EXPECT_EQ(box->NonClient, 1);
}

TEST_F(SelfDrawn, ADragEndsWhenItsReleaseIsLost) {
  struct Panel : TBox {
    int Ended = 0;
    void Dispatch(TMessage& message) override {
      Ended += message.Msg == WM_CAPTURECHANGED;
      TBox::Dispatch(message);
    }
  };
  TForm* form = ShowForm({0, 0, 400, 300});
  auto* panel = New<Panel>(form);
  panel->SetParent(form);
  panel->SetBounds(0, 0, 100, 100);
  for (const int button : {0, 2}) {
    Mouse(form, MouseAction::Down, 200, 200, button);
    SetCaptureControl(panel);  // takes over from the pressed control
    Mouse(form, MouseAction::Move, 210, 200);
    EXPECT_EQ(GetCaptureControl(), panel);
    BridgeMouse move;  // no button is down any more
    TEventData event(form->NativeWindow(), WindowEvent::Mouse, &move);
    // An ordinary move kept the capture. This one reports no pressed button, so the release must
    // have been lost and the capture ends.
    form->HandleWindowEvent(event);
    EXPECT_EQ(GetCaptureControl(), nullptr);
    Mouse(form, MouseAction::Up, 220, 200, button);
  }
  EXPECT_EQ(panel->Ended, 2);
  SetCaptureControl(panel);  // like a menu, without a pressed button
  // No button was down when the capture began, so a move without buttons must not end it.
  Mouse(form, MouseAction::Move, 210, 200);
  EXPECT_EQ(GetCaptureControl(), panel);
}

TEST_F(SelfDrawn, AlignedControlsRespectTheirMargins) {
  TForm* form = ShowForm({0, 0, 400, 300});
  TEditor* editor = AddEditor(form, 0);
  editor->AlignWithMargins = true;
  editor->SetAlign(alTop);
  editor->Margins.SetBounds(10, 4, 20, 0);
  // 400 - 20 = 380 on the right, and 4 + 20 = 24 at the bottom. The margins change after the
  // alignment, so setting them has to align again.
  EXPECT_EQ(editor->BoundsRect(), (TRect{10, 4, 380, 24}));
}
