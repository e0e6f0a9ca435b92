#pragma once

#include <cstdint>

#include "runtime/Text.h"

namespace meshlo {

class TStream;
class TWAVSample;

enum TWAVOption : unsigned {
  woOnlyFrames = 1,  // no loop, regions, notes, tempo, text
  woNoLoop = 2,
  woNoRegions = 4,
  woNoSlices = 8,       // no slices for other programs
  woNoFrames = 16,      // no frames and no format, only the information about them
  woNoFileHeader = 32,  // only the chunks, for a file of another kind
  woHeaderOnly = 64,    // everything except the frames, which the caller writes from WAVDataOffset on
  wo24Bit = 128,        // instead of the sample's own format
};

/// Writes the frames from `first` to `last`, and the information about them, as a WAV file from the stream's position
/// on. Files of more than 4 GiB become RF64. Throws what the stream throws.
void WriteWAV(const TWAVSample& sample, TStream& stream, std::int64_t first, std::int64_t last, unsigned options = 0);
/// Returns the offset of the first frame from the position at which WriteWAV begins.
std::int64_t WAVDataOffset(const TWAVSample& sample, unsigned options = 0);
/// Replaces the file as a whole. Throws EFileCreateError or EWriteError.
void SaveWAVToFile(const TWAVSample& sample, StringView fileName, std::int64_t first, std::int64_t last,
                   unsigned options = 0);
/// If the clipboard does not accept the sound itself, it gets the name of a file with the sound. Main thread.
bool CopyToClipboard(const TWAVSample& sample, std::int64_t first, std::int64_t last, unsigned options = 0);

}  // namespace meshlo
