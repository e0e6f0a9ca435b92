/*
 * Draws wallpapers with fixed borders, and implements a panel that uses them and a variant for
 * windows of the host. Pieces splits each axis, and TWallpaper::Draw combines the rows with the
 * columns. The panel owns the image and lends it to its TWallpaper. When the panel changes size,
 * SetBounds passes the old size on, so that forms docked at an edge can follow. The variant hands
 * keys and wheel turns to others and controls when they count as handled.
 */
#include "toolkit/forms/WPControl.h"

#include <algorithm>

#include "raster/SystemColors.h"
#include "toolkit/forms/WPForm.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TWPControl)
MESHLO_DEFINE_CLASS(TWPControlForm)

namespace {

/// A part of the image along one axis, and where it is drawn.
struct Piece {
  int Source, Target, Length;
};

/// Returns the pieces along one axis: the near border with the first inner part, the inner part as often as it fits,
/// and the far border.
std::vector<Piece> Pieces(int imageSize, int nearEdge, int farEdge, int offset, int size) {
  std::vector<Piece> pieces;
  const int end = size - farEdge, inner = imageSize - nearEdge - farEdge;
  int at = offset;
  // The first piece stops where the far border of the image begins. With an image of 30, borders
  // of 5 and a size of 70, the pieces are 25 at 0, then 20 at 25 and at 45, and the far border at
  // 65.
  const int first = std::min(end, offset + imageSize - farEdge) - offset;
  if (first > 0) pieces.push_back({0, at, first});
  at += std::max(first, 0);
  // Without the check of `inner`, an image that consists only of borders would keep the loop from
  // advancing.
  while (inner > 0 && at < end) {
    const int length = std::min(end - at, inner);
    pieces.push_back({nearEdge, at, length});
    at += length;
  }
  // The offset does not move the far border, which stays at the end of the control.
  if (farEdge > 0) pieces.push_back({imageSize - farEdge, end, farEdge});
  return pieces;
}

}  // namespace

void TWallpaper::Draw(TDIB& target, int width, int height, int alpha) const {
  if (!Image || Image->GetEmpty()) {
    // Only the plain color uses `alpha`; the image is drawn without it.
    if (Owner && alpha >= 1) target.FillRectAlpha(target.ClipRect(), PixelOf(Owner->Color()), alpha);
    return;
  }
  const auto columns = Pieces(Image->GetWidth(), Borders.Left, Borders.Right, Offset.X, width);
  for (const Piece& row : Pieces(Image->GetHeight(), Borders.Top, Borders.Bottom, Offset.Y, height)) {
    for (const Piece& column : columns) {
      Image->DrawDIB(target, column.Target, row.Target,
                     {column.Source, row.Source, column.Source + column.Length, row.Source + row.Length});
    }
  }
}

void TWallpaper::Scale(int m, int d) {
  Borders = {MulDiv(Borders.Left, m, d), MulDiv(Borders.Top, m, d), MulDiv(Borders.Right, m, d),
             MulDiv(Borders.Bottom, m, d)};
  Offset = {MulDiv(Offset.X, m, d), MulDiv(Offset.Y, m, d)};
}

void TWPControl::Create(TComponent* owner) {
  Super::Create(owner);
  ControlStyle |= csAcceptsControls;
  SetParentShowHint(false);
  SetShowHint(true);
  wallPaper_ = New<TDIBmp>();
  wallPaper_->OnChange = On<&TWPControl::WallPaperChanged>(this);
  tiling_.Image = wallPaper_;
  tiling_.Owner = this;
}

void TWPControl::Destroy() {
  // The base is torn down while the image still exists, because `tiling_` borrows it.
  Super::Destroy();
  FreeAndNil(wallPaper_);
}

void TWPControl::PaintBackground() {
  if (OnPaint) return OnPaint(this);
  tiling_.Draw(*QuickCanvas().DIB, Width(), Height(), FillAlpha);
}

void TWPControl::ChangeScale(int m, int d) {
  if (m != d) {
    if (!wallPaper_->GetEmpty()) wallPaper_->SetPPI(DispMetrics().GraphicsPPI);
    // The borders are measured in pixels of the image, so they have to change along with its
    // resolution.
    tiling_.Scale(m, d);
  }
  Super::ChangeScale(m, d);
}

void TWPControl::SetBounds(int left, int top, int width, int height) {
  const TRect before = BoundsRect();
  // Handlers that run during the base call may delete the panel, so no member is touched
  // afterwards without this check.
  const TControlWatch self(this);
  Super::SetBounds(left, top, width, height);
  if (!self) return;
  if (Options & wpSnapChildren) PlaceDockedForms(before.Width(), before.Height());
  if (before.Left != Left() || before.Top != Top()) OnMove(this);
}

void TWPControl::PlaceDockedForms(int oldWidth, int oldHeight) {
  const int dx = Width() - oldWidth, dy = Height() - oldHeight;
  if (dx == 0 && dy == 0) return;
  for (TWinControl* child : DeletionSafeList(WinControlList())) {
    auto* form = dynamic_cast<TCustomWPForm*>(child);
    if (!form || !form->ScreenSnap || form->Align() != alNone || form->Maximized()) continue;
    const bool resizable = form->IsSizeable() && !form->RolledUp();
    TRect rect = form->BoundsRect();
    const bool resizesWidth = resizable && (form->Options & wpSnapHResize),
               resizesHeight = resizable && (form->Options & wpSnapVResize);
    // A form that spans the whole panel takes this branch: it keeps its left edge and, if it may
    // resize, grows by the full difference.
    if (rect.Left == 0) {
      if (resizesWidth) rect.Right += dx;
    } else if (rect.Right == oldWidth) {
      // If the panel grows from 800 to 1000, a form at 600 to 800 moves to 800 to 1000. If it may
      // resize, it is stretched to 600 to 1000 instead, and SnapRect then fits its left edge to
      // the size limits.
      if (resizesWidth) {
        rect.Right = Width();
        form->SnapRect(TFormEdge::Left, rect);
      }
      rect = rect.Moved(Width() - rect.Right, 0);
    }
    if (rect.Top == 0) {
      if (resizesHeight) rect.Bottom += dy;
    } else if (rect.Bottom == oldHeight) {
      if (resizesHeight) {
        rect.Bottom = Height();
        form->SnapRect(TFormEdge::Top, rect);
      }
      rect = rect.Moved(0, Height() - rect.Bottom);
    }
    if (rect == form->BoundsRect()) continue;
    const TRect& m = form->FrameMargins();
    // The limits apply to the inner area, so the frame is taken off before clamping and added
    // again.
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
      // The base may change the message, so the parent gets this copy. A key whose code is 0 after
      // the base call is not passed on.
      const TMessage key = message;
      const TControlWatch self(this);
      Super::Dispatch(message);
      if (self && LowWord(message.WParam) != 0) SendMessage(GetParent(Handle()), key.Msg, key.WParam, key.LParam);
      return;
    }
    case CM_MOUSEWHEEL: {
      // The flag marks a wheel message that is already being forwarded. If it comes back here, it
      // goes to the base instead of being forwarded again without end.
      if (message.Result != 0 || (ControlState & csForwardingWheel)) return Super::Dispatch(message);
      const TControlWatch self(this);
      const DeletionSafeDuring forwarding(this, ControlState, ControlState | csForwardingWheel);
      if (!GetCaptureControl()) {
        ForwardMouseWheel(this, message, true);
        if (self && message.Result == 0) {
          DoMouseWheel(LowWord(message.WParam), HighWord(message.WParam), LParamToPoint(message.LParam));
        }
      }
      // The message counts as handled even if the mouse is captured and nothing has scrolled.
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
  // Hiding comes before the control loses its window, and showing comes after it has one.
  if (!view) control->Hide();
  control->SetParentWindow(view);
  if (view) control->Show();
}

}  // namespace meshlo
