#pragma once

#include <optional>

#include "toolkit/buttons/BmpLists.h"
#include "toolkit/buttons/CustomSelector.h"
#include "toolkit/look/BtnFrames.h"
#include "toolkit/menus/PopupAlign.h"
#include "window/Menu.h"

namespace meshlo {

/// A set of TTransBtnOption.
using TTransBtnOptions = std::uint32_t;
enum TTransBtnOption : TTransBtnOptions {
  tbDirectClick = 1u << 0,  // clicks when pressed, not when released
  tbNoRelease = 1u << 1,    // a click cannot release a pressed button
  tbNoLostFocus = 1u << 2,  // stays down when the mouse is dragged off the button
  tbShowPressed = 1u << 3,  // glyph and caption are shifted while the button is down
  tbShowDisabled = 1u << 4,
  tbOnOver = 1u << 5,  // looks different under the mouse; a push button stays down after a click
  tbHasDownGlyph = 1u << 6,
  tbHasDisabledGlyph = 1u << 7,
  tbHasOnOverGlyph = 1u << 8,
  tbAutoOnOverGlyph = 1u << 9,     // no effect
  tbAutoDisabledGlyph = 1u << 10,  // no effect
  tbAutoSize = 1u << 11,           // a bitmap button takes the size of its glyph
  tbBorder = 1u << 12,
  tbFocusParent = 1u << 13,
  tbTransparent = 1u << 14,         // a button with only a glyph also shrinks to the size of the glyph
  tbOwnPopupProp = 1u << 15,        // the menu uses the colors of the button
  tbFlatCornersOnPopup = 1u << 16,  // squares the corners next to the menu while it is open
  tbHiddenAnim = 1u << 17,          // animates even if the button is hidden
  tbDownArrow = 1u << 18,           // shows an arrow, because the button opens a menu
  tbHighlight = 1u << 19,           // highlights the caption while down or, with tbOnOver, under the mouse
  tbCanEdit = 1u << 20,             // combo boxes: a right click renames the line
  tbSplitList = 1u << 21,           // no effect
  tbGlyphFromValue = 1u << 22,      // combo boxes: the value selects the glyph
  tbNoText = 1u << 23,              // combo boxes: no caption
  tbLeftPopupAlign = 1u << 24,      // combo boxes: the list is aligned with the right edge
  tbTextFillWidth = 1u << 25,
  tbTextCenterUpper = 1u << 26,  // centers capital letters vertically
  tbTextCenterGlyph = 1u << 27,  // centers the shape of a glyph vertically
  tbTextMidEllipsis = 1u << 28,
  tbNoAutoMargins = 1u << 29,  // the caption may extend into the corners
  tbTrashGlyph = 1u << 30,     // no effect
  tbLightenCaption = 1u << 31,
};

using TTransBtnOptions2 = std::uint8_t;
enum TTransBtnOption2 : TTransBtnOptions2 {
  tbStayDown = 1,           // each click toggles the button
  tbSorted = 2,             // combo boxes: sorts the lines of the list
  tbNoTree = 4,             // combo boxes: shows folders as titles, with sub-menus for the folders inside
  tbKeepStateOnPopup = 8,   // opening the menu does not press the button
  tbRemoveEmptyMenus = 16,  // combo boxes: removes empty lines when the list opens
};

/// How a button fades between its two states.
enum TFXType : std::uint8_t { FX_None, FX_Blend, FX_Color, FX_HRasterBlend };

/// Called before a menu opens. The handler may change the point at which it opens, in client coordinates.
using TBeforePopup = Event<void(TObject* sender, TPoint& point)>;

/// The base of everything that can be pressed: buttons, check boxes, tabs, combo boxes.
class TCustomQuickBtn : public TCustomSelector {
  MESHLO_CLASS(TCustomQuickBtn, TCustomSelector)
 public:
  static constexpr int FXFull = 12288;
  static constexpr std::uint8_t NoAccelKey = 255;

  TNotifyEvent OnPaint;         // called after the button has painted itself
  TNotifyEvent OnPaintCaption;  // paints the caption instead of the button
  TBeforePopup BeforePopup;
  TOnVectorDigiGetText OnGetText;

  // Changes of these fields show at the next repaint.
  int Spacing = 2;
  TColor ExtraColor = 0;
  TBtnCorners Corners{};
  TTextAlign TextAlign = ttaCenter;
  TQuickBorderStyleEx BorderStyleEx = bsxDouble;
  int GlyphIndex = 0;  // in the strip

  std::uint8_t AccelKey = NoAccelKey;  // without it, the accelerator of the caption does not work either
  TPopupAlign PopupAlign = Popup_Right;
  TMouseButton PopupButton = mbRight;
  TFXWhen FXWhen = FX_OnPress;
  TFXBlink FXBlink = FX_NoBlink;
  int FXAttack = 85, FXRelease = 64;  // change of FXPosition per millisecond

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Loaded() override;
  void Dispatch(TMessage& message) override;
  void Notification(TComponent* component, ComponentOperation operation) override;
  void ChangeScale(int m, int d) override;

  // State
  bool Down() const { return down_; }
  virtual void SetDown(bool value);
  void SetDownAndClick(bool value, bool click);
  void ChangeValue(int value, bool notify) override { SetDownAndClick(value > 0, notify); }
  bool StayDown() const { return (Options2 & tbStayDown) != 0; }
  void SetStayDown(bool value) { Options2 = value ? Options2 | tbStayDown : Options2 & ~tbStayDown; }
  /// Returns whether the button is enabled and under the mouse.
  bool MouseOver() const { return mouseOver_; }
  void SetMouseOver(bool value);
  bool PtInClientRect(int x, int y) { return GetClientRect().Contains({x, y}); }

  // Looks
  TTransBtnOptions2 Options2 = tbStayDown;
  TTransBtnOptions Options() const { return options_; }
  void SetOptions(TTransBtnOptions value);
  TBtnFrameStyle Style() const { return style_; }
  void SetStyle(TBtnFrameStyle value);
  TQuickBorderStyle BorderStyle() const { return BorderStyleFromEx(BorderStyleEx); }
  void SetBorderStyle(TQuickBorderStyle value);
  void SetHighVisibility(THighVisibilityMode value) override;
  /// Returns the width of the border in pixels, or 0 without tbBorder.
  int GetBorderWidth() const;
  int GetCaptionWidth();

  // Glyphs: a strip of images for the states up, down, disabled and under the mouse. The options tell which of them
  // exist.
  TDIBmp& Glyph();
  void SetGlyph(TDIBmp& image) { Glyph().Assign(&image); }
  /// Shows an image strip that is shared with other controls.
  void AssignGlyph(TSharedGlyph image);
  TDIBmpList* BmpList() const { return bmpList_; }
  void SetBmpList(TDIBmpList* value);
  /// The button from which this one takes its glyph once the form is loaded.
  TCustomQuickBtn* SourceButton() const { return sourceButton_; }
  void SetSourceButton(TCustomQuickBtn* value);
  void CopyGlyphFrom(TCustomQuickBtn& button);

  // Animation: the fade between the two states, and the flash of the arrow
  TFXType FXType() const { return fxType_; }
  void SetFXType(TFXType value);
  int FXPosition() const { return fxPosition_; }
  float GetFXAmount() const { return static_cast<float>(fxPosition_) / FXFull; }
  /// Starts the fade to the pressed or lit state, or to the normal one if `target` is false. With `reverse`, the fade
  /// then runs back once.
  void StartFX(bool target, bool reverse);
  void StartFXBlink(bool target) { StartFX(target, true); }
  void JumpFXToTarget();
  void StartArrowFlash();

  // Menus
  TPopupMenu* GetPopupMenu() override;
  /// Opens the menu like a click. With `keyboard`, it opens at the mouse pointer.
  void OpenPopup(bool keyboard);

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  void DoContextPopup(TPoint mousePos, bool& handled) override;
  void DoTouch() override;

  void PaintBackground() override;

 protected:
  void UpdateHotRect() override;

  /// Paints the button into a rectangle of the canvas.
  void PaintButton(TRect rect);
  /// Paints the glyph, or what a descendant shows instead.
  virtual void PaintFace(const TRect& rect);
  /// Returns in `rect` the area that the text takes.
  void PaintCaption(TRectD& rect, const TRect& glyph, TColor32 color);
  TRect GetGlyphRect(const TRect& rect);
  /// Returns the current shift of the content, which is 0 unless the button is down.
  TPoint GetPressedOffset() const;
  TBtnFrameInfo GetFrameInfo(const TRect& rect);
  /// Opens the menu at an edge of the button, and returns when it has closed. With `matchWidth`, the menu is at least
  /// as wide as the button.
  void DoPopup(TPopupMenu* menu, TPopupAlign align, bool matchWidth = false);
  virtual TPoint GlyphSize() { return glyphSize_; }
  void ReleaseGlyph();
  /// With tbDownArrow, makes the button light up under the mouse, unless it already has another effect.
  void ApplyDownArrowDefaults();

 private:
  /// Positions of the other glyphs in the strip, relative to the normal one; 0 if the strip does not have them.
  struct TGlyphOffsets {
    int Down = 0, Disabled = 0, Over = 0;
  };

  void AccelKeyPressed(TMessage& message);
  /// Returns whether this mouse button opens the menu.
  bool OpensMenu(TMouseButton button) const;
  TPoint GetPopupPoint(TPopupAlign align, TPopupAlignment alignment, int& span);
  void PopupMenuAt(TPopupMenu* menu, TPoint point, TPopupAlign align);

  void UpdateTransparency();
  void UpdateGlyphs();
  void GlyphChanged(TObject*) { UpdateGlyphs(); }
  void AutoCropToGlyph();
  void FollowSourceButton();

  void FXAnimationStep();
  static void Animate(void* self) { static_cast<TCustomQuickBtn*>(self)->FXAnimationStep(); }

  TColor32 FontColor();
  TColor32 GetCaptionColor();
  void PaintContent(TRectD rect);
  void PaintFadingFace(const TRect& rect);

  TTransBtnOptions options_ = tbHasDownGlyph | tbAutoSize;
  TBtnFrameStyle style_ = FS_Bitmap;
  TFXType fxType_ = FX_None;
  bool down_ = false;
  bool mouseOver_ = false;
  std::optional<bool> downBeforePress_;  // state before the current press; empty while the mouse is up
  bool autoCropped_ = false;             // the button has been shrunk to its glyph
  bool fxTarget_ = false;
  bool fxReverses_ = false;  // the fade will run back once
  int fxPosition_ = 0;
  float arrowFlash_ = 0;  // 1 at the start of the flash, falling to 0

  TSharedGlyph glyph_;
  TGlyphOffsets glyphOffsets_;
  TPoint glyphSize_;                         // in display pixels
  TDIBmpList* bmpList_ = nullptr;            // borrowed
  TCustomQuickBtn* sourceButton_ = nullptr;  // borrowed
};

/// The plain button. Its value is 1 while it is down, and OnGetText can provide a caption for each value.
class TQuickBtn : public TCustomQuickBtn {
  MESHLO_CLASS(TQuickBtn, TCustomQuickBtn)
 public:
  void SetDown(bool value) override;
};

}  // namespace meshlo
