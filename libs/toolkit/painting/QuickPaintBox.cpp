/*
 * Leaves the drawing to an event of the owner and tells the paint host how far it reaches beyond
 * the bounds. Style and scale both determine the border, so changes of either end in
 * UpdateBorderSize.
 */
#include "toolkit/painting/QuickPaintBox.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickPaintBox)

void TQuickPaintBox::Create(TComponent* owner) {
  Super::Create(owner);
  SetBounds(0, 0, 64, 64);
}

void TQuickPaintBox::ChangeScale(int m, int d) {
  const TControlWatch self(this);
  Super::ChangeScale(m, d);
  if (self) UpdateBorderSize();
}

void TQuickPaintBox::SetBorderStyle(TQuickBorderStyle value) {
  borderStyle_ = value;
  UpdateBorderSize();
}

void TQuickPaintBox::UpdateBorderSize() {
  const int size = DispMetrics().ThinLineWidth * BorderLineCount(borderStyle_);
  if (size == borderSize_) return;
  Invalidate();  // the area with the old border
  borderSize_ = size;
  InvalidateParentPaintList(this);
  InvalidateThroughHost(this);
}

TRect TQuickPaintBox::GetRepaintRect() { return Grown(GetLocalRect(this), borderSize_); }

TRect TQuickPaintBox::GetOpaqueRect() {
  const TRect inner = Super::GetOpaqueRect();
  // An empty rectangle must stay empty, since growing it would declare the border area opaque.
  return inner.Empty() ? inner : GetRepaintRect();
}

}  // namespace meshlo
