#pragma once

#include <cstdint>

#include "runtime/Text.h"

namespace meshlo {

class TStream;
class TWAVSample;

enum TWAVOption : unsigned {
  woOnlyFrames = 1,  // no loop, regions, notes, tempo, texts
  woNoLoop = 2,
  woNoRegions = 4,
  woNoSlices = 8,       // what other programs find their cuts in
  woNoFrames = 16,      // nor their format: only what is known of them
  woNoFileHeader = 32,  // only the chunks, for a file of another kind
  woHeaderOnly = 64,    // all but the frames: the caller writes them, from WAVDataOffset on
  wo24Bit = 128,        // instead of the sample's own format
};

/// Writes the frames first to last, and what is known of them, as a WAV file from the stream's position on; RF64 when
/// it gets larger than 4 GiB. Raises what the stream raises.
void WriteWAV(const TWAVSample& sample, TStream& stream, std::int64_t first, std::int64_t last, unsigned options = 0);
/// Where the first frame stands, seen from where WriteWAV begins.
std::int64_t WAVDataOffset(const TWAVSample& sample, unsigned options = 0);
/// Replaces the file as a whole. Raises EFileCreateError or EWriteError.
void SaveWAVToFile(const TWAVSample& sample, StringView fileName, std::int64_t first, std::int64_t last,
                   unsigned options = 0);
/// When the clipboard does not take the sound, it gets the name of a file that has it. Main thread.
bool CopyToClipboard(const TWAVSample& sample, std::int64_t first, std::int64_t last, unsigned options = 0);

}  // namespace meshlo
