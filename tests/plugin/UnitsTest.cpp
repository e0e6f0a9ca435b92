/*
 * Starts and ends the library's units twice in one process, and checks that a start replaces a
 * random sequence seeded before it.
 */
#include "plugin/Units.h"

#include <gtest/gtest.h>

#include "controls/BaseVectorWheel.h"
#include "controls/NameEdit.h"
#include "toolkit/buttons/QuickCombo.h"

TEST(LibraryUnits, StartAndEndRepeatedly) {
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(meshlo::StartUnits());
    EXPECT_TRUE(meshlo::UnitsRunning());
    EXPECT_EQ(meshlo::ShowNameDialog, meshlo::EditNameDialog) << "combo boxes can be edited";
    meshlo::EndUnits();
    EXPECT_FALSE(meshlo::UnitsRunning());
  }
}

TEST(LibraryUnits, StartWithNewRandomNumbers) {
  meshlo::SeedRandomNumbers(1);
  const float repeated = meshlo::RandomPart();
  // With this seed alone the next number would equal repeated, so a different one proves that
  // StartUnits seeds anew.
  meshlo::SeedRandomNumbers(1);
  EXPECT_TRUE(meshlo::StartUnits());
  EXPECT_NE(meshlo::RandomPart(), repeated);
  meshlo::EndUnits();
}
