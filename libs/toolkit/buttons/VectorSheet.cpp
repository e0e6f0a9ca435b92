/*
 * Plays the slide from a single signed value, slide_, which starts at the given direction and
 * shrinks to 0 with the timer. Appear prepares the image and registers the timer, SlideStep moves
 * children and image, and EndSlide undoes everything. oldPage_ also serves as the flag for a
 * running slide, so EndSlide may be called at any time.
 */
#include <cmath>

#include "platform/Numbers.h"
#include "toolkit/buttons/SheetSelector.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/UISettings.h"

// The transition between pages: the new content slides in from its side. On top of it, an image of the old page slides
// towards the other side and fades.

namespace meshlo {

MESHLO_DEFINE_CLASS(TVectorSheet)

void TVectorSheet::Destroy() {
  EndSlide();
  Super::Destroy();
}

void TVectorSheet::Dispatch(TMessage& message) {
  const TControlWatch self(this);
  Super::Dispatch(message);
  if (!self || message.Msg != CM_SHOWINGCHANGED) return;
  if (!Showing()) EndSlide();
  OnVisibleChanged(this);
}

void TVectorSheet::Appear(TQuickWinControl* previous, int direction) {
  const bool slides =
      previous && (Selector()->Options() & tsFadeAnim) && FancyAnimationsLevel >= 2 && !IsQuickControlHidden(previous);
  if (slides) {
    oldPage_ = TDIB::CreateDIB(previous->Width(), previous->Height());
    PaintHostToDIB(previous, *oldPage_, 0, 0);
    slide_ = static_cast<float>(direction);
    SetQuickOption(qoPaintOverChildren, true);
  }
  Super::Appear(previous, direction);
  if (slides) RegisterAnimation(Animate, this, true);
}

void TVectorSheet::SlideStep() {
  constexpr float duration = 150;
  const float step = static_cast<float>(GetAnimationFrameTime()) / duration;
  // A frame of 15 ms gives a step of 0.1. A remainder no larger than the step ends the slide, so
  // slide_ cannot cross 0 and swing back.
  if (std::abs(slide_) <= step) return EndSlide();
  slide_ -= std::copysign(step, slide_);
  SlideTo(RoundToInt(DispMetrics().ScaleFloat(12) * slide_));
  Invalidate();
}

void TVectorSheet::EndSlide() {
  if (!oldPage_) return;
  UnregisterAnimation(Animate, this);
  oldPage_.reset();
  SlideTo(0);
  SetQuickOption(qoPaintOverChildren, false);
  Invalidate();
}

void TVectorSheet::SlideTo(int offset) {
  // The children move by the difference between two rounded offsets, so rounding errors do not add
  // up and offset 0 restores their places.
  const int old = std::exchange(offset_, offset);
  ScrollChildren(this, offset - old, 0);
}

/// Moves the client area, so that aligned children slide, too.
void TVectorSheet::AdjustClientRect(TRect& rect) {
  Super::AdjustClientRect(rect);
  rect = rect.Moved(offset_, 0);
}

void TVectorSheet::PaintBackground() {
  if (!QuickCanvas().PaintsOverChildren) return Super::PaintBackground();
  if (!oldPage_) return;
  TDIB& image = *QuickCanvas().DIB;
  const TRect clip = image.ClipRect();
  if (image.IntersectClipRect(GetLocalRect(this))) {
    // At scale 1 with slide_ at 0.5, the children are at +6 pixels and the old image at -6, with a
    // strength of 64 out of 256.
    const int way = RoundToInt(DispMetrics().ScaleFloat(12) * (slide_ - std::copysign(1.f, slide_)));
    oldPage_->DrawDIBAlpha(image, way, 0, oldPage_->BoundsRect(), -RoundToInt(slide_ * slide_ * 256));
  }
  image.SetClipRect(clip);
}

}  // namespace meshlo
