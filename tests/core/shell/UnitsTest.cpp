/*
 * Starts and ends the units twice, so that starting after an end is covered.
 */
#include "core/shell/Units.h"

#include <gtest/gtest.h>

TEST(LibraryUnits, StartAndEndRepeatedly) {
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(meshlo::StartUnits());
    EXPECT_TRUE(meshlo::UnitsRunning());
    meshlo::EndUnits();
    EXPECT_FALSE(meshlo::UnitsRunning());
  }
}
