#pragma once

#include "controls/CustomWheel.h"

namespace meshlo {

/// A set.
using TVectorWheelOptions = std::uint16_t;
enum TVectorWheelOption : TVectorWheelOptions {
  vwPointerOnCap = 1u << 0,
  vwFillRuler = 1u << 1,   // the marks that the value has reached are lit
  vwReflection = 1u << 2,  // the filled rail shows on a slider's handle
  vwSnapRuler = 1u << 3,   // a slider's marks stand on whole pixels,
  vwSnapHandle = 1u << 4,  // and so does its handle
  vwFillRail = 1u << 5,
  vwAutoRailColor = 1u << 6,  // a shade of the colour around the control
  vwAutoGearOutColor = 1u << 7,
  vwRaiseCap = 1u << 8,     // it grows while the knob is held
  vwAltRulerPan = 1u << 9,  // RulerPan leaves the rail in the middle
  vwPointerWithGearColor = 1u << 10,
  vwShortRail = 1u << 11,  // only the part around the value is filled
};

/// A mark beside a rail.
struct TRulerStep {
  float Position = 0;  // 0 to 1 along the way
  float Length = 1;    // negative for the big ones
};

/// What drawn knobs and sliders share: the ruler, with pauses at its marks, and the colours of the rail.
class TBaseVectorWheel : public TCustomWheel {
  MESHLO_CLASS(TBaseVectorWheel, TCustomWheel)
 public:
  enum TRulerShape : int { EvenMarks = 0, GrowingMarks = 1, LongEnds = 2 };

  TVectorWheelOptions VectorOptions = 0;  // shows with the next paint

  void Dispatch(TMessage& message) override;
  void Resize() override;

  int RulerBigSteps() const { return rulerBigSteps_; }
  int RulerSmallSteps() const { return rulerSmallSteps_; }
  /// 0 for none. Small steps divide big ones. The shape is a set of TRulerShape.
  void SetRulerSteps(int big, int small, int shape = EvenMarks);
  const std::vector<TRulerStep>& RulerMarks() const { return rulerMarks_; }

  void SetRange(int min, int max) override;
  void SetPauses(std::vector<int> values) override;

  TColor RailColor() const { return railColor_; }
  virtual void SetRailColor(TColor value);
  TColor RailRingColor() const { return railRingColor_; }
  void SetRailRingColor(TColor value);

  /// A look by chance.
  virtual void RandomizeStyle() = 0;

 protected:
  bool HasLook(TVectorWheelOption option) const { return (VectorOptions & option) != 0; }
  virtual void UpdateRulerPauses();
  /// What painting covers may have changed.
  virtual void UpdateExtent() {}

 private:
  int rulerBigSteps_ = 8, rulerSmallSteps_ = 4, rulerShape_ = EvenMarks;
  std::vector<TRulerStep> rulerMarks_;
  TColor railColor_ = 0, railRingColor_ = clNone;
};

/// Brighter (or, negative, darker) by as many levels as white would be; the darker the colour the fewer.
TColor32 ShiftByLuminance(TColor32 color, int levels);

/// For the looks by chance: 0 to count - 1, and 0 to 1.
int RandomBelow(int count);
float RandomPart();

}  // namespace meshlo
