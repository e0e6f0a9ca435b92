#include "controls/DragThumb.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "bindings/abi/SignalTypes.h"
#include "platform/Numbers.h"
#include "toolkit/look/DispMetrics.h"
#include "toolkit/look/UISettings.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TDragThumbForm)

namespace {

/// Moves the value one animation frame closer to the target. After `time` milliseconds, 1 % of the distance is left.
float Towards(float target, float value, float time) { return target + (value - target) * AnimationDecay(time); }

}  // namespace

void TDragThumbForm::ShowDIB(TDIB& picture, TPoint at, bool keepSize) {
  image_ = TDIB::CreateCopy(picture);
  image_->SetBitDepth(32);
  image_->ResizeCanvas({1, 1, 1, 1}, 0, 0);  // for soft edges when the picture is rotated
  width_ = image_->GetWidth();
  height_ = image_->GetHeight();
  if (!keepSize) {
    const TDispMetrics& metrics = *DefaultDispMetrics;
    targetScale_ =
        static_cast<float>(std::min({1.0, metrics.ScaleFloat(280) / width_, metrics.ScaleFloat(140) / height_}));
    FadeSpeed = 0.75f;
    AnimStyle = TLayerEffect::TiltBottom;
    SetVisible_Anim(true);
  }
  center_ = target_ = {at.X + width_ / 2, at.Y + height_ / 2};
  constexpr double lag = 352;  // milliseconds by which the thumbnail lags behind the pointer
  SmoothingInit(glide_, SmoothingThreePoles, lag / GetAnimationInterval(), 0);
  SmoothingReset(glideX_, center_.X);
  SmoothingReset(glideY_, center_.Y);
  Place();
  StartRendering();
}

void TDragThumbForm::HideThumb(bool dropped) {
  if (!Visible_Anim()) return;
  FadeSpeed = 1;
  AnimStyle = dropped ? TLayerEffect::TiltBottom : TLayerEffect::TiltTop;
  SetVisible_Anim(false);
  target_.Y += DefaultDispMetrics->ScaleFloor(dropped ? -36 : 48);
}

void TDragThumbForm::RenderFrame() {
  Super::RenderFrame();
  Follow();
  Place();
  Redraw();
}

void TDragThumbForm::Follow() {
  if (Visible_Anim()) {
    // The thumbnail is below the pointer, with a quarter of its width to the left of the pointer. At full size it is
    // aligned with whole pixels.
    const TPoint pointer = GetCursorPos();
    target_ = {pointer.X + scale_ * width_ / 4 - std::fmod(0.75 * width_, 1),
               pointer.Y + DefaultDispMetrics->ScaleFloor(40) + scale_ * height_ / 2};
  }
  opacity_ = Towards(NoDrop ? 72 : 232, opacity_, 720);
  Alpha = RoundToInt(opacity_);
  scale_ = Towards(targetScale_, scale_, 1600);
  for (int i = GetElapsedAnimationFrames(); i > 0; --i) {
    center_ = {SmoothingTick(glide_, glideX_, target_.X), SmoothingTick(glide_, glideY_, target_.Y)};
  }
  // Tilt the picture backwards while it is pulled along.
  constexpr double maxAngle = 0.4 * std::numbers::pi;
  const double lean = std::clamp((center_.X - target_.X) * std::numbers::pi / 1024, -maxAngle, maxAngle);
  angle_ = Towards(FancyAnimationsLevel > 1 ? static_cast<float>(lean) : 0, angle_, 288);
}

void TDragThumbForm::Place() {
  const double x = scale_ * width_ / 2, y = scale_ * height_ / 2;
  constexpr float straight = 0.004f;  // ignore smaller angles: they only make steps in straight lines
  float s, c;
  SinCosSingle(std::abs(angle_) < straight ? 0 : angle_, s, c);
  const auto turned = [&](double dx, double dy) {
    return TPointD{center_.X + dx * c + dy * s, center_.Y + dy * c - dx * s};
  };
  corners_ = {turned(-x, -y), turned(x, -y), turned(x, y), turned(-x, y)};
  const auto [left, right] = std::ranges::minmax(corners_, {}, &TPointD::X);
  const auto [top, bottom] = std::ranges::minmax(corners_, {}, &TPointD::Y);
  SetBoundsRect({RoundToInt(left.X), RoundToInt(top.Y), RoundToInt(right.X), RoundToInt(bottom.Y)});
  for (TPointD& corner : corners_) corner = {corner.X - Bounds().Left, corner.Y - Bounds().Top};
}

void TDragThumbForm::Paint() {
  if (scale_ < 0.6f * detail_) {
    image_->ScaleImageUniform(0, 0.5);
    detail_ /= 2;
  }
  DrawIntoQuad(*image_, corners_, scale_ < 0.9f ? IPPI_INTER_CUBIC : IPPI_INTER_LINEAR);
}

}  // namespace meshlo
