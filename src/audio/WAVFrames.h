#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace meshlo {

class TStream;
class TWAVSample;

/// How a WAV file holds its frames.
struct TWAVFormat {
  std::uint16_t Tag = 0;
  std::uint16_t Channels = 0;
  std::uint32_t Rate = 0;
  std::uint16_t FrameSize = 0;
  std::uint16_t Bits = 0;
  bool IsExtensible = false;  // then the tag can be trusted

  bool Supported() const;
};

/// The chunk "fmt ".
TWAVFormat ReadWAVFormat(std::span<const std::byte> data);

/// Fills the sample from `size` bytes of a file. The format is a supported one. `file`: the stream's, for samples that
/// are to stay there; -1 when it has none.
void ReadWAVFrames(TWAVSample& sample, const TWAVFormat& format, TStream& stream, int file, std::int64_t position,
                   std::int64_t size);

}  // namespace meshlo
