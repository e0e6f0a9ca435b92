#pragma once

#include <algorithm>

#include "toolkit/painting/QuickGraphicControl.h"

namespace meshlo {

/// When a control stands out for users who asked for high visibility.
enum THighVisibilityMode : std::uint8_t { HV_Off, HV_Always, HV_OnDown };

/// When a control lights up, and whether it goes on and off meanwhile.
enum TFXWhen : std::uint8_t { FX_OnPress, FX_OnOver, FX_OnDemand };
enum TFXBlink : std::uint8_t { FX_NoBlink, FX_BlinkOnPress, FX_BlinkOnOver };

/// The caption for a value.
using TOnVectorDigiGetText = Event<void(TObject* sender, int thisValue, String& thisText)>;

/// Between a normalized value and its text: a kind from 1 to 13 writes the text in that unit, 0 reads it. False when it
/// cannot.
using TTypeInConvertProc = bool (*)(std::uint32_t context, int kind, double& value, String& text);

/// The base of controls that hold a whole number: buttons, selectors, wheels.
class TCustomSelector : public TQuickGraphicControl {
  MESHLO_CLASS(TCustomSelector, TQuickGraphicControl)
 public:
  static constexpr int NoDefaultValue = MaxInt;

  TNotifyEvent OnChange;   // the value moves
  TNotifyEvent OnRelease;  // the user has set it
  std::int64_t TagEx = 0;

  // How the value is typed in and read out. Without a hook it is a plain number.
  TTypeInConvertProc ValueTextHook = nullptr;
  std::uint32_t ValueTextKind = 0;  // tells the hook which value of its owner this is
  int ValueTextMode = 0;            // the unit, 1 to 13; 0 for none

  int Min() const { return min_; }
  int Max() const { return max_; }
  /// The value stays.
  virtual void SetRange(int min, int max);
  int Value() const { return value_; }
  /// Without OnChange.
  void SetValue(int value) { ChangeValue(value, false); }
  virtual void ChangeValue(int value, bool notify) = 0;
  /// The value's place in the range, 0 to 1.
  double GetNormalizedValue() const { return (double(value_) - min_) * scale_; }
  void SetNormalizedValue(double value);

  int DefaultValue() const { return defaultValue_; }
  virtual void SetDefaultValue(int value) { defaultValue_ = value; }
  /// As the user's wish, with both events. Nothing without a default value.
  void ResetToDefault();

  THighVisibilityMode HighVisibility() const { return highVisibility_; }
  virtual void SetHighVisibility(THighVisibilityMode value) { highVisibility_ = value; }

 protected:
  void StoreValue(int value) { value_ = value; }
  /// `value` moved into the range.
  int InRange(int value) const { return std::max(min_, std::min(value, max_)); }
  /// `value` counted on from the other end when it leaves the range.
  int AroundRange(std::int64_t value) const;
  /// Whole notches that the wheel has turned, upwards positive. Touch pads send them in small parts.
  int TakeWheelNotches(int wheelDelta);

 private:
  int wheelRest_ = 0;
  int min_ = 0, max_ = 0, value_ = 0;
  int defaultValue_ = NoDefaultValue;
  double scale_ = 0;  // 1 / (max - min), or 0
  THighVisibilityMode highVisibility_ = HV_OnDown;
};

}  // namespace meshlo
