/*
 * Plays random input and random property changes against the window framework, and checks that no
 * global reference to a control remains once the forms are gone. A step sends native input, pumps
 * messages, runs a form modally or calls Act directly. The handlers attached to new forms and
 * controls lead back into Act, so changes also happen in the middle of other operations; depth_
 * limits that nesting. One generator feeds these choices, so an added, removed or reordered draw
 * changes what a seed plays.
 */
#include <random>

#include "runtime/Scope.h"
#include "support/Fuzz.h"
#include "support/WindowFixture.h"
#include "window/Menu.h"
#include "window/Timer.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

/// Does random things to forms and controls, even from inside their handlers.
class Chaos {
 public:
  explicit Chaos(unsigned seed) : random_(seed) {}

  // Returns 0 to limit - 1. The limit must be positive, since zero would be a division by zero.
  int Below(int limit) { return static_cast<int>(random_() % static_cast<unsigned>(limit)); }
  TForm* AnyForm() {
    const auto& forms = Screen->Forms();
    return forms.empty() ? MakeForm() : forms[static_cast<std::size_t>(Below(static_cast<int>(forms.size())))];
  }
  void Step() {
    TForm* form = AnyForm();
    const BridgeHandle window = form->NativeWindow();
    BridgeInput input;
    input.X = Below(300);
    input.Y = Below(300);
    input.Button = Below(3);
    input.Flags = static_cast<std::uint64_t>(Below(8));
    input.KeyCode = Below(126);
    input.Character = static_cast<std::uint32_t>(u'a' + Below(26));
    switch (Below(6)) {
      case 0:
        input.Kind = MouseAction::Move;
        Cocoa.QNSendInput(window, &input);
        return;
      case 1:
      // Two of the six values lead here, so about a third of the steps send a press, its release
      // and a key.
      case 2:
        Cocoa.QNPrepareMenu(StringToCFString(u"Item").get());  // in case the right button opens the menu
        for (const auto kind : {MouseAction::Down, MouseAction::Up, std::int64_t{BridgeInput::KeyDown}}) {
          input.Kind = static_cast<std::int32_t>(kind);
          Cocoa.QNSendInput(window, &input);
        }
        return;
      case 3:
        Application->ProcessMessages();
        return Application->Idle();
      case 4:
        if (!form->Released()) RunModal(form);
        return;
      default:
        // The null sender tells Act that no event handler started this action, which case 10 there
        // requires.
        return Act(nullptr);
    }
  }

 private:
  TForm* MakeForm() {
    auto* form = New<TForm>(nullptr);
    // The bounds are set before the handlers are attached, so this first resize cannot lead into
    // Act.
    form->SetBounds(Below(300), Below(300), 50 + Below(300), 50 + Below(300));
    for (TNotifyEvent* event : {&form->OnShow, &form->OnHide, &form->OnActivate, &form->OnDeactivate, &form->OnResize})
      *event = On<&Chaos::Maybe>(this);
    form->OnClose = On<&Chaos::Closing>(this);
    auto* menu = New<TPopupMenu>(form);
    auto* item = New<TMenuItem>(menu);
    item->SetCaption(u"Item");
    item->SetShortCut(0x4041);
    item->OnClick = On<&Chaos::Act>(this);
    menu->Items()->Add(item);
    form->SetPopupMenu(menu);
    for (int i = Below(5); i > 0; --i) AddChild(form);
    return form;
  }
  void AddChild(TWinControl* parent) {
    // Keeps depth_ at Deepest during the setup, which makes Act return at once. Otherwise a
    // handler started by SetParent or SetBounds could free the child before the remaining lines
    // use it.
    const During quietly(depth_, Deepest);
    TComponent* owner = GetParentForm(parent);
    TControl* child = Below(3) ? New<TWinControl>(owner) : New<TControl>(owner);
    child->UsesControlView = true;
    if (child->IsWindowed) {
      auto* control = static_cast<TWinControl*>(child);
      control->SetTabStop(true);
      control->OnEnter = control->OnExit = On<&Chaos::Maybe>(this);
    }
    child->SetParent(parent);
    child->SetBounds(Below(100), Below(100), Below(150), Below(150));
    child->SetAlign(static_cast<TAlign>(Below(alCustom)));
    child->OnClick = On<&Chaos::Act>(this);
    for (TNotifyEvent* event : {&child->OnMouseEnter, &child->OnMouseLeave, &child->OnResize})
      *event = On<&Chaos::Maybe>(this);
    child->OnConstrainedResize = On<&Chaos::Constrain>(this);
    child->SetAutoSize(Below(4) == 0);
  }
  void RunModal(TForm* form) {
    // ShowModal returns when the modal state has ended, so the timer that ends it has to be set up
    // first.
    auto* timer = New<TTimer>(form);
    timer->SetInterval(1);
    timer->SetOnTimer(On<&Chaos::EndModal>(this));
    form->ShowModal();
  }
  void EndModal(TObject* sender) {
    Act(sender);
    // Loops over a copy, so that forms added or removed meanwhile do not invalidate the iteration.
    for (TForm* form : std::vector(Screen->Forms())) {
      if (!form->IsModal()) continue;
      if (depth_ == 0 && Below(8) == 0) return form->Free();  // not inside its own handlers
      form->SetModalResult(mrNone);                           // allows another request if a close was refused
      form->SetModalResult(mrOk);
    }
  }
  void Closing(TObject*, TCloseAction& action) { action = static_cast<TCloseAction>(Below(4)); }
  void Constrain(TObject* sender, int&, int&, int&, int&) { Maybe(sender); }
  void Maybe(TObject* sender) {
    if (Below(12) == 0) Act(sender);
  }
  void Act(TObject* sender) {
    if (depth_ >= Deepest) return;
    const During deeper(depth_, depth_ + 1);
    TForm *form = AnyForm(), *other = AnyForm();
    // The form itself is the first entry, so there is a control to pick even when the form has no
    // children.
    std::vector<TWinControl*> controls{form};
    form->GetTabOrderList(controls);
    TWinControl* control = controls[static_cast<std::size_t>(Below(static_cast<int>(controls.size())))];
    switch (Below(23)) {
      case 0:
        return MakeForm()->Show();
      case 1:
        return form->Release();
      case 2:
        return form->Hide();
      case 3:
        return form->Show();
      case 4:
        return form->Close();
      case 5:
        return AddChild(control);
      case 6:
        if (!control->IsForm) control->Free();
        return;
      case 7:
        return control->SetFocus();
      case 8:
        return form->SetBorderStyle(static_cast<TBorderStyle>(Below(6)));
      case 9:
        return form->SetWindowState(static_cast<TWindowState>(Below(3)));
      case 10:
        // A form that contains the other one would become its own ancestor, so it loses its parent
        // instead.
        if (!sender && !form->IsModal()) form->SetParent(form->ContainsControl(other) ? nullptr : other);
        return;
      case 11:
        return control->SetVisible(!control->Visible());
      case 12:
        return control->SetAlign(static_cast<TAlign>(Below(alCustom)));
      case 13:
        return control->RecreateWnd();
      case 14:
        return control->SetMouseCapture(true);
      case 15:
        Cocoa.QNPrepareMenu(StringToCFString(u"Item").get());
        return form->PopupMenu()->Popup(1, 1);
      case 16:
        return control->SetZOrder(Below(2) != 0);
      case 17:
        form->ToggleFullScreen(false);
        return;
      case 18:
        return Application->SetMainForm(Below(3) ? form : nullptr);
      case 19:
        return Application->Minimize();
      case 20:
        return Application->Restore();
      case 21:
        return Application->ProcessMessages();
      default:
        // Positions from -50 to 149 and sizes from 0 to 399 include empty controls and ones that
        // reach beyond their parent.
        return control->SetBounds(Below(200) - 50, Below(200) - 50, Below(400), Below(400));
    }
  }

  static constexpr int Deepest = 4;  // nested handlers

  std::mt19937 random_;
  int depth_ = 0;
};

}  // namespace

class RandomUse : public WindowTest {};

TEST_F(RandomUse, DoesNotLeaveDanglingReferences) {
  ForSeeds(30, [&](unsigned seed) {
    SCOPED_TRACE(seed);
    Chaos chaos(seed);
    for (int step = 0; step < 200; ++step) {
      chaos.Step();
      Application->SetMainForm(nullptr);  // closing the main form would end the program
      if (Screen->Forms().size() > 12) chaos.AnyForm()->Release();
    }
    while (!Screen->CustomForms().empty()) Screen->CustomForms().back()->Free();
    // The forms are gone here, so a modal level or control that is still recorded would belong to
    // something destroyed.
    EXPECT_EQ(Application->ModalLevel(), 0);
    EXPECT_EQ(GlobalState().CaptureControl, nullptr);
    EXPECT_EQ(GlobalState().MouseControl, nullptr);
  });
  const TBridgeList windows(Cocoa.QNApplicationGetWindows(Application->Handle()));
  EXPECT_EQ(windows->Count, 0);

  // Use up the answers that were prepared for menus that never opened. Otherwise the next test would receive them.
  struct Listener {
    int Clicks = 0;
    void Click(TObject*) { ++Clicks; }
  } listener;
  const Owned<TPopupMenu> menu(New<TPopupMenu>(nullptr));
  auto* const item = New<TMenuItem>(menu.get());
  item->SetCaption(u"Item");
  item->OnClick = On<&Listener::Click>(&listener);
  menu->Items()->Add(item);
  // Starting at -1 forces a first Popup, and a Popup without a click ends the loop. With two
  // answers left, Clicks goes from 0 to 1 to 2, and the third Popup leaves it at 2.
  for (int before = -1; before != listener.Clicks;) {
    before = listener.Clicks;
    menu->Popup(0, 0);
  }
}
