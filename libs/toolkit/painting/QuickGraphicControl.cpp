#include "toolkit/painting/QuickGraphicControl.h"

namespace meshlo {
namespace {

TControl* lastRightPressed = nullptr;  // the only control whose context menu may open

}  // namespace

MESHLO_DEFINE_CLASS(TQuickGraphicControl)

std::span<const Property> TQuickGraphicControl::Published() {
  static constexpr Property list[] = {
      PublishedField<&TQuickGraphicControl::ThemeID>("ThemeID"),
      PublishedProperty<&TQuickGraphicControl::NoScroll, &TQuickGraphicControl::SetNoScroll>("NoScroll"),
  };
  return list;
}

void TQuickGraphicControl::Create(TComponent* owner) {
  Super::Create(owner);
  InitQuickControl(qoSolid | qoTouchTarget);
}

void TQuickGraphicControl::Destroy() {
  if (lastRightPressed == this) lastRightPressed = nullptr;
  Super::Destroy();
}

void TQuickGraphicControl::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_PAINT:
      return;  // painted by its host
    case WM_WINDOWPOSCHANGED: {
      const TControlWatch self(this);
      Super::Dispatch(message);
      if (self) UpdateHotRect();
      return;
    }
    case WM_CONTEXTMENU:
      if (lastRightPressed == this) return Super::Dispatch(message);
      message.Result = 1;
      return;
    case WM_RBUTTONDOWN:
      lastRightPressed = this;
      return Super::Dispatch(message);
    case CM_HITTEST:
      message.Result = Solid();
      return;
    case CM_VISIBLECHANGED:
      InvalidateParentPaintList(this);
      return InvalidateThroughHost(this);
    case CM_CURSORCHANGED:
      if (!GetCaptureControl() || MouseCapture()) Super::Dispatch(message);
      return;
    default:
      return Super::Dispatch(message);
  }
}

void TQuickGraphicControl::SetSolid(bool value) {
  SetQuickOption(qoSolid, value);
  ControlStyle = value ? ControlStyle & ~csNoStdEvents : ControlStyle | csNoStdEvents;
}

void TQuickGraphicControl::SetHotMargins(bool value) {
  SetQuickOption(qoHotMargins, value);
  UpdateHotRect();
}

void TQuickGraphicControl::UpdateHotRect() {
  hotRect_ = HotMargins()
                 ? TRect{-Margins.Left(), -Margins.Top(), Width() + Margins.Right(), Height() + Margins.Bottom()}
                 : GetLocalRect(this);
}

void TQuickGraphicControl::SetBounds(int left, int top, int width, int height) {
  const TControlWatch self(this);
  if (!CheckNewSize(width, height) || BoundsRect() == TRect{left, top, left + width, top + height}) return;
  if (Visible()) InvalidateThroughHost(this);
  StoreBounds({left, top, left + width, top + height});
  Perform(WM_WINDOWPOSCHANGED);
  RequestAlign();
  if (!self) return;
  InvalidateParentPaintList(this);
  if (Visible()) InvalidateThroughHost(this);
  if (!IsLoading()) Resize();
}

void TQuickGraphicControl::SetZOrderPosition(int position) {
  Super::SetZOrderPosition(position);
  InvalidateParentPaintList(this);
  InvalidateThroughHost(this);
}

void TQuickGraphicControl::ChangeScale(int m, int d) {
  // The sides of a custom hot rectangle keep their distances from the sides of the control.
  const TRect hot{hotRect_.Left, hotRect_.Top, hotRect_.Right - Width(), hotRect_.Bottom - Height()};
  const TControlWatch self(this);
  Super::ChangeScale(m, d);
  if (!self) return;
  hotRect_ = {MulDiv(hot.Left, m, d), MulDiv(hot.Top, m, d), MulDiv(hot.Right, m, d) + Width(),
              MulDiv(hot.Bottom, m, d) + Height()};
}

void TQuickGraphicControl::RequestAlign() {
  const TControlWatch self(this);
  Super::RequestAlign();
  if (self) UpdateHotRect();
}

void TQuickGraphicControl::InvalidateControl(bool isVisible, bool) {
  if (isVisible) InvalidateRect(GetRepaintRect());
}

void TQuickGraphicControl::InvalidateRect(const TRect& rect) {
  const TRect visible = Intersection(rect, GetRepaintRect());
  if (Parent() && !visible.Empty()) InvalidatePaintItem(Parent(), this, visible.Moved(Left(), Top()));
}

}  // namespace meshlo
