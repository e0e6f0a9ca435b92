#include "toolkit/buttons/QuickBtn.h"

#include <algorithm>

#include "platform/Numbers.h"
#include "raster/ScratchImages.h"
#include "runtime/Scope.h"
#include "toolkit/look/TouchTools.h"
#include "toolkit/look/UISettings.h"
#include "window/Menu.h"
#include "window/ShortCut.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TCustomQuickBtn)
MESHLO_DEFINE_CLASS(TQuickBtn)

void TCustomQuickBtn::Create(TComponent* owner) {
  Super::Create(owner);
  SetRange(0, 1);
  SetDefaultValue(0);
  QuickFont();
  UpdateTransparency();
  ControlStyle &= ~(csClickEvents | csDoubleClicks);  // the button detects clicks itself
  SetBounds(0, 0, 32, 32);
}

void TCustomQuickBtn::Destroy() {
  ReleaseGlyph();
  Super::Destroy();
}

void TCustomQuickBtn::Loaded() {
  Super::Loaded();
  FollowSourceButton();
  ApplyDownArrowDefaults();
  if (style_ >= FS_VectorTransparent) ReleaseGlyph();
  UpdateGlyphs();
  if (OnGetText) ChangeValue(Value(), false);
}

void TCustomQuickBtn::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_CONTEXTMENU:
      // The press has already opened the button's own menu. That of the parent must not open as well.
      if (PopupAlign == Popup_Normal || !OpensMenu(mbRight)) Super::Dispatch(message);
      message.Result = 1;
      return;
    case CM_REJECTSTOUCH:
      if (PopupMenu() && PopupButton != mbRight) message.Result = 1;
      return;
    case CM_DIALOGKEY:
      return AccelKeyPressed(message);
    case CM_HITTEST:
      Super::Dispatch(message);
      if (message.Result && PreciseHitTest() && style_ > FS_VectorTransparent) {
        const TPoint point = LParamToPoint(message.LParam);
        TDIB* image = AcquireScratchDIB(Width(), Height());
        const AtExit used([&] { ReleaseScratchDIB(image); });
        message.Result = FrameShapeHitTest(GetFrameInfo(GetLocalRect(this)), *image, point.X, point.Y);
      }
      return;
    case CM_ENABLEDCHANGED:
      if (!Enabled()) {
        SetMouseOver(false);
        if (!StayDown()) SetDown(false);
      }
      Invalidate();
      return Super::Dispatch(message);
    case CM_TEXTCHANGED:
      return Invalidate();
    case CM_MOUSEENTER:
    case CM_MOUSELEAVE:
      SetMouseOver(message.Msg == CM_MOUSEENTER);
      return Super::Dispatch(message);
    default:
      return Super::Dispatch(message);
  }
}

void TCustomQuickBtn::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  if (operation != ComponentOperation::Remove) return;
  if (component == bmpList_) bmpList_ = nullptr;
  if (component == sourceButton_) sourceButton_ = nullptr;
}

void TCustomQuickBtn::ChangeScale(int m, int d) {
  const TControlWatch self(this);
  Super::ChangeScale(m, d);
  if (!self) return;
  if (m != d) Spacing = MulDiv(Spacing, m, d);
  if (bmpList_) {
    bmpList_->SetPPI(DispMetrics().GraphicsPPI);
    SetBmpList(bmpList_);
  } else if (glyph_) {
    glyph_->SetPPI(DispMetrics().GraphicsPPI);
  }
}

// --- State

void TCustomQuickBtn::SetDown(bool value) {
  if (std::exchange(down_, value) == value) return;
  if (value && (options_ & tbDownArrow)) StartArrowFlash();
  const bool lit = HighVisibilityEnabled && HighVisibility() != HV_Off;
  if (fxType_ == FX_None) fxPosition_ = value ? FXFull : 0;
  if (fxType_ == FX_None || (FXWhen != FX_OnPress && !lit)) return Invalidate();
  if (!value) fxPosition_ = FXFull;
  StartFX(value, false);
}

void TQuickBtn::SetDown(bool value) {
  Super::SetDown(value);
  if (Value() == Down()) return;
  StoreValue(Down());
  if (!OnGetText) return;
  String text = Caption();
  OnGetText(this, Value(), text);
  SetCaption(text);
}

void TCustomQuickBtn::SetDownAndClick(bool value, bool click) {
  if (value == down_) return;
  SetDown(value);
  if (click) Click();
}

void TCustomQuickBtn::SetMouseOver(bool value) {
  value = value && Enabled();
  if (std::exchange(mouseOver_, value) == value) return;
  if (FXWhen == FX_OnOver) StartFX(value, false);
  if (options_ & tbOnOver) Invalidate();
}

// --- Input

bool TCustomQuickBtn::OpensMenu(TMouseButton button) const {
  const bool menuButton = button == PopupButton || (PopupButton == mbLeft && (button == mbX1 || button == mbX2));
  return menuButton && (PopupMenu() || BeforePopup);
}

void TCustomQuickBtn::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  if (button == mbLeft && IsIgnoredExtraMouseEvent(this, shift)) return;
  const TControlWatch self(this);
  Super::MouseDown(button, shift, x, y);
  if (!self) return;
  if (OpensMenu(button)) {
    // With Popup_Normal, the menu is a context menu, which the framework opens.
    if (PopupAlign != Popup_Normal) DoPopup(PopupMenu(), PopupAlign);
    return;
  }
  if (button != mbLeft) return;
  if ((options_ & tbFocusParent) && Parent()) Parent()->SetFocus();
  if (!self) return;
  if (!downBeforePress_) downBeforePress_ = down_;
  if ((options_ & tbNoRelease) && *downBeforePress_) {
    downBeforePress_.reset();
    return SetMouseCapture(false);
  }
  SetDown(!*downBeforePress_);
  SetMouseOver(true);
  if (!(options_ & tbDirectClick)) return;
  if (StayDown()) {
    downBeforePress_.reset();
  } else if ((shift & ssTouch) && FXWhen == FX_OnOver) {
    StartFXBlink(true);
  }
  Click();
}

void TCustomQuickBtn::MouseMove(TShiftState shift, int x, int y) {
  if (IsIgnoredExtraMouseEvent(this, shift)) return;
  const TControlWatch self(this);
  Super::MouseMove(shift, x, y);
  if (!self || (options_ & tbNoLostFocus) || !downBeforePress_) return;
  const bool inside = PtInClientRect(x, y);
  SetDown(inside != *downBeforePress_);
  SetMouseOver(inside);
}

void TCustomQuickBtn::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  if (button == mbLeft && IsIgnoredExtraMouseEvent(this, shift)) return;
  const TControlWatch self(this);
  const AtExit released([&] {
    if (!self || (button != mbLeft && !downBeforePress_)) return;
    downBeforePress_.reset();
    ReleaseQuickCapture(this);
    if (!StayDown() && !(options_ & tbOnOver)) SetDown(false);
    if (self && (shift & ssTouch)) SetMouseOver(false);
  });
  if (downBeforePress_) {
    if (button != mbLeft || TPoint{x, y} == CanceledPress) {
      SetDown(*downBeforePress_);
    } else if (!(options_ & tbDirectClick) && mouseOver_) {
      if (!StayDown() && (shift & ssTouch) && FXWhen == FX_OnOver) StartFXBlink(true);
      Click();
    }
  }
  if (self) Super::MouseUp(button, shift, x, y);
}

void TCustomQuickBtn::DoTouch() {
  const TControlWatch self(this);
  Super::DoTouch();
  if (!self || TouchEngine->GroupCount() == 0) return;
  const TTouchPointRec point = TouchEngine->GetTouchPoint(0);
  if (!TouchPointIsMouse(point)) return;
  const int x = RoundToInt(point.X), y = RoundToInt(point.Y);
  const TShiftState shift = SyntheticClickShiftState();
  if (TouchPointIsDown(point)) {
    MouseDown(mbLeft, shift, x, y);
  } else if (TouchPointIsUp(point)) {
    MouseUp(mbLeft, shift, x, y);
  } else {
    MouseMove(shift, x, y);
  }
}

void TCustomQuickBtn::AccelKeyPressed(TMessage& message) {
  constexpr std::int64_t repeated = 1 << 30;
  const std::uint16_t key = LowWord(message.WParam);
  const bool mine = AccelKey != NoAccelKey && key != 0 && (key == AccelKey || IsAccel(key, Caption()));
  if (!mine || (message.LParam & repeated) || GetCaptureControl() || IsQuickControlHidden(this)) {
    return Super::Dispatch(message);
  }
  message.Result = 1;
  if (!Enabled()) return;
  StayDown() ? SetDownAndClick(!down_, true) : Click();
}

TPopupMenu* TCustomQuickBtn::GetPopupMenu() { return PopupAlign == Popup_Normal ? Super::GetPopupMenu() : nullptr; }

void TCustomQuickBtn::DoContextPopup(TPoint mousePos, bool& handled) {
  if (PopupMenu()) SetMouseOver(false);
  Super::DoContextPopup(mousePos, handled);
}

// --- Looks

void TCustomQuickBtn::SetOptions(TTransBtnOptions value) {
  if (std::exchange(options_, value) == value) return;
  UpdateTransparency();
  UpdateGlyphs();
}

void TCustomQuickBtn::SetStyle(TBtnFrameStyle value) {
  if (std::exchange(style_, value) == value) return;
  UpdateTransparency();
  Invalidate();
}

void TCustomQuickBtn::UpdateTransparency() {
  // Round corners, glyphs and translucent borders show what is behind the button.
  const bool fills = style_ >= FS_Quesk3D && style_ <= FS_QueskFlatOld && style_ != FS_QueskFlat;
  SetTransparent(!fills || (options_ & (tbTransparent | tbBorder)));
}

void TCustomQuickBtn::SetBorderStyle(TQuickBorderStyle value) {
  if (value == TQuickBorderStyle::bsUnknown) return;
  BorderStyleEx = BorderStyleToEx(value);
  Invalidate();
}

void TCustomQuickBtn::SetHighVisibility(THighVisibilityMode value) {
  Super::SetHighVisibility(value);
  if (HighVisibilityEnabled && value == HV_Always) StartFX(true, false);
}

int TCustomQuickBtn::GetCaptionWidth() {
  std::int32_t width = 0, height = 0;
  QuickFont()->TextExtent(Caption(), width, height);
  return width;
}

// --- Glyphs

void TCustomQuickBtn::ReleaseGlyph() {
  if (glyph_ && glyph_->OnChange.Self() == this) glyph_->OnChange = nullptr;
  glyph_.reset();
}

TDIBmp& TCustomQuickBtn::Glyph() {
  if (!glyph_) {
    glyph_ = NewSharedGlyph();
    glyph_->OnChange = On<&TCustomQuickBtn::GlyphChanged>(this);
  }
  return *glyph_;
}

void TCustomQuickBtn::AssignGlyph(TSharedGlyph image) {
  if (image != glyph_) ReleaseGlyph();
  glyph_ = std::move(image);
  UpdateGlyphs();
}

void TCustomQuickBtn::SetBmpList(TDIBmpList* value) {
  if (bmpList_ && bmpList_ != value) RemoveFreeNotification(bmpList_);
  bmpList_ = value;
  if (!value) return UpdateGlyphs();
  FreeNotification(value);
  AssignGlyph(value->SharedGlyph());
}

void TCustomQuickBtn::SetSourceButton(TCustomQuickBtn* value) {
  if (sourceButton_) RemoveFreeNotification(sourceButton_);
  sourceButton_ = value;
  if (value) FreeNotification(value);
}

void TCustomQuickBtn::CopyGlyphFrom(TCustomQuickBtn& button) {
  if (&button == this) return;
  ReleaseGlyph();
  button.Glyph();
  glyph_ = button.glyph_;
  if (button.GlyphIndex == GlyphIndex) glyphOffsets_ = button.glyphOffsets_;
  glyphSize_ = button.glyphSize_;
  Invalidate();
}

void TCustomQuickBtn::FollowSourceButton() {
  constexpr int maxSteps = 100;  // limit in case of a circular reference
  TCustomQuickBtn* source = sourceButton_;
  for (int i = 0; source && source->sourceButton_ && i < maxSteps; ++i) source = source->sourceButton_;
  if (source) CopyGlyphFrom(*source);
}

void TCustomQuickBtn::UpdateGlyphs() {
  int count = 0;
  const auto next = [&](TTransBtnOptions option) { return options_ & option ? ++count : 0; };
  glyphOffsets_.Down = next(tbHasDownGlyph);
  glyphOffsets_.Disabled = next(tbHasDisabledGlyph);
  glyphOffsets_.Over = next(tbHasOnOverGlyph);
  if (glyphOffsets_.Down == 0) glyphOffsets_.Down = glyphOffsets_.Over;
  if (glyph_ && !glyph_->GetEmpty()) {
    const auto display = [&](int length) { return MulDiv(length, DispMetrics().GraphicsPPI, glyph_->PPI); };
    glyphSize_ = {display(glyph_->GetCellWidth()), display(glyph_->GetHeight())};
    const bool fades = fxType_ == FX_Blend || fxType_ == FX_HRasterBlend;
    if (fades) glyph_->SetBitDepth(32);
    if (!IsLoading() && style_ == FS_Bitmap && (options_ & tbAutoSize)) {
      const TControlWatch self(this);
      SetBoundsAligning(this, Left(), Top(), glyphSize_.X, glyphSize_.Y);
      if (!self) return;
    }
    if (!IsLoading()) AutoCropToGlyph();
  }
  Invalidate();
}

void TCustomQuickBtn::AutoCropToGlyph() {
  constexpr TTransBtnOptions keepsRoom = tbShowPressed | tbBorder;
  const bool bare = style_ == FS_Bitmap || style_ == FS_Transparent || style_ == FS_VectorTransparent;
  if ((options_ & (keepsRoom | tbTransparent)) != tbTransparent || !bare || !Caption().empty()) return;
  const TRect all = GetLocalRect(this);
  TRect glyph = GetGlyphRect(all);
  glyph.Right = std::min(glyph.Right, all.Right);
  glyph.Bottom = std::min(glyph.Bottom, all.Bottom);
  if (glyph.Empty()) return;
  autoCropped_ = true;
  options_ &= ~tbTransparent;
  style_ = FS_Bitmap;
  SetHotRect(all.Moved(-glyph.Left, -glyph.Top));  // the button still reacts to the mouse in its old area
  SetBoundsAligning(this, Left() + glyph.Left, Top() + glyph.Top, glyph.Width(), glyph.Height());
}

void TCustomQuickBtn::UpdateHotRect() {
  if (!autoCropped_) Super::UpdateHotRect();
}

}  // namespace meshlo
