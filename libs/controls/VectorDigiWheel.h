#pragma once

#include "controls/CustomWheel.h"
#include "toolkit/look/BtnFrames.h"

namespace meshlo {

enum TVectorDigiWheelStyle : std::uint8_t { VDWS_Default, VDWS_Simple, VDWS_Transparent, VDWS_SoberOutline };
enum TVectorDigiWheelArrowStyle : std::uint8_t { VDWA_None, VDWA_Default, VDWA_Hollow };

/// A set of options.
using TVectorDigiOptions = std::uint8_t;
constexpr TVectorDigiOptions vdVCenterUpper = 1;  // centers capitals and digits vertically

/// Draws the area of the text instead of the wheel.
using TOnVectorDigiPaint = Event<void(TObject* sender, const TRectD& rect)>;

/// A small field with a number. The user can drag the number, step it with the arrows, or type digits while holding the
/// mouse button. Changes of public fields take effect at the next paint.
class TVectorDigiWheel : public TCustomWheel {
  MESHLO_CLASS(TVectorDigiWheel, TCustomWheel)
 public:
  TOnVectorDigiPaint OnPaint;
  TOnVectorDigiGetText OnGetText;
  TVectorDigiWheelStyle Style = VDWS_Default;
  TVectorDigiWheelArrowStyle ArrowStyle = VDWA_Default;
  TQuickBorderStyleEx BorderStyleEx = 0;
  TTextAlign TextAlign = ttaRight;  // ttaLeft moves the arrows to the left side
  int ArrowGutter = 9;              // the width of the arrows' area in pixels
  TVectorDigiOptions VectorOptions = vdVCenterUpper;
  TBtnCorners Corners{};

  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
  void Loaded() override;
  void ChangeScale(int m, int d) override;

  /// The value that is shown as three dots.
  int NullValue() const { return nullValue_; }
  void SetNullValue(int value);
  void ChangeValue(int value, bool notify) override;
  /// Changes the value by one for each notch of the mouse wheel, whatever MoveSpeed is.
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
  /// Returns the area of the arrows, which is empty if there are none.
  TRect GetArrowColumn() const;
  bool IsOverArrows(int x) const;
  void PaintArrows(TDIB& image, const TRect& column, TColor32 face);

  int nullValue_ = -1;
  bool overArrows_ = false;
  String typed_;  // digits typed since the mouse button was pressed
};

}  // namespace meshlo
