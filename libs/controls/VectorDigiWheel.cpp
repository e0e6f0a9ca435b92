/*
 * Shows an integer in a small framed field and lets the user drag it, step it with arrows or type
 * it during a press. Stepping and typing go through ChangeValue, whose override also renews the
 * caption, so painting needs no number formatting. The mouse methods record whether the pointer is
 * over the arrows before they call the inherited code, because GetIncModeStep depends on that
 * record. PaintBackground draws the frame first, then the arrows, and last the text in the space
 * that they leave.
 */
#include "controls/VectorDigiWheel.h"

#include <cmath>
#include <numbers>

#include "platform/Numbers.h"
#include "raster/SystemColors.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TVectorDigiWheel)

void TVectorDigiWheel::Create(TComponent* owner) {
  Super::Create(owner);
  QuickFont();
  SetTransparent(true);
  constexpr TCursor stepUpOrDown = 209;
  SetCursor(stepUpOrDown);
  UpdateText();
}

void TVectorDigiWheel::Dispatch(TMessage& message) {
  const auto character = static_cast<char16_t>(LowWord(message.WParam));
  // The key codes of the digit row equal the characters 0 to 9, so the code can serve as a
  // character. Digits are taken only during a press; otherwise they go the inherited way.
  if (message.Msg == CM_DIALOGKEY && Pressed() && character >= u'0' && character <= u'9') {
    message.Result = 1;
    return TypeDigit(character);
  }
  Super::Dispatch(message);
}

void TVectorDigiWheel::Loaded() {
  Super::Loaded();
  // The arrows depend on this option: without it, GetIncModeStep returns just the inherited step.
  SetOptions(Options() | wwIncMode);
  UpdateText();
}

void TVectorDigiWheel::ChangeScale(int m, int d) {
  ArrowGutter = MulDiv(ArrowGutter, m, d);
  Super::ChangeScale(m, d);
}

// --- The value

void TVectorDigiWheel::SetNullValue(int value) {
  nullValue_ = value;
  UpdateText();
}

void TVectorDigiWheel::UpdateText() {
  String text = Value() == nullValue_ ? String(u"\u22EF") : ToUtf16(std::to_string(Value()));
  OnGetText(this, Value(), text);
  SetCaption(text);
  Invalidate();
}

void TVectorDigiWheel::ChangeValue(int value, bool notify) {
  const TControlWatch self(this);
  Super::ChangeValue(value, notify);
  if (self) UpdateText();
}

void TVectorDigiWheel::StepBy(int count) {
  if (count == 0) return;
  // Small counts still move the value: 3 / 8 is 0 and becomes 1, while -40 gives a step of -5.
  const int size = std::max(1, std::abs(count) / 8);
  ChangeValue(Value() + (count < 0 ? -size : size), true);
}

void TVectorDigiWheel::SetPressed(bool value) {
  if (value == Pressed() || Has(wwNoPress)) return;
  // Both a press and a release clear the digits, so a number consists of those typed during one
  // press.
  typed_.clear();
  Invalidate();
  Super::SetPressed(value);
}

void TVectorDigiWheel::TypeDigit(char16_t digit) {
  typed_ += digit;
  std::int64_t number = 0;
  // The number is built anew from all digits, so typing 1, 2, 8 sets 1, 12 and 128. The limit
  // applies after each digit, which keeps the 64-bit product from overflowing.
  for (const char16_t c : typed_) number = std::min<std::int64_t>(number * 10 + (c - u'0'), MaxInt);
  const TControlWatch self(this);
  ChangeValue(static_cast<int>(number), true);
  if (self) RestartDrag();
}

bool TVectorDigiWheel::IsOverArrows(int x) const {
  // Without arrows the column is empty and no x lies in it.
  const TRect column = GetArrowColumn();
  return x >= column.Left && x < column.Right;
}

void TVectorDigiWheel::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  overArrows_ = IsOverArrows(x);
  Super::MouseDown(button, shift, x, y);
}

void TVectorDigiWheel::MouseMove(TShiftState shift, int x, int y) {
  overArrows_ = IsOverArrows(x);
  Super::MouseMove(shift, x, y);
}

int TVectorDigiWheel::GetIncModeStep(int coordinate) {
  const int step = Super::GetIncModeStep(coordinate);
  // An inherited step takes precedence. Otherwise the upper half of the arrows' column counts up
  // and the lower half down.
  return step != 0 || !overArrows_ || !Has(wwIncMode) ? step : coordinate < Height() / 2 ? 1 : -1;
}

// --- Painting

TRect TVectorDigiWheel::GetArrowColumn() const {
  if (ArrowStyle == VDWA_None) return {};
  const int line = DispMetrics().LineWidth, left = TextAlign == ttaLeft ? line : Width() - line - ArrowGutter;
  return {left, line, left + ArrowGutter, Height() - line};
}

TColor32 TVectorDigiWheel::GetFaceColor() {
  const TColor32 color = RGBOf(Color());
  if (!Pressed()) return color;
  // The face moves away from the brightness of the text, so pressing the field raises the
  // contrast.
  const bool darkText = ColorLuma(RGBOf(QuickFont()->Color())) < ColorLuma(color);
  return ColorAddBrightness(color, darkText ? 20 : -16);
}

void TVectorDigiWheel::PaintFrame(TDIB& image, TColor32 face) {
  if (Style == VDWS_Transparent) return;
  TBtnFrameInfo info;
  info.Color = face;
  info.BackColor = RGBOf(GetParentBackgroundColor(this));
  info.DownAmount = Pressed() ? 1 : 0;
  info.Glow = Style == VDWS_Default ? FXLevel() : 0;
  info.Rect = {0, 0, float(Width()), float(Height())};
  info.Corners = Corners;
  info.Style = Style == VDWS_SoberOutline ? FS_SoberOutlineColor : FS_DigiWheel;
  info.BorderEx = BorderStyleEx;
  info.Metrics = &DispMetrics();
  PaintVectorFrame(info, image);
}

void TVectorDigiWheel::PaintArrows(TDIB& image, const TRect& column, TColor32 face) {
  constexpr double quarter = std::numbers::pi / 2;
  const double fx = FXLevel(), width = column.Width(), height = column.Height();
  const TPixel color = SwapRedBlueOpaque(ColorAddBrightness(face, -30 - RoundToInt(fx * 30)));
  const double x = (width - 1) / 2 + column.Left;
  // The arrows move apart while the wheel lights up.
  const double away = std::nearbyint(height / 3) - std::nearbyint(height * 0.15) * fx;
  const auto arrow = [&](double y, double angle) {
    if (ArrowStyle == VDWA_Hollow) {
      const double line = std::max(0.8, (fx * 0.4 + 0.6) * DispMetrics().LineWidthF);
      // A hollow arrow makes a quarter turn while fx goes from 0 to 1, and ends at the angle that
      // a filled one has throughout.
      DrawTriangleGlyph(image, color, TriangleOutline, float(x), float(y), float(width * 0.4), 1, float(line),
                        float(angle - quarter + fx * quarter));
    } else {
      DrawTriangleGlyph(image, color, 0, float(x), float(y), float(width * 0.6), 1, float(fx * 2 / 3), float(angle));
    }
  };
  // In a column 40 pixels high, the distance from the ends falls from 13 to 7 pixels as fx goes
  // from 0 to 1. The -1 makes the lower arrow mirror the upper one.
  arrow(column.Top + away, quarter);
  arrow(column.Bottom - 1 - away, 3 * quarter);
}

void TVectorDigiWheel::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  const TDispMetrics& metrics = DispMetrics();
  const TColor32 face = GetFaceColor();
  PaintFrame(image, face);

  TRectD text{0, 0, double(Width()), double(Height())};
  const int line = metrics.LineWidth;
  if (ArrowStyle == VDWA_None) {
    text.Left += metrics.ScaleFloor(3);
    text.Right -= metrics.ScaleFloor(3);
  } else {
    const TRect column = GetArrowColumn();
    if (TextAlign == ttaLeft) {
      text.Left = column.Right;
      text.Right -= line;
    } else {
      text.Left += line;
      text.Right = column.Left + (TextAlign == ttaCenter ? metrics.ScaleFloor(3) : 0);
    }
    PaintArrows(image, column, face);
  }
  // Both edges move by the same amount, so the text keeps its width. Text aligned to the right
  // moves left as the wheel lights up, the other kinds move right.
  double shift = FXLevel() * metrics.LineWidthF * 0.4;
  if (TextAlign == ttaRight) shift = -shift;
  shift += QuickFont()->ItalicSlant();
  text.Left += shift;
  text.Right += shift;

  // The handler replaces only the text or the dots, since the frame and the arrows are already
  // drawn.
  if (OnPaint) return OnPaint(this, text);
  const TPixel color = QuickFont()->GetPixelColor();
  if (Value() == nullValue_) {
    // The dots replace the caption, so a text from OnGetText doesn't appear for the null value. A
    // font height of 40 gives squares 2.2 wide at a pitch of 8, and the whole-number pitch makes
    // all three look alike.
    const double half = QuickFont()->Height() * 0.0275, pitch = std::nearbyint(half * 7);
    for (int i = 0; i < 3; ++i) {
      const double x = text.Right - half - 1.25 - i * pitch, y = (text.Top + text.Bottom) / 2;
      image.FillRectF({float(x - half), float(y - half), float(x + half), float(y + half)}, color, 148, 2);
    }
    return;
  }
  const std::uint32_t flags = TextNoAccelerator | TextMidEllipsis |
                              (VectorOptions & vdVCenterUpper ? TextVCenterCapitals : TextVCenter) |
                              (TextAlign == ttaRight    ? TextRight
                               : TextAlign == ttaCenter ? TextHCenter
                                                        : TextLeft);
  image.DrawTextRectF(*QuickFont(), Caption(), text, flags, color, CaptionAlpha);
}

}  // namespace meshlo
