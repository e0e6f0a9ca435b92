#include <gtest/gtest.h>

#include "support/Paths.h"
#include "support/RunProgram.h"

// Tests one plug-in of each developer and format. Run bin/survey-plugins by hand to test all that are installed.
TEST(InstalledPlugins, LoadRenderSaveRestoreAndUnload) {
  const ProgramOutcome outcome =
      RunProgram(Quoted(BinDir() + "/survey-plugins") +
                 " ZamComp-vst ZamDelay.vst3 3BandEQ DragonflyPlate amsynth /limiter-stereo Nekobi");
  EXPECT_NE(outcome.Output.find("wrapper: 7 of 7 good\nprogram: 7 of 7 good\n"), std::string::npos) << outcome.Output;
}
