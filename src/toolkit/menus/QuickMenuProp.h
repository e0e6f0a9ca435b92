#pragma once

#include <array>

#include "raster/Color.h"
#include "raster/QuickFont.h"
#include "raster/Types.h"

namespace meshlo {

/// The colours and lengths of a menu window. Colours have red in the low byte, lengths are pixels of the display.
struct TQuickMenuLook {
  TColor32 BorderColor = 0;  // also of the bands between columns
  TColor32 BackgroundColor = 0;
  TColor32 TextColor = 0;
  TColor32 HighlightColor = 0;  // behind the selected item
  TColor32 HighlightTextColor = 0;
  TColor32 DisabledColor = 0;
  TColor32 SeparatorColor = 0;  // also behind titles
  TColor32 SeparatorTextColor = 0;
  TColor32 TintColor = 0;  // the background with a hint of the highlight
  int Alpha = 255;         // of the window, as far as menus are translucent
  int AlphaStep = 0;       // what each window below the one under the mouse loses
  bool OpenLeft = false;   // sub-menus open to the left

  float Scale = 1;
  TRect Padding;  // inside the border
  int MinWidth = 0;
  int RowHeight = 0;
  int TextMargin = 0;  // on both sides of a text
  int BorderWidth = 0;
  int ColumnGap = 0;
  int GutterWidth = 0, NarrowGutter = 0;  // left of the texts, with checks and without
  int ArrowWidth = 0, NarrowArrow = 0;    // right of them, with sub-menus and without
  int ImageWidth = 0;                     // of the widest glyph before a caption, with its gap
  int ImageGap = 0;
  int TitleIndent = 0;  // negative: titles begin where the captions do
  int SeparatorRowHeight = 0;
  int SeparatorThickness = 0, SeparatorTop = 0;
  int ShortcutGap = 0;
};

enum TMenuFont : std::uint8_t { mfItem, mfDefault, mfTitle, mfShortCut, mfGlyph, mfSmallGlyph, mfCount };

/// The look of one menu window, with its fonts.
class TQuickMenuProp : public TQuickMenuLook {
 public:
  TQuickMenuProp();
  TQuickMenuProp(const TQuickMenuProp&) = delete;
  TQuickMenuProp& operator=(const TQuickMenuProp&) = delete;

  TQuickFont& Font(TMenuFont font) const { return *fonts_[font]; }
  void Assign(const TQuickMenuProp& source);

  void SetDefaults();
  /// All lengths, and the heights of the fonts.
  void SetScale(float value);
  /// The fonts and lengths for the scale of menus.
  void ApplyDisplayScale();

  /// How the colours of separators and disabled items are derived.
  enum class TShades { Soft, FromHighlight, Keep };
  void SetColors(TColor32 background, TColor32 highlight, TShades shades = TShades::FromHighlight);
  void SetPalette(TColor32 background, TColor32 highlight, TColor32 text, TColor32 highlightText, TShades shades);
  /// A dark look that goes with a light colour.
  void SetColorScheme(TColor32 base, TColor32 highlight);
  void TintColors(TColor32 tint);
  /// Fades the texts into their background: 256 leaves them, 0 hides them.
  void BlendTowards(int amount);

 private:
  std::array<Owned<TQuickFont>, mfCount> fonts_;
};

/// The look with which every menu begins. Exists from InitQuickMenus to DoneQuickMenus.
extern TQuickMenuProp* DefaultMenuProp;
/// Menus are translucent and fade.
extern bool MenuAnimation;
/// Widths that menus keep free at the edges of the screen.
extern TRect DesktopMargins;

/// Needs display metrics and fonts. The default look follows the settings of the interface from then on.
void InitQuickMenus();
void DoneQuickMenus();

}  // namespace meshlo
