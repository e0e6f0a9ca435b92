#pragma once

#include "controls/CustomWheel.h"
#include "toolkit/look/BtnFrames.h"

namespace meshlo {

enum TVectorDigiWheelStyle : std::uint8_t { VDWS_Default, VDWS_Simple, VDWS_Transparent, VDWS_SoberOutline };
enum TVectorDigiWheelArrowStyle : std::uint8_t { VDWA_None, VDWA_Default, VDWA_Hollow };

/// A set.
using TVectorDigiOptions = std::uint8_t;
constexpr TVectorDigiOptions vdVCenterUpper = 1;  // capitals and digits stand in the middle

/// Paints the text in its place.
using TOnVectorDigiPaint = Event<void(TObject* sender, const TRectD& rect)>;

/// A small field with a number that is dragged, stepped at its arrows, or typed while the mouse holds it. Public fields
/// show with the next paint.
class TVectorDigiWheel : public TCustomWheel {
  MESHLO_CLASS(TVectorDigiWheel, TCustomWheel)
 public:
  TOnVectorDigiPaint OnPaint;
  TOnVectorDigiGetText OnGetText;
  TVectorDigiWheelStyle Style = VDWS_Default;
  TVectorDigiWheelArrowStyle ArrowStyle = VDWA_Default;
  TQuickBorderStyleEx BorderStyleEx = 0;
  TTextAlign TextAlign = ttaRight;  // with ttaLeft the arrows stand on the left
  int ArrowGutter = 9;              // their room, in pixels
  TVectorDigiOptions VectorOptions = vdVCenterUpper;
  TBtnCorners Corners{};

  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
  void Loaded() override;
  void ChangeScale(int m, int d) override;

  /// Is shown as three dots.
  int NullValue() const { return nullValue_; }
  void SetNullValue(int value);
  void ChangeValue(int value, bool notify) override;
  /// By whole numbers, whatever MoveSpeed is.
  void StepBy(int count) override;

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void PaintBackground() override;

 protected:
  void SetPressed(bool value) override;
  int GetRepeatDelay(bool first) override { return first ? 240 : 60; }
  int GetIncModeStep(int coordinate) override;

 private:
  void UpdateText();
  void TypeDigit(char16_t digit);
  TColor32 GetFaceColor();
  void PaintFrame(TDIB& image, TColor32 face);
  /// Where the arrows are; empty without them.
  TRect GetArrowColumn() const;
  bool IsOverArrows(int x) const;
  void PaintArrows(TDIB& image, const TRect& column, TColor32 face);

  int nullValue_ = -1;
  bool overArrows_ = false;
  String typed_;  // since the press
};

}  // namespace meshlo
