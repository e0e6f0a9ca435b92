#pragma once

#include <array>

#include "raster/Color.h"
#include "raster/QuickFont.h"

namespace meshlo {

/// The colors and lengths of a menu window. Colors have red in the low byte, lengths are in display pixels.
struct TQuickMenuLook {
  TColor32 BorderColor = 0;  // also fills the bands between columns
  TColor32 BackgroundColor = 0;
  TColor32 TextColor = 0;
  TColor32 HighlightColor = 0;  // background of the selected item
  TColor32 HighlightTextColor = 0;
  TColor32 DisabledColor = 0;
  TColor32 SeparatorColor = 0;  // also the background of titles
  TColor32 SeparatorTextColor = 0;
  TColor32 TintColor = 0;  // the background with a hint of the highlight
  int Alpha = 255;         // opacity of the window if MenuAnimationMode is on
  int AlphaStep = 0;       // opacity subtracted per level, from the menu in use back to the first one
  bool OpenLeft = false;   // sub-menus open to the left

  float Scale = 1;
  TRect Padding;  // inside the border
  int MinWidth = 0;
  int RowHeight = 0;
  int TextMargin = 0;  // on both sides of a caption
  int BorderWidth = 0;
  int ColumnGap = 0;
  int GutterWidth = 0, NarrowGutter = 0;  // left of the captions, with and without check marks
  int ArrowWidth = 0, NarrowArrow = 0;    // right of the captions, with and without sub-menus
  int ImageWidth = 0;                     // widest glyph before a caption, including the gap
  int ImageGap = 0;
  int TitleIndent = 0;  // if negative, titles are aligned with the captions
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
  /// Computes the lengths and font heights for a scale.
  void SetScale(float value);
  /// Sets up the fonts and lengths for MenuDispMetrics.
  void ApplyDisplayScale();

  /// How the colors of separators and disabled items are derived.
  enum class TShades { Soft, FromHighlight, Keep };
  void SetColors(TColor32 background, TColor32 highlight, TShades shades = TShades::FromHighlight);
  void SetPalette(TColor32 background, TColor32 highlight, TColor32 text, TColor32 highlightText, TShades shades);
  /// Sets a dark look that matches the light color `base`.
  void SetColorScheme(TColor32 base, TColor32 highlight);
  void TintColors(TColor32 tint);
  /// Fades the captions into their backgrounds: 256 leaves them unchanged, 0 hides them.
  void BlendTowards(int amount);

 private:
  std::array<Owned<TQuickFont>, mfCount> fonts_;
};

/// The initial look of every menu. Exists from InitQuickMenus to DoneQuickMenus.
extern TQuickMenuProp* DefaultMenuProp;
/// Whether menus are translucent and fade.
extern bool MenuAnimationMode;
/// Pixels that menus leave free at each edge of the screen.
extern TRect DesktopMargins;

/// Requires display metrics and fonts. From then on, the default look follows the user interface settings.
void InitQuickMenus();
void DoneQuickMenus();

}  // namespace meshlo
