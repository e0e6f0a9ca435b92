/*
 * Keeps the ruler marks, the pauses and the rail color of a wheel in step with its range and
 * surroundings. SetRulerSteps builds the marks, and UpdateRulerPauses may then move them to whole
 * values and pass these to SetPauses, which reports a possible change of the painted area. The
 * random functions at the end draw from one shared generator.
 */
#include "controls/BaseVectorWheel.h"

#include <cmath>
#include <random>
#include <utility>

#include "platform/Numbers.h"
#include "raster/SystemColors.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TBaseVectorWheel)

void TBaseVectorWheel::Dispatch(TMessage& message) {
  Super::Dispatch(message);
  if (message.Msg == CM_PARENTCOLORCHANGED && HasLook(vwAutoRailColor)) {
    const TColor32 around = RGBOf(GetParentBackgroundColor(this));
    SetRailColor(static_cast<TColor>(ShiftByLuminance(around, -8)));
  }
}

void TBaseVectorWheel::Resize() {
  // The inherited call may destroy this control, so the watch is checked before any member is used
  // again.
  const TControlWatch self(this);
  Super::Resize();
  if (self) UpdateExtent();
}

// --- The ruler

void TBaseVectorWheel::SetRulerSteps(int big, int small, int shape) {
  rulerBigSteps_ = big;
  rulerSmallSteps_ = small;
  rulerShape_ = shape;
  rulerMarks_.clear();
  if (big > 0 || small > 0) {
    // One more mark than parts, to cover both ends. 8 big and 4 small steps give 32 parts and 33
    // marks, of which every fourth is big.
    const int each = std::max(1, small), count = std::max(1, big) * each;
    rulerMarks_.resize(static_cast<std::size_t>(count) + 1);
    for (int i = 0; i <= count; ++i) {
      const float at = float(i) / float(count);
      float length = big > 0 && i % each == 0 ? -1.0f : 1.0f;
      // The factors stay at 0.1 or above, so a big mark keeps its negative sign.
      if (shape & GrowingMarks) length *= at * 0.9f + 0.1f;
      if (shape & LongEnds) length *= std::abs(at * 2 - 1) * 0.9f + 0.1f;
      rulerMarks_[static_cast<std::size_t>(i)] = {at, length};
    }
  }
  UpdateRulerPauses();
}

void TBaseVectorWheel::UpdateRulerPauses() {
  if (Has(wwRulerPauses) || Has(wwRulerPauses_Small)) {
    const bool all = Has(wwRulerPauses_Small);
    std::vector<int> pauses;
    for (TRulerStep& mark : rulerMarks_) {
      if (!all && mark.Length >= 0) continue;
      // Overwrites the even position: in a range of 0 to 10, the mark at 0.125 moves to value 1.
      // SetRange therefore rebuilds the marks instead of adjusting them.
      const int value = RoundToInt((double(RangeMax()) - Min()) * mark.Position) + Min();
      mark.Position = static_cast<float>(PosOf(value));
      const bool inside = (value > Min() || Has(wwEndless)) && value < Max();
      // Marks ascend, so comparing with the last pause is enough to drop duplicates.
      if (inside && (pauses.empty() || pauses.back() != value)) pauses.push_back(value);
    }
    SetPauses(std::move(pauses));
  }
  Invalidate();
}

void TBaseVectorWheel::SetRange(int min, int max) {
  Super::SetRange(min, max);
  // Marks with pauses are placed at whole values, so they depend on the range.
  if ((Has(wwRulerPauses) || Has(wwRulerPauses_Small)) && !IsLoading())
    SetRulerSteps(rulerBigSteps_, rulerSmallSteps_, rulerShape_);
}

void TBaseVectorWheel::SetPauses(std::vector<int> values) {
  Super::SetPauses(std::move(values));
  UpdateExtent();
}

// --- Colors

void TBaseVectorWheel::SetRailColor(TColor value) {
  railColor_ = value;
  Invalidate();
}

void TBaseVectorWheel::SetRailRingColor(TColor value) {
  railRingColor_ = value;
  Invalidate();
}

TColor32 ShiftByLuminance(TColor32 color, int levels) {
  // The weights add up to 65536, hence the divisor of 1 << 24. A gray of 200 with -8 levels
  // changes by -6.
  const int luma =
      GetRValue(TColor(color)) * 19595 + GetGValue(TColor(color)) * 38470 + GetBValue(TColor(color)) * 7471;
  return ColorAddBrightness(color, MulDiv(luma, levels, 1 << 24));
}

namespace {

std::mt19937& Chance() {
  static std::mt19937 generator;
  return generator;
}

}  // namespace

void SeedRandomNumbers(std::uint32_t seed) { Chance().seed(seed); }
// A count of 1 or less returns 0 without drawing, as the distribution needs a valid interval.
int RandomBelow(int count) { return count > 1 ? std::uniform_int_distribution(0, count - 1)(Chance()) : 0; }
float RandomPart() { return std::uniform_real_distribution<float>(0, 1)(Chance()); }

}  // namespace meshlo
