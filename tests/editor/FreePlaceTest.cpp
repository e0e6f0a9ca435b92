/*
 * Compares FindFreePlace with an exhaustive search over 300 random layouts, repeatable thanks to
 * the fixed seed.
 */
#include "editor/FreePlace.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

using namespace meshlo;

TEST(FreePlace, IsTheNearestOne) {
  std::mt19937 random(1);
  const auto upTo = [&](int max) { return static_cast<int>(random() % static_cast<unsigned>(max + 1)); };
  for (int round = 0; round < 300; ++round) {
    std::vector<TRect> taken;
    for (int i = upTo(12); i > 0; --i) {
      const TPoint at{upTo(20), upTo(20)};
      taken.push_back({at.X, at.Y, at.X + upTo(10), at.Y + upTo(10)});
    }
    const TPoint wish{upTo(30), upTo(30)}, corner{upTo(9), upTo(9)};
    const auto distance = [&](TPoint at) {
      // Sideways steps weigh three times as much: an offset of (2, 8) costs hypot(6, 8) = 10.
      return std::hypot(3 * (at.X - std::max(wish.X, corner.X)), at.Y - std::max(wish.Y, corner.Y));
    };
    const auto isFree = [&](TPoint at) {
      return at.X >= corner.X && at.Y >= corner.Y && std::ranges::none_of(taken, [at](const TRect& area) {
               // Edges are free: an area from 5 to 8 blocks only 6 and 7.
               return area.Left < at.X && at.X < area.Right && area.Top < at.Y && at.Y < area.Bottom;
             });
    };
    double nearest = 1e9;
    // Areas end at 30 or earlier, so row 30 is free and the nearest place is within the grid.
    for (int y = 0; y < 60; ++y) {
      for (int x = 0; x < 60; ++x) {
        if (isFree({x, y})) nearest = std::min(nearest, distance({x, y}));
      }
    }
    const TPoint found = FindFreePlace(taken, wish, corner, 3);
    EXPECT_TRUE(isFree(found)) << round;
    // Distances are compared because several places may be equally near.
    EXPECT_FLOAT_EQ(static_cast<float>(distance(found)), static_cast<float>(nearest)) << round;
  }
}
