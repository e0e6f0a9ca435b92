#pragma once

#include "toolkit/QuickGraphicControl.h"

namespace meshlo {

/// When a control stands out for users who asked for high visibility.
enum THighVisibilityMode : std::uint8_t { HV_Off, HV_Always, HV_OnDown };

/// The base of controls that hold a whole number: buttons, selectors, wheels.
class TCustomSelector : public TQuickGraphicControl {
  MESHLO_CLASS(TCustomSelector, TQuickGraphicControl)
 public:
  static constexpr int NoDefaultValue = MaxInt;

  TNotifyEvent OnChange;   // the value moves
  TNotifyEvent OnRelease;  // the user has set it
  std::int64_t TagEx = 0;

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
  virtual void ResetToDefault();

  THighVisibilityMode HighVisibility() const { return highVisibility_; }
  virtual void SetHighVisibility(THighVisibilityMode value) { highVisibility_ = value; }

 protected:
  void StoreValue(int value) { value_ = value; }

 private:
  int min_ = 0, max_ = 0, value_ = 0;
  int defaultValue_ = NoDefaultValue;
  double scale_ = 0;  // 1 / (max - min), or 0
  THighVisibilityMode highVisibility_ = HV_OnDown;
};

}  // namespace meshlo
