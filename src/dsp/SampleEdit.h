#pragma once

namespace meshlo {

// Edits of whole samples, and where to make them. Frames of 1 or 2 channels. Any thread.

/// Lets sound begin (or, `fromEnd`, end) at 0 without a step: a slow offset is taken out close to the edge, and the
/// last millisecond fades. `buffer` is the first frame, or the last one. `lengthScale` stretches the usual 5 ms (40 ms
/// at the end).
void DeclickEdge(float* buffer, int frames, int channels, bool fromEnd, double sampleRate, float lengthScale = 1);

// The frame near `position` where a cut is heard least, as an offset from there between the two limits: where all
// channels cross zero, else one, else where it is quietest. Samples are floats or 16-bit integers.
int FindZeroCrossingMono(const void* position, int backLimit, int forwardLimit, bool isFloat);
int FindZeroCrossingStereo(const void* position, int backLimit, int forwardLimit, bool isFloat);

}  // namespace meshlo
