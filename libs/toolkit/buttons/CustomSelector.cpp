#include "toolkit/buttons/CustomSelector.h"

#include "platform/Numbers.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TCustomSelector)

void TCustomSelector::SetRange(int min, int max) {
  min_ = min;
  max_ = max;
  scale_ = max > min ? 1 / (double(max) - min) : 0;
}

void TCustomSelector::SetNormalizedValue(double value) {
  ChangeValue(RoundToInt(min_ + (double(max_) - min_) * value), false);
}

int TCustomSelector::WrapToRange(std::int64_t value) const {
  const std::int64_t count = std::int64_t{max_} - min_ + 1;
  if (count < 1) return min_;
  const std::int64_t from = (value - min_) % count;
  return static_cast<int>(min_ + (from < 0 ? from + count : from));
}

int TCustomSelector::TakeWheelNotches(int wheelDelta) {
  if ((wheelDelta < 0) != (wheelRest_ < 0)) wheelRest_ = 0;  // the direction has changed
  wheelRest_ += wheelDelta;
  const int notches = wheelRest_ / WheelNotch;
  wheelRest_ %= WheelNotch;
  return notches;
}

void TCustomSelector::ResetToDefault() {
  if (defaultValue_ == NoDefaultValue) return;
  const TControlWatch self(this);
  ChangeValue(defaultValue_, true);
  if (self) OnRelease(this);
}

}  // namespace meshlo
