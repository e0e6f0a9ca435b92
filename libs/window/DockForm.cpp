/*
 * Keeps a floating window and the control docked in it in step. Visibility is passed on in both
 * directions, the window follows when the control resizes itself, and it releases itself once the
 * last client has left. The dock manager decides where the control lies inside the window.
 */
#include "window/DockForm.h"

#include "window/DockTree.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TCustomDockForm)

void TCustomDockForm::Create(TComponent* owner) {
  CreateNew(owner);
  SetBorderStyle(bsNone);
  SetFormStyle(fsStayOnTop);
  SetUseDockManager(true);  // the grabber moves the window
  SetDockSite(true);
}

void TCustomDockForm::Loaded() {
  for (TControl* child : Children()) child->Dock(this, GetClientRect());
  Super::Loaded();
}

void TCustomDockForm::Dispatch(TMessage& message) {
  Super::Dispatch(message);
  if (message.Msg != CM_VISIBLECHANGED || IsDestroying()) return;
  for (TControl* client : DeletionSafeList(DockClients())) client->SetVisible(Visible());
}

void TCustomDockForm::AlignControls(TControl* control, TRect& rect) {
  const TRect place = control ? DockManager()->GetControlBounds(control) : TRect();
  // The difference between the control and its last place goes to the window: a control that grew
  // from 200 to 230 widens it by 30. The client area has changed by then, so rect is read again.
  if (!place.Empty()) {  // the control has resized itself, and the window follows
    SetBounds(Left(), Top(), Width() + control->Width() - place.Width(), Height() + control->Height() - place.Height());
    rect = GetClientRect();
  }
  Super::AlignControls(control, rect);
}

void TCustomDockForm::GetSiteInfo(TControl*, TRect&, TPoint, bool& canDock) { canDock = DockClients().empty(); }

void TCustomDockForm::DoAddDockClient(TControl* client, const TRect& rect) {
  Super::DoAddDockClient(client, rect);
  DockManager()->InsertControl(client, alNone);
  if (!IsLoading()) SetVisible(true);
}

void TCustomDockForm::DoRemoveDockClient(TControl* client) {
  Super::DoRemoveDockClient(client);
  if (DockClients().empty()) Release();
}

void TCustomDockForm::DockClientVisibleChanged(TControl* client) {
  Super::DockClientVisibleChanged(client);
  SetVisible(client->Visible());
}

}  // namespace meshlo
