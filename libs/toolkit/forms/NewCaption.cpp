/*
 * Draws a title bar whose look follows one number, the active amount. The owner form, which finds
 * the bar through CaptionBar, passes this number to SetActiveAmount during its animation; changes
 * of style or colors go through UpdateColors, which sets it directly to 0 or 1. PaintBackground
 * then uses the mixed colors and the text position. Mouse and gesture input is turned into moves
 * and size changes of the owner.
 */
#include "toolkit/forms/NewCaption.h"

#include <cmath>

#include "bindings/abi/GlyphFont.h"
#include "platform/Numbers.h"
#include "raster/SystemColors.h"
#include "runtime/Scope.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TNewCaption)

void TNewCaption::Create(TComponent* owner) {
  Super::Create(owner);
  QuickFont();
  SetBounds(0, 0, Width(), 20);
  SetAlign(alTop);
  colors_[1] = SystemColor(2), colors_[0] = SystemColor(3);
  textColors_[1] = SystemColor(9), textColors_[0] = SystemColor(19);
  if (auto* form = dynamic_cast<TUnpaintedWPForm*>(owner)) {
    form->CaptionBar = this;
    SetCaption(form->Caption());
  }
  UpdateColors();
}

void TNewCaption::Destroy() {
  // Another title bar may have taken the place in the meantime; its registration must survive.
  if (auto* form = dynamic_cast<TUnpaintedWPForm*>(Owner()); form && form->CaptionBar == this) {
    form->CaptionBar = nullptr;
  }
  Super::Destroy();
}

void TNewCaption::Dispatch(TMessage& message) {
  Super::Dispatch(message);
  if (message.Msg == CM_TEXTCHANGED) Invalidate();
}

void TNewCaption::Loaded() {
  Super::Loaded();
  // Runs after the properties are loaded, so a font name from the form definition wins over this
  // default.
  if (QuickFont()->Name().empty()) QuickFont()->SetName("P_TitleBar");
  UpdateColors();
  Touch = {igPan | igTwoFingerTap, 0, toPressAndHold};
}

void TNewCaption::ChangeScale(int m, int d) {
  textLeft_ = MulDiv(textLeft_, m, d);
  textTop_ = MulDiv(textTop_, m, d);
  TextRightGap = MulDiv(TextRightGap, m, d);
  Super::ChangeScale(m, d);
}

void TNewCaption::SetStyle(TNewCaptionStyle value) {
  style_ = value;
  SetTransparent(value == CS_Sober);
  const auto* form = dynamic_cast<TCustomForm*>(Owner());
  // Takes the form's color at this moment and overwrites what SetColors has stored. Returning to
  // another style does not bring the old colors back.
  if (value == CS_Sober && form) colors_[0] = colors_[1] = form->Color();
  UpdateColors();
}

void TNewCaption::SetColors(TColor active, TColor inactive) {
  colors_[0] = inactive;
  colors_[1] = active;
  UpdateColors();
}

void TNewCaption::SetTextColors(TColor active, TColor inactive) {
  textColors_[0] = inactive;
  textColors_[1] = active;
  UpdateColors();
}

void TNewCaption::SetTextLeft(int value) {
  if (std::exchange(textLeft_, value) != value) Invalidate();
}

void TNewCaption::SetTextTop(int value) {
  if (std::exchange(textTop_, value) != value) Invalidate();
}

int TNewCaption::GetTextRight() {
  // Measures the full text, without the cut at TextRightGap and without the shift for an inactive
  // form.
  double width = 0, height = 0;
  QuickFont()->TextExtentF(Caption(), width, height, TextNoAccelerator);
  return textLeft_ + RoundToInt(width);
}

void TNewCaption::SetTextColor(TColor value) {
  const During quiet(QuickFont()->OnChange, TNotifyEvent());  // a new color must not clear ParentFont
  QuickFont()->SetColor(value);
}

void TNewCaption::UpdateColors() {
  // This style shows inactivity by opacity, so its text keeps the active color.
  if (style_ == CS_Sober) return SetTextColor(ColorToRGB(textColors_[1]));
  auto* form = dynamic_cast<TCustomForm*>(Owner());
  // Jumps to the final state, even in the middle of a transition. Without an owner form, the bar
  // counts as inactive.
  SetActiveAmount(form && form->Active());
}

void TNewCaption::SetActiveAmount(float value) {
  activeAmount_ = value;
  if (style_ == CS_Sober) {
    // Opacity runs from 128 for an inactive form to 256 for an active one; an amount of 0.5 gives
    // 192.
    SetControlOpacity(this, RoundToInt(std::abs(value) * 128) + 128);
    // Without text animation, the drawn content does not depend on the amount, so no repaint is
    // requested here.
    if (Options & NC_NoTextAnim) return;
  } else {
    const int t = RoundToInt(value * 256);
    // `t` is the weight of the active color: 0 gives pair[0], 256 gives pair[1].
    const auto mix = [t](const TColor(&pair)[2]) {
      return static_cast<TColor>(BlendColors(RGBOf(pair[1]), RGBOf(pair[0]), t));
    };
    if (style_ == CS_Normal) SetColor(mix(colors_));
    SetTextColor(mix(textColors_));
  }
  Invalidate();
}

void TNewCaption::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  if (style_ != CS_OwnerDraw) {
    const bool filled = style_ == CS_Normal;
    if (filled) image.FillRectAlpha(image.ClipRect(), PixelOf(Color()));
    // A filled bar gets an odd lower edge: a height of 20 with textTop_ 0 gives 21. This moves the
    // centered text by half a pixel.
    const int bottom = filled ? (Height() + textTop_) | 1 : Height() + textTop_;
    TRectD rect{double(textLeft_), double(textTop_), double(Width() - TextRightGap), double(bottom)};
    if (!filled && !(Options & NC_NoTextAnim)) {
      // The text of an inactive form is shifted slightly to the left.
      const double shift = (activeAmount_ - 1) * QuickFont()->Height() * (3 / 22.0);
      rect.Left += shift;
      rect.Right += shift;
    }
    constexpr std::uint32_t flags = TextVCenter | TextEndEllipsis | TextNoAccelerator;
    image.DrawTextRectF(*QuickFont(), Caption(), rect, flags, QuickFont()->GetPixelColor(), CaptionAlpha);
  }
  OnPaint(this);
}

void TNewCaption::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  auto* form = dynamic_cast<TCustomWPForm*>(Owner());
  // The second press of a double click starts no drag, as DblClick may change the size of the
  // form.
  if (EasyMove && form && button == mbLeft && !(shift & ssDouble)) form->BeginDrag(this, shift, x, y);
  grabbed_ = {x, y};
  moves_ = false;
  Super::MouseDown(button, shift, x, y);
}

void TNewCaption::MouseMove(TShiftState shift, int x, int y) {
  auto* form = dynamic_cast<TCustomForm*>(Owner());
  // Forms that draw their own frame move themselves.
  if (EasyMove && form && !form->ClassType().Is(TCustomWPForm::Info) && (shift & ssLeft) && MouseCapture() &&
      form->WindowState() == wsNormal) {
    const int dx = x - grabbed_.X, dy = y - grabbed_.Y;
    // The bar moves along with the form, so dx and dy are what is still missing, not the whole
    // way. moves_ is updated after this line: the event that reaches the threshold does not move
    // the form yet, but the next one does. This keeps a shaky click from moving it.
    if (moves_) form->SetBounds(form->Left() + dx, form->Top() + dy, form->Width(), form->Height());
    moves_ |= std::max(std::abs(dx), std::abs(dy)) >= ScaledTwoPixels;
  }
  Super::MouseMove(shift, x, y);
}

void TNewCaption::DblClick() {
  auto* form = dynamic_cast<TUnpaintedWPForm*>(Owner());
  if (form && !(Options & NC_NoDblClickMaximize) && form->CanBeMaximized()) form->SetMaximized(!form->Maximized());
  Super::DblClick();
}

void TNewCaption::DoGesture(const TGestureEventInfo& info, bool& handled) {
  // The form decides what a gesture does; TVectorForm handles the pan and the two-finger tap
  // enabled in Loaded.
  if (auto* form = dynamic_cast<TCustomForm*>(Owner())) ForwardGestureEvent(form, this, info, handled);
}

}  // namespace meshlo
