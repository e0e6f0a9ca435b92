/*
 * Records the start and end callbacks of three units in one shared log: b has no start and throws
 * at its end, c fails to start, yet a still ends.
 */
#include "runtime/UnitRunner.h"

#include <gtest/gtest.h>

#include <string>

#include "runtime/Exceptions.h"

using namespace meshlo;

namespace {
std::string log;
}

TEST(Units, EndsStartedUnitsInReverseOrder) {
  static constexpr Unit units[] = {
      {"a", [] { return !(log += 'a').empty(); }, [] { log += 'A'; }},
      {"b", nullptr, [] { throw Exception(log += 'B'); }},
      {"c", [] { return false; }, [] { log += 'C'; }},
  };
  log.clear();
  UnitRunner runner(units);
  EXPECT_FALSE(runner.StartAll());
  EXPECT_FALSE(runner.Running());
  runner.EndAll();
  runner.EndAll();
  EXPECT_EQ(log, "aBA");
}
