#include "core/shell/Units.h"

#include <gtest/gtest.h>

#include "support/HomeFolder.h"

TEST(LibraryUnits, StartAndEndRepeatedly) {
  const HomeFolder home;
  meshlo::UnitRunner runner(meshlo::LibraryUnits());
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(runner.StartAll());
    runner.EndAll();
  }
}
