#include "toolkit/buttons/SysBtn.h"

#include "toolkit/forms/WPForm.h"
#include "window/Application.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TSysBtn)

void TSysBtn::Create(TComponent* owner) {
  Super::Create(owner);
  SetStayDown(false);
  SetSysCommand(scSystemMenu);
}

void TSysBtn::SetSysCommand(TSysCommand value) {
  sysCommand_ = value;
  ControlStyle = value == scSystemMenu ? ControlStyle | csDoubleClicks : ControlStyle & ~csDoubleClicks;
}

void TSysBtn::Dispatch(TMessage& message) {
  if (message.Msg == WM_LBUTTONDBLCLK && sysCommand_ == scSystemMenu) return DblClick();
  Super::Dispatch(message);
}

void TSysBtn::Click() {
  const TControlWatch self(this);
  PerformCommand();
  if (self) Super::Click();
}

void TSysBtn::PerformCommand() {
  auto* form = dynamic_cast<TCustomForm*>(Owner());
  auto* painted = dynamic_cast<TCustomWPForm*>(Owner());
  switch (sysCommand_) {
    case scMinimize:
      if (Owner() && Owner()->Owner() == Application) Application->Minimize();
      return;
    case scMaximize:
      if (painted) painted->SetMaximized(!painted->Maximized());
      return;
    case scRollUp:
      if (painted) painted->SetRolledUp(!painted->RolledUp(), true);
      return;
    case scHelp:
      return Application->InvokeActiveControlHelp();
    case scClose:
      if (form) form->Close();
      return;
    case scModalOk:
      if (form) form->SetModalResult(mrOk);
      return;
    default:
      return;
  }
}

void TSysBtn::DblClick() {
  const TControlWatch self(this);
  Super::DblClick();
  auto* form = self ? dynamic_cast<TCustomForm*>(Owner()) : nullptr;
  if (form && sysCommand_ == scSystemMenu) form->Close();
}

void TSysBtn::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  auto* form = dynamic_cast<TCustomWPForm*>(Owner());
  if (button == mbRight && sysCommand_ == scRollUp && form) form->SetRolledUp(!form->RolledUp(), false);
  if (self) Super::MouseUp(button, shift, x, y);
  if (!self || (sysCommand_ != scMaximize && sysCommand_ != scRollUp)) return;
  // The size of the form has changed, so the button may have moved away from the pointer.
  const TPoint point = ScreenToClient(GetCursorPos());
  SetMouseOver(PtInClientRect(point.X, point.Y));
  JumpFXToTarget();
}

}  // namespace meshlo
