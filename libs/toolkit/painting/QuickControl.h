#pragma once

#include "raster/QuickFont.h"
#include "toolkit/painting/QuickPaint.h"
#include "window/Form.h"

namespace meshlo {

/// The orientation of scroll bars and sliders.
enum TTrackBarOrientation : std::uint8_t { trHorizontal, trVertical };

/// The common part of all self-drawn controls, on top of a class of the window framework. A control never paints by
/// itself: its paint host calls PaintBackground, which draws into QuickCanvas().DIB.
template <class Base>
class TQuickControl : public Base {
 public:
  String ThemeID;  // selects the control's look in a theme

  void Destroy() override;
  void Dispatch(TMessage& message) override;
  void Loaded() override;
  void ChangeScale(int m, int d) override;

  TQuickControlCanvasEx& QuickCanvas() const { return *quickCanvas_; }
  /// The scale for lengths, which are designed for 96 pixels per inch.
  TDispMetrics& DispMetrics() const { return *QuickCanvas().DispMetrics; }

  TQuickOptions QuickOptions() const { return QuickCanvas().QuickOptions; }
  void SetQuickOptions(TQuickOptions value);
  bool HasQuickOption(TQuickOptions option) const { return (QuickOptions() & option) != 0; }
  void SetQuickOption(TQuickOptions option, bool on) {
    SetQuickOptions(on ? QuickOptions() | option : QuickOptions() & ~option);
  }
  bool NoFlicker() const { return HasQuickOption(qoNoFlicker); }
  void SetNoFlicker(bool value) { SetQuickOption(qoNoFlicker, value); }
  bool Transparent() const { return HasQuickOption(qoTransparent); }
  void SetTransparent(bool value) { SetQuickOption(qoTransparent, value); }
  bool NoScroll() const { return HasQuickOption(qoNoScroll); }
  void SetNoScroll(bool value) { SetQuickOption(qoNoScroll, value); }

  /// Returns the control's own font, which the first call creates. Changing the font clears ParentFont.
  TQuickFont* QuickFont();
  void SetQuickFont(const TQuickFont& font);
  /// Sets name and color of the control's own font, and stops using the parent's font.
  void UseFont(std::string_view name, TColor color);
  bool HasQuickFont() const { return quickFont_ != nullptr; }

  /// Whether the control looks disabled. The look fades in and out, and Enabled does not change.
  bool ShowDisabled() const { return disabledLevel_ > 0; }
  void SetShowDisabled(bool value);

 protected:
  /// Must be called in Create, after Base::Create.
  void InitQuickControl(TQuickOptions options);

 private:
  void TakeParentQuickFont();
  void QuickFontChanged(TObject*);
  void DisabledStep();
  static void ShowDisabledAnimStep(void* self) { static_cast<TQuickControl*>(self)->DisabledStep(); }

  TQuickControlCanvasEx* quickCanvas_ = nullptr;  // owned
  TQuickFont* quickFont_ = nullptr;               // owned
  float disabledLevel_ = 0;                       // 0 to 1; negative while it fades back
};

/// A self-drawn control or form that has a native view and children.
template <class Base>
class TQuickContainer : public TQuickControl<Base> {
 public:
  void Dispatch(TMessage& message) override;
  void SetZOrderPosition(int position) override;
  void AlignControls(TControl* control, TRect& rect) override;
  void ConstrainedResize(int&, int&, int&, int&) override {}
  void Invalidate() override { InvalidateRect(this->GetRepaintRect()); }
  void InvalidateRect(const TRect& rect);

 protected:
  /// Ignores children with qoNoScroll.
  bool CountsForExtents(TControl* child) override;
};

extern template class TQuickControl<TControl>;
extern template class TQuickControl<TWinControl>;
extern template class TQuickControl<TForm>;
extern template class TQuickContainer<TWinControl>;
extern template class TQuickContainer<TForm>;

// --- For all self-drawn controls

void SetControlDispMetrics(TControl* control, TDispMetrics* metrics);
// These also rescale the control and its children if the resolution changes.
void UseDefaultDispMetrics(TWinControl* control);
void UseMenuDispMetrics(TWinControl* control);
TDispMetrics& GetControlDispMetrics(const TControl* control);

inline TRect GetLocalRect(const TControl* control) { return {0, 0, control->Width(), control->Height()}; }
TColor GetParentBackgroundColor(const TControl* control);
TQuickOptions GetQuickOptionsOf(const TControl* control);
/// 256 is opaque. Below that, the controls behind show through.
void SetControlOpacity(TControl* control, int value);
/// Returns whether the control cannot be seen, so that changes need no animation.
bool IsQuickControlHidden(const TControl* control);
/// Sets the bounds. While alignment is disabled in the parent, the anchors and the explicit bounds stay unchanged.
void SetBoundsAligning(TControl* control, int left, int top, int width, int height);
bool IsScrollableChild(const TControl* control);
bool IsTouchChild(const TControl* control);

/// Returns whether to ignore a mouse event, because the platform generated it from touch and the control handles touch
/// itself.
bool IsIgnoredExtraMouseEvent(const TControl* control, TShiftState shift);
/// Returns the shift state for a click that the program generates.
TShiftState SyntheticClickShiftState();

// The mouse capture during a drag. Only the control that has the capture can release it.
void SetQuickCapture(TControl* control);
void ReleaseQuickCapture(TControl* control);
bool HasQuickCapture(const TControl* control);

/// Forwards a wheel message to the control under the pointer, as a message or through DoMouseWheel. The message's
/// result tells whether the wheel was used.
void ForwardMouseWheel(TControl* control, TMessage& message, bool asMessage);
/// Passes a context menu message directly to TControl, without the handlers of derived classes.
void ForwardContextMenu(TControl* control, TMessage message);
void ForwardGestureEvent(TControl* target, TControl* source, const TGestureEventInfo& info, bool& handled);

}  // namespace meshlo
