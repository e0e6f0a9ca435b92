#pragma once

#include <optional>
#include <vector>

#include "raster/FloatGeometry.h"
#include "toolkit/buttons/CustomSelector.h"

namespace meshlo {

/// A set of TWheelOption flags.
using TWheelOptions = std::uint32_t;
enum TWheelOption : TWheelOptions {
  wwAutoSize = 1u << 0,           // fits the length of a slider to its ruler
  wwCentered = 1u << 1,           // the filled part begins in the middle
  wwRight = 1u << 2,              // the filled part begins at the end
  wwEndless = 1u << 3,            // the value wraps around at the ends
  wwPause = 1u << 4,              // drags pause at the default value
  wwRulerPauses = 1u << 5,        // drags pause at the big marks of the ruler
  wwRulerPauses_Small = 1u << 6,  // drags pause at all marks of the ruler
  wwShowDisabled = 1u << 7,
  wwNoMouseRelocation = 1u << 8,  // the pointer does not move to a slider's handle after a drag
  wwSmoothing = 1u << 9,          // the displayed position glides to the value
  wwTweakSmoothing = 1u << 10,    // smoothing also during drags
  wwBorder = 1u << 11,            // no effect
  wwNoPress = 1u << 12,           // a digit wheel looks the same while it is held
  wwIncMode = 1u << 13,           // holding the mouse in the upper or lower third repeats steps
  wwSliderIncMode = 1u << 14,     // a press beside a slider's handle moves the handle towards the pointer
  wwNeedRelease = 1u << 15,       // calls OnRelease even if the value is unchanged
  wwDelayedChange = 1u << 16,     // also calls OnRelease when the mouse rests during a drag
  wwNoVisSmoothing = 1u << 17,    // no effect
  wwInvalidateHandle = 1u << 18,  // a new value only repaints the area of a slider's handle
  wwKnobBeforeMask = 1u << 19,    // no effect
  wwFixedMoveSpeed = 1u << 20,    // touch and pen are not faster than the mouse
  wwFlipOrientation = 1u << 21,   // drags use the other axis of the mouse
  wwNoRightClick = 1u << 22,      // a right click does not turn a knob to the pointer
  wwBigLine = 1u << 23,           // no effect
  wwShadow = 1u << 24,            // no effect
  wwUpdateOnSmooth = 1u << 25,    // also calls OnChange for each step of smoothing
  wwReversedLink = 1u << 26,      // the linked wheel uses the same axis of the mouse, not the other one
};

/// The base of knobs, sliders and digit wheels, without any painting. A drag continues beyond the edge of the screen,
/// is finer while a modifier key is held, and can rest at marked values, the pauses.
class TCustomWheel : public TCustomSelector {
  MESHLO_CLASS(TCustomWheel, TCustomSelector)
 public:
  TNotifyEvent OnPressedChange;
  int MoveSpeed = 32;            // sixteenths of a step for each pixel of a normal drag
  int SlowMotionDiv = 4;         // how many times slower a fine drag is, 1 to 256
  int ShiftSpeedMultiplier = 2;  // for the mouse wheel while Shift is held
  TFXWhen FXWhen = FX_OnPress;
  TFXBlink FXBlink = FX_NoBlink;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Loaded() override;
  void ChangeScale(int m, int d) override;
  void Dispatch(TMessage& message) override;
  void Notification(TComponent* component, ComponentOperation operation) override;

  TWheelOptions Options() const { return options_; }
  void SetOptions(TWheelOptions value);
  TTrackBarOrientation Orientation() const { return orientation_; }
  virtual void SetOrientation(TTrackBarOrientation value) { orientation_ = value; }
  /// The button for drags. Holding the opposite one, too, makes a drag fine.
  TMouseButton MouseButton() const { return mouseButton_; }
  void SetMouseButton(TMouseButton value);
  /// Another wheel that the same drag turns, with the other axis of the mouse.
  TCustomWheel* LinkedWheel() const { return linkedWheel_; }
  void SetLinkedWheel(TCustomWheel* value);
  /// The distance by which the area for the mouse extends beyond the control, at the sides (X) and above and below (Y).
  TPoint HotSides() const { return hotSides_; }
  void SetHotSides(int x, int y);

  // Value
  void SetRange(int min, int max) override;
  void SetDefaultValue(int value) override;
  void ChangeValue(int value, bool notify) override;
  /// With wwEndless, a value beyond one end continues from the other. Without `smooth`, it is displayed immediately.
  void SetValueEx(std::int64_t value, bool notify, bool smooth);
  /// Changes the value by `count` eighths of a notch of the mouse wheel. Stops at a pause.
  virtual void StepBy(int count);
  /// Changes the value without stopping at pauses.
  void NudgeBy(int delta) { SetValueEx(std::int64_t{Value()} + delta, true, true); }
  void JumpToPause(int direction);
  /// Returns the pauses in ascending order.
  const std::vector<int>& Pauses() const { return pauses_; }
  virtual void SetPauses(std::vector<int> values);
  bool ValueIsAtPause() const;

  // The displayed state
  double DisplayPos() const { return displayPos_; }
  /// Returns the position of the value, 0 to 1, to which DisplayPos glides.
  double TargetPos() const { return PosOf(Value()); }
  double PosOf(int value) const { return (double(value) - Min()) * posScale_; }
  bool Pressed() const { return pressed_; }
  /// Returns whether the user is dragging the wheel, not just holding a button that repeats steps.
  bool Dragged() const { return pressed_ && drag_ != TDrag::Steps && drag_ != TDrag::ButtonSteps; }
  /// Returns how far the wheel is lit up, 0 to 1.
  float FXLevel() const { return fxLevel_; }
  void SetFXActive(bool value);

  /// Called by handlers of OnMouseDown that process the press themselves. The wheel then ignores it.
  void CancelPress() { pressCanceled_ = true; }

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  void Click() override;
  bool DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) override;
  void DoTouch() override;
  void DoGesture(const TGestureEventInfo& info, bool& handled) override;

 protected:
  enum class TDrag : std::uint8_t { None, Mouse, Touch, Steps, ButtonSteps };
  enum class TPauseMarks : std::uint8_t { None, Hidden, Shown };
  struct TPointValue {
    int Value;
    bool DragFollows;
  };

  TDrag Drag() const { return drag_; }
  bool Has(TWheelOptions option) const { return (options_ & option) != 0; }
  /// Returns whether horizontal movements of the mouse turn the wheel.
  bool DragsHorizontally() const { return (orientation_ == trHorizontal) != Has(wwFlipOrientation); }
  int RangeMax() const { return Has(wwEndless) ? Max() + 1 : Max(); }
  /// Returns whether the current drag ignores the pauses.
  bool PausesOff() const { return pausesOff_; }
  /// Continues a drag from the current value. Call this after you set the value during a drag.
  void RestartDrag();
  /// Sets the value at which repeated steps stop.
  void SetStepTarget(int value) { valueAtPress_ = value; }

  void UpdateHotRect() override;
  virtual void SetDisplayPos(double value);
  /// Changes the displayed position without repainting.
  void StoreDisplayPos(double value);
  virtual void SetPressed(bool value);
  void InvalidateValue() { Invalidate(); }
  virtual TPauseMarks GetPauseMarkMode() const { return TPauseMarks::None; }
  /// Returns the value that a click at this point selects, if any.
  virtual std::optional<TPointValue> ValueAtPoint(int, int) { return std::nullopt; }
  /// Returns the time between repeated steps, in milliseconds.
  virtual int GetRepeatDelay(bool first);
  /// Makes one of the repeated steps. Returns the time until the next one.
  virtual int StepTick(int interval);
  /// Returns the step that is repeated while the mouse is held at this coordinate, or 0.
  virtual int GetIncModeStep(int coordinate);

 private:
  bool IsSmallRange() const { return std::int64_t{Max()} - Min() < 33; }
  double StepLength() const { return SlowMotionDiv * 16.0; }
  double PauseLength() const { return MoveSpeed * 20.0 * SlowMotionDiv; }
  double DragLength() const;

  void UpdateDisplayPos(bool jump = false);
  void StopSmoothing();
  void SmoothingStep();
  static void Smooth(void* self) { static_cast<TCustomWheel*>(self)->SmoothingStep(); }
  void FXStep();
  static void AnimateFX(void* self) { static_cast<TCustomWheel*>(self)->FXStep(); }

  /// Called when the mouse, a finger or a gesture starts to move the wheel. The linked wheel moves, too.
  void BeginHold();
  /// Calls OnRelease if the value has changed, and with `alwaysNotify` in any case.
  void EndHold(bool alwaysNotify);
  void BeginMove();
  void MoveBy(TShiftState shift, double distance);
  /// Distances are in pixels at a scale of 100 %. `sidewaysDistance` is how far a pen or finger has moved at right
  /// angles to the drag, which slows the drag down.
  void DragBy(TShiftState shift, double up, double right, double sidewaysDistance);

  bool SelectPoint(TMouseButton button, TShiftState shift, int x, int y, bool& dragFollows);
  void BeginDrag(TShiftState shift);
  bool IsMouseDrag() const { return drag_ != TDrag::None && drag_ != TDrag::Touch; }
  void DragWithMouse(TShiftState shift);
  void EndMouseDrag(TShiftState shift);
  void BeginSteps(TShiftState shift);
  /// Makes a step and starts the timer for the next one.
  void MakeStep(bool first);
  void RepeatStep(TObject*) { MakeStep(false); }
  void DelayedRelease(TObject*);
  void UpdateStepCursor();
  void UpdateFineMask();

  TWheelOptions options_ = wwAutoSize;
  TTrackBarOrientation orientation_ = trVertical;
  TMouseButton mouseButton_ = mbLeft, pressButton_ = mbLeft;
  TShiftState fineMask_ = ssCtrl | ssRight;
  TCustomWheel* linkedWheel_ = nullptr;  // borrowed
  TPoint hotSides_;
  std::vector<int> pauses_;
  double posScale_ = 0;
  double displayPos_ = 0;

  TDrag drag_ = TDrag::None;
  bool pressed_ = false, hover_ = false;
  bool pressCanceled_ = false;
  bool rightPressUsed_ = false;  // no context menu opens after this press
  bool skipSmoothing_ = false;   // the next change of the value is displayed immediately
  int valueAtPress_ = NoDefaultValue;
  int stepDir_ = 0;        // the step that a held button repeats
  TCursor ownCursor_ = 0;  // the cursor outside the areas that repeat steps
  double dragPos_ = 0;     // StepLength() per step, plus PauseLength() per pause
  bool atPause_ = false, pausesOff_ = false;
  bool penDrag_ = false;
  double sidewaysDistance_ = 0;  // for drags with a pen
  double gestureAt_ = 0;         // distance, angle or position at the last gesture event
  TPointD touchAt_;

  float fxLevel_ = 0;
  bool fxActive_ = false;
};

}  // namespace meshlo
