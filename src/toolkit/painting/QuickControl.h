#pragma once

#include "raster/QuickFont.h"
#include "toolkit/painting/QuickPaint.h"
#include "window/Form.h"

namespace meshlo {

/// Of scroll bars and sliders.
enum TTrackBarOrientation : std::uint8_t { trHorizontal, trVertical };

/// What all self-drawn controls have in common, on top of a class of the window framework. Such a control never paints
/// by itself: its host calls PaintBackground, which draws into QuickCanvas().DIB.
template <class Base>
class TQuickControl : public Base {
 public:
  String ThemeID;  // of the look that the control takes from a theme

  void Destroy() override;
  void Dispatch(TMessage& message) override;
  void Loaded() override;
  void ChangeScale(int m, int d) override;

  TQuickControlCanvasEx& QuickCanvas() const { return *quickCanvas_; }
  /// Lengths are designed for 96 pixels per inch and scaled with these.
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

  /// The control's own, made when it is first asked for. Changing it ends ParentFont.
  TQuickFont* QuickFont();
  void SetQuickFont(const TQuickFont& font);
  bool HasQuickFont() const { return quickFont_ != nullptr; }

  /// The look of a disabled control, into which it fades. Enabled stays what it is.
  bool ShowDisabled() const { return disabledLevel_ > 0; }
  void SetShowDisabled(bool value);

 protected:
  /// For constructors, once Base is there.
  void InitQuickControl(TQuickOptions options);

 private:
  void TakeParentQuickFont();
  void QuickFontChanged(TObject*);
  void DisabledStep();
  static void ShowDisabledAnimStep(void* self) { static_cast<TQuickControl*>(self)->DisabledStep(); }

  TQuickControlCanvasEx* quickCanvas_ = nullptr;  // owned
  TQuickFont* quickFont_ = nullptr;               // owned
  float disabledLevel_ = 0;                       // 0 to 1; below 0 on the way back
};

/// The same for what has a view and holds children: a control or a form.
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
  /// Children that stay when the others are scrolled do not count.
  bool CountsForExtents(TControl* child) override;
};

extern template class TQuickControl<TControl>;
extern template class TQuickControl<TWinControl>;
extern template class TQuickControl<TForm>;
extern template class TQuickContainer<TWinControl>;
extern template class TQuickContainer<TForm>;

// --- For all self-drawn controls

void SetControlDispMetrics(TControl* control, TDispMetrics* metrics);
/// These rescale the control and its children when the pixels per inch differ.
void UseDefaultDispMetrics(TWinControl* control);
void UseMenuDispMetrics(TWinControl* control);
TDispMetrics& GetControlDispMetrics(const TControl* control);

inline TRect GetLocalRect(const TControl* control) { return {0, 0, control->Width(), control->Height()}; }
TColor GetParentBackgroundColor(const TControl* control);
TQuickOptions GetQuickOptionsOf(const TControl* control);
/// 256 in full; less lets through what lies beneath.
void SetControlOpacity(TControl* control, int value);
/// Nobody sees the control: changes need no animation.
bool IsQuickControlHidden(const TControl* control);
/// The parent's alignment places the control without changing what it is anchored to.
void SetBoundsAligning(TControl* control, int left, int top, int width, int height);
bool IsScrollableChild(const TControl* control);
bool IsTouchChild(const TControl* control);

/// Mouse input that the platform made of touch, for a control that takes touch itself.
bool IsIgnoredExtraMouseEvent(const TControl* control, TShiftState shift);
/// The shift state of a click that the program makes.
TShiftState SyntheticClickShiftState();

// The mouse, held by a control that drags something. Only the one that took it can give it back.
void SetQuickCapture(TControl* control);
void ReleaseQuickCapture(TControl* control);
bool HasQuickCapture(const TControl* control);

/// Gives the wheel to the control under the pointer, as a message or through DoMouseWheel. The message's result tells
/// whether it was used.
void ForwardMouseWheel(TControl* control, TMessage& message, bool asMessage);
/// A context menu that only TControl's own handling shall see.
void ForwardContextMenu(TControl* control, TMessage message);
void ForwardGestureEvent(TControl* target, TControl* source, const TGestureEventInfo& info, bool& handled);

}  // namespace meshlo
