#pragma once

#include "toolkit/forms/VectorForm.h"

namespace meshlo {

enum TNewCaptionStyle : std::uint8_t {
  CS_Normal,     // filled with a colour that tells whether the form is active
  CS_OwnerDraw,  // only OnPaint draws
  CS_Sober,      // the form shows through; text and all fade with it
  CS_SoberAlt,   // the form shows through; the text changes its colour
};
/// A set.
using TNewCaptionOptions = std::uint8_t;
constexpr TNewCaptionOptions NC_NoTextAnim = 1, NC_NoDblClickMaximize = 2;

/// The title bar of a self-drawn form. It moves the form, and maximises it on a double click.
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
  /// The bar and its text, for an active and for an inactive form.
  void SetColors(TColor active, TColor inactive);
  void SetTextColors(TColor active, TColor inactive);
  int TextLeft() const { return textLeft_; }
  void SetTextLeft(int value);
  int TextTop() const { return textTop_; }
  void SetTextTop(int value);
  /// Where the text ends.
  int GetTextRight();
  /// 0 inactive to 1, as the form tells while it changes.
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
  TPoint grabbed_;  // where the press took hold of the bar
  bool moves_ = false;
};

}  // namespace meshlo
