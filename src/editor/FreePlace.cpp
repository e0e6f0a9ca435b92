#include "editor/FreePlace.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <ranges>

namespace meshlo {

TPoint FindFreePlace(std::vector<TRect> taken, TPoint wish, TPoint corner, float sideways) {
  wish = {std::max(wish.X, corner.X), std::max(wish.Y, corner.Y)};
  std::ranges::sort(taken, {}, &TRect::Left);
  // The nearest point is at the height of the wish, or at the upper or lower edge of an area.
  std::vector<int> heights{wish.Y};
  for (const TRect& area : taken) heights.insert(heights.end(), {area.Top, area.Bottom});
  std::ranges::sort(heights);  // of two equally near points, the upper one is returned
  TPoint nearest;
  float min = std::numeric_limits<float>::infinity();
  for (const int y : heights) {
    if (y < corner.Y) continue;
    int left = wish.X, right = wish.X;
    const auto covers = [y](const TRect& area, int x) {
      return area.Left < x && x < area.Right && area.Top < y && y < area.Bottom;
    };
    for (const TRect& area : taken) {
      if (covers(area, right)) right = area.Right;
    }
    for (const TRect& area : std::views::reverse(taken)) {
      if (covers(area, left)) left = area.Left;
    }
    for (const int x : {left, right}) {
      const float distance = std::hypot(sideways * static_cast<float>(x - wish.X), static_cast<float>(y - wish.Y));
      if (x >= corner.X && distance < min) nearest = {x, y}, min = distance;
    }
  }
  return nearest;
}

}  // namespace meshlo
