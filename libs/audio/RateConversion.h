#pragma once

namespace meshlo {

class TWAVSample;

/// The cutoff frequency of a conversion, relative to half of the lower rate.
enum TRateCutoff : int {
  rcBelow,  // no frequency aliases into the result
  rcAt,     // frequencies just above it alias. Stored settings of samples rely on this sound.
};

/// Converts the source into `dest`, which must have the source's channels and the length of the result. The format of
/// `dest` is changed to floats. `speed`: frames of the source for each frame of `dest`. `level`: from 1 (fastest) to 10
/// (best). With `loop`, the last frame is followed by the start of the loop.
void ConvertRate(const TWAVSample& source, TWAVSample& dest, double speed, bool loop, int level, TRateCutoff cutoff);

}  // namespace meshlo
