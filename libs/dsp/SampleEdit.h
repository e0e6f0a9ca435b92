#pragma once

namespace meshlo {

// Edits at the edges of samples, and the search for places to cut. Frames have 1 or 2 channels. Any thread may call
// these.

/// Makes a sound start (or end, with `fromEnd`) at 0 without a click: removes the offset near the edge, and fades the
/// millisecond next to it. `buffer` points to the first frame (or to the last one). `lengthScale` scales the length of
/// the edited part, which is 5 ms at the start and 40 ms at the end.
void DeclickEdge(float* buffer, int frames, int channels, bool fromEnd, double sampleRate, float lengthScale = 1);

// Return the best frame near `position` for a cut, as an offset within the two limits: one where all channels cross
// zero, otherwise one where a single channel does, otherwise the quietest one. Samples are floats or 16-bit integers.
int FindZeroCrossingMono(const void* position, int backLimit, int forwardLimit, bool isFloat);
int FindZeroCrossingStereo(const void* position, int backLimit, int forwardLimit, bool isFloat);

}  // namespace meshlo
