#include "audio/RateConversion.h"

namespace meshlo {

// There is no resampler yet, and its callers are told so.
bool ConvertRate(const TWAVSample&, TWAVSample&, double, bool, int) { return false; }

}  // namespace meshlo
