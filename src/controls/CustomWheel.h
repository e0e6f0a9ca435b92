#pragma once

#include <optional>
#include <vector>

#include "raster/FloatGeometry.h"
#include "toolkit/buttons/CustomSelector.h"

namespace meshlo {

/// A set.
using TWheelOptions = std::uint32_t;
enum TWheelOption : TWheelOptions {
  wwAutoSize = 1u << 0,           // a slider's length follows its ruler
  wwCentered = 1u << 1,           // the filled part begins in the middle
  wwRight = 1u << 2,              // or at the end
  wwEndless = 1u << 3,            // behind one end comes the other
  wwPause = 1u << 4,              // drags rest at the default value,
  wwRulerPauses = 1u << 5,        // at the big marks of the ruler,
  wwRulerPauses_Small = 1u << 6,  // or at all of them
  wwShowDisabled = 1u << 7,
  wwNoMouseRelocation = 1u << 8,  // after a drag the pointer does not go to a slider's handle
  wwSmoothing = 1u << 9,          // what is shown glides to the value
  wwTweakSmoothing = 1u << 10,    // also during drags
  wwBorder = 1u << 11,            // no effect
  wwNoPress = 1u << 12,           // a digit wheel looks the same while it is held
  wwIncMode = 1u << 13,           // a press in the upper or lower third counts on as long as it is held
  wwSliderIncMode = 1u << 14,     // a press beside a slider's handle moves it towards the pointer
  wwNeedRelease = 1u << 15,       // OnRelease comes though the value is the same
  wwDelayedChange = 1u << 16,     // OnRelease comes when a drag rests, too
  wwNoVisSmoothing = 1u << 17,    // no effect
  wwInvalidateHandle = 1u << 18,  // a new value shows in a slider's handle only
  wwKnobBeforeMask = 1u << 19,    // no effect
  wwFixedMoveSpeed = 1u << 20,    // touch and pen are no faster than the mouse
  wwFlipOrientation = 1u << 21,   // the mouse works across
  wwNoRightClick = 1u << 22,      // does not turn a knob to the pointer
  wwBigLine = 1u << 23,           // no effect
  wwShadow = 1u << 24,            // no effect
  wwUpdateOnSmooth = 1u << 25,    // OnChange also tells each step of the gliding
  wwReversedLink = 1u << 26,      // the linked wheel follows the same direction of the mouse
};

/// The base of all that is turned, pushed or counted: knobs, sliders and digit wheels. A drag has no end at the edge of
/// the screen, a modifier makes it finer, and it can rest at marked values, the pauses. It paints nothing.
class TCustomWheel : public TCustomSelector {
  MESHLO_CLASS(TCustomWheel, TCustomSelector)
 public:
  TNotifyEvent OnPressedChange;
  int MoveSpeed = 32;            // sixteenths of a step for each pixel of a fine drag
  int SlowMotionDiv = 4;         // how much slower that is than a plain one, 1 to 256
  int ShiftSpeedMultiplier = 2;  // of the mouse wheel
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
  /// The button whose opposite makes a drag fine.
  TMouseButton MouseButton() const { return mouseButton_; }
  void SetMouseButton(TMouseButton value);
  /// Turned by the same drag, in its other direction.
  TCustomWheel* LinkedWheel() const { return linkedWheel_; }
  void SetLinkedWheel(TCustomWheel* value);
  /// How much farther than the control the mouse reaches it, to each side.
  TPoint HotSides() const { return hotSides_; }
  void SetHotSides(int x, int y);

  // Value
  void SetRange(int min, int max) override;
  void SetDefaultValue(int value) override;
  void ChangeValue(int value, bool notify) override;
  /// Counts on behind the ends with wwEndless. Without `smooth` it shows at once.
  void SetValueEx(std::int64_t value, bool notify, bool smooth);
  /// As keys do: the count is in eighths of what a notch of the mouse wheel does. Stops at a pause.
  virtual void StepBy(int count);
  /// Regardless of pauses.
  void NudgeBy(int delta) { SetValueEx(std::int64_t{Value()} + delta, true, true); }
  void JumpToPause(int direction);
  /// Ascending.
  const std::vector<int>& Pauses() const { return pauses_; }
  virtual void SetPauses(std::vector<int> values);
  bool ValueIsAtPause() const;

  // What painting shows
  double DisplayPos() const { return displayPos_; }
  /// Where that goes: the value's place, 0 to 1.
  double TargetPos() const { return PosOf(Value()); }
  double PosOf(int value) const { return (double(value) - Min()) * posScale_; }
  bool Pressed() const { return pressed_; }
  /// Held and turned, not counted on by its arrows.
  bool Dragged() const { return pressed_ && drag_ != TDrag::Steps && drag_ != TDrag::ButtonSteps; }
  /// 0 to 1, while the wheel lights up.
  float FXLevel() const { return fxLevel_; }
  void SetFXActive(bool value);

  /// For handlers of OnMouseDown: the press is theirs.
  void CancelPress() { pressCancelled_ = true; }

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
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
  /// The mouse works along the x axis.
  bool DragsAcross() const { return (orientation_ == trHorizontal) != Has(wwFlipOrientation); }
  int RangeMax() const { return Has(wwEndless) ? Max() + 1 : Max(); }
  /// This drag, or with the modifiers held, passes over the pauses.
  bool PausesOff() const { return pausesOff_; }
  /// After the value was set in the midst of a drag: that goes on from there.
  void RestartDrag();
  /// The value where a held step stops.
  void SetStepTarget(int value) { valueAtPress_ = value; }

  void UpdateHotRect() override;
  virtual void SetDisplayPos(double value);
  /// Without painting it.
  void StoreDisplayPos(double value);
  virtual void SetPressed(bool value);
  void InvalidateValue() { Invalidate(); }
  virtual TPauseMarks GetPauseMarkMode() const { return TPauseMarks::None; }
  /// The value that a click there selects, if any.
  virtual std::optional<TPointValue> ValueAtPoint(int, int) { return std::nullopt; }
  /// Milliseconds between the steps of a held button.
  virtual int GetRepeatDelay(bool first);
  /// Makes one, and answers when the next one follows.
  virtual int StepTick(int interval);
  /// The step that a press there repeats, 0 for none.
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

  /// The control is taken hold of: by the mouse, a finger or a gesture. The linked wheel goes with it.
  void BeginHold();
  /// OnRelease follows a change, or always with `tell`.
  void EndHold(bool tell);
  void BeginMove();
  void MoveBy(TShiftState shift, double way);
  /// In design pixels. `strayed` is how far the pointer has left the direction in which it works.
  void DragBy(TShiftState shift, double up, double right, double strayed);

  bool SelectPoint(TMouseButton button, TShiftState shift, int x, int y, bool& dragFollows);
  void BeginDrag(TShiftState shift);
  void DragWithMouse(TShiftState shift);
  void EndMouseDrag(TShiftState shift);
  void BeginSteps(TShiftState shift);
  void RepeatStep(TObject*);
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
  bool pressCancelled_ = false;
  bool rightPressUsed_ = false;  // no menu follows
  bool jumps_ = false;           // the value that is being set shows at once
  int valueAtPress_ = NoDefaultValue;
  int stepDir_ = 0;        // what a held button repeats
  TCursor ownCursor_ = 0;  // without the arrows of the stepping zones
  double dragPos_ = 0;     // StepLength() for each step, PauseLength() more for each pause
  bool atPause_ = false, pausesOff_ = false;
  bool penDrag_ = false;
  double strayed_ = 0;    // of a pen's drag
  double gestureAt_ = 0;  // the distance or angle of its last event
  TPointD touchAt_;

  float fxLevel_ = 0;
  bool fxActive_ = false;
};

}  // namespace meshlo
