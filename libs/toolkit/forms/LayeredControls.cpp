/*
 * Draws an image in memory and shows it through a helper window of the same size. Redraw runs
 * Paint and then Present; the version with effects distorts the painted layer in between. The
 * timer calls RenderFrame, which there just advances fadePos_, so a new state becomes visible with
 * the next Redraw. Once the image has faded out, RequestClose queues the release of the control.
 */
#include "toolkit/forms/LayeredControls.h"

#include <algorithm>
#include <cmath>

#include "bindings/abi/SignalTypes.h"
#include "platform/Numbers.h"
#include "runtime/MainQueue.h"
#include "toolkit/forms/WPForm.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TLightweightLayeredControl)
MESHLO_DEFINE_CLASS(TThreadedLayeredControl)
MESHLO_DEFINE_CLASS(TThreadedLayeredControlEx)

/// The window that shows a layer.
class TLayerHelperForm : public TCustomWPForm {
  MESHLO_CLASS(TLayerHelperForm, TCustomWPForm)
 public:
  TDIB* Layer = nullptr;  // borrowed

  void CreateNew(TComponent* owner) override {
    Super::CreateNew(owner);
    SetFormStyle(fsStayOnTop);
    SetIgnoreMouseEvents(true);
    SetAlphaBlend(true);
    ActivatesWhenShown = false;
  }
  void ClampPosition(int&, int&, int, int) override {}  // the window may leave the screen
  void PaintBackground() override { Layer->DrawDIB(*QuickCanvas().DIB, 0, 0, Layer->BoundsRect()); }

 protected:
  void CreateWnd() override {
    Super::CreateWnd();
    MakeTransparent();
  }
};
MESHLO_DEFINE_CLASS(TLayerHelperForm)

void TLightweightLayeredControl::Create(TComponent* owner) {
  Super::Create(owner);
  // The layer must exist before the form borrows it and before SetBoundsRect resizes it. Later
  // size changes keep the same TDIB object, so the borrowed pointer stays valid.
  layer_ = TDIB::CreateDIB(1, 1);
  form_ = NewBy<TLayerHelperForm>(&TLayerHelperForm::CreateNew, this);
  form_->Layer = layer_.get();
  SetBoundsRect({0, 0, 16, 16});
}

void TLightweightLayeredControl::Destroy() {
  // Drops a release that Close has queued, which would otherwise run on a destroyed control.
  MainQueue::Remove(this);
  Super::Destroy();
}

void TLightweightLayeredControl::SetBoundsRect(const TRect& rect) {
  bounds_ = {rect.Left, rect.Top, std::max(rect.Right, rect.Left + 1), std::max(rect.Bottom, rect.Top + 1)};
  layer_->SetSize(bounds_.Width(), bounds_.Height(), 32);
}

void TLightweightLayeredControl::MoveToCursor(TPoint offset) {
  if (Alpha > 0) {
    const TPoint at = GetCursorPos();
    SetBoundsRect(bounds_.Moved(at.X + offset.X - bounds_.Left, at.Y + offset.Y - bounds_.Top));
  }
  Redraw();
}

void TLightweightLayeredControl::StartRendering() {
  shown_ = true;
  // Drawn before Show, so that the window does not appear with an outdated layer. Present sets
  // opacity and bounds even while the window is hidden.
  Redraw();
  form_->Show();
}

void TLightweightLayeredControl::Redraw() {
  Paint();
  Present();
}

void TLightweightLayeredControl::Present() {
  form_->SetAlphaBlendValue(static_cast<std::uint8_t>(std::clamp(Alpha, 0, 255)));
  form_->SetBoundsRect(bounds_);
  if (!form_->Showing()) return;
  form_->BringToFront();
  form_->Repaint();
}

void TLightweightLayeredControl::Close() {
  // Repeated calls queue a single Free. It is deferred because the caller may be a method of this
  // control, such as AdvanceFade.
  if (!std::exchange(closing_, true)) MainQueue::Queue([this] { Free(); }, this);
}

void TLightweightLayeredControl::DrawIntoQuad(TDIB& image, const TQuad& corners, int interpolation) {
  const TRect from = image.BoundsRect(), to = layer_->BoundsRect();
  const double width = from.Right, height = from.Bottom;
  // The layer is cleared first, so `image` must not be the layer itself. Corners run clockwise
  // from the top left.
  layer_->FillRectAlpha(to, 0);
  image.WarpPerspectiveQuad(*layer_, from, to, {{{0, 0}, {width, 0}, {width, height}, {0, height}}}, corners,
                            interpolation);
}

void TThreadedLayeredControl::Destroy() {
  RemoveAnimationsOf(this);
  Super::Destroy();
}

void TThreadedLayeredControl::StartRendering() {
  RegisterAnimation(Animate, this);
  Super::StartRendering();
}

// --- Appearing and disappearing

void TThreadedLayeredControlEx::SetVisible_Anim(bool value) {
  constexpr float appearing = -0.005f, disappearing = 0.0025f;
  if (!Shown()) {
    // Before the first showing, the effect starts at the opposite end: true gives 1, which is
    // invisible. This branch skips the comparison because visible_ is initially true, and a call
    // with true must still start the effect. Later calls keep fadePos_: hiding at 0.5 takes 200 ms
    // instead of 400.
    fadePos_ = value;
  } else if (value == visible_) {
    return;
  }
  visible_ = value;
  fadeStep_ = (value ? appearing : disappearing) * FadeSpeed;
}

void TThreadedLayeredControlEx::AdvanceFade(double milliseconds) {
  if (fadeStep_ == 0) return;
  // At least 1 ms is counted, so a frame time of 0 still makes progress.
  fadePos_ = std::clamp(fadePos_ + static_cast<float>(std::max(1.0, milliseconds)) * fadeStep_, 0.f, 1.f);
  if (fadePos_ > 0 && fadePos_ < 1) return;
  // If RequestClose refuses, fadeStep_ stays set and the clamped position remains 1, which leads
  // to the next request.
  if (visible_ || RequestClose()) fadeStep_ = 0;
}

bool TThreadedLayeredControlEx::RequestClose() {
  Close();
  return true;
}

void TThreadedLayeredControlEx::Redraw() {
  Paint();
  if (fadePos_ > 0) DrawFaded();
  Present();
}

void TThreadedLayeredControlEx::DrawFaded() {
  TDIB& layer = Layer();
  const TRect all = layer.BoundsRect();
  if (AnimStyle == TLayerEffect::Fade) return layer.MultiplyRect(all, 1 - fadePos_);

  // The margin gives the blur room beyond the edges of the layer. At fadePos_ 0.5, blur is 9 and
  // margin 5; at 1, they are 18 and 10, and the even size makes `left` -9.5.
  const int blur = RoundToInt(fadePos_ * 50 / 3) + 1, margin = blur / 2 + 1;
  const auto sharp = TDIB::CreateDIB(all.Right + 2 * margin, all.Bottom + 2 * margin);
  const auto soft = TDIB::CreateDIB(sharp->GetWidth(), sharp->GetHeight());
  layer.DrawDIB(*sharp, margin, margin, all);
  soft->BoxFilterFrom(*sharp, 0, 0, soft->BoundsRect(), {blur, blur}, ippBorderConst);
  // A blur of even size shifts the image by half a pixel.
  const double left = blur % 2 ? -margin : 0.5 - margin;
  DrawIntoQuad(*soft, FadedCorners({left, left, left + soft->GetWidth(), left + soft->GetHeight()}), IPPI_INTER_LINEAR);

  // ZoomSteep falls to about 0.04 at half way. The other curve starts at 1.5, so the image stays
  // opaque until fadePos_ is about 0.16; it passes 0.5 at 0.4 and ends near 0.
  const float opacity = AnimStyle == TLayerEffect::ZoomSteep ? (std::pow(501.f, 1 - fadePos_) - 1) / 500
                                                             : (std::pow(2.5f, 1 - 2.5f * fadePos_) - 1) * 2 / 3 + 0.5f;
  if (opacity < 1) layer.MultiplyRect(all, std::max(0.f, opacity));
}

/// Returns where the effect puts the corners of an image, which is larger than the layer. `r` is its normal place.
TQuad TThreadedLayeredControlEx::FadedCorners(const TRectD& r) const {
  // Grows from 0 to about 0.316, so a zoom ends at a scale of about 0.84.
  const double shrink = std::pow(3, fadePos_ / 4) - 1;
  if (AnimStyle == TLayerEffect::Zoom || AnimStyle == TLayerEffect::ZoomSteep) {
    const double scale = 1 - shrink / 2;
    const double x = Bounds().Width() / 2.0 + ZoomAnchor.X, y = Bounds().Height() / 2.0 + ZoomAnchor.Y;
    const auto at = [&](double px, double py) { return TPointD{x + (px - x) * scale, y + (py - y) * scale}; };
    return {at(r.Left, r.Top), at(r.Right, r.Top), at(r.Right, r.Bottom), at(r.Left, r.Bottom)};
  }
  // At the end, `near` is about 0.08 and `far` 0.18. Each side is cut by that fraction, so TiltTop
  // leaves about 64% of the upper edge and 84% of the lower one.
  const double width = r.Right - r.Left, height = r.Bottom - r.Top, near = shrink / 4, far = 2.25 * near;
  const double top = AnimStyle == TLayerEffect::TiltTop ? far : near;
  const double bottom = AnimStyle == TLayerEffect::TiltBottom ? far : near;
  return {{{r.Left + width * top, r.Top + height * top},
           {r.Right - width * top, r.Top + height * top},
           {r.Right - width * bottom, r.Bottom - height * bottom},
           {r.Left + width * bottom, r.Bottom - height * bottom}}};
}

}  // namespace meshlo
