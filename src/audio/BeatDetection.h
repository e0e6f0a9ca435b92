#pragma once

#include <cstdint>
#include <vector>

namespace meshlo {

class TWAVSample;

/// Where something is struck or plucked, or begins to speak.
struct TBeat {
  std::int64_t Position = 0;  // the frame at which to cut: at a zero crossing before the sound is loud
  float Strength = 0;         // 1 and more: how much louder the sound becomes, compared with before
};

/// The beats of a sample in their order. Of those within some 60 ms only the first counts.
std::vector<TBeat> DetectBeats(const TWAVSample& sample);
/// Makes a marker of each beat, in place of the markers of this kind that the sample had.
void MarkBeats(TWAVSample& sample);

}  // namespace meshlo
