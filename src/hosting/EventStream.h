#pragma once

#include <cstdint>
#include <span>

#include "runtime/Streams.h"

// The host's files are streams of events: an id byte, followed by data whose form depends on the range of the id.

namespace meshlo {

/// The first id of each range.
namespace EventForm {
enum : std::uint8_t { Byte = 0, Word = 64, Dword = 128, Data = 192 };
}

class TEventReader {
 public:
  bool WideText = false;  // strings are UTF-16, otherwise UTF-8

  // The current event.
  std::uint8_t Id = 0;
  std::int32_t Number = 0;          // value of an event of fixed size
  std::span<const std::byte> Data;  // data of an event of variable size

  explicit TEventReader(std::span<const std::byte> bytes) : reader_(bytes) {}

  std::size_t Remaining() const { return reader_.Remaining(); }
  /// Reads the next event. Throws EReadError if it extends beyond the end of the file. Only the event `truncatableId`
  /// may do so; its data then ends with the file.
  void ReadEvent(std::uint8_t truncatableId);
  /// Returns the event's text up to its first zero.
  String ReadText() const;

 private:
  std::uint64_t ReadSize();

  ByteReader reader_;
};

class TEventWriter {
 public:
  bool WideText = false;

  explicit TEventWriter(TStream& stream) : stream_(stream) {}

  void WriteData(std::uint8_t id, std::span<const std::byte> data);
  void WriteText(std::uint8_t id, StringView text);

 private:
  void WriteSize(std::uint64_t size);

  TStream& stream_;
};

}  // namespace meshlo
