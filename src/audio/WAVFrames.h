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

/// Fills the sample from `size` bytes of a file. The format must be supported. `file`: the descriptor of the stream,
/// for samples that stay in their file; -1 if there is none.
void ReadWAVFrames(TWAVSample& sample, const TWAVFormat& format, TStream& stream, int file, std::int64_t position,
                   std::int64_t size);

}  // namespace meshlo
