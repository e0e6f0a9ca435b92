#include "toolkit/menus/QuickPopupMenuWindow.h"

#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "window/Application.h"
#include "window/KeyCodes.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickPopupMenuWindow)

void TQuickPopupMenuWindow::CreateNew(TComponent* owner) {
  Super::CreateNew(owner);
  SetControlDispMetrics(this, MenuDispMetrics);
  SetFormStyle(fsMacPopupMenu);
  ActivatesWhenShown = false;
  KeyPreview = true;
  ControlStyle &= ~csCaptureMouse;  // the mouse stays captured while the menu is open, not only for one press
  Touch.TabletOptions = toTouchUIForceOff;
  Touch.InteractiveGestures = igZoom | igPan | igRotate | igTwoFingerTap | igPressAndTap;
  scrollBar_ = New<TNumBar>(this);
  scrollBar_->SetVisible(false);
  scrollBar_->SetParent(this);
  scrollBar_->SetOptions(nbUpdateOnChange | nbSlideKnob | nbAutoElastic | nbElastic);
  scrollBar_->SetSmoothingTime(350);
  scrollBar_->SetInertiaTime(1500);
  scrollBar_->SetBtnStyle(FS_VectorTransparent);
  scrollBar_->SetStyle(ssSimpleOpaque);
  scrollBar_->OnChange = On<&TQuickPopupMenuWindow::ScrollBarChanged>(this);
  scrollBar_->OnSetKnobWidth = On<&TQuickPopupMenuWindow::SetKnobWidth>(this);
}

void TQuickPopupMenuWindow::Destroy() {
  if (LayoutWindow == this) LayoutWindow = nullptr;
  Super::Destroy();
}

void TQuickPopupMenuWindow::Dispatch(TMessage& message) {
  if (message.Msg != WM_MOUSEACTIVATE) return Super::Dispatch(message);
  message.Result = maNoActivate;
}

void TQuickPopupMenuWindow::Attach(TQuickPopupMenu* menu, TMenuItem* parentItem, int level) {
  menu_ = menu;
  parentItem_ = parentItem;
  level_ = level;
  if (FancyAnimationsLevel < 3) return;
  openFade_ = 1;
  RegisterAnimation(Animate, this);
}

void TQuickPopupMenuWindow::Dismiss(bool isPressed) {
  menu_ = nullptr;
  RemoveAnimationsOf(this);
  if (MouseCapture()) SetMouseCapture(false);
  ReleaseQuickCapture(scrollBar_);
  if (isPressed) return SetBounds(Left(), Top(), 1, 1);
  Hide();
  Release();
}

// --- Selection

void TQuickPopupMenuWindow::SelectIndex(int index, bool makeHot) {
  if (index == selected_) return UpdateHint();
  for (const int changed : {std::exchange(selected_, index), index}) {
    StartItemAnimation(changed);
    InvalidateIndex(changed);
  }
  // Each of these calls may close the menu.
  const TControlWatch kept(this);
  if (menu_ && makeHot) ScrollIntoView(index);
  if (menu_ && makeHot) menu_->SetHotWindow(this);
  if (menu_) menu_->OnSelectItem(menu_, SelectedItem());
  if (menu_) UpdateHint();
}

void TQuickPopupMenuWindow::UpdateHint() {
  const TMenuItem* item = SelectedItem();
  if (!item || !menu_) return;
  const String hint = GetLongHint(item->Hint);
  if (hint == Hint()) return;
  SetHint(hint);
  if (!Visible()) return;
  Application->SetHintControl(dynamic_cast<TControl*>(menu_->PopupComponent()));
  Application->SetHint(hint);
}

// --- Input

void TQuickPopupMenuWindow::MouseMove(TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  Super::MouseMove(shift, x, y);
  if (self && menu_) menu_->MenuMouseMove(ClientToScreen({x, y}));
}

void TQuickPopupMenuWindow::MouseDown(TMouseButton button, TShiftState, int x, int y) {
  if (menu_) menu_->MenuMouseDown(button, ClientToScreen({x, y}));
}

void TQuickPopupMenuWindow::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  Super::MouseUp(button, shift, x, y);
  if (self && menu_) menu_->MenuMouseUp(button, ClientToScreen({x, y}));
  if (self && menu_) scrollBar_->EndGesture();
}

void TQuickPopupMenuWindow::DblClick() {
  const TControlWatch self(this);
  Super::DblClick();
  if (self && menu_) menu_->MenuDoubleClick();
}

void TQuickPopupMenuWindow::MouseWheelHandler(TMessage& message) {
  if (menu_) menu_->MenuMouseWheel(message.WParam & 0xFF, HighWord(message.WParam));
  message.Result = 1;
}

void TQuickPopupMenuWindow::KeyDown(std::uint16_t& key, TShiftState shift) {
  TWMKey message{WM_KEYDOWN, 0, key, ShiftStateToKeyData(shift), 0};
  if (menu_ && menu_->HandleKey(message)) key = 0;
}

}  // namespace meshlo
