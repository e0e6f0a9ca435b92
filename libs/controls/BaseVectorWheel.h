#pragma once

#include "controls/CustomWheel.h"

namespace meshlo {

/// A set of TVectorWheelOption flags.
using TVectorWheelOptions = std::uint16_t;
enum TVectorWheelOption : TVectorWheelOptions {
  vwPointerOnCap = 1u << 0,
  vwFillRuler = 1u << 1,   // lights the marks in the filled range
  vwReflection = 1u << 2,  // the handle of a slider reflects the filled rail
  vwSnapRuler = 1u << 3,   // aligns the marks of a slider with whole pixels
  vwSnapHandle = 1u << 4,  // aligns the handle of a slider with whole pixels
  vwFillRail = 1u << 5,
  vwAutoRailColor = 1u << 6,  // derives RailColor from the color around the control
  vwAutoGearOutColor = 1u << 7,
  vwRaiseCap = 1u << 8,     // the cap grows while the knob is held
  vwAltRulerPan = 1u << 9,  // RulerPan does not move the rail
  vwPointerWithGearColor = 1u << 10,
  vwShortRail = 1u << 11,  // fills only the part of the rail around the value
};

/// A mark beside a rail.
struct TRulerStep {
  float Position = 0;  // 0 to 1 along the rail
  float Length = 1;    // negative for big marks
};

/// The common part of knobs and sliders: the ruler, with pauses at its marks, and the colors of the rail.
class TBaseVectorWheel : public TCustomWheel {
  MESHLO_CLASS(TBaseVectorWheel, TCustomWheel)
 public:
  enum TRulerShape : int { EvenMarks = 0, GrowingMarks = 1, LongEnds = 2 };

  TVectorWheelOptions VectorOptions = 0;  // takes effect at the next paint

  void Dispatch(TMessage& message) override;
  void Resize() override;

  int RulerBigSteps() const { return rulerBigSteps_; }
  int RulerSmallSteps() const { return rulerSmallSteps_; }
  /// Divides the range into big steps, and each of these into small ones; 0 means none. The shape is a set of
  /// TRulerShape flags.
  void SetRulerSteps(int big, int small, int shape = EvenMarks);
  const std::vector<TRulerStep>& RulerMarks() const { return rulerMarks_; }

  void SetRange(int min, int max) override;
  void SetPauses(std::vector<int> values) override;

  TColor RailColor() const { return railColor_; }
  virtual void SetRailColor(TColor value);
  TColor RailRingColor() const { return railRingColor_; }
  void SetRailRingColor(TColor value);

  /// Selects a random look.
  virtual void RandomizeStyle() = 0;

 protected:
  bool HasLook(TVectorWheelOption option) const { return (VectorOptions & option) != 0; }
  virtual void UpdateRulerPauses();
  /// Called when the area that painting covers may have changed.
  virtual void UpdateExtent() {}

 private:
  int rulerBigSteps_ = 8, rulerSmallSteps_ = 4, rulerShape_ = EvenMarks;
  std::vector<TRulerStep> rulerMarks_;
  TColor railColor_ = 0, railRingColor_ = clNone;
};

/// Adds levels * luma / 256 to red, green and blue, so that dark colors change less. Negative levels darken.
TColor32 ShiftByLuminance(TColor32 color, int levels);

/// Without a seed, the numbers below are the same after each start.
void SeedRandomNumbers(std::uint32_t seed);
/// Return random numbers from 0 to count - 1, and from 0 to 1.
int RandomBelow(int count);
float RandomPart();

}  // namespace meshlo
