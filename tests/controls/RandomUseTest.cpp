/*
 * Stress test for self-drawn controls: random input goes to a form whose controls have handlers
 * that disturb it in turn. Step fills the host with controls and sends one action, the handlers
 * end up in Maybe, and Stuck then tells whether anything still holds the mouse. A timer closes the
 * menus and dialogs opened on the way, because a modal dialog would otherwise block the run. The
 * depth counter limits how far handlers nest and silences them during setup and teardown. All
 * choices come from one seeded generator, so a failing seed can be run again.
 */
#include <array>
#include <random>

#include "controls/VectorDigiWheel.h"
#include "controls/VectorSlider.h"
#include "controls/VectorWheel.h"
#include "runtime/Scope.h"
#include "support/Fuzz.h"
#include "support/ToolkitFixture.h"
#include "toolkit/buttons/CellSelector.h"
#include "toolkit/buttons/CheckBoxes.h"
#include "toolkit/buttons/QuickBtn.h"
#include "toolkit/buttons/QuickCombo.h"
#include "toolkit/buttons/SheetSelector.h"
#include "toolkit/forms/VectorForm.h"
#include "toolkit/menus/NewMenu.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "toolkit/scrolling/NumBar.h"
#include "toolkit/scrolling/VectorPanel.h"
#include "toolkit/text/QuickMemo.h"
#include "window/MouseOwner.h"
#include "window/Timer.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

/// Uses self-drawn controls at random. Their handlers throw exceptions, free controls and open dialogs.
class RandomUser {
 public:
  RandomUser(unsigned seed, TWinControl* host) : random_(seed), host_(host) {
    // Handlers throw on purpose, so exceptions that reach the application are swallowed and the
    // run goes on.
    Application->OnException = On<&RandomUser::Ignore>(this);
    // The timer has no owner, so the destructor has to free it.
    closer_ = New<TTimer>(nullptr);
    closer_->SetInterval(1);
    closer_->SetOnTimer(On<&RandomUser::CloseMenusAndDialogs>(this));
  }
  ~RandomUser() {
    // Must come first: freeing controls can call their handlers, and these must not free or open
    // anything now.
    depth_ = Quiet;
    closer_->Free();
    while (host_->ControlCount() > 0) host_->GetControl(0)->Free();
    // The handler points to this object, so it must not stay registered after the object is gone.
    Application->OnException = nullptr;
  }

  /// Returns the class of the first control that is still pressed or holds the mouse.
  std::string Stuck() const {
    for (int i = 0; i < host_->ControlCount(); ++i) {
      auto* const control = host_->GetControl(i);
      auto* const button = dynamic_cast<TCustomQuickBtn*>(control);
      auto* const wheel = dynamic_cast<TCustomWheel*>(control);
      // A button with StayDown may rest in the pressed state, so it does not count as stuck.
      if ((button && button->Down() && !button->StayDown()) || (wheel && wheel->Pressed()) ||
          control == MouseOwner::Control())
        return std::string(control->ClassName());
    }
    // The loop sees only direct children of the host. A button inside a panel, or a form, that
    // holds the mouse is reported here; an empty string means that nothing does.
    return MouseOwner::Control() || MouseOwner::Form() ? "another control" : "";
  }

  void Step(TCustomForm* form) {
    while (host_->ControlCount() < 8) AddControl();
    BridgeInput input;
    input.X = Below(host_->Width());
    input.Y = Below(host_->Height());
    // One click in three of four cases, otherwise a double click.
    input.Clicks = 1 + (Below(4) == 0);
    // Button 0 in four of five cases, otherwise 1 or 2.
    input.Button = Below(5) ? 0 : 1 + Below(2);
    input.KeyCode = std::array{MacKey::Return, MacKey::Tab, MacKey::Space, MacKey::Left, MacKey::Down, MacKey::Escape}
        [static_cast<std::size_t>(Below(6))];
    input.Character = static_cast<std::uint32_t>(u'a' + Below(26));
    const auto send = [&](std::int64_t kind) {
      // The lambda shares one input record, so position, button and key carry over from one event
      // to the next.
      input.Kind = static_cast<std::int32_t>(kind);
      Cocoa.QNSendInput(form->NativeWindow(), &input);
    };
    switch (Below(5)) {
      case 0:
        return send(BridgeInput::KeyDown), send(BridgeInput::KeyUp);
      case 1:
        input.DeltaY = Below(3) - 1;
        return send(MouseAction::Wheel);
      case 2:
        Application->ProcessMessages();
        return Application->Idle();
      // Covers two of the five draws, so a mouse gesture is the most frequent action.
      default:
        send(MouseAction::Move);
        // Cleared before the press, so that afterwards it tells whether a dialog was closed during
        // this gesture.
        released_ = false;
        send(MouseAction::Down);
        for (int moves = Below(4); moves > 0; --moves) {
          input.X += Below(41) - 20;
          input.Y += Below(41) - 20;
          send(MouseAction::Move);
          const int first = input.Button;
          // Values from 3 to 5 send nothing. Of the others, only a button different from the first
          // is pressed and released during the drag.
          input.Button = Below(6);  // sometimes a second button
          if (input.Button < 3 && input.Button != first) send(MouseAction::Down), send(MouseAction::Up);
          // The final release must name the button that started the gesture.
          input.Button = first;
        }
        // If a dialog was closed meanwhile, the press must already have ended, so nothing may hold
        // the mouse even before the release is sent.
        if (released_) {
          MoveWithoutButtons(form);
          EXPECT_EQ(Stuck(), "") << "after a dialog";
        }
        send(MouseAction::Up);
        MoveWithoutButtons(form);
    }
  }

 private:
  static constexpr int Quiet = 4;  // at this depth handlers do nothing

  static void MoveWithoutButtons(TCustomForm* form) {
    // The record is left at its defaults, so the form is told of a mouse without pressed buttons.
    BridgeMouse move;
    TEventData event(form->NativeWindow(), WindowEvent::Mouse, &move);
    try {
      // The event goes straight to the form, so an exception from a handler arrives here and has
      // to be caught on the spot.
      form->HandleWindowEvent(event);
    } catch (const Exception&) {
    }
  }
  // Returns 0 to limit - 1. The limit must be positive, because a limit of 0 would divide by zero.
  int Below(int limit) { return static_cast<int>(random_() % static_cast<unsigned>(limit)); }
  void Ignore(TObject*, const Exception&) {}
  void CloseMenusAndDialogs(TObject*) {
    CloseActiveQuickMenu();
    // Works on a vector of its own, so the loop does not depend on the list of the screen while
    // forms close.
    for (TForm* form : std::vector(Screen->Forms())) {
      if (!form->IsModal()) continue;
      released_ = true;  // without an event for the form
      form->SetModalResult(mrOk);
    }
  }
  TControl* MakeControl() {
    switch (Below(13)) {
      case 0:
        return New<TQuickBtn>(host_);
      case 1:
        return New<TVectorCheckBox>(host_);
      case 2: {
        auto* combo = New<TQuickCombo>(host_);
        for (const char16_t* item : {u"One", u"Two", u"Three"}) combo->Items.Add(item);
        return combo;
      }
      case 3:
        return New<TVectorWheel>(host_);
      case 4:
        return New<TVectorSlider>(host_);
      case 5:
        return New<TVectorDigiWheel>(host_);
      case 6: {
        auto* bar = New<TNumBar>(host_);
        bar->OnChange = bar->OnRelease = On<&RandomUser::Maybe>(this);
        return bar;
      }
      case 7: {
        auto* edit = New<TQuickEdit>(host_);
        edit->OnChange = edit->OnAccept = On<&RandomUser::Maybe>(this);
        return edit;
      }
      case 8:
        return New<TSwitchSelector>(host_);
      case 9: {
        auto* selector = New<TQuickSheetSelector>(host_);
        for (int i = 0; i < 3; ++i) {
          auto* sheet = New<TQuickSheet>(host_);
          // The sheets become children of the host right away, so this case adds four controls to
          // its count, not one.
          sheet->SetParent(host_);
          sheet->SetBounds(0, 0, 20, 20);
          sheet->SetSelector(selector);
        }
        selector->OnChange = On<&RandomUser::Maybe>(this);
        return selector;
      }
      case 10: {
        auto* menu = New<TQuickPopupMenu>(host_);
        // The inner call creates "File" and returns it, so that "Open" is placed below it.
        InsertQuickMenuItem(InsertQuickMenuItem(menu->Items(), -1, u"File", {}), -1, u"Open",
                            On<&RandomUser::Maybe>(this));
        menu->OnPopup = On<&RandomUser::Maybe>(this);
        auto* bar = New<TNewMenu>(host_);
        bar->SetMirrorMenu(menu);
        bar->OnPopup = On<&RandomUser::Maybe>(this);
        return bar;
      }
      case 11: {
        auto* panel = New<TVectorPanel>(host_);
        panel->SetCaption(u"Panel");
        panel->SetScrollOptions(sbCollapsible | sbCollapseOtherPanels | sbScrollChildren | sbPan | sbAutoVMax);
        // The panel gets a height of at most 79, so the button at 200 starts outside the visible
        // part and there is something to scroll.
        for (const int top : {0, 30, 200}) {
          auto* inside = New<TQuickBtn>(host_);
          inside->SetBounds(0, top, 40, 20);
          inside->SetParent(panel);
          inside->OnResize = inside->OnClick = On<&RandomUser::Maybe>(this);
        }
        return panel;
      }
      default: {
        auto* menu = New<TQuickPopupMenu>(host_);
        InsertQuickMenuItem(menu->Items(), -1, u"Open", On<&RandomUser::Maybe>(this));
        menu->OnPopup = On<&RandomUser::Maybe>(this);
        auto* button = New<TQuickBtn>(host_);
        button->SetPopupMenu(menu);
        button->PopupButton = mbLeft;
        button->PopupAlign = Popup_Bottom;
        return button;
      }
    }
  }
  void AddControl() {
    // Setting bounds and parent can call the handlers attached below. At this depth they do
    // nothing, so none can free the control while it is being set up.
    const During quietly(depth_, Quiet);
    TControl* control = MakeControl();
    const TNotifyEvent maybe = On<&RandomUser::Maybe>(this);
    control->OnClick = control->OnDblClick = control->OnMouseEnter = control->OnMouseLeave = control->OnResize = maybe;
    control->OnMouseDown = control->OnMouseUp = On<&RandomUser::MaybePressed>(this);
    if (auto* selector = dynamic_cast<TCustomSelector*>(control)) selector->OnChange = selector->OnRelease = maybe;
    if (auto* wheel = dynamic_cast<TCustomWheel*>(control)) wheel->OnPressedChange = maybe;
    // Left and width reach 219 + 99 = 318, so a control can stick out of the 300 pixel wide host
    // on the right.
    control->SetBounds(Below(220), Below(120), 20 + Below(80), 20 + Below(60));
    control->SetParent(host_);
  }
  void MaybePressed(TObject* sender, TMouseButton, TShiftState, int, int) { Maybe(sender); }
  void Maybe(TObject* sender) {
    // Two of three calls do nothing. The depth is tested first, so silenced handlers do not use up
    // random numbers.
    if (depth_ >= Quiet || Below(3) != 0) return;
    // Dialogs and message processing below can call handlers again, and each level adds one. The
    // old depth is restored even if this handler throws.
    const During deeper(depth_, depth_ + 1);
    // The count is checked first because Below cannot take 0.
    TControl* other = host_->ControlCount() ? host_->GetControl(Below(host_->ControlCount())) : nullptr;
    if (other && other->IsDestroying()) return;
    switch (Below(9)) {
      case 0:
      case 1:
        throw Exception("handler");
      case 2:
        // The sender is freed inside its own handler, so nothing may touch it afterwards.
        if (auto* control = dynamic_cast<TControl*>(sender); control && !control->IsDestroying()) control->Free();
        return;
      case 3:
        if (other) other->Free();
        return;
      case 4:
        if (other) other->SetVisible(!other->Visible());
        return;
      case 5:
        if (other) other->SetEnabled(!other->Enabled());
        return;
      case 6: {
        const Owned<TVectorForm> dialog(NewBy<TVectorForm>(&TVectorForm::CreateNew, nullptr));
        dialog->SetBounds(10, 10, 50, 50);
        // Returns only once the timer or another event has set a modal result; Owned then frees
        // the dialog.
        dialog->ShowModal();
        return;
      }
      case 7:
        return Application->ProcessMessages();
      default:
        if (other) other->SetBounds(Below(220), Below(120), 20 + Below(80), 20 + Below(60));
    }
  }

  std::mt19937 random_;
  TWinControl* host_;
  TTimer* closer_ = nullptr;
  int depth_ = 0;
  // Tells whether a modal dialog was closed since the last press.
  bool released_ = true;
};

}  // namespace

class SelfDrawnUse : public ToolkitTest {};

TEST_F(SelfDrawnUse, ReleasesTheMouseAfterEveryAction) {
  Host->SetBounds(0, 0, 300, 200);
  ForSeeds(100, [&](unsigned seed) {
    RandomUser chaos(seed, Host);
    for (int step = 0; step < 150; ++step) {
      chaos.Step(Form);
      // Stops this seed at the first failure, as a control that stays stuck would make the
      // following steps fail too.
      ASSERT_EQ(chaos.Stuck(), "") << "seed " << seed << ", step " << step;
    }
    // Each ShowModal must have returned by now, even if handlers were nested or threw.
    EXPECT_EQ(Application->ModalLevel(), 0);
    // A result left on the form by this seed must not reach the next one.
    Form->SetModalResult(mrNone);
  });
}
