/*
 * Draws lines, frames and graphics through a context that is created when first needed. The
 * drawing methods call Changing, then RequiredState, then draw and call Changed. Changing has to
 * come first because a listener may replace the pixels and drop the handle, which RequiredState
 * then asks CreateHandle to supply again. `state_` records what the current context already has,
 * so an unchanged pen is not applied again for each line.
 */
#include "raster/Canvas.h"

#include <cmath>
#include <utility>

#include "raster/Graphic.h"
#include "raster/SystemColors.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TCanvas)

void TCanvas::Create() {
  font_ = New<TFont>();
  font_->OnChange = On<&TCanvas::FontChanged>(this);
  pen_ = New<TPen>();
  pen_->OnChange = On<&TCanvas::PenChanged>(this);
  brush_ = New<TBrush>();
  brush_->OnChange = On<&TCanvas::BrushChanged>(this);
  font_->OwnerLock = pen_->OwnerLock = brush_->OwnerLock = &lock_;
}

void TCanvas::Destroy() {
  SetHandle(nullptr);
  FreeGraphicsObjects();
  Super::Destroy();
}

void TCanvas::FreeGraphicsObjects() {
  FreeAndNil(font_);
  FreeAndNil(pen_);
  FreeAndNil(brush_);
}

// The context is built once from `value`. Passing the same pointer again does nothing, so to make
// changed contents count, set nullptr first.
void TCanvas::SetHandle(TPaintContext* value) {
  if (value == handle_) return;
  if (handle_) {
    state_ = 0;
    handle_ = nullptr;
    context_.reset();
  }
  if (value) {
    context_ = std::make_unique<TDrawContext>(*value);
    handle_ = value;
    state_ |= csHandleValid;
  }
}

TPaintContext* TCanvas::GetHandle() {
  if (!handle_) {
    Changing();
    RequiredState(csHandleValid | csFontValid | csPenValid | csBrushValid);
  }
  return handle_;
}

TDrawContext& TCanvas::GetContext() {
  GetHandle();
  return *context_;
}

void TCanvas::Refresh() {
  if (handle_) state_ &= ~(csFontValid | csPenValid | csBrushValid);
}

void TCanvas::RequiredState(TCanvasState required) {
  // With a valid handle and a changed pen, `needed` is just csPenValid. The handle is handled
  // first, because ApplyPen uses the context that SetHandle creates.
  const TCanvasState needed = required & ~state_;
  if (needed & csHandleValid) {
    CreateHandle();
    if (!handle_) throw EInvalidOperation("Canvas does not allow drawing");
  }
  // The test for null lets GetHandle, which asks for all attributes, work after
  // FreeGraphicsObjects.
  if (needed & csPenValid && pen_) ApplyPen();
  state_ |= needed;
}

void TCanvas::ApplyPen() {
  context_->SetStrokeColor(ColorToRGB(pen_->Color()), pen_->Style() == TPenStyle::psClear ? 0 : pen_->Alpha());
}

void TCanvas::LineTo(std::int32_t x, std::int32_t y) {
  Changing();
  RequiredState(csHandleValid | csPenValid);
  const TPoint from = std::exchange(PenPos, {x, y});
  const double dx = double(x) - from.X, dy = double(y) - from.Y;
  if (dx != 0 || dy != 0) {
    double x1 = from.X, y1 = from.Y, x2 = x, y2 = y;
    // The line runs through the centers of pixels. It is therefore moved by half a unit across its direction and, if it
    // runs backwards, by one unit along it.
    if (std::abs(dy) < std::abs(dx)) {
      const float slope = static_cast<float>(std::abs(dy) / std::abs(dx));
      // From (0, 0) to (4, 0) the slope is 0, so y becomes 0.5 and x runs from 0 to 4. Backwards,
      // from (4, 0) to (0, 0), x runs from 5 to 1, which covers pixel 4 and leaves out the end
      // point 0.
      const float across = 0.5f - 0.5f * slope + (dx < 0 ? slope : 0);
      y1 += across;
      y2 += across;
      if (dx < 0) ++x1, ++x2;
    } else {
      const float slope = static_cast<float>(std::abs(dx) / std::abs(dy));
      const float across = 0.5f - 0.5f * slope + (dy < 0 ? slope : 0);
      x1 += across;
      x2 += across;
      if (dy < 0) ++y1, ++y2;
    }
    context_->StrokeLine(x1, y1, x2, y2);
  }
  Changed();
}

void TCanvas::FrameRect(const TRect& rect) {
  Changing();
  RequiredState(csHandleValid);
  context_->SetStrokeColor(ColorToRGB(brush_->Color()), brush_->Alpha());
  context_->StrokeRectOutline(rect);
  // The outline has replaced the stroke color with the brush's, so the next line must apply the
  // pen again.
  state_ &= ~csPenValid;
  Changed();
}

void TCanvas::FillRect(const TRect&) {
  Changing();
  RequiredState(csHandleValid | csBrushValid);
  Changed();
}

void TCanvas::ClearRect(const TRect& rect) {
  Changing();
  RequiredState(csHandleValid);
  context_->ClearRect(rect);
  Changed();
}

void TCanvas::Draw(std::int32_t x, std::int32_t y, TGraphic* graphic) {
  // Returns before Changing, so nothing is reported and shared pixels are not copied.
  if (!graphic || graphic->GetEmpty()) return;
  Changing();
  RequiredState(csHandleValid);
  graphic->Draw(*this, {x, y, x + graphic->GetWidth(), y + graphic->GetHeight()});
  Changed();
}

void TCanvas::SaveState() { GetContext().SaveState(); }

void TCanvas::RestoreState() {
  GetContext().RestoreState();
  // Restoring can bring back an older stroke color, so the pen has to be applied again.
  Refresh();
}

void TCanvas::CopyRect(const TRect&, TCanvas&, const TRect&) {
  throw EInvalidOperation("Canvas does not support the CopyRect operation");
}

TColor TCanvas::GetPixel(std::int32_t, std::int32_t) {
  throw EInvalidOperation("Canvas does not support Pixels property");
}

void TCanvas::SetPixel(std::int32_t, std::int32_t, TColor) {
  throw EInvalidOperation("Canvas does not support Pixels property");
}

void TCanvas::Lock() {
  // Counted before the lock is obtained, so LockCount includes threads that are still waiting.
  ++lockCount_;
  lock_.lock();
}

void TCanvas::Unlock() {
  lock_.unlock();
  --lockCount_;
}

}  // namespace meshlo
