/*
 * Creates the vector renderer at the first request, binds it to the image's pixels and destroys it
 * on release. A request that fails leaves the pointer null, so the next one tries again.
 */
#include "platform/VectorLibrary.h"
#include "raster/DIB.h"

namespace meshlo {

VectorRenderer* TDIB::GetVectorEngine() {
  if (!vector_ && VectorCreateInstance) {
    vector_ = VectorCreateInstance(this);
    if (vector_) AttachVectorEngine();
  }
  return vector_;
}

void TDIB::FreeVectorEngine() {
  if (vector_) vector_->Destroy();
  vector_ = nullptr;
}

void TDIB::AttachVectorEngine() {
  vector_->AttachPixels(ScanLine(0), width_, height_, static_cast<int>(stride_));
  SetClipRect(clip_);
  ResetVectorPath();
}

void TDIB::SetVectorClip(const TRect& rect) { vector_->SetClipBox(rect.Left, rect.Top, rect.Right, rect.Bottom); }

void TDIB::ResetVectorPath() {
  vector_->ResetTransform();
  vector_->Translate(originX_, originY_);
}

}  // namespace meshlo
