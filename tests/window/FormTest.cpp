/*
 * Drives forms through their whole life: building, showing, closing, modal runs, focus, placement,
 * window recreation and freeing. TDialog is the usual subject. Its Form function adds two TField
 * children and connects the form's events to handlers that write to Events, while the static Alive
 * counts living dialogs. ShowModal blocks the test, so tests of modal runs first attach a timer
 * with TickInside and act from a local script's Tick. Several tests compare Alive with an exact
 * number and so need it to be zero when they begin.
 */
#include <string>
#include <vector>

#include "runtime/MainQueue.h"
#include "support/WindowFixture.h"
#include "window/Timer.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

using Log = std::vector<std::string>;

/// A control that accepts keys and records what it receives.
class TField : public TWinControl {
  MESHLO_CLASS(TField, TWinControl)
 public:
  // Not owned, and null until a test sets it. Two fields may share one log, which then shows the
  // order of events between them.
  Log* Keys = nullptr;
  String Typed;

  using Super::Create;
  void Create(TComponent* owner) override {
    Super::Create(owner);
    // The tests of the Tab key and of the initial focus rely on both fields being tab stops.
    SetTabStop(true);
  }
  void KeyDown(std::uint16_t& key, TShiftState shift) override {
    // Logged before the inherited handler, which gets the key by reference, so the log holds the
    // key as it arrived.
    if (Keys) Keys->push_back(ToUtf8(Name) + " down " + std::to_string(key));
    Super::KeyDown(key, shift);
  }
  void KeyPress(char16_t& key) override {
    Typed += key;
    Super::KeyPress(key);
  }
  // DoEnter and DoExit do not call the inherited versions, so for a field the log entry is their
  // whole effect.
  void DoEnter() override {
    if (Keys) Keys->push_back(ToUtf8(Name) + " enter");
  }
  void DoExit() override {
    if (Keys) Keys->push_back(ToUtf8(Name) + " exit");
  }
};
MESHLO_DEFINE_CLASS(TField)

/// Calls the script every `interval` milliseconds while the form exists, also during its modal runs.
template <class Script>
void TickInside(TForm& form, std::uint32_t interval, Script& script) {
  // The form owns the timer and frees it, so tests need no cleanup. The handler keeps the address
  // of the script, which must therefore live as long as the timer can fire.
  auto* timer = New<TTimer>(&form);
  timer->SetInterval(interval);
  timer->SetOnTimer(On<&Script::Tick>(&script));
}

class TDialog : public TForm {
  MESHLO_CLASS(TDialog, TForm)
 public:
  TField* First = nullptr;
  TField* Second = nullptr;
  Log Events;
  // Closing hands this to the form, so a test sets it before Close to choose between hiding,
  // staying open and being freed.
  TCloseAction Action = caHide;
  // The answer that Query gives when the form asks whether it may close.
  bool MayClose = true;

  // Runs during creation with the new dialog as f.Root, hence the cast. The handlers are connected
  // before the create event fires, which is why "create" is the first entry in Events.
  static void Form(FormReader& f) {
    auto* self = static_cast<TDialog*>(&f.Root);
    self->SetBorderStyle(bsNone);
    self->SetBounds(0, 0, 120, 80);
    self->SetPosition(poScreenCenter);
    self->First = &f.Add<TField>(u"First", [](TField& c) { c.SetBounds(0, 0, 50, 20); });
    // Covers y from 30 to 50, so clicks at (5, 35) hit this field and clicks at (5, 5) hit First.
    self->Second = &f.Add<TField>(u"Second", [](TField& c) { c.SetBounds(0, 30, 50, 20); });
    self->OnCreate = On<&TDialog::Created>(self);
    self->OnShow = On<&TDialog::Shown>(self);
    self->OnClose = On<&TDialog::Closing>(self);
    self->OnCloseQuery = On<&TDialog::Query>(self);
    self->OnDestroy = On<&TDialog::Destroyed>(self);
  }

  // Raised in AfterConstruction and lowered by the destroy event, so it also shows whether that
  // event was called.
  static int Alive;
  void AfterConstruction() override {
    ++Alive;
    Super::AfterConstruction();
  }

 private:
  void Created(TObject*) { Events.push_back("create"); }
  void Shown(TObject*) { Events.push_back("show"); }
  void Query(TObject*, bool& may) {
    Events.push_back("query");
    may = MayClose;
  }
  // Overwrites the action that the form proposes, so Action alone decides.
  void Closing(TObject*, TCloseAction& action) {
    Events.push_back("close");
    action = Action;
  }
  void Destroyed(TObject*) { --Alive; }
};
MESHLO_DEFINE_CLASS(TDialog)
int TDialog::Alive = 0;

// Swallows keys: a key set to 0 counts as handled and does not travel on to the active control.
struct KeyEater {
  int Calls = 0;
  void Down(TObject*, std::uint16_t& key, TShiftState) {
    ++Calls;
    key = 0;
  }
};

}  // namespace

class Forms : public WindowTest {};

TEST_F(Forms, CallOnDestroyWhenTheirOwnerIsFreed) {
  auto* owner = New<TForm>(nullptr);
  New<TDialog>(owner);
  // Read after the dialog exists, so the check is a difference and does not depend on dialogs left
  // from elsewhere.
  const int alive = TDialog::Alive;
  owner->Free();
  EXPECT_EQ(TDialog::Alive, alive - 1);
}

TEST_F(Forms, AreBuiltFromFormDefinitionsAndPlacedOnce) {
  auto* dialog = New<TDialog>(nullptr);
  EXPECT_EQ(dialog->Events, (Log{"create"}));
  EXPECT_FALSE(dialog->Visible());
  EXPECT_TRUE(dialog->HandleAllocated());
  dialog->Show();
  const TRect area = Screen->MainMonitor()->WorkAreaRect();
  // Centred by the width of 120: a work area from 0 to 1000 would give (0 + 1000 - 120) / 2 = 440.
  EXPECT_EQ(dialog->Left(), (area.Left + area.Right - 120) / 2);
  EXPECT_TRUE(dialog->First->Showing());
  // Centring belongs to the first showing. A position set afterwards must survive Hide and Show.
  dialog->SetBounds(7, 8, 120, 80);
  dialog->Hide();
  dialog->Show();
  EXPECT_EQ(dialog->Left(), 7);
}

TEST_F(Forms, ARefusedCloseChangesNothing) {
  auto* dialog = New<TDialog>(nullptr);
  dialog->Show();
  dialog->FocusControl(dialog->Second);
  dialog->MayClose = false;
  dialog->Close();
  EXPECT_TRUE(dialog->Visible());
  EXPECT_EQ(dialog->ActiveControl(), dialog->Second);
  // Must be null again on the path where the query says no, not just after a successful close.
  EXPECT_EQ(Application->CloseQueryForm, nullptr);
  dialog->MayClose = true;
  // Now the query agrees but the action says to do nothing, a second way for the form to stay
  // open.
  dialog->Action = caNone;
  dialog->Close();
  EXPECT_TRUE(dialog->Visible());
  dialog->Action = caHide;
  // Drops the entries of creation, showing and the earlier attempts, so that the comparison below
  // sees one close.
  dialog->Events.clear();
  dialog->Close();
  EXPECT_FALSE(dialog->Visible());
  EXPECT_EQ(dialog->Events, (Log{"query", "close"}));
  dialog->Show();
  EXPECT_TRUE(ObjectGetPropBool(dialog->NativeWindow(), WindowProp::Visible));
}

TEST_F(Forms, AreFreedAfterTheEventThatClosedThem) {
  auto* dialog = New<TDialog>(nullptr);
  dialog->Show();
  dialog->Action = caFree;
  dialog->Close();
  // With caFree, Close merely schedules the deletion, because the form may be closing from one of
  // its own event handlers. The object stays valid until the queued work runs in RunUntil.
  EXPECT_EQ(TDialog::Alive, 1);
  EXPECT_TRUE(RunUntil([] { return TDialog::Alive == 0; }));
  EXPECT_TRUE(Screen->CustomForms().empty());
}

TEST_F(Forms, RunModallyUntilTheyHaveAResult) {
  struct Script {
    TDialog* Dialog;
    TDialog* Outer;
    BridgeHandle ModalView = nullptr;
    int Level = 0;
    int Errors = 0;
    // Connected to both the begin and the end of the modal run. Each throw must end up in
    // HandleException and leave the run intact, which makes two errors.
    void Fail(TObject*) { throw EInvalidOperation("no"); }
    void HandleException(TObject*, const Exception&) { ++Errors; }
    void Tick(TObject* timer) {
      // The sender is the timer itself. Stopping it makes this a single tick, so the values
      // recorded below are not overwritten.
      static_cast<TTimer*>(timer)->SetEnabled(false);
      ModalView = GlobalState().ModalView;
      Level = Application->ModalLevel();
      // Two results in one tick: the run ends after the handler returns, so the later value,
      // mrYes, is the one ShowModal gives back.
      Dialog->SetModalResult(mrOk);
      Dialog->SetModalResult(mrYes);
    }
  };
  auto* outer = New<TDialog>(nullptr);
  outer->Show();
  auto* dialog = New<TDialog>(nullptr);
  Script script{dialog, outer};
  TickInside(*dialog, 10, script);
  dialog->Action = caFree;  // takes effect after the run
  Application->OnModalBegin = Application->OnModalEnd = On<&Script::Fail>(&script);
  Application->OnException = On<&Script::HandleException>(&script);
  EXPECT_EQ(dialog->ShowModal(), mrYes);
  // These handlers point to the local script and must be gone before it leaves scope.
  Application->OnModalBegin = Application->OnModalEnd = nullptr;
  Application->OnException = nullptr;
  EXPECT_EQ(script.Errors, 2) << "the run continues after them";
  EXPECT_EQ(script.ModalView, dialog->Handle());
  EXPECT_EQ(script.Level, 1);
  EXPECT_EQ(Application->ModalLevel(), 0);
  EXPECT_TRUE(outer->Active()) << "has the keyboard focus again";
  EXPECT_EQ(GlobalState().ModalView, nullptr);
  EXPECT_FALSE(dialog->Visible());
  // Two dialogs were alive. The queued caFree removes the modal one and leaves outer.
  EXPECT_TRUE(RunUntil([] { return TDialog::Alive == 1; }));
}

TEST_F(Forms, CanCloseLaterAfterRefusingInAModalRun) {
  struct Script {
    TDialog* Dialog;
    int Ticks = 0;
    bool Refused = false;
    void Tick(TObject*) {
      // Ticks 1 to 3 refuse to close. The result set in tick 1 is thus rejected and must be back
      // at mrNone by tick 3. Tick 4 allows closing but sets no result, so the run goes on until
      // tick 5 sets mrYes again.
      Dialog->MayClose = ++Ticks > 3;
      if (Ticks == 1 || Ticks == 5) Dialog->SetModalResult(mrYes);
      if (Ticks == 3) Refused = Dialog->ModalResult() == mrNone;
    }
  };
  auto* dialog = New<TDialog>(nullptr);
  Script script{dialog};
  TickInside(*dialog, 10, script);
  EXPECT_EQ(dialog->ShowModal(), mrYes);
  EXPECT_TRUE(script.Refused);
  // A lower bound, since the timer is never stopped and may fire again before the run ends.
  EXPECT_GE(script.Ticks, 5);
  dialog->Free();
}

TEST_F(Forms, AreFreedAfterTheModalRunThatReleasedThem) {
  struct Script {
    TDialog* Dialog;
    void Tick(TObject* timer) {
      static_cast<TTimer*>(timer)->SetEnabled(false);
      // Ends the run with mrCancel, although no result was set. The deletion itself waits for
      // queued work after ShowModal has returned.
      Dialog->Release();
    }
  };
  auto* dialog = New<TDialog>(nullptr);
  dialog->MayClose = false;  // has no effect on Release
  Script script{dialog};
  TickInside(*dialog, 1, script);
  EXPECT_EQ(dialog->ShowModal(), mrCancel);
  EXPECT_EQ(TDialog::Alive, 1) << "the caller of ShowModal still needs it";
  EXPECT_TRUE(RunUntil([] { return TDialog::Alive == 0; }));
}

TEST_F(Forms, ADialogThatOpensDuringAPressReceivesItsKeys) {
  struct Script {
    TDialog* Dialog;
    // ShowModal blocks inside the mouse handler, so the press on the outer form is still
    // unfinished while the dialog runs, and Click returns after the dialog has closed.
    void Press(TObject*, TMouseButton, TShiftState, int, int) { Dialog->ShowModal(); }
    void Tick(TObject* timer) {
      static_cast<TTimer*>(timer)->SetEnabled(false);
      Dialog->FocusControl(Dialog->First);
      // Must go to the dialog, not to the form that is being pressed: Tab moves its focus from
      // First to Second.
      PressKey(Dialog, MacKey::Tab);
      EXPECT_EQ(Dialog->ActiveControl(), Dialog->Second);
      Dialog->SetModalResult(mrOk);
    }
  };
  auto* outer = New<TDialog>(nullptr);
  outer->Show();
  outer->FocusControl(outer->First);
  auto* dialog = New<TDialog>(nullptr);
  Script script{dialog};
  TickInside(*dialog, 10, script);
  outer->Second->OnMouseDown = On<&Script::Press>(&script);
  Click(outer, 5, 35);
  EXPECT_EQ(dialog->ModalResult(), mrOk);
  // Neither the click on Second nor the dialog has moved the outer form's active control.
  EXPECT_EQ(outer->ActiveControl(), outer->First);
}

TEST_F(Forms, StayModalWhenTheWindowIsRecreated) {
  struct Script {
    TDialog* Dialog;
    bool ClosesAtOnce;
    int Ticks = 0;
    void Tick(TObject* timer) {
      // Tick 1 replaces the window in the middle of the run. Ticks 2 and 3 do nothing and show
      // that the run goes on in the new window.
      if (++Ticks == 1) return Dialog->SetBorderStyle(bsToolWindow);
      if (Ticks < 4) return;
      static_cast<TTimer*>(timer)->SetEnabled(false);
      Dialog->SetModalResult(mrOk);
      // Recreates the window again while the result is already set, so the end of the run and the
      // new window compete. The loop tests both orders.
      Dialog->SetBorderStyle(bsSingle);
      if (ClosesAtOnce) MainQueue::RunQueued();  // before the new window is shown
    }
  };
  for (const bool closesAtOnce : {false, true}) {
    auto* dialog = New<TDialog>(nullptr);
    Script script{dialog, closesAtOnce};
    TickInside(*dialog, 5, script);
    EXPECT_EQ(dialog->ShowModal(), mrOk);
    EXPECT_EQ(script.Ticks, 4);
    dialog->Free();
  }
}

TEST_F(Forms, KeysReachTheActiveControlAfterTheFormsPreview) {
  auto* dialog = New<TDialog>(nullptr);
  Log log;
  dialog->First->Keys = dialog->Second->Keys = &log;
  dialog->Show();
  dialog->FocusControl(dialog->First);
  PressKey(dialog, MacKey::A, U'a');
  // The A key arrives as code 65, and the enter event comes before it because FocusControl ran
  // first.
  EXPECT_EQ(log, (Log{"First enter", "First down 65"}));
  EXPECT_EQ(dialog->First->Typed, u"a");
  log.clear();
  dialog->Second->SetFocus();
  // The old control is left before the new one is entered.
  EXPECT_EQ(log, (Log{"First exit", "Second enter"}));
  EXPECT_TRUE(dialog->Second->Focused());

  KeyEater eater;
  dialog->OnKeyDown = On<&KeyEater::Down>(&eater);
  dialog->KeyPreview = true;
  log.clear();
  // The key counts as handled even though the preview handler set it to 0 and no field saw it.
  EXPECT_TRUE(PressKey(dialog, MacKey::S));
  EXPECT_EQ(eater.Calls, 1);
  EXPECT_TRUE(log.empty());
  // Without an active control the form itself receives the key. Calls must then go from 1 to 2,
  // not to 3.
  dialog->SetActiveControl(nullptr);
  PressKey(dialog, MacKey::S);
  EXPECT_EQ(eater.Calls, 2) << "called only once, although the form is preview and receiver";
}

TEST_F(Forms, TabMovesThroughTheTabStops) {
  auto* dialog = New<TDialog>(nullptr);
  dialog->Show();
  // The third field is added last and so takes the last place in the tab order: a is 0, b is 1, c
  // is 2.
  TField *a = dialog->First, *b = dialog->Second, *c = New<TField>(dialog);
  c->SetParent(dialog);
  EXPECT_EQ(dialog->FindNextControl(nullptr, true, true, false), a);
  // The search wraps around: forward from the last control to the first, and below, backward from
  // the first to the last.
  EXPECT_EQ(dialog->FindNextControl(c, true, true, false), a);
  EXPECT_EQ(dialog->FindNextControl(a, false, true, false), c);
  // Moving c to the front shifts the others up, so a becomes 1 and b becomes 2.
  c->SetTabOrder(0);
  EXPECT_EQ(a->TabOrder(), 1);
  // An order beyond the end is limited to the last place, which is 2 for three controls. The order
  // is a, b, c again.
  c->SetTabOrder(99);
  EXPECT_EQ(c->TabOrder(), 2);

  dialog->FocusControl(a);
  PressKey(dialog, MacKey::Tab);
  EXPECT_EQ(dialog->ActiveControl(), b);
  // A disabled control is skipped in both directions: Tab goes from b past c to a, and Shift+Tab
  // goes from a back to b.
  c->SetEnabled(false);
  PressKey(dialog, MacKey::Tab);
  EXPECT_EQ(dialog->ActiveControl(), a);
  PressKey(dialog, MacKey::Tab, 0, MouseFlag::Shift);
  EXPECT_EQ(dialog->ActiveControl(), b);
}

TEST_F(Forms, FocusReturnsToTheFormWhenAControlIsFreed) {
  auto* dialog = New<TDialog>(nullptr);
  dialog->Show();
  dialog->FocusControl(dialog->First);
  EXPECT_EQ(Screen->ActiveControl, dialog->First);
  dialog->First->Free();
  EXPECT_EQ(dialog->ActiveControl(), nullptr);
  // The screen must fall back to the form and not keep a pointer to the deleted field.
  EXPECT_EQ(Screen->ActiveControl, dialog);
  // No field has the focus now, so this key must not be sent to the deleted one. Setting the focus
  // afterwards must still work.
  PressKey(dialog, MacKey::A, U'a');
  dialog->Second->SetFocus();
  EXPECT_TRUE(dialog->Second->Focused());
}

TEST_F(Forms, CanBeShownWithoutTakingTheFocus) {
  TForm* first = ShowForm({0, 0, 100, 100});
  EXPECT_TRUE(first->Active());
  auto* palette = New<TDialog>(nullptr);
  // Affects just the act of showing. An explicit SetFocus still activates the form, and hiding it
  // gives the activation back.
  palette->ActivatesWhenShown = false;
  palette->Show();
  EXPECT_TRUE(first->Active());
  EXPECT_FALSE(palette->Active());
  palette->SetFocus();
  EXPECT_TRUE(palette->Active());
  EXPECT_FALSE(first->Active());
  palette->Hide();
  EXPECT_TRUE(first->Active());
}

TEST_F(Forms, CanBePlacedInOtherControls) {
  TForm* outer = ShowForm({50, 50, 350, 250});
  auto* inner = New<TDialog>(nullptr);
  inner->SetParent(outer);
  inner->SetBounds(10, 20, 100, 60);
  inner->Show();
  // A form inside another control has no native window of its own. It gets one again when the
  // parent is removed below.
  EXPECT_EQ(inner->NativeWindow(), nullptr);
  EXPECT_TRUE(inner->Showing());
  // The origin of the outer form plus the position inside it: 50 + 10 = 60 and 50 + 20 = 70.
  EXPECT_EQ(inner->ClientToScreen({0, 0}), (TPoint{60, 70}));
  // Finds the nearest form around a control and not the control itself, so a nested form yields
  // the outer one.
  EXPECT_EQ(GetParentForm(inner), outer);
  EXPECT_EQ(GetParentForm(inner->First), inner);
  inner->SetParent(nullptr);
  EXPECT_NE(inner->NativeWindow(), nullptr);
}

TEST_F(Forms, DropReferencesToFreedControls) {
  TForm* outer = ShowForm({50, 50, 350, 250});
  auto* inner = New<TDialog>(nullptr);
  inner->SetParent(outer);
  inner->Show();
  // The outer form now refers to a field inside the nested form. After that field is freed, the
  // key press would follow a stale pointer if the reference were kept. It must become inner
  // instead.
  outer->SetActiveControl(inner->First);
  inner->FocusControl(inner->Second);
  inner->First->Free();
  PressKey(outer, MacKey::A, U'a');
  EXPECT_EQ(outer->ActiveControl(), inner);

  // The host may close a plug-in while its dialog is open.
  struct Script {
    TDialog* Dialog;
    bool LeftWork = false;
    void Tick(TObject*) {
      // Empties the queue first, so that work found after Free can only come from the deletion.
      MainQueue::RunQueued();
      // Deletes the dialog, and with it the timer that is ticking, while ShowModal is still on the
      // stack. The script lives in the test function, so its members can still be used.
      Dialog->Free();
      LeftWork = MainQueue::RunQueued();
    }
    // Sets a result while the window is being destroyed. It must not count: ShowModal still
    // returns mrCancel.
    void Going(TObject*) { Dialog->SetModalResult(mrOk); }
  } script{New<TDialog>(nullptr)};
  TickInside(*script.Dialog, 1, script);
  script.Dialog->OnHandleDestroy = On<&Script::Going>(&script);
  EXPECT_EQ(script.Dialog->ShowModal(), mrCancel);
  EXPECT_EQ(Application->ModalLevel(), 0);
  EXPECT_FALSE(script.LeftWork) << "work for a deleted form";
}

TEST_F(Forms, CanBePlacedInAViewOfTheHost) {
  // This rectangle is given as position and size, unlike the Frame property below, which takes
  // edges: {100, 100, 400, 300} ends at x = 500 and y = 400.
  const BridgeHandle host = Cocoa.QNWindowCreate(Application->Handle(), 0, {100, 100, 400, 300});
  const BridgeHandle root = Cocoa.QNControlCreateFromWindowRoot(Application->Handle(), host);
  ObjectSetPropBool(host, WindowProp::Shown, true);
  auto* dialog = New<TDialog>(nullptr);
  dialog->SetParentWindow(root);
  dialog->SetBounds(0, 0, 200, 100);
  dialog->Show();
  EXPECT_EQ(dialog->ClientToScreen({1, 2}), (TPoint{101, 102}));
  // Moves just the host, 50 to the right. The form must follow without being told: 150 + 1 = 151.
  ObjectSetPropRect(host, WindowProp::Frame, {150, 100, 550, 400});
  EXPECT_EQ(dialog->ClientToScreen({1, 2}), (TPoint{151, 102}));
  dialog->SetBorderStyle(bsSingle);  // recreates the window
  EXPECT_EQ(dialog->ClientToScreen({1, 2}), (TPoint{151, 102}));
  struct Listener {
    int Clicks = 0;
    void Click(TObject*) { ++Clicks; }
  } listener;
  dialog->First->OnClick = On<&Listener::Click>(&listener);
  Click(dialog, 5, 5);
  EXPECT_EQ(listener.Clicks, 1);
  // Idle processing must find the control under the mouse in a foreign view as well.
  Application->DoMouseIdle();
  EXPECT_TRUE(dialog->First->MouseInControl());
  ObjectSetPropRect(host, WindowProp::Frame, {0, 0, 400, 300});
  dialog->SetParentWindow(nullptr);
  // Without the host view the form has its own window again, and its stored bounds must agree with
  // the real frame.
  EXPECT_EQ(dialog->BoundsRect(), ObjectGetPropRect(dialog->NativeWindow(), WindowProp::Frame));
  dialog->Free();
  // The test created this window itself, so it disposes of it, after the form is gone.
  Cocoa.QNObjectDispose(host);
}

TEST_F(Forms, CanChangeTheirBorderWhileShown) {
  auto* dialog = New<TDialog>(nullptr);
  dialog->Show();
  // A new border style means a new native window, so a handle fetched earlier no longer belongs to
  // the form.
  const BridgeHandle before = dialog->NativeWindow();
  dialog->SetBorderStyle(bsSizeable);
  EXPECT_NE(dialog->NativeWindow(), before);
  EXPECT_EQ(ObjectGetPropInt(dialog->NativeWindow(), WindowProp::Style),
            WindowStyle::Titled | WindowStyle::Closable | WindowStyle::Minimizable | WindowStyle::Resizable);
  EXPECT_TRUE(dialog->Showing() && dialog->First->Showing());
  EXPECT_TRUE(ObjectGetPropBool(dialog->NativeWindow(), WindowProp::Visible));
}

TEST_F(Forms, CopyTheAppearanceOfAnAdoptedWindow) {
  const BridgeHandle window = Cocoa.QNWindowCreate(
      Application->Handle(), WindowStyle::Titled | WindowStyle::Closable | WindowStyle::Resizable, {50, 60, 300, 200});
  ObjectSetPropString(window, WindowProp::Title, u"Host");
  ObjectSetPropSize(window, WindowProp::MinimumSize, 100, 80);
  ObjectSetPropBool(window, WindowProp::Shown, true);
  auto* dialog = New<TDialog>(nullptr);
  dialog->AdoptWindow(window);
  EXPECT_EQ(dialog->NativeWindow(), window);
  // Derived from the style flags: Resizable gives a sizeable border, and Closable without
  // Minimizable leaves just the system menu.
  EXPECT_EQ(dialog->BorderStyle(), bsSizeable);
  EXPECT_EQ(dialog->BorderIcons(), biSystemMenu);
  EXPECT_EQ(dialog->Caption(), u"Host");
  // The window was created with position and size, while the form reports edges: 50 + 300 = 350
  // and 60 + 200 = 260.
  EXPECT_EQ(dialog->BoundsRect(), (TRect{50, 60, 350, 260}));
  EXPECT_EQ(dialog->Constraints.MinWidth(), 100);
  // Zero means that there is no upper limit, since the window set a minimum size alone.
  EXPECT_EQ(dialog->Constraints.MaxWidth(), 0);
  EXPECT_TRUE(dialog->First->Showing());
  Click(dialog, 5, 35);
  EXPECT_EQ(FindControl(dialog->Handle()), dialog);
}

TEST_F(Forms, CanBeMaximizedAndRestored) {
  auto* dialog = New<TDialog>(nullptr);
  dialog->SetPosition(poDesigned);
  dialog->Show();
  dialog->SetBounds(30, 40, 150, 90);
  dialog->SetWindowState(wsMaximized);
  EXPECT_EQ(dialog->BoundsRect(), dialog->GetMonitor()->WorkAreaRect());
  dialog->SetWindowState(wsNormal);
  // The bounds from before maximizing: 30 + 150 = 180 and 40 + 90 = 130.
  EXPECT_EQ(dialog->BoundsRect(), (TRect{30, 40, 180, 130}));
}

TEST_F(Forms, CanRestoreAStoredPlacement) {
  auto* dialog = New<TDialog>(nullptr);
  dialog->SetPosition(poDesigned);
  dialog->Show();
  dialog->SetBounds(30, 40, 150, 90);
  const TRect normal = dialog->BoundsRect();
  dialog->SetWindowState(wsMaximized);
  const TRect area = dialog->BoundsRect();
  TWindowPlacement kept;
  ASSERT_TRUE(GetWindowPlacement(dialog->Handle(), kept));
  EXPECT_EQ(kept.ShowCommand, SW_SHOWMAXIMIZED);
  // The placement of a maximized form still carries its normal bounds, so storing it loses neither
  // the state nor the size to return to.
  EXPECT_EQ(kept.NormalPosition, normal);
  ASSERT_TRUE(SetWindowPlacement(dialog->Handle(), kept));
  EXPECT_EQ(dialog->BoundsRect(), area);

  // Applying a normal placement must both leave the maximized state and move the form, here to
  // {37, 45, 187, 135}.
  kept = {SW_SHOWNORMAL, {}, {}, normal.Moved(7, 5)};
  SetWindowPlacement(dialog->Handle(), kept);
  EXPECT_EQ(dialog->WindowState(), wsNormal);
  EXPECT_EQ(dialog->BoundsRect(), kept.NormalPosition);
  kept.ShowCommand = SW_HIDE;
  SetWindowPlacement(dialog->Handle(), kept);
  EXPECT_FALSE(dialog->Visible());
  EXPECT_FALSE(GetWindowPlacement(nullptr, kept));
}

TEST_F(Forms, StayMaximizedWhenTheWindowIsRecreated) {
  TForm* form = New<TForm>(nullptr);
  form->SetBounds(30, 40, 150, 90);
  form->SetWindowState(wsMaximized);  // before the window is created
  form->Show();
  const TRect area = form->GetMonitor()->WorkAreaRect();
  EXPECT_EQ(form->BoundsRect(), area);
  // Replaces the window while maximized. Both the state and the normal bounds must carry over to
  // the new one.
  form->SetBorderStyle(bsNone);
  EXPECT_EQ(form->WindowState(), wsMaximized);
  form->SetWindowState(wsNormal);
  EXPECT_EQ(form->BoundsRect(), (TRect{30, 40, 180, 130}));
  // Changes the normal bounds, so that restoring from the minimized state cannot pass with the
  // older ones.
  form->SetBounds(0, 0, 150, 90);
  form->SetWindowState(wsMinimized);
  form->SetWindowState(wsNormal);
  EXPECT_EQ(form->BoundsRect(), (TRect{0, 0, 150, 90})) << "the last normal bounds";
}

TEST_F(Forms, AreNotActivatedByTheirControlsIfTheyCanBeDocked) {
  auto* docked = New<TDialog>(nullptr);
  docked->Show();
  TForm* other = ShowForm({0, 0, 100, 100});
  // A dockable form takes the new active control but leaves the activation with the other form.
  // With dkDrag the same call does activate it.
  docked->DragKind = dkDock;
  docked->FocusControl(docked->Second);
  EXPECT_EQ(docked->ActiveControl(), docked->Second);
  EXPECT_TRUE(other->Active());
  docked->DragKind = dkDrag;
  docked->FocusControl(docked->First);
  EXPECT_FALSE(other->Active());
  other->Free();
}

TEST_F(Forms, FocusTheirFirstTabStop) {
  auto* dialog = New<TDialog>(nullptr);
  // With First disabled, showing the form must give the focus to Second, which the typed letter
  // proves.
  dialog->First->SetEnabled(false);
  dialog->Show();
  PressKey(dialog, MacKey::A, U'a');
  EXPECT_EQ(dialog->Second->Typed, u"a");
}

TEST_F(Forms, TrackTheMouseInsideTheHost) {
  struct Script {
    TDialog* Dialog;
    int Ticks = 0;
    void Tick(TObject*) {
      if (++Ticks == 1) Mouse(Dialog, MouseAction::Move, 5, 5);
      // Limits the run to about a second (100 ticks of 10 ms), so a failure shows as mrCancel and
      // not as an endless run.
      if (Ticks == 100) Dialog->SetModalResult(mrCancel);
      if (Dialog->First->MouseInControl()) {
        Dialog->First->Hide();  // the mouse does not move, but the control under it changes
      } else if (!Dialog->First->Visible()) {
        // Reached in a later tick than Hide, once the form has noticed by itself that the mouse is
        // no longer over First.
        Dialog->SetModalResult(mrOk);
      }
    }
  };
  const BridgeHandle host = Cocoa.QNApplicationCreate();
  // The application runs inside an existing one here, so mouse tracking has to work without its
  // own application object.
  Application->AdoptExternalHandle(host);
  auto* dialog = New<TDialog>(nullptr);
  Script script{dialog};
  TickInside(*dialog, 10, script);
  EXPECT_EQ(dialog->ShowModal(), mrOk);
  dialog->Free();
}

TEST_F(Forms, MayFreeTheFormUnderTheMouseDuringAPress) {
  struct Listener {
    TForm* Other;
    TPoint Last;
    void Activated(TObject*) { FreeAndNil(Other); }
    void Pressed(TObject*, TMouseButton, TShiftState, int x, int y) { Last = {x, y}; }
  };
  TForm *pressed = ShowForm({0, 0, 50, 50}), *other = ShowForm({100, 0, 150, 50});
  Listener listener{other, {}};
  // Starts a press that stays open, so the next button event belongs to this form wherever it is
  // sent.
  Mouse(pressed, MouseAction::Down, 10, 10);
  other->SetFocus();
  pressed->OnActivate = On<&Listener::Activated>(&listener);
  pressed->OnMouseDown = On<&Listener::Pressed>(&listener);
  // Sent to other, which the activation of pressed then deletes while the event is still being
  // handled. The event must go on to pressed in its own coordinates: 100 + 10 = 110.
  Mouse(other, MouseAction::Down, 10, 10, 1);
  EXPECT_EQ(listener.Other, nullptr);
  EXPECT_EQ(listener.Last, (TPoint{110, 10}));
  // Releases both buttons so that no press is pending when the form is freed.
  for (const int button : {0, 1}) Mouse(pressed, MouseAction::Up, 10, 10, button);
  pressed->Free();
}

TEST_F(Forms, CanPreventTheEndOfTheApplication) {
  auto* form = New<TDialog>(nullptr);
  Application->SetMainForm(form);
  form->Show();
  const auto request = [] {
    TEventData event(Application->Handle(), ApplicationEvent::TerminateRequest, nullptr);
    Application->HandleAppEvent(event);
    // Here 1 means that a form refused to close and 0 that the application may end.
    return event.Result;
  };
  form->MayClose = false;
  EXPECT_EQ(request(), 1);
  EXPECT_FALSE(Application->Terminated());
  form->MayClose = true;
  EXPECT_EQ(request(), 0);
  EXPECT_TRUE(Application->Terminated());
  form->Free();
  EXPECT_EQ(Application->MainForm(), nullptr);
}

TEST_F(Forms, AreDeletedCompletely) {
  for (int i = 0; i < 1000; ++i) {
    auto* form = New<TDialog>(nullptr);
    // Every tenth form is shown, so both forms with and without a visible past are deleted.
    if (i % 10 == 0) form->Show();
    form->Free();
  }
  EXPECT_TRUE(Screen->CustomForms().empty());
  EXPECT_EQ(TDialog::Alive, 0);
  // Asks the platform layer as well, since a native window could outlive its form unnoticed by
  // Screen.
  const TBridgeList windows(Cocoa.QNApplicationGetWindows(Application->Handle()));
  EXPECT_EQ(windows->Count, 0);
}
