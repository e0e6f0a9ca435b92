#pragma once

#include "toolkit/forms/VectorForm.h"

namespace meshlo {

enum TNewCaptionStyle : std::uint8_t {
  CS_Normal,     // filled with a color that shows whether the form is active
  CS_OwnerDraw,  // only OnPaint draws
  CS_Sober,      // transparent; the whole title bar fades when the form becomes inactive
  CS_SoberAlt,   // not filled; only the text changes its color
};
/// A set of options.
using TNewCaptionOptions = std::uint8_t;
constexpr TNewCaptionOptions NC_NoTextAnim = 1, NC_NoDblClickMaximize = 2;

/// The title bar of a self-drawn form. Dragging it moves the form, and a double click maximizes or restores the form.
class TNewCaption : public TQuickCustomControl {
  MESHLO_CLASS(TNewCaption, TQuickCustomControl)
 public:
  TNewCaptionOptions Options = 0;
  bool EasyMove = true;
  TNotifyEvent OnPaint;
  int TextRightGap = 0;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Dispatch(TMessage& message) override;
  void Loaded() override;
  void ChangeScale(int m, int d) override;
  bool CanFocus() override { return false; }

  TNewCaptionStyle Style() const { return style_; }
  void SetStyle(TNewCaptionStyle value);
  /// The colors of the bar and of its text, for an active and for an inactive form.
  void SetColors(TColor active, TColor inactive);
  void SetTextColors(TColor active, TColor inactive);
  int TextLeft() const { return textLeft_; }
  void SetTextLeft(int value);
  int TextTop() const { return textTop_; }
  void SetTextTop(int value);
  /// Returns the x-coordinate at which the text ends.
  int GetTextRight();
  /// 0 for an inactive form, 1 for an active one, and values between while the form changes.
  void SetActiveAmount(float value);

  void PaintBackground() override;
  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void DblClick() override;
  void DoGesture(const TGestureEventInfo& info, bool& handled) override;

 private:
  void UpdateColors();
  void SetTextColor(TColor value);

  TColor colors_[2], textColors_[2];  // inactive, active
  TNewCaptionStyle style_ = CS_Normal;
  int textLeft_ = 20, textTop_ = 0;
  float activeAmount_ = 0;
  TPoint grabbed_;  // where the title bar was pressed
  bool moves_ = false;
};

}  // namespace meshlo
