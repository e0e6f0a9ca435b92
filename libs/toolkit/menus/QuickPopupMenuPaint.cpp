#include <algorithm>
#include <cmath>

#include "platform/Numbers.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/menus/QuickPopupMenuWindow.h"

// Painting and animation of a menu window.

namespace meshlo {
namespace {

// Characters of the glyph font. Instead of a character, an item can have a number below NumberedGlyphs, which counts
// from ArrowGlyph.
constexpr char16_t ArrowGlyph = u'a', CheckGlyph = u'b', BoxGlyph = u'c', HandleGlyph = u'd', RingGlyph = u'j',
                   DotGlyph = u'l';
constexpr char16_t NumberedGlyphs = 12;
/// Opacities for items that can be checked: the empty box or ring, and the image of an unchecked item.
constexpr int Faint = 72, FaintImage = 112;

}  // namespace

/// An item that is being drawn.
struct TQuickPopupMenuWindow::TItemPaint {
  const TMenuInfo& Info;
  TMenuItem* Item;
  TRect Rect;
  int TextLeft, TextRight;  // inside the margins
  TPixel Color;
  bool Selected;
};

void TQuickPopupMenuWindow::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  const TRect all = GetLocalRect(this);
  image.FrameRectAlpha(all, SwapRedBlueOpaque(Prop.BorderColor), 256, Prop.BorderWidth);
  const TRect clip = image.ClipRect();
  if (const TRect inner = GetItemsRect(); image.IntersectClipRect(inner)) {
    const TRect visible = image.ClipRect();
    image.FillRectAlpha(inner, SwapRedBlueOpaque(Prop.BackgroundColor));
    int x = Prop.BorderWidth + Prop.Padding.Left - scrollOffset_;
    for (const TColumn& column : columns_) {
      if (x >= visible.Right) break;
      x += column.Width + column.Gap;
      if (column.Gap > 0) {
        const int band = x - column.Gap + Prop.Padding.Right;
        image.FillRectAlpha({band, inner.Top, x - Prop.Padding.Left, inner.Bottom},
                            SwapRedBlueOpaque(Prop.BorderColor));
      }
    }
    for (const TMenuInfo& info : infos_) {
      const TRect rect = info.Bounds.Moved(-scrollOffset_, 0);
      if (info.Item() && !info.Bounds.Empty() && !Intersection(rect, visible).Empty()) DrawItem(info, rect);
    }
  }
  image.SetClipRect(clip);
}

void TQuickPopupMenuWindow::DrawItem(const TMenuInfo& info, const TRect& rect) {
  TDIB& image = *QuickCanvas().DIB;
  const bool selected = info.Selectable() && selected_ >= 0 && &Entry(selected_) == &info;
  TColor32 text = Prop.TextColor, background = Prop.BackgroundColor;
  if (info.Kind == TSeparatorKind::Title) {
    text = Prop.SeparatorTextColor;
    background = Prop.SeparatorColor;
  } else if (!info.Item()->Enabled()) {
    text = Prop.DisabledColor;
  } else if (selected) {
    text = Prop.HighlightTextColor;
    background = Prop.HighlightColor;
    if (FancyAnimationsLevel >= 3) {
      const int amount = 176 + RoundToInt(info.HighlightShift * 80 / FullShift());
      background = BlendColors(background, Prop.BackgroundColor, amount);
    }
  }
  if (background != Prop.BackgroundColor) image.FillRectAlpha(rect, SwapRedBlueOpaque(background));

  const TItemPaint paint{
      info,    info.Item(), rect, rect.Left + TextLeftGap(), rect.Right - TextRightGap(), SwapRedBlueOpaque(text),
      selected};
  const TRect clip = image.ClipRect();
  if (image.IntersectClipRect(rect)) {
    if (paint.Item->OnAdvancedDrawItem || paint.Item->OnDrawItem) {
      DrawCustomItem(paint);
    } else if (info.Kind == TSeparatorKind::Title) {
      DrawTitle(paint);
    } else if (info.Kind == TSeparatorKind::Line) {
      const int top = rect.Top + Prop.SeparatorTop;
      image.FillRectAlpha({rect.Left, top, rect.Right, top + Prop.SeparatorThickness},
                          SwapRedBlueOpaque(Prop.SeparatorColor));
    } else {
      DrawItemText(paint);
    }
  }
  image.SetClipRect(clip);
  if (showGutter_) DrawGutter(paint);
  if (showArrows_ && paint.Item->Count() > 0) {
    TRectF arrow = ToRectF(rect);
    arrow.Left = static_cast<float>(paint.TextRight) - std::abs(info.ArrowPulse * 6 - 3) * Prop.Scale;
    DrawMenuGlyph(paint, mfGlyph, ArrowGlyph, arrow);
  }
}

void TQuickPopupMenuWindow::DrawCustomItem(const TItemPaint& paint) {
  constexpr std::uint16_t selected = 1, disabled = 4, isDefault = 32;
  LayoutWindow = this;
  const TRect rect{paint.TextLeft, paint.Rect.Top, paint.TextRight, paint.Rect.Bottom};
  TMenuItem* item = paint.Item;
  if (!item->OnAdvancedDrawItem) return item->OnDrawItem(item, Canvas, rect, paint.Selected);
  const int state =
      (paint.Selected ? selected : 0) | (item->Enabled() ? 0 : disabled) | (item->Default() ? isDefault : 0);
  item->OnAdvancedDrawItem(item, Canvas, rect, static_cast<std::uint16_t>(state));
}

void TQuickPopupMenuWindow::DrawItemText(const TItemPaint& paint) {
  TDIB& image = *QuickCanvas().DIB;
  // While the window opens, its items appear one after the other.
  const float place =
      4 * static_cast<float>(paint.Rect.Bottom) / std::max(static_cast<float>(Height()), Prop.Scale * 256);
  const float late = std::clamp(place * place * openFade_ * 0.4f, 0.f, 1.f);
  const double shift = paint.Info.HighlightShift - std::sqrt(late) * 5 * Prop.Scale;
  const float shown = (1 - late) * (1 - late);
  double left = paint.TextLeft + Prop.TextMargin;
  const double top = paint.Rect.Top, right = paint.TextRight, bottom = paint.Rect.Bottom;
  if (const char16_t glyph = CaptionGlyph(paint.Item); glyph != NoMenuGlyph) {
    TRectD area{left - Prop.ImageGap + shift, top, left + Prop.ImageWidth + shift, bottom};
    image.DrawTextRectF(Prop.Font(mfGlyph), {&glyph, 1}, area, TextHCenter | TextVCenter | TextNoAccelerator,
                        paint.Color, RoundToInt(shown * 226));
  }
  left += Prop.ImageWidth;
  TRectD caption{left + shift, top, right + shift, bottom};
  image.DrawTextRectF(Prop.Font(paint.Item->Default() ? mfDefault : mfItem), paint.Item->Caption(), caption,
                      TextVCenter | paint.Info.CaptionFormat(), paint.Color, RoundToInt(shown * CaptionAlpha));
  if (paint.Item->ShortCut()) {
    TRectD area{left, top, right - Prop.TextMargin, bottom};
    image.DrawTextRectF(Prop.Font(mfShortCut), ShortCutToText(paint.Item->ShortCut()), area,
                        TextRight | TextVCenter | TextNoAccelerator, paint.Color, 188);
  }
}

void TQuickPopupMenuWindow::DrawTitle(const TItemPaint& paint) {
  TDIB& image = *QuickCanvas().DIB;
  const StringView title = StringView(paint.Item->Caption()).substr(1);
  const TQuickMenuItemFlags flags = paint.Info.Flags;
  std::uint32_t format = TextVCenter;
  if (flags & qmfEndEllipsis) format |= TextEndEllipsis;
  if (flags & qmfStartEllipsis) format |= TextEndEllipsis | TextStartEllipsis;
  const bool aligned = Prop.TitleIndent < 0;
  const int left = aligned ? paint.TextLeft + Prop.TextMargin : paint.Rect.Left + Prop.TitleIndent;
  TRect rect{left, paint.Rect.Top, aligned ? paint.TextRight : paint.Rect.Right, paint.Rect.Bottom};
  image.DrawTextRect(Prop.Font(mfTitle), title, rect, format, paint.Color);
  if (CaptionGlyph(paint.Item) == NoMenuGlyph) return;
  const char16_t glyph = GutterGlyph(paint.Item);
  rect.Left += MeasureText(mfTitle, title) + Prop.ImageGap;
  image.DrawTextRect(Prop.Font(mfSmallGlyph), {&glyph, 1}, rect, TextVCenter | TextNoAccelerator, paint.Color);
}

void TQuickPopupMenuWindow::DrawGutter(const TItemPaint& paint) {
  const TMenuItem* item = paint.Item;
  if (paint.Info.Kind != TSeparatorKind::None) return;
  TRectF rect = ToRectF(paint.Rect);
  rect.Left -= 1;
  rect.Right = static_cast<float>(paint.TextLeft);
  const float shift = std::sqrt(openFade_) * 1.5f * Prop.Scale;
  rect.Left -= shift;
  rect.Right -= shift;

  const auto draw = [&](char16_t glyph, int alpha = 256) { DrawMenuGlyph(paint, mfGlyph, glyph, rect, alpha); };
  const char16_t glyph = GutterGlyph(item);
  if (paint.Info.Flags & qmfDraggable) return draw(HandleGlyph);
  const bool checkable = item->Checked() || item->AutoCheck;
  if (item->ImageIndex() >= 0 || (!checkable && glyph >= NumberedGlyphs && glyph != NoMenuGlyph)) {
    const bool off = item->AutoCheck && !item->Checked();
    return DrawMenuGlyph(paint, mfSmallGlyph, glyph, rect, off ? FaintImage : 256);
  }
  if (!checkable) return glyph == NoMenuGlyph ? void() : draw(static_cast<char16_t>(ArrowGlyph + glyph));
  if (item->Checked() && !item->RadioItem()) return draw(CheckGlyph);
  if (!item->Enabled()) return;
  draw(item->RadioItem() ? RingGlyph : BoxGlyph, Faint);
  if (item->Checked()) draw(DotGlyph);
}

void TQuickPopupMenuWindow::DrawMenuGlyph(const TItemPaint& paint, TMenuFont font, char16_t glyph, const TRectF& rect,
                                          int alpha) {
  TRectD area{rect.Left, rect.Top, rect.Right, rect.Bottom};
  QuickCanvas().DIB->DrawTextRectF(Prop.Font(font), {&glyph, 1}, area, TextHCenter | TextVCenter | TextNoAccelerator,
                                   paint.Color, alpha);
}

Owned<TDIBmp> TQuickPopupMenuWindow::RenderItemImage(int index) {
  const TRect rect = Entry(index).Bounds.Moved(-scrollOffset_, 0);
  Owned<TDIBmp> image(New<TDIBmp>());
  image->SetSize(rect.Width(), rect.Height(), 32);
  PaintQuickControlToDIB(this, *image, -rect.Left, -rect.Top);
  return image;
}

void TQuickPopupMenuWindow::InvalidateIndex(int index) {
  if (index < 0) return;
  InvalidateRect(Intersection(Entry(index).Bounds.Moved(-scrollOffset_, 0), GetItemsRect()));
}

// --- Animation

bool TQuickPopupMenuWindow::StartItemAnimation(int index) {
  if (index < 0 || FancyAnimationsLevel < 2) return false;
  if (std::ranges::find(moving_, index) == moving_.end()) moving_.push_back(index);
  RegisterAnimation(Animate, this);
  return true;
}

void TQuickPopupMenuWindow::PulseArrow(int index) {
  if (StartItemAnimation(index)) MutableEntry(index).ArrowPulse = 1;
}

void TQuickPopupMenuWindow::RestartHighlight(int index) {
  if (StartItemAnimation(index)) MutableEntry(index).HighlightShift = 0;
}

void TQuickPopupMenuWindow::SetTargetAlpha(int value) {
  targetAlpha_ = value;
  if (!MenuAnimationMode || !Visible()) alpha_ = static_cast<float>(value);
  SetAlphaBlendValue(static_cast<std::uint8_t>(RoundToInt(alpha_)));
  SetAlphaBlend(AlphaBlendValue() < 255);
  if (AlphaBlendValue() != value) RegisterAnimation(Animate, this);
}

/// Advances the animations of an item. Returns whether any of them is still running.
bool TQuickPopupMenuWindow::StepItem(TMenuInfo& info, bool selected) {
  constexpr float nearEnd = 1.f / 1024;
  const auto approach = [](float& value, float target, float decay) {
    value = (value - target) * decay + target;
    if (std::abs(value - target) < nearEnd) value = target;
    return value != target;
  };
  const bool arrow = approach(info.ArrowPulse, 0, AnimationDecay(750));
  const bool highlit = selected && info.Selectable();
  return approach(info.HighlightShift, highlit ? FullShift() : 0, AnimationDecay(highlit ? 750 : 300)) || arrow;
}

void TQuickPopupMenuWindow::AnimationStep() {
  std::erase_if(moving_, [this](int index) {
    const bool moves = StepItem(MutableEntry(index), index == selected_);
    InvalidateIndex(index);
    return !moves;
  });
  if (openFade_ > 0) {
    openFade_ *= AnimationDecay(200);
    if (openFade_ < 1.f / 256) openFade_ = 0;
    InvalidateRect(GetItemsRect());
  }
  if (AlphaBlendValue() != targetAlpha_) {
    // A window becomes translucent more slowly than it becomes opaque again.
    const auto target = static_cast<float>(targetAlpha_);
    alpha_ = (alpha_ - target) * AnimationDecay(target < alpha_ ? 1800 : 400) + target;
    SetAlphaBlendValue(static_cast<std::uint8_t>(RoundToInt(alpha_)));
    SetAlphaBlend(AlphaBlendValue() < 255);
  }
  if (moving_.empty() && openFade_ == 0 && AlphaBlendValue() == targetAlpha_) UnregisterAnimation(Animate, this);
}

}  // namespace meshlo
