#pragma once

#include "window/Form.h"

namespace meshlo {

/// The window that holds a floating control. It is shown and hidden with the control, and freed when the control
/// leaves.
class TCustomDockForm : public TCustomForm {
  MESHLO_CLASS(TCustomDockForm, TCustomForm)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;
  void Loaded() override;
  void Dispatch(TMessage& message) override;
  void AlignControls(TControl* control, TRect& rect) override;
  void GetSiteInfo(TControl* client, TRect& influenceRect, TPoint mousePos, bool& canDock) override;
  void DoAddDockClient(TControl* client, const TRect& rect) override;
  void DoRemoveDockClient(TControl* client) override;
  void DockClientVisibleChanged(TControl* client) override;
};

}  // namespace meshlo
