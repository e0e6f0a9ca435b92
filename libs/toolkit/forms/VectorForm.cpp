/*
 * Animates the frame and the activity of a form, and lays out its content inside the frame. Window
 * messages and SetHovered merely wake the timer; AnimationStep then moves the hover level, the
 * active level and the sweep, and unregisters itself when they have all arrived. A changed active
 * level is passed on to the title bar, the children and OnFocusFX. Separately, the frame margins
 * and the insets of the title bar determine where the children lie. Child forms add their own
 * activation within the parent.
 */
#include "toolkit/forms/VectorForm.h"

#include <algorithm>

#include "platform/Numbers.h"
#include "raster/SystemColors.h"
#include "toolkit/forms/NewCaption.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/UISettings.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TVectorForm)
MESHLO_DEFINE_CLASS(TChildVectorForm)
MESHLO_DEFINE_CLASS(TWPFrame)

namespace {

struct StyleMetrics {
  int Frame;    // width of the frame
  int Caption;  // distance from the frame to the title bar
};
// Indexed by TVectorFormStyle, so the order must match the enum. Lengths are for scale 1.
constexpr StyleMetrics Styles[] = {{0, 0}, {1, 2}, {4, 0}};

}  // namespace

void TVectorForm::CreateNew(TComponent* owner) {
  Super::CreateNew(owner);
  PixelsPerInch = 96;
  Touch = {};
  UpdateFrameColors();
}

void TVectorForm::Destroy() {
  UnregisterAnimation(Animate, this);
  Super::Destroy();
}

void TVectorForm::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_NCHITTEST:
      message.Result = HTCLIENT;  // the frame is a part of the client area
      return;
    case WM_NCACTIVATE: {
      // Handlers called by the inherited method may free the form, so `self` is checked before
      // members are used.
      const TControlWatch self(this);
      Super::Dispatch(message);
      if (!self) return;
      WakeAnimation();
      if (message.WParam && IsModal() && FancyAnimationsLevel >= 2) StartSweep();
      return;
    }
    case CM_ACTIVATE:
    case CM_DEACTIVATE: {
      const TControlWatch self(this);
      Super::Dispatch(message);
      if (self) WakeAnimation();
      return;
    }
    case CM_COLORCHANGED:
      UpdateFrameColors();
      return Super::Dispatch(message);
    case CM_SHOWINGCHANGED: {
      const TControlWatch self(this);
      Super::Dispatch(message);
      if (!self) return;
      if (Showing()) {
        if (FancyAnimationsLevel >= 3 && !(Options & wpNoBorderAnimOnShow) && !Maximized()) StartSweep();
        WakeAnimation();
      } else {
        UnregisterAnimation(Animate, this);
        // Hiding resets the levels without animation, so the next showing fades in from the
        // inactive look. sweep_ must be 1, because StartSweep ignores calls while a sweep is
        // unfinished.
        hoverLevel_ = activeLevel_ = 0;
        sweep_ = 1;
      }
      return ActiveLevelChanged();
    }
    default:
      return Super::Dispatch(message);
  }
}

void TVectorForm::ApplyStyleMetrics(TVectorFormStyle style) {
  const float scale = DispMetrics().Scale;
  const auto scaled = [&](int length) { return RoundToInt(length * scale); };
  // fsFlat at scale 2 gives a frame of 2 and a caption inset of 4. The style itself is not stored;
  // SetStyle does that.
  const int frame = scaled(Styles[style].Frame), caption = scaled(Styles[style].Caption);
  // The insets come before the margins, because FrameMarginsChanged reads them.
  captionInsets_[0] = {caption, caption};
  captionInsets_[1] = Options & wpNoMaximizedBorder ? TPoint() : TPoint{scaled(2), scaled(1)};
  UpdateFrameMargins({frame, frame, frame, frame}, {});
  MakeFixedSize();
}

void TVectorForm::FrameMarginsChanged() {
  const TRect& m = FrameMargins();
  const TPoint inset = CaptionBar ? captionInsets_[Maximized()] : TPoint();
  // Remembers how far the children have been moved, so that only the difference is applied below.
  // Going from no frame to fsFlat at scale 1 changes the offset from (0, 0) to (1, 3): 1 for the
  // frame, plus 2 above the title bar.
  const TPoint before = std::exchange(contentOffset_, {m.Left, m.Top + inset.Y});
  Padding.SetBounds(m.Left, m.Top, m.Right, m.Bottom);
  if (CaptionBar) {
    CaptionBar->AlignWithMargins = true;
    CaptionBar->Margins.SetBounds(inset.X, inset.Y, inset.X, 0);
  }
  ScrollChildren(this, contentOffset_.X - before.X, contentOffset_.Y - before.Y);
}

void TVectorForm::ChangeScale(int m, int d) {
  // contentOffset_ is scaled too; otherwise the next FrameMarginsChanged would compare offsets of
  // different scales and misplace the children.
  for (TPoint* scaled : {&captionInsets_[0], &captionInsets_[1], &contentOffset_}) *scaled = ScaledPoint(*scaled, m, d);
  Super::ChangeScale(m, d);
}

void TVectorForm::SetMaximized(bool value) {
  // Ends a running sweep at once.
  sweep_ = 1;
  Super::SetMaximized(value);
}

// --- Activity

void TVectorForm::UpdateFrameColors() {
  float h, l, s;
  ColorToHSL(RGBOf(Color()), h, l, s);
  // Both colors keep the hue of the form but get a fixed lightness and a minimum saturation, so a
  // dull form still has a vivid frame.
  frameLightColor_ = SwapRedBlueOpaque(HSLToColor(h, 0.7f, std::max(s, 0.9f)));
  frameAccentColor_ = HSLToColor(h, 0.8f, std::max(s, 0.8f)) | 0xFF000000;
}

TColor TVectorForm::GetBackgroundColor() {
  constexpr float inactiveBrightness = 4;
  const TColor32 color = RGBOf(Color());
  // The form is 4 steps brighter when inactive, 2 at a level of 0.5, and has its plain color when
  // active.
  return static_cast<TColor>(ColorAddBrightness(color, RoundToInt(inactiveBrightness * (1 - activeLevel_))));
}

void TVectorForm::SetHovered(bool value) {
  if (std::exchange(hovered_, value) == value) return;
  // A form being destroyed must not register again, or the timer would keep a pointer to it.
  if (FancyAnimationsLevel >= 2 && !IsDestroying()) WakeAnimation();
}

void TVectorForm::StartSweep() {
  // A running sweep is not restarted, and without an upper frame there is nothing to light up.
  if (sweep_ < 1 || FrameMargins().Top < 1) return;
  sweep_ = 0;
  WakeAnimation();
}

void TVectorForm::WakeAnimation() { RegisterAnimation(Animate, this); }

void TVectorForm::AnimationStep() {
  constexpr float sweepTime = 900;
  const float before = activeLevel_;
  // The level jumps to its target. `before` was read earlier, so the jump still counts as a change
  // below.
  if (Options & wpNoFocusAnim) activeLevel_ = HoldsActiveForm();
  const bool hoverDone = AnimateTowards(hovered_, hoverLevel_, 200, 300);
  const bool activeDone = AnimateTowards(HoldsActiveForm(), activeLevel_, 300, 600);
  sweep_ = std::min(1.f, sweep_ + static_cast<float>(GetAnimationFrameTime()) / sweepTime);
  // Unregisters before ActiveLevelChanged, whose handlers may wake the animation again or free the
  // form.
  if (hoverDone && activeDone && sweep_ == 1) UnregisterAnimation(Animate, this);
  // With an unchanged active level the background stays the same, so repainting the frame is
  // enough.
  if (activeLevel_ == before) return InvalidateFrame();
  ActiveLevelChanged();
}

void TVectorForm::InvalidateFrame() {
  const int line = DispMetrics().ThinLineWidth;
  const TRect& m = FrameMargins();
  // Upper and left strips are one thin line wide. A sizeable form with margins of 4 and a line of
  // 1 gets strips of 4 at the right and bottom.
  const int wide = IsSizeable() ? std::max({m.Bottom, m.Right, line}) : line;
  InvalidateRect({0, 0, Width(), line});
  InvalidateRect({0, line, line, Height() - wide});
  InvalidateRect({Width() - wide, line, Width(), Height() - wide});
  InvalidateRect({0, Height() - wide, Width(), Height()});
}

void TVectorForm::ActiveLevelChanged() {
  const TControlWatch self(this);
  Invalidate();
  if (CaptionBar) CaptionBar->SetActiveAmount(activeLevel_);
  TMessage color{CM_PARENTCOLORCHANGED, 0, 1, GetBackgroundColor(), 0};
  for (TControl* child : Children()) {
    // The message is reused, so the answer of the previous child must be cleared.
    color.Result = 0;
    child->WindowProc(color);
  }
  if (self) OnFocusFX(this);
}

// --- Gestures

void TVectorForm::DoGesture(const TGestureEventInfo& info, bool& handled) {
  const TDispMetrics& metrics = DispMetrics();
  if (info.GestureID == GesturePan) {
    const int x = info.Location.X, y = info.Location.Y;
    if (info.Flags & gfBegin) {
      // The corner zones resize, and the part between them moves the form. At a width of 240 each
      // zone is at most 80, so at least a third remains for moving.
      const int corner = std::min(metrics.ScaleTextFloor(96), Width() / 3);
      const TFormEdge edge = x < corner              ? TFormEdge::TopLeft
                             : x >= Width() - corner ? TFormEdge::TopRight
                                                     : TFormEdge::Move;
      BeginDrag(this, ssTouch, x, y, edge);
    } else {
      DragResize(this, 0, x, y);
    }
    if (info.Flags & gfEnd) EndDrag();
    handled = true;
  } else if (info.GestureID == GestureTwoFingerTap) {
    // Fingers far apart close the form; closer together, they maximize or restore it.
    if (info.Distance >= metrics.ScaleTextFloor(125)) {
      Close();
    } else if (CanBeMaximized()) {
      SetMaximized(!Maximized());
    }
    handled = true;
  }
}

void TChildVectorForm::CreateNew(TComponent* owner) {
  Super::CreateNew(owner);
  SetTabStop(true);
  Options |= wpNoFlickerSizing;
}

void TChildVectorForm::Dispatch(TMessage& message) {
  if (message.Msg == WM_SETFOCUS && Parent()) {
    const TControlWatch self(this);
    // Activation among sibling forms is handled here, before the inherited focus handling. The
    // others are deactivated first, and each step may free this form.
    DeactivateOtherChildForms(Parent(), this);
    if (self && !Active()) Activate();
    if (self) BringToFront();
    if (!self) return;
  }
  Super::Dispatch(message);
}

void TChildVectorForm::SetMaximized(bool value) {
  Super::SetMaximized(value);
  // Anchors on all four sides make a maximized form follow the size of its parent.
  if (Parent()) SetAnchors(value ? akLeft | akTop | akRight | akBottom : akLeft | akTop);
}

void TWPFrame::Create(TComponent* owner) {
  Super::Create(owner);
  ControlStyle |= csAcceptsControls;
  // Loaded last, so values from the definition replace those set during creation.
  LoadForm(*this, TWinControl::Info);
}

}  // namespace meshlo
