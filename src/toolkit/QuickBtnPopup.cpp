#include "toolkit/QuickBtn.h"
#include "window/Menu.h"
#include "window/WindowApi.h"

namespace meshlo {

void TCustomQuickBtn::DoPopup(TPopupMenu* menu, TPopupAlign align) {
  const TControlWatch self(this);
  TPoint point{align == Popup_Right ? Width() : 0, align == Popup_Bottom ? Height() : 0};
  BeforePopup(this, point);
  if (!self || !menu) return;
  point = ClientToScreen(point);
  menu->SetPopupComponent(this);
  menu->Popup(point.X, point.Y);
}

void TCustomQuickBtn::OpenPopup(bool keyboard) {
  if (!PopupMenu() && !BeforePopup) return;
  keyboard ? DoPopup(PopupMenu(), PopupAlign) : MouseDown(mbLeft, 0, 0, 0);
}

}  // namespace meshlo
