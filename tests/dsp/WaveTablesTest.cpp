/*
 * Samples the shared tables at their turning points, where an index that is off by one would show.
 * A cycle has 16384 entries, so a quarter is 4096 and a half is 8192.
 */
#include "dsp/WaveTables.h"

#include <gtest/gtest.h>

using namespace meshlo;

TEST(WaveTables, HoldOneCycleOfEachShape) {
  InitWaveTables();
  struct Case {
    const float* Table;
    int Index;
    double Value;
  };
  // The triangle rises by 1/4096 per entry and the saw by 1/8192, hence 16383 / 8192 - 1 =
  // 0.9998779296875. The noise entries are compared with fixed numbers, so the generator must give
  // the same sequence in every run.
  for (const Case& c : {Case{SineTable, 0, 0},
                        Case{SineTable, 4096, 1},
                        Case{SineTable, 12288, -1},
                        Case{TriangleTable, 4095, 0.999755859375},
                        Case{TriangleTable, 4096, 1},
                        Case{TriangleTable, 12288, -1},
                        Case{TriangleTable, 16383, -0.000244140625},
                        Case{SquareTable, 8191, 1},
                        Case{SquareTable, 8192, -1},
                        Case{SawTable, 0, -1},
                        Case{SawTable, 8192, 0},
                        Case{SawTable, 16383, 0.9998779296875},
                        Case{DecayTable, 0, -1},
                        Case{DecayTable, 1, -32570.0 / 32767},
                        Case{DecayTable, 5999, 1},
                        Case{DecayTable, 13652, 1},
                        Case{DecayTable, 13653, -1},
                        Case{NoiseTable, 0, 0.08293836},
                        Case{NoiseTable, 1, -0.77548148},
                        Case{NoiseTable, 2, 0.94516558}}) {
    EXPECT_NEAR(c.Table[c.Index], c.Value, 1e-7) << c.Index;
  }
  EXPECT_LT(DecayTable[5998], 1);
}
