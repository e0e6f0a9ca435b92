#pragma once

#include <cstdint>
#include <vector>

namespace meshlo {

class TWAVSample;

/// An onset in a sample, such as a hit, a plucked string or the start of speech.
struct TBeat {
  std::int64_t Position = 0;  // where to cut: the frame of a zero crossing before the sound gets loud
  float Strength = 0;         // how much louder the sound becomes, relative to before; at least 1
};

/// Returns the beats of a sample in order. Of several beats within about 60 ms, only the first is kept.
std::vector<TBeat> DetectBeats(const TWAVSample& sample);
/// Replaces the sample's beat markers by those of the detected beats.
void MarkBeats(TWAVSample& sample);

}  // namespace meshlo
