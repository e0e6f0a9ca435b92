#pragma once

#include "toolkit/buttons/QuickBtn.h"

namespace meshlo {

enum TSysCommand : std::uint8_t {
  scNone,
  scSystemMenu,  // a double click closes the form
  scMinimize,
  scMaximize,
  scRollUp,  // rolls the form up to its title bar, and back
  scHelp,
  scClose,
  scModalOk,
};

/// A push button in a title bar, which performs a command on the form that owns it.
class TSysBtn : public TQuickBtn {
  MESHLO_CLASS(TSysBtn, TQuickBtn)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;

  TSysCommand SysCommand() const { return sysCommand_; }
  void SetSysCommand(TSysCommand value);

  void Click() override;
  void DblClick() override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;

 private:
  void PerformCommand();

  TSysCommand sysCommand_ = scNone;
};

}  // namespace meshlo
