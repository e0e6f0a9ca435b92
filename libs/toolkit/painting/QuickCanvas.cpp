#include "toolkit/painting/QuickCanvas.h"

#include "window/Control.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickControlCanvasEx)

const TQuickPaintItem* TQuickPaintList::Find(const TControl* child) const {
  const TQuickControlCanvasEx* canvas = QuickCanvasOf(child);
  const bool listed = canvas && canvas->PaintIndex < Items.size() && Items[canvas->PaintIndex].Control == child;
  return listed ? &Items[canvas->PaintIndex] : nullptr;
}

void TQuickControlCanvasEx::Create(TControl* control) {
  Super::Create();
  Control = control;
}

void TQuickControlCanvasEx::Destroy() {
  EndPaint();
  Super::Destroy();
}

void TQuickControlCanvasEx::BeginPaint(TDIB& dib) {
  EndPaint();
  DIB = &dib;
}

void TQuickControlCanvasEx::EndPaint() {
  SetHandle(nullptr);
  clip_.reset();
  DIB = nullptr;
}

void TQuickControlCanvasEx::CreateHandle() {
  if (!DIB) return;
  const TRect& clip = DIB->ClipRect();
  clip_.reset(CreateRectRgnIndirect(clip));
  context_ = {};
  context_.Pixels = DIB->GetBits();
  context_.Width = clip.Right;
  context_.Height = clip.Bottom;
  context_.Stride = static_cast<std::int32_t>(DIB->Stride());
  context_.UpdateRegion = clip_.get();
  SetHandle(&context_);
}

TQuickControlCanvasEx* QuickCanvasOf(const TControl* control) {
  TCanvas* canvas = control ? control->Canvas : nullptr;
  return canvas && &canvas->ClassType() == &TQuickControlCanvasEx::Info ? static_cast<TQuickControlCanvasEx*>(canvas)
                                                                        : nullptr;
}

}  // namespace meshlo
