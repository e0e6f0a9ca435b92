#pragma once

namespace meshlo {

class TWAVSample;

/// Where a conversion cuts, seen from half of the lower rate.
enum TRateCutoff : int {
  rcBelow,  // nothing from above folds back into the result
  rcAt,     // what lies just above does. Stored settings of samples mean this sound.
};

/// Fills `dest`, which has the source's channels and all frames that it shall get, as floats, with the source read at
/// `speed` frames for each of its own. `level`: from 1 (fastest) to 10 (best). With `loop` what follows the last frame
/// is the loop's start.
void ConvertRate(const TWAVSample& source, TWAVSample& dest, double speed, bool loop, int level, TRateCutoff cutoff);

}  // namespace meshlo
