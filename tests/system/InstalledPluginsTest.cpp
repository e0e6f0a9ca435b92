#include <gtest/gtest.h>

#include "support/Paths.h"
#include "support/RunProgram.h"

// One plug-in of each make and format; bin/survey-plugins takes all of them through the same.
TEST(InstalledPlugins, LoadRenderSaveRestoreAndUnload) {
  const ProgramOutcome outcome =
      RunProgram(Quoted(BinDir() + "/survey-plugins") +
                 " ZamComp-vst ZamDelay.vst3 3BandEQ DragonflyPlate amsynth /limiter-stereo Nekobi");
  EXPECT_NE(outcome.Output.find("wrapper: 7 of 7 good\nprogram: 7 of 7 good\n"), std::string::npos) << outcome.Output;
}
