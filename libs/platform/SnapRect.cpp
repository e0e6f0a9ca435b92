#include "platform/SnapRect.h"

#include <cstdlib>

namespace meshlo {
namespace {

/// The edges of the rectangles on one axis, and the distance at which they still snap.
class Axis {
 public:
  std::int32_t &MovedLow, &MovedHigh;
  std::int64_t Low, High, TargetLow, TargetHigh;
  std::int32_t& Distance;

  bool Near() const { return Low < TargetHigh + Distance && High > TargetLow - Distance; }

  bool AlignLow(std::int64_t to) { return Align(Low, to, to); }
  bool AlignHigh(std::int64_t to) { return Align(High, to, to - (MovedHigh - MovedLow)); }
  bool AlignOutside() {
    const bool low = AlignLow(TargetHigh);
    return AlignHigh(TargetLow) || low;
  }
  void AlignInside() {
    AlignLow(TargetLow);
    AlignHigh(TargetHigh);
  }

 private:
  bool Align(std::int64_t edge, std::int64_t to, std::int64_t newLow) {
    const std::int64_t gap = std::abs(edge - to);
    if (gap >= Distance) return false;
    Distance = static_cast<std::int32_t>(gap);
    const std::int32_t size = MovedHigh - MovedLow;
    MovedLow = static_cast<std::int32_t>(newLow);
    MovedHigh = MovedLow + size;
    return true;
  }
};

}  // namespace

void SnapRectToRect(TRect& moved, const TRect& current, const TRect& target, std::int32_t& distanceX,
                    std::int32_t& distanceY) {
  Axis x{moved.Left, moved.Right, current.Left, current.Right, target.Left, target.Right, distanceX};
  Axis y{moved.Top, moved.Bottom, current.Top, current.Bottom, target.Top, target.Bottom, distanceY};
  if (!x.Near() || !y.Near()) return;
  if (x.AlignOutside()) y.AlignInside();
  if (y.AlignOutside()) x.AlignInside();
}

}  // namespace meshlo
