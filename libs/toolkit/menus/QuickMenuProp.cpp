/*
 * Derives the look of the menus, meaning fonts, colors and pixel measures, from a scale and a few
 * base colors. SetDefaults chooses the colors and calls ApplyDisplayScale, which sets up the fonts
 * and leaves their heights and all distances to SetScale. InitQuickMenus creates the shared
 * DefaultMenuProp and hooks FollowUISettings to changes of the settings, and DoneQuickMenus undoes
 * both.
 */
#include "toolkit/menus/QuickMenuProp.h"

#include <algorithm>

#include "platform/Numbers.h"
#include "toolkit/look/DispMetrics.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/menus/FadingMenuItem.h"

namespace meshlo {

TQuickMenuProp* DefaultMenuProp = nullptr;
bool MenuAnimationMode = false;
TRect DesktopMargins{1, 1, 1, 12};

TQuickMenuProp::TQuickMenuProp() {
  for (auto& font : fonts_) font.reset(New<TQuickFont>());
}

void TQuickMenuProp::Assign(const TQuickMenuProp& source) {
  // Copies the plain values only. The fonts are assigned one by one, so that each object keeps
  // font objects of its own.
  static_cast<TQuickMenuLook&>(*this) = source;
  for (std::size_t i = 0; i < fonts_.size(); ++i) fonts_[i]->AssignFont(*source.fonts_[i]);
}

void TQuickMenuProp::SetDefaults() {
  SetColors(0xC7C2B9, 0x756C5E);
  Alpha = 251;
  AlphaStep = 40;
  MinWidth = 0;
  TextMargin = 0;
  ApplyDisplayScale();
}

void TQuickMenuProp::ApplyDisplayScale() {
  TQuickFont& normal = Font(mfItem);
  normal.SetName(MenuDispMetrics->Scale >= 2 ? "P_NormalLight" : "P_Normal");
  // Copying the normal font has to come before the weights and slants, which it would otherwise
  // overwrite.
  for (const TMenuFont font : {mfDefault, mfTitle, mfShortCut}) Font(font).AssignFont(normal);
  Font(mfDefault).SetWeight(0.5f);
  Font(mfTitle).SetWeight(0.2f);
  Font(mfTitle).XSpacing = 0.5;
  Font(mfShortCut).SetItalic(0.75f);
  Font(mfShortCut).SetAspect(0.97f);
  Font(mfShortCut).SetWeight(0.25f);
  Font(mfGlyph).SetName("P_CVGlyphs");
  Font(mfSmallGlyph).SetName("P_CVGlyphs");
  SetScale(MenuDispMetrics->Scale);
}

void TQuickMenuProp::SetScale(float value) {
  constexpr float smallest = 9.f / 11;  // text of 9 pixels
  Scale = std::max(value, smallest);
  // Icons and most distances do not shrink below their size at scale 1, unlike the text: at scale
  // 0.5, the text gets 9 pixels and the icons keep 16.
  const float f = std::max(Scale, 1.f);
  const float text = Scale * 11;
  Font(mfItem).SetHeight(text);
  Font(mfDefault).SetHeight(text);
  // Shortcuts stop growing at 14 until that would be less than 80% of the text. Scale 1 gives 11,
  // scale 1.5 gives 14 instead of 16.5, and scale 2 gives 17.6 instead of 22.
  Font(mfShortCut).SetHeight(std::max(std::min(text, 14.f), text * 0.8f));
  Font(mfTitle).SetHeight(Scale * 9);
  Font(mfGlyph).SetHeight(f * 16);
  Font(mfSmallGlyph).SetHeight(f * 12);  // the icons fill three quarters of this height
  GutterWidth = ArrowWidth = RoundToInt(f * 16);
  // The row heights come from the fonts, whose heights must be set by now.
  RowHeight = Font(mfItem).RowHeight(1.25f);
  SeparatorRowHeight = Font(mfTitle).RowHeight(1.25f);
  const int padding = RoundToInt(Scale * 2);
  Padding = {padding, padding, padding, padding};
  // At least 2 pixels: scale 1 gives 1.4 and thus 2, scale 2 gives 2.8 and thus 3.
  BorderWidth = std::max(2, RoundToInt(f * 1.4f));
  ColumnGap = RoundToInt(f * 0.6f);
  TitleIndent = RoundToInt(f * 3);
  SeparatorThickness = std::max(1, RoundToInt(f * 0.45f));
  SeparatorTop = RoundToInt(f * 3);
  ShortcutGap = RoundToInt(f * 22);
  NarrowGutter = RoundToInt(f * 3);
  NarrowArrow = RoundToInt(f * 8);
  ImageWidth = 0;
  ImageGap = RoundToInt(f * 8);
}

namespace {

/// Returns a readable text color: brighter than a dark background, darker than a bright one.
TColor32 TextOn(TColor32 ground, int contrast) {
  return ReadableOn(ground, ColorAddBrightness(ground, ColorLuma(ground) < 128 ? contrast : -contrast));
}

/// Returns a text color that is much fainter than that of other text, but still readable.
TColor32 DisabledOn(TColor32 ground, TColor32 color) { return ReadableOn(ground, color, 2.5); }

}  // namespace

void TQuickMenuProp::SetColors(TColor32 background, TColor32 highlight, TShades shades) {
  // Normal text is black here, so callers that want a dark background have to set TextColor
  // afterwards, as SetColorScheme does.
  SetPalette(background, highlight, 0, TextOn(highlight, 136), shades);
}

void TQuickMenuProp::SetPalette(TColor32 background, TColor32 highlight, TColor32 text, TColor32 highlightText,
                                TShades shades) {
  BorderColor = ColorAddBrightness(background, -168);
  BackgroundColor = background;
  HighlightColor = highlight;
  TextColor = text;
  HighlightTextColor = highlightText;
  TintColor = BlendColors(highlight, background, 32);
  switch (shades) {
    case TShades::Soft:
      DisabledColor = DisabledOn(background, BlendColors(text, background, 58));
      SeparatorColor = 0;
      SeparatorTextColor = BlendColors(background, 0, 192);
      break;
    case TShades::FromHighlight:
      SeparatorColor = BlendColors(highlight, background, 110);
      // Builds on SeparatorColor, which must be set first.
      DisabledColor = DisabledOn(background, SeparatorColor);
      SeparatorTextColor = ReadableOn(SeparatorColor, ColorAddBrightness(SeparatorColor, 68));
      break;
    // The disabled and separator colors keep their values, although the background may have
    // changed.
    case TShades::Keep:
      break;
  }
}

void TQuickMenuProp::SetColorScheme(TColor32 base, TColor32 highlight) {
  const int luma = ColorLuma(base);
  // Aims at a background luma of 32, but darkens by 164 at most: luma 100 gives -68, luma 200
  // gives -164 instead of -168, and luma 10 gives +22, which brightens it.
  const int darker = std::max(32 - luma, -164);
  // Must come first, since it sets all colors. The lines below replace most of them and read the
  // new BackgroundColor and HighlightColor.
  SetColors(ColorAddBrightness(base, darker), highlight);
  BorderColor = ColorAddBrightness(base, 16 - luma);
  SeparatorColor = ColorAddBrightness(base, darker + 20);
  SeparatorTextColor = ReadableOn(SeparatorColor, ColorAddBrightness(base, darker + 112));
  TextColor = ReadableOn(BackgroundColor, ColorAddBrightness(base, 16));
  HighlightTextColor = TextOn(HighlightColor, 152);
  DisabledColor = DisabledOn(BackgroundColor, ColorAddBrightness(base, darker + 24));
  TintColor = ColorAddBrightness(BackgroundColor, 6);
  Padding = {};
  Alpha = 236;
}

void TQuickMenuProp::TintColors(TColor32 tint) {
  constexpr float amount = 0.3f;
  // Starts from the current colors, so repeated calls add up. The text colors are derived anew,
  // and earlier custom ones are lost.
  SetColors(ColorTintHSL(BackgroundColor, tint, amount), ColorTintHSL(HighlightColor, tint, amount));
}

void TQuickMenuProp::BlendTowards(int amount) {
  // Each text color moves towards the color it is drawn on, which makes the text fainter while the
  // backgrounds stay as they are.
  TextColor = BlendColors(TextColor, BackgroundColor, amount);
  DisabledColor = BlendColors(DisabledColor, BackgroundColor, amount);
  SeparatorTextColor = BlendColors(SeparatorTextColor, SeparatorColor, amount);
  HighlightTextColor = BlendColors(HighlightTextColor, HighlightColor, amount);
}

namespace {

void FollowUISettings() {
  MenuAnimationMode = MenuTransparency && FancyAnimationsLevel > 0;
  DefaultMenuProp->ApplyDisplayScale();
  // Has to follow ApplyDisplayScale, which sets the padding again through SetScale. Below level 3
  // the menus have none.
  if (FancyAnimationsLevel < 3) DefaultMenuProp->Padding = {};
}

}  // namespace

void InitQuickMenus() {
  if (DefaultMenuProp) return;
  DefaultMenuProp = new TQuickMenuProp;
  DefaultMenuProp->SetDefaults();
  FollowUISettings();
  // Hooked up only once DefaultMenuProp exists, because FollowUISettings uses it without a check.
  // DoneQuickMenus therefore unhooks it before deleting the object.
  OnUISettingsChanged = FollowUISettings;
}

void DoneQuickMenus() {
  EndMenuFade();
  OnUISettingsChanged = nullptr;
  delete std::exchange(DefaultMenuProp, nullptr);
}

}  // namespace meshlo
