/*
 * Hosts forms inside a control and keeps them docked when that host is resized. SetBounds compares
 * the old bounds with the new, has PlaceDockedForms shift or stretch the forms at the edges, then
 * reports a move. The form class handles a key itself before its parent window gets it, but offers
 * the wheel to ForwardMouseWheel first.
 */
#include "toolkit/forms/WPControl.h"

#include <algorithm>

#include "raster/SystemColors.h"
#include "toolkit/forms/WPForm.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TWPControl)
MESHLO_DEFINE_CLASS(TWPControlForm)

void TWPControl::Create(TComponent* owner) {
  Super::Create(owner);
  ControlStyle |= csAcceptsControls;
  SetParentShowHint(false);
  SetShowHint(true);
}

void TWPControl::PaintBackground() {
  if (OnPaint) return OnPaint(this);
  TDIB& image = *QuickCanvas().DIB;
  image.FillRectAlpha(image.ClipRect(), PixelOf(Color()));
}

void TWPControl::SetBounds(int left, int top, int width, int height) {
  const TRect before = BoundsRect();
  // Super::SetBounds may run code that frees this control, hence the check before the children are
  // placed.
  const TControlWatch self(this);
  Super::SetBounds(left, top, width, height);
  if (!self) return;
  if (Options & wpSnapChildren) PlaceDockedForms(before.Width(), before.Height());
  if (before.Left != Left() || before.Top != Top()) OnMove(this);
}

// Treats each axis alone: a form at the near edge stays and may grow, one at the far edge follows
// it, others keep their place. The old size is needed to tell who touched the far edge.
void TWPControl::PlaceDockedForms(int oldWidth, int oldHeight) {
  const int dx = Width() - oldWidth, dy = Height() - oldHeight;
  if (dx == 0 && dy == 0) return;
  for (TWinControl* child : std::vector(WinControlList())) {
    auto* form = dynamic_cast<TCustomWPForm*>(child);
    if (!form || !form->ScreenSnap || form->Align() != alNone || form->Maximized()) continue;
    const bool resizable = form->IsSizeable() && !form->Captionized();
    TRect rect = form->BoundsRect();
    const bool grows = resizable && (form->Options & wpSnapHResize),
               deepens = resizable && (form->Options & wpSnapVResize);
    if (rect.Left == 0) {
      if (grows) rect.Right += dx;
    } else if (rect.Right == oldWidth) {
      // When the host goes from 800 to 1000, a form at 600 to 800 moves to 800 to 1000. One that
      // grows gets its right side at 1000 and keeps 600 on the left, unless SnapRect changes that.
      if (grows) {
        rect.Right = Width();
        form->SnapRect(TFormEdge::Left, rect);
      }
      rect = rect.Moved(Width() - rect.Right, 0);
    }
    if (rect.Top == 0) {
      if (deepens) rect.Bottom += dy;
    } else if (rect.Bottom == oldHeight) {
      if (deepens) {
        rect.Bottom = Height();
        form->SnapRect(TFormEdge::Top, rect);
      }
      rect = rect.Moved(0, Height() - rect.Bottom);
    }
    if (rect == form->BoundsRect()) continue;
    const TRect& m = form->FrameMargins();
    // The limits apply to the inner size, so the margins come off before clamping and go back on
    // after.
    form->SetBounds(rect.Left, rect.Top, form->ClampInnerWidth(rect.Width() - m.Left - m.Right) + m.Left + m.Right,
                    form->ClampInnerHeight(rect.Height() - m.Top - m.Bottom) + m.Top + m.Bottom);
  }
}

void TWPControlForm::Create(TComponent* owner) {
  Super::Create(owner);
  SetPaintHost(this, true);
}

void TWPControlForm::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_KEYDOWN:
    case WM_KEYUP:
    case WM_SYSKEYDOWN:
    case WM_SYSKEYUP: {
      // Kept because handlers may alter the message; one that sets the key to 0 stops it from
      // reaching the parent.
      const TMessage key = message;
      const TControlWatch self(this);
      Super::Dispatch(message);
      if (self && LowWord(message.WParam) != 0) SendMessage(GetParent(Handle()), key.Msg, key.WParam, key.LParam);
      return;
    }
    case CM_MOUSEWHEEL: {
      if (message.Result != 0 || (ControlState & csForwardingWheel)) return Super::Dispatch(message);
      const TControlWatch self(this);
      // While this flag is set, a wheel message that comes back here goes to Super instead of
      // round again.
      const DuringLife forwarding(this, ControlState, ControlState | csForwardingWheel);
      if (!GetCaptureControl()) {
        ForwardMouseWheel(this, message, true);
        if (self && message.Result == 0) {
          DoMouseWheel(LowWord(message.WParam), HighWord(message.WParam), LParamToPoint(message.LParam));
        }
      }
      // Also reached while a control has the capture: the wheel then counts as handled, though
      // nothing scrolls.
      message.Result = 1;
      return;
    }
    default:
      return Super::Dispatch(message);
  }
}

void TWPControlForm::MouseWheelHandler(TMessage& message) {
  if (message.Result != 0) return;
  if (!GetCaptureControl()) {
    ForwardMouseWheel(this, message, false);
    if (message.Result == 0) Super::MouseWheelHandler(message);
  }
  message.Result = 1;
}

void AttachAndShow(TWinControl* control, BridgeHandle view) {
  // Hidden before it loses its view, and shown only once it has one.
  if (!view) control->Hide();
  control->SetParentWindow(view);
  if (view) control->Show();
}

}  // namespace meshlo
