#pragma once

#include <cstdint>
#include <span>

#include "runtime/Streams.h"

// The host's files are a stream of events: an id byte, then data whose form the id's range fixes.

namespace meshlo {

/// First ids of the ranges.
namespace EventForm {
enum : std::uint8_t { Byte = 0, Word = 64, Dword = 128, Data = 192 };
}

class TEventsHandler_Read {
 public:
  bool WideText = false;  // texts are UTF-16, otherwise UTF-8

  // The current event.
  std::uint8_t Id = 0;
  std::int32_t Number = 0;          // of an event of fixed size
  std::span<const std::byte> Data;  // of an event of variable size

  explicit TEventsHandler_Read(std::span<const std::byte> bytes) : reader_(bytes) {}

  std::size_t Remaining() const { return reader_.Remaining(); }
  /// Raises EReadError when the event is longer than the file; `mayBeCut` names the id for which its rest will do.
  void ReadEvent(std::uint8_t mayBeCut);
  /// The event's text, up to its first zero.
  String ReadText() const;

 private:
  std::uint64_t ReadSize();

  ByteReader reader_;
};

class TEventsHandler_Write {
 public:
  bool WideText = false;

  explicit TEventsHandler_Write(TStream& stream) : stream_(stream) {}

  void WriteData(std::uint8_t id, std::span<const std::byte> data);
  void WriteText(std::uint8_t id, StringView text);

 private:
  void WriteSize(std::uint64_t size);

  TStream& stream_;
};

}  // namespace meshlo
