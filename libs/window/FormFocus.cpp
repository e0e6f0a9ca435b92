/*
 * Keeps the native focus, the active control of each form and the global focus in Screen in step,
 * and offers shortcuts and actions to the form's controls. A request goes through SetActiveControl
 * or SetFocus to the native window, whose events lead back to FocusActiveControl and Activate; a
 * form without a native window takes the direct path. SetFocusedControl then records the new focus
 * and sends the enter, exit and activation messages. activeControl_ is where keys go, while
 * focusedControl_ marks how far those messages have come.
 */
#include <algorithm>

#include "runtime/Scope.h"
#include "window/Action.h"
#include "window/Application.h"
#include "window/Form.h"
#include "window/Menu.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

// The focus of a form and its controls, and the form's shortcuts and actions.

namespace meshlo {
namespace {

/// Calls `take` with each visible control inside the container, on all levels, until it returns true.
template <class Take>
bool WalkChildren(TWinControl* container, Take take) {
  // A control is offered before its own children. An invisible child is not offered, and the
  // descent stops at a container that is not showing.
  if (!container->Showing()) return false;
  for (TControl* child : container->Children()) {
    const TControlWatch alive(child);
    if (child->Visible() && take(child)) return true;
    // `take` may have freed the child, so the watch is tested before the child is used again.
    if (alive && child->IsWindowed && WalkChildren(static_cast<TWinControl*>(child), take)) return true;
  }
  return false;
}

}  // namespace

// The search starts at the parent, so for a form placed inside another one the result is the outer
// form. A form without a parent is its own result; a chain that contains no form gives null.
TCustomForm* GetParentForm(TControl* control) {
  if (!control) return nullptr;
  if (!control->Parent()) return control->IsForm ? static_cast<TCustomForm*>(control) : nullptr;
  TWinControl* parent = control->Parent();
  while (parent && !parent->IsForm) parent = parent->Parent();
  return static_cast<TCustomForm*>(parent);
}

// True if this form is active or if the active form lies inside it. The walk uses
// EnclosingControl() rather than Parent().
bool TCustomForm::HoldsActiveForm() {
  TCustomForm* const active = Screen->ActiveCustomForm;
  TControl* around = active && active->active_ ? active : nullptr;
  while (around && around != this) around = around->EnclosingControl();
  return active_ || around;
}

/// Tells the form, and the form around it, whether to draw the frame and title as active.
void TCustomForm::ShowActive(bool active) {
  PostMessage(Handle(), WM_NCACTIVATE, active);
  // A form with a parent stops here. For one without, EnclosingControl() can still lead to a form
  // around it, whose frame is then drawn in the same state.
  if (Parent()) return;
  if (TCustomForm* outer = GetParentForm(EnclosingControl())) PostMessage(outer->Handle(), WM_NCACTIVATE, active);
}

void TCustomForm::Activate() {
  active_ = true;
  // `inner` differs from this form when the active control lies in a form nested in this one. That
  // form is told first, and since its handler may free this one, the watch is tested before going
  // on.
  TCustomForm* inner = activeControl_ ? GetParentForm(activeControl_) : nullptr;
  const TControlWatch self(this);
  if (inner && inner != this) inner->Perform(CM_ACTIVATE);
  if (!self) return;
  ShowActive(true);
  OnActivate(this);
}

void TCustomForm::Deactivate() {
  active_ = false;
  TCustomForm* inner = activeControl_ ? GetParentForm(activeControl_) : nullptr;
  const TControlWatch self(this);
  if (inner && inner != this) inner->Perform(CM_DEACTIVATE);
  if (!self) return;
  ShowActive(false);
  OnDeactivate(this);
}

// With a native window this only asks for the key state; HandleWindowEvent sets active_ and calls
// Activate when KeyChanged arrives. Without one there is no such event, so both steps are done
// here.
void TCustomForm::SetFocus() {
  if (!nativeWindow_) {
    const TControlWatch self(this);
    Activate();
    if (self) FocusActiveControl();
    return;
  }
  // Read by WindowMouseEvent after a press, to learn whether the press brought another form
  // forward.
  if (GlobalState().KeyForm != this) ++GlobalState().WindowOrderChanges;
  ObjectSetPropBool(nativeWindow_, WindowProp::Key, true);
}

void TCustomForm::SetActiveControl(TWinControl* value) {
  if (activeControl_ == value) return;
  activeControl_ = value;
  // The choice is kept even though it cannot take effect yet, while the form is loading or the
  // control has no handle.
  if (IsLoading() || (value && !value->HandleAllocated())) return;
  if (!nativeWindow_) return FocusActiveControl();
  // A control that is not a tab stop gets no native focus of its own; the window's focused view is
  // then null.
  const BridgeHandle view = value && value->TabStop() ? value->Handle() : nullptr;
  // If the native focus is already right, writing it again would change nothing, so the control is
  // focused directly. Otherwise this happens when HandleWindowEvent receives FocusChanged.
  if (ObjectGetPropHandle(nativeWindow_, WindowProp::FocusedView) == view) return FocusActiveControl();
  ObjectSetPropHandle(nativeWindow_, WindowProp::FocusedView, view);
}

void TCustomForm::FocusActiveControl() {
  if (!active_ || IsDestroying()) return;
  // Null in activeControl_ stands for the form itself, which then receives the focus message.
  TWinControl* target = activeControl_ ? activeControl_ : this;
  target->Perform(WM_SETFOCUS);
}

// For a form inside another one, being active is not enough: it must also be the active control of
// the outer form, and so on up to the outermost.
bool TCustomForm::HasKeyboardFocus() {
  TCustomForm* outer = Parent() ? GetParentForm(this) : nullptr;
  return active_ && (!outer || (outer->activeControl_ == this && outer->HasKeyboardFocus()));
}

void TCustomForm::FocusControl(TWinControl* control) {
  // Focusing a control does not activate a form that can be docked.
  if (DragKind == dkDock) return meshlo::SetFocus(control->GetHandle());
  SetActiveControl(control);
  SetFocus();
}

void TCustomForm::DefocusControl(TWinControl* control, bool removing) {
  // Moves the mark out of the part being removed, so that the next focus change does not start its
  // CM_EXIT messages there.
  if (removing && focusedControl_ && control->ContainsControl(focusedControl_)) focusedControl_ = control->Parent();
  if (activeControl_ && control->ContainsControl(activeControl_)) SetActiveControl(nullptr);
}

// Only compares and clears pointers. No message is sent, because the control is being destroyed.
void TCustomForm::ControlDestroyed(const TControl* control) {
  if (activeControl_ == control) activeControl_ = nullptr;
  if (focusedControl_ == control) focusedControl_ = nullptr;
}

void TCustomForm::CancelMode(TControl* sender) {
  if (active_ && activeControl_) activeControl_->Perform(CM_CANCELMODE, 0, reinterpret_cast<std::int64_t>(sender));
}

// Returns true only if the whole change was carried out. False means that a handler ended it, the
// form or control was freed, or the control was already being focused.
bool TCustomForm::SetFocusedControl(TWinControl* control) {
  ++FocusChangeCount;
  activeControl_ = control == this ? nullptr : control;
  // Keys arrive at the outermost form. Each form passes them on to its active control.
  for (TCustomForm* inner = this; inner->Parent();) {
    TCustomForm* outer = GetParentForm(inner);
    if (!outer) break;
    outer->activeControl_ = inner;
    inner = outer;
  }
  const TControlWatch self(this), receiver(control);
  if (Screen->ActiveControl && Screen->ActiveControl != control) Screen->ActiveControl->Perform(WM_KILLFOCUS);
  if (!self || !receiver) return false;
  Screen->ActiveControl = control;
  Screen->SetActiveForm(this);
  // A nested call for a control that is already receiving the focus stops here, after the pointers
  // above have been updated. The outer call sends the messages.
  if (control->ControlState & csFocusing) return false;
  const auto focusing = control->HoldState(csFocusing);

  // A handler may move the focus, or free the form or the control. This focus change ends then.
  const auto notify = [&](TWinControl* other, std::uint32_t message) {
    return SendFocusMessage(other, message) && self && receiver;
  };
  if (Screen->FocusedForm != this) {
    // FocusedForm is emptied before the message goes out. If the handler ends this change, the
    // next one does not deactivate the same form again.
    TCustomForm* before = std::exchange(Screen->FocusedForm, nullptr);
    if (before && !notify(before, CM_DEACTIVATE)) return false;
    Screen->FocusedForm = this;
    if (!notify(this, CM_ACTIVATE)) return false;
  }
  if (!focusedControl_) focusedControl_ = this;
  if (focusedControl_ != control) {
    // Leaves controls from the inside out until one contains the new control, then enters from
    // there inwards. From an edit in panel A to a button in panel B: CM_EXIT for the edit and A,
    // then CM_ENTER for B and the button. focusedControl_ moves before each message, so a focus
    // change made by a handler starts from the right place.
    while (focusedControl_ && !focusedControl_->ContainsControl(control)) {
      TWinControl* left = focusedControl_;
      focusedControl_ = left->Parent();
      if (!notify(left, CM_EXIT)) return false;
    }
    while (focusedControl_ != control) {
      TWinControl* next = control;
      while (next->Parent() != focusedControl_) next = next->Parent();
      focusedControl_ = next;
      if (!notify(next, CM_ENTER)) return false;
    }
    for (TWinControl* parent = control->Parent(); parent; parent = parent->Parent()) {
      if (auto* scrolling = dynamic_cast<TScrollingWinControl*>(parent)) scrolling->AutoScrollInView(control);
    }
    Perform(CM_FOCUSCHANGED, 0, reinterpret_cast<std::int64_t>(control));
  }
  Screen->UpdateLastActive();
  return true;
}

void TCustomForm::CMDialogNavKey(TMessage& message) {
  if (IsKeyDown(VK_MENU)) return;
  const int key = LowWord(message.WParam);
  if (key == VK_TAB && !IsKeyDown(VK_CONTROL)) {
    SelectNext(activeControl_, !IsKeyDown(VK_SHIFT), true);
    message.Result = 1;
  } else if (key >= VK_LEFT && key <= VK_DOWN) {
    if (!activeControl_ || !activeControl_->Parent()) return;
    activeControl_->Parent()->SelectNext(activeControl_, key == VK_RIGHT || key == VK_DOWN, false);
    message.Result = 1;
  } else {
    Super::Dispatch(message);
  }
}

// The OnShortCut handler comes first, then the main menu, then the action lists in their order.
// The first one to handle the key ends the search.
bool TCustomForm::HandleShortCut(TWMKey& message) {
  bool handled = false;
  OnShortCut(message, handled);
  // The platform has no menu bar that handles the shortcuts of the main menu.
  return handled || (menu_ && menu_->HandleShortCut(message)) ||
         std::ranges::any_of(actionLists_, [&](TCustomActionList* list) { return list->HandleShortCut(message); });
}

void TCustomForm::CMAction(TMessage& message) {
  if (!Showing()) return;
  auto* action = reinterpret_cast<TCustomAction*>(message.LParam);
  const auto offer = [&](TControl* control) {
    return message.Msg == CM_ACTIONEXECUTE ? control->ExecuteAction(action) : control->UpdateAction(action);
  };
  // The active control has the first chance, then the form, then the visible controls inside it.
  // The first to accept the action ends the search.
  if ((activeControl_ && offer(activeControl_)) || offer(this) || WalkChildren(this, offer)) message.Result = 1;
}

void TCustomForm::UpdateActions() {
  if (!Showing()) return;
  InitiateAction();
  if (menu_) menu_->Items()->InitiateActions();
  WalkChildren(this, [](TControl* control) {
    if (control->ControlStyle & csActionClient) control->InitiateAction();
    // Returning false keeps the walk going, so that it does not stop at the first action client.
    return false;
  });
}

}  // namespace meshlo
