#include "toolkit/CustomSelector.h"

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

void TCustomSelector::ResetToDefault() {
  if (defaultValue_ == NoDefaultValue) return;
  const TControlWatch self(this);
  ChangeValue(defaultValue_, true);
  if (self) OnRelease(this);
}

}  // namespace meshlo
