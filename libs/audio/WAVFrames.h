#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace meshlo {

class TStream;
class TWAVSample;

/// The format of the frames in a WAV file.
struct TWAVFormat {
  std::uint16_t Tag = 0;
  std::uint16_t Channels = 0;
  std::uint32_t Rate = 0;
  std::uint16_t FrameSize = 0;
  std::uint16_t Bits = 0;
  bool IsExtensible = false;  // such files always have the right tag

  bool Supported() const;
};

/// Reads the chunk "fmt ".
TWAVFormat ReadWAVFormat(std::span<const std::byte> data);

/// Returns the size of the frames, or a larger number if they fill the rest of the file. `stated`: the size in the
/// header of the chunk "data". `longSize`: the one in the chunk "ds64", or 0. `formSize`: the second field of the file.
/// `start`: the position of the frames.
std::int64_t WAVDataSize(std::int64_t stated, std::int64_t longSize, std::uint32_t formSize, std::int64_t start);

/// Fills the sample from `size` bytes of a file. The format must be supported. `file`: the descriptor of the stream,
/// for samples that stay in their file; -1 if there is none.
void ReadWAVFrames(TWAVSample& sample, const TWAVFormat& format, TStream& stream, int file, std::int64_t position,
                   std::int64_t size);

}  // namespace meshlo
