#pragma once

#include <optional>

#include "toolkit/buttons/BmpLists.h"
#include "toolkit/buttons/CustomSelector.h"
#include "toolkit/look/BtnFrames.h"
#include "toolkit/menus/PopupAlign.h"
#include "window/Menu.h"

namespace meshlo {

/// A set.
using TTransBtnOptions = std::uint32_t;
enum TTransBtnOption : TTransBtnOptions {
  tbDirectClick = 1u << 0,  // clicks when pressed, not when released
  tbNoRelease = 1u << 1,    // the mouse cannot raise it
  tbNoLostFocus = 1u << 2,  // stays down while the pressed mouse leaves
  tbShowPressed = 1u << 3,  // glyph and caption move while it is down
  tbShowDisabled = 1u << 4,
  tbOnOver = 1u << 5,  // looks different under the mouse, and a release leaves it down
  tbHasDownGlyph = 1u << 6,
  tbHasDisabledGlyph = 1u << 7,
  tbHasOnOverGlyph = 1u << 8,
  tbAutoOnOverGlyph = 1u << 9,     // no effect
  tbAutoDisabledGlyph = 1u << 10,  // no effect
  tbAutoSize = 1u << 11,           // a bitmap button is as large as its glyph
  tbBorder = 1u << 12,
  tbFocusParent = 1u << 13,
  tbTransparent = 1u << 14,         // a bare glyph without a caption shrinks the button to its size
  tbOwnPopupProp = 1u << 15,        // the menu takes its colours
  tbFlatCornersOnPopup = 1u << 16,  // towards the menu, while that is open
  tbHiddenAnim = 1u << 17,          // fades although nobody sees it
  tbDownArrow = 1u << 18,           // says that a menu will open
  tbHighlight = 1u << 19,           // of the caption, while it is down or, with tbOnOver, under the mouse
  tbCanEdit = 1u << 20,             // for the combo box, as are the next three
  tbSplitList = 1u << 21,           // no effect
  tbGlyphFromValue = 1u << 22,
  tbNoText = 1u << 23,
  tbLeftPopupAlign = 1u << 24,
  tbTextFillWidth = 1u << 25,
  tbTextCenterUpper = 1u << 26,  // capitals stand in the middle
  tbTextCenterGlyph = 1u << 27,  // the shape of a glyph does
  tbTextMidEllipsis = 1u << 28,
  tbNoAutoMargins = 1u << 29,  // the corners leave the caption its room
  tbTrashGlyph = 1u << 30,     // no effect
  tbLightenCaption = 1u << 31,
};

using TTransBtnOptions2 = std::uint8_t;
enum TTransBtnOption2 : TTransBtnOptions2 {
  tbStayDown = 1,           // each click turns it over
  tbSorted = 2,             // for the combo box, as is the last one
  tbNoTree = 4,             // folders of lines are titles first, sub-menus below that
  tbKeepStateOnPopup = 8,   // a menu does not press it
  tbRemoveEmptyMenus = 16,  // empty lines go when the list opens
};

/// What fades between the two states.
enum TFXType : std::uint8_t { FX_None, FX_Blend, FX_Color, FX_HRasterBlend };

/// Where the menu opens, in client coordinates; the handler may change it.
using TBeforePopup = Event<void(TObject* sender, TPoint& point)>;

/// The base of all that can be pressed: buttons, check boxes, tabs, combo boxes. Its value is 1 while it is down.
class TCustomQuickBtn : public TCustomSelector {
  MESHLO_CLASS(TCustomQuickBtn, TCustomSelector)
 public:
  static constexpr int FXFull = 12288;
  static constexpr std::uint8_t NoAccelKey = 255;

  TNotifyEvent OnPaint;         // after the button has painted itself
  TNotifyEvent OnPaintCaption;  // paints the caption in its place
  TBeforePopup BeforePopup;
  TOnVectorDigiGetText OnGetText;

  // These show with the next paint.
  int Spacing = 2;
  TColor ExtraColor = 0;
  TBtnCorners Corners{};
  TTextAlign TextAlign = ttaCenter;
  TQuickBorderStyleEx BorderStyleEx = bsxDouble;
  int ILIndex = 0;  // of the glyph in its strip

  std::uint8_t AccelKey = NoAccelKey;  // without one the caption has none either
  TPopupAlign PopupAlign = Popup_Right;
  TMouseButton PopupButton = mbRight;
  TFXWhen FXWhen = FX_OnPress;
  TFXBlink FXBlink = FX_NoBlink;
  int FXAttack = 85, FXRelease = 64;  // per millisecond, of FXFull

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
  /// Under the mouse, and enabled.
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
  /// 0, or the lines of the border that tbBorder brings.
  int GetBorderWidth() const;
  int GetCaptionWidth();

  // Glyphs: a strip of images for the states up, down, disabled and under the mouse, as far as the options have them
  TDIBmp& Glyph();
  void SetGlyph(TDIBmp& image) { Glyph().Assign(&image); }
  /// Shows a strip that others show, too.
  void AssignGlyph(TSharedGlyph image);
  TDIBmpList* BmpList() const { return bmpList_; }
  void SetBmpList(TDIBmpList* value);
  /// The button whose glyph this one shows once the form is loaded.
  TCustomQuickBtn* SourceButton() const { return sourceButton_; }
  void SetSourceButton(TCustomQuickBtn* value);
  void CopyGlyphFrom(TCustomQuickBtn& button);

  // The fade between the two looks, and the flash of the arrow
  TFXType FXType() const { return fxType_; }
  void SetFXType(TFXType value);
  int FXPosition() const { return fxPosition_; }
  float GetFXAmount() const { return static_cast<float>(fxPosition_) / FXFull; }
  /// With `reverse` it turns round once when it has arrived.
  void StartFX(bool target, bool reverse);
  void StartFXBlink(bool target) { StartFX(target, true); }
  void JumpFXToTarget();
  void StartArrowFlash();

  // Menus
  TPopupMenu* GetPopupMenu() override;
  /// Opens the menu as a click would, or with `keyboard` at the pointer.
  void OpenPopup(bool keyboard);

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  void DoContextPopup(TPoint mousePos, bool& handled) override;
  void DoTouch() override;

  void PaintBackground() override;

 protected:
  void UpdateHotRect() override;

  /// The button in a rectangle of the canvas' image.
  void PaintButton(TRect rect);
  /// What fills the place of the glyph.
  virtual void PaintFace(const TRect& rect);
  /// Leaves in `rect` what the text takes.
  void PaintCaption(TRectD& rect, const TRect& glyph, TColor32 color);
  TRect GetGlyphRect(const TRect& rect);
  /// How far the content moves while the button is down.
  TPoint GetPressedOffset() const;
  TBtnFrameInfo GetFrameInfo(const TRect& rect);
  /// Shows the menu at an edge; returns when it has closed. `asWide`: the menu is not narrower than the button.
  void DoPopup(TPopupMenu* menu, TPopupAlign align, bool asWide = false);
  virtual TPoint GlyphSize() { return glyphSize_; }
  void ReleaseGlyph();
  /// Lights the arrow under the mouse, unless the button has an effect of its own.
  void ApplyDownArrowDefaults();

 private:
  /// Distances from the normal glyph; 0 for none.
  struct TGlyphOffsets {
    int Down = 0, Disabled = 0, Over = 0;
  };

  void AccelKeyPressed(TMessage& message);
  /// This button of the mouse is there for the menu.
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
  std::optional<bool> pressedFrom_;  // while the mouse holds it: whether it was down before
  bool autoCropped_ = false;         // it has shrunk to its glyph
  bool fxTarget_ = false;
  bool fxReverses_ = false;  // once, when the fade has arrived
  int fxPosition_ = 0;
  float arrowFlash_ = 0;  // 1 when it begins

  TSharedGlyph glyph_;
  TGlyphOffsets glyphOffsets_;
  TPoint glyphSize_;                         // in display pixels
  TDIBmpList* bmpList_ = nullptr;            // borrowed
  TCustomQuickBtn* sourceButton_ = nullptr;  // borrowed
};

/// The plain button. Its caption can follow its value.
class TQuickBtn : public TCustomQuickBtn {
  MESHLO_CLASS(TQuickBtn, TCustomQuickBtn)
 public:
  void SetDown(bool value) override;
};

}  // namespace meshlo
