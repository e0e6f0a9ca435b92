#pragma once

#include <algorithm>

#include "toolkit/painting/QuickGraphicControl.h"

namespace meshlo {

/// When a control is highlighted for users who have enabled high visibility.
enum THighVisibilityMode : std::uint8_t { HV_Off, HV_Always, HV_OnDown };

/// When a control lights up, and whether it then blinks.
enum TFXWhen : std::uint8_t { FX_OnPress, FX_OnOver, FX_OnDemand };
enum TFXBlink : std::uint8_t { FX_NoBlink, FX_BlinkOnPress, FX_BlinkOnOver };

/// Provides the caption for a value.
using TOnVectorDigiGetText = Event<void(TObject* sender, int thisValue, String& thisText)>;

/// Converts between a normalized value and its text. With a `kind` from 1 to 13, writes the text in that unit; with 0,
/// reads the text. Returns false if this is not possible.
using TTypeInConvertProc = bool (*)(std::uint32_t context, int kind, double& value, String& text);

/// The base of controls that hold a whole number: buttons, selectors, wheels.
class TCustomSelector : public TQuickGraphicControl {
  MESHLO_CLASS(TCustomSelector, TQuickGraphicControl)
 public:
  static constexpr int NoDefaultValue = MaxInt;

  TNotifyEvent OnChange;   // the value has changed
  TNotifyEvent OnRelease;  // the user has finished a change
  std::int64_t TagEx = 0;

  // Conversion of the value to text and back. Without a hook, the text is a plain number.
  TTypeInConvertProc ValueTextHook = nullptr;
  std::uint32_t ValueTextKind = 0;  // the hook's `context`, which identifies this value for its owner
  int ValueTextMode = 0;            // the hook's `kind`: a unit from 1 to 13; 0 for none

  int Min() const { return min_; }
  int Max() const { return max_; }
  /// Keeps the value, even if it is outside the new range.
  virtual void SetRange(int min, int max);
  int Value() const { return value_; }
  /// Changes the value without calling OnChange.
  void SetValue(int value) { ChangeValue(value, false); }
  virtual void ChangeValue(int value, bool notify) = 0;
  /// Returns the position of the value in the range, from 0 to 1.
  double GetNormalizedValue() const { return (double(value_) - min_) * scale_; }
  void SetNormalizedValue(double value);

  int DefaultValue() const { return defaultValue_; }
  virtual void SetDefaultValue(int value) { defaultValue_ = value; }
  /// Sets the default value and calls both events, as if the user had changed it. Does nothing if there is no default
  /// value.
  void ResetToDefault();

  THighVisibilityMode HighVisibility() const { return highVisibility_; }
  virtual void SetHighVisibility(THighVisibilityMode value) { highVisibility_ = value; }

 protected:
  void StoreValue(int value) { value_ = value; }
  /// Returns the value limited to the range.
  int ClampToRange(int value) const { return std::max(min_, std::min(value, max_)); }
  /// Returns the value wrapped around at the ends of the range.
  int WrapToRange(std::int64_t value) const;
  /// Returns the whole notches that the wheel has turned, upwards positive. Parts of a notch, which touch pads send,
  /// are added up.
  int TakeWheelNotches(int wheelDelta);

 private:
  int wheelRest_ = 0;
  int min_ = 0, max_ = 0, value_ = 0;
  int defaultValue_ = NoDefaultValue;
  double scale_ = 0;  // 1 / (max - min), or 0
  THighVisibilityMode highVisibility_ = HV_OnDown;
};

}  // namespace meshlo
