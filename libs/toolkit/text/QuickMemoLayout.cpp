#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/Clock.h"
#include "platform/Numbers.h"
#include "raster/SystemColors.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/text/QuickMemo.h"
#include "window/WindowApi.h"

// Layout, hit testing and painting of the text editor.

namespace meshlo {
namespace {

constexpr double Endless = 0x1FFFFFFF;

/// Returns a star if the font has one, otherwise an asterisk.
char16_t PasswordCharacter() {
  const TQuickFont* face = FindFontFace("P_Normal");
  return face && FindText(face->FileName(), u"segoeui") != StringView::npos ? u'\u2605' : u'*';
}

}  // namespace

// --- Layout

String TQuickCustomMemo::GetDisplayText(bool decorated) {
  String text = text_.Text;
  if (Has(qmPassword)) {
    const char16_t mask = PasswordCharacter();
    std::ranges::replace_if(
        text, [](char16_t c) { return c > u' '; }, mask);
  } else if (decorated && Has(qmSingleLine) && Has(qmNumerical)) {
    double value = 0;
    const std::size_t point = text.find(u'.');
    if (point != String::npos && ParseFloat(text, value)) text.insert(point, 1, FainterText);
  }
  if (decorated) OnGetDisplayText(this, text);
  return text;
}

void TQuickCustomMemo::UpdateTextFlags() {
  constexpr std::uint32_t across[] = {0, TextRight, TextHCenter};
  textFlags_ = TextNoAccelerator | TextKeepInside | across[alignment_];
  if (Has(qmSingleLine)) textFlags_ |= TextVCenter;
  if (Wraps()) {
    textFlags_ |= Has(qmWordBreak) ? TextWordBreak : TextCharBreak;
    if (Has(qmFillWidth) && !CanEdit()) textFlags_ |= TextFillWidth | TextFillWords;
  }
  if (CanEdit()) textFlags_ |= TextFullAccess;
  FontChanged();
}

void TQuickCustomMemo::FontChanged() {
  TQuickFont& font = *QuickFont();
  // If the line height exceeds that of the font, the difference is divided equally above and below the text.
  double offset = (font.LineHeight() - double(font.RawLineHeight())) / 2;
  if (Has(qmAutoYOffset) && !Has(qmSingleLine)) offset -= (font.CenteredHeight() - double(font.RawLineHeight())) / 2;
  if (font.YSpacing != 1 || Has(qmAutoYOffset)) font.YOffset = std::floor(offset);
  Relayout();
}

void TQuickCustomMemo::UpdateScrollers() {
  Super::UpdateScrollers();
  if (TNumBar* bar = ScrollBar(VerticalAxis)) {
    bar->LineSize = lineHeight_;
    bar->PageSize = 8 * lineHeight_;
  }
  if (!layingOut_) Relayout();
}

TRectD TQuickCustomMemo::LayoutRect(bool besideBar) {
  const int bar = besideBar ? ScrollerSize(VerticalAxis) : 0, top = std::max(0, CaptionRect().Bottom);
  TRectD rect{double(marginX_), double(top + marginY_), double(Width() - marginX_ - bar), Endless};
  rect.Right = std::max(rect.Right, rect.Left + DispMetrics().ScaleFloor(32));
  if (!Wraps() && alignment_ == taLeftJustify) rect.Right = Endless;
  if (Has(qmSingleLine)) rect.Bottom = Height() - marginY_;
  return rect;
}

void TQuickCustomMemo::Relayout() {
  if (IsLoading() || IsDestroying() || layingOut_) return;
  const DeletionSafeDuring now(this, layingOut_, true);
  lineHeight_ = std::max(1, Has(qmSingleLine) ? Height() - 2 * marginY_ : QuickFont()->LineHeight());
  // With a final break, the index after the last character has a position, too.
  const String text = GetDisplayText(false) + u'\r';
  TRectD covered;
  int bottom = 0;
  for (const bool besideBar : {false, true}) {
    covered = layoutRect_ = LayoutRect(besideBar);
    positions_ = QuickFont()->LayoutTextPositions(text, covered, textFlags_ | TextReturnRect);
    bottom = RoundToInt(positions_.back().Top) + marginY_;
    if (!Wraps() || bottom <= Height()) break;
  }
  IndexLines(text);
  InvalidateView();
  SetScrollMax(HorizontalAxis, Wraps() ? -1 : marginX_ + RoundUpToInt(covered.Right));
  SetScrollMax(VerticalAxis, Has(qmSingleLine) ? -1 : bottom);
  UpdateScrollers();
}

void TQuickCustomMemo::IndexLines(StringView text) {
  lines_.clear();
  char16_t formats[2] = {};
  for (std::size_t i = 0; i < text.size(); ++i) {
    const float top = positions_[i].Top;
    if (lines_.empty() || top > lines_.back().Top)
      lines_.push_back({static_cast<int>(i), top, {formats[0], formats[1]}});
    const int kind = (text[i] >> 8) - 0xE4;
    if (kind == 0 || kind == 1) formats[kind] = text[i];
  }
}

const TQFCharPos& TQuickCustomMemo::CharPos(int index) const {
  static constexpr TQFCharPos nowhere;
  if (positions_.empty()) return nowhere;
  return positions_[std::min(static_cast<std::size_t>(std::max(index, 0)), positions_.size() - 1)];
}

int TQuickCustomMemo::LineAtHeight(double y) const {
  const auto below = std::ranges::upper_bound(lines_, y, {}, [](const TLine& line) { return double(line.Top); });
  return std::max(0, static_cast<int>(below - lines_.begin()) - 1);
}

int TQuickCustomMemo::CharIndexAtPoint(int x, int y) const {
  if (lines_.empty()) return 0;
  std::size_t line = 0;
  if (!Has(qmSingleLine)) {
    const double height = y + VPos();
    if (height < lines_.front().Top) return 0;
    if (height >= positions_.back().Top) return text_.Length();
    line = static_cast<std::size_t>(LineAtHeight(height));
  }
  const double across = x + HPos();
  const int first = lines_[line].First;
  int index = line + 1 < lines_.size() ? lines_[line + 1].First - 1 : text_.Length();
  while (index > first && (CharPos(index - 1).Left + CharPos(index - 1).Right) / 2 >= across) --index;
  return text_.NextCharacter(index - 1);
}

TRect TQuickCustomMemo::CaretRect(int index) const {
  const TQFCharPos& at = CharPos(index);
  const int left = RoundToInt(at.Left) - HPos(), top = Has(qmSingleLine) ? marginY_ : RoundToInt(at.Top) - VPos();
  return {left, top, left + std::max(DispMetrics().LineWidth, lineHeight_ / 20), top + lineHeight_};
}

// --- Painting

void TQuickCustomMemo::ScrollerChanged(TObject* sender) {
  Super::ScrollerChanged(sender);
  if (Has(qmVFadeOut)) InvalidateView();  // scrolling has moved faded pixels
}

void TQuickCustomMemo::PaintBackground() {
  Super::PaintBackground();
  TDIB& image = *QuickCanvas().DIB;
  const TRect clip = image.ClipRect();
  if (image.IntersectClipRect(GetViewRect())) {
    PaintSelection(image);
    PaintText(image);
    if (caretAlpha_ > 0 && CanEdit())
      image.FillRectAlpha(CaretRect(text_.Caret), QuickFont()->GetPixelColor(), caretAlpha_);
    if (Has(qmVFadeOut)) PaintFades(image);
  }
  image.SetClipRect(clip);
}

void TQuickCustomMemo::PaintSelection(TDIB& image) {
  const auto [start, end] = text_.Selection;
  if (start >= end) return;
  int alpha = static_cast<int>(selColor_ >> 24) + 1;
  if (!CanEdit()) {
    alpha = alpha * 2 / 3;
  } else if (!Focused()) {
    alpha /= 3;
  }
  const bool single = Has(qmSingleLine);
  const TRect clip = image.ClipRect();
  for (int i = single ? 0 : LineAtHeight(clip.Top + VPos()); i < static_cast<int>(lines_.size()); ++i) {
    const auto line = static_cast<std::size_t>(i);
    const int next = line + 1 < lines_.size() ? lines_[line + 1].First : text_.Length() + 1;
    const int from = std::max(start, lines_[line].First), to = std::min(end, next);
    const TRect caret = CaretRect(from);
    if (from >= end || caret.Top >= clip.Bottom) return;
    if (from >= to) continue;
    const double right = to < next ? CharPos(to).Left : CharPos(next - 1).Right;
    const int bottom = line + 1 < lines_.size() && !single ? CaretRect(next).Top : caret.Bottom;
    image.FillRectF({CharPos(from).Left - static_cast<float>(HPos()), static_cast<float>(caret.Top),
                     static_cast<float>(right - HPos()), static_cast<float>(bottom)},
                    selColor_ | 0xFF000000, alpha, 2);
  }
}

void TQuickCustomMemo::PaintText(TDIB& image) {
  if (lines_.empty()) return;
  String text = GetDisplayText(true);
  TRectD rect = layoutRect_;
  // Draw only the visible lines of a long text, and one more above and below, because letters can extend beyond their
  // line.
  if (!Has(qmSingleLine) && text.size() + 2 == positions_.size()) {
    const TRect clip = image.ClipRect();
    const auto first = static_cast<std::size_t>(LineAtHeight(clip.Top + VPos() - lineHeight_));
    const auto after = static_cast<std::size_t>(LineAtHeight(clip.Bottom + VPos() + lineHeight_)) + 1;
    const auto begin = static_cast<std::size_t>(lines_[first].First);
    const auto end = after < lines_.size() ? static_cast<std::size_t>(lines_[after].First) : text.size();
    String part;
    for (const char16_t format : lines_[first].Formats) {
      if (format) part += format;
    }
    text = part.append(text, begin, end - begin);
    rect.Top = lines_[first].Top;
  }
  rect = {rect.Left - HPos(), rect.Top - VPos(), rect.Right - HPos(), rect.Bottom - VPos()};
  image.DrawTextRectF(*QuickFont(), text, rect, textFlags_, QuickFont()->GetPixelColor());
}

void TQuickCustomMemo::PaintFades(TDIB& image) {
  const TRect view = GetViewRect();
  const TPixel ground = PixelOf(GetBackgroundColor());
  for (int i = 0; i < marginY_; ++i) {
    const int alpha = 256 - RoundToInt((i + 1) * 256.0 / (marginY_ + 1));
    image.FillRectAlpha({view.Left, view.Top + i, view.Right, view.Top + i + 1}, ground, alpha);
    image.FillRectAlpha({view.Left, view.Bottom - i - 1, view.Right, view.Bottom - i}, ground, alpha);
  }
}

// --- The caret

void TQuickCustomMemo::ScrollToCaret() {
  const TRect caret = CaretRect(text_.Caret);
  desiredX_ = CharPos(text_.Caret).Left;
  const int left = caret.Left + HPos(), top = caret.Top + VPos();
  ScrollRectIntoView(
      {left - marginX_, top - marginY_, left + lineHeight_ / 2 + marginX_, top + lineHeight_ + marginY_});
}

void TQuickCustomMemo::RestartBlink() {
  lastActivity_ = GetTickCount();
  InvalidateRect(CaretRect(text_.Caret));
}

void TQuickCustomMemo::BlinkStep() {
  const bool focused = Focused();
  int alpha = 0;
  if (focused) {
    // The caret fades in and out, with a pause at both ends. During input it stays at full strength.
    constexpr double period = 800;
    const double phase = (GetTickCount() - lastActivity_ - 100.0) / period;
    const double wave = std::cos(phase * 2 * std::numbers::pi), flat = 1 - std::pow(1 - std::abs(wave), 3);
    alpha = 16 * RoundToInt(16 * (0.5 + 0.5 * std::copysign(flat, wave)));
    ObjectSetPropRect(Handle(), ViewProp::TextCursor, CaretRect(text_.Caret));
  } else {
    UnregisterAnimation(AnimateCaret, this);
    InvalidateView();
  }
  if (std::exchange(caretAlpha_, alpha) != alpha) InvalidateRect(CaretRect(text_.Caret));
  // Keep scrolling while the mouse is held beyond an edge.
  if (!focused || mouseMode_ == MouseMode::None) return;
  const TPoint mouse = ScreenToClient(GetCursorPos());
  if (!GetViewRect().Contains(mouse)) SelectTo(CharIndexAtPoint(mouse.X, mouse.Y));
}

}  // namespace meshlo
