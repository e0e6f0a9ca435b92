/*
 * Passes reads, writes and seeks on to a stream of the host. Check turns its negative result codes
 * into exceptions, and MovePieces splits large blocks.
 */
#include "platform/OleStream.h"

#include <algorithm>

namespace meshlo {
namespace {

constexpr std::int64_t MaxPieceSize = INT32_MAX;

void Check(std::int32_t result) {
  if (result < 0) throw EOleSysError(u"OLE error " + IntToHex(static_cast<std::uint32_t>(result), 8));
}

/// Transfers a block in pieces, because the host counts bytes in 32 bits. Stops when a piece was not transferred
/// completely.
template <class Byte, class Move>
std::int64_t MovePieces(Byte* buffer, std::int64_t count, Move move) {
  std::int64_t total = 0;
  while (total < count) {
    // 5000000000 bytes become two pieces of 2147483647 and one of 705032706.
    const auto piece = static_cast<std::uint32_t>(std::min(count - total, MaxPieceSize));
    std::uint32_t done = 0;
    Check(move(buffer + total, piece, &done));
    // The limit keeps the total within the block even if the host reports more bytes than it was
    // asked for.
    total += std::min(done, piece);
    if (done < piece) break;
  }
  return total;
}

}  // namespace

std::int64_t TOleStream::Read(void* buffer, std::int64_t count) {
  return MovePieces(static_cast<std::byte*>(buffer), count,
                    [this](auto... arguments) { return stream_.Read(arguments...); });
}

std::int64_t TOleStream::Write(const void* buffer, std::int64_t count) {
  return MovePieces(static_cast<const std::byte*>(buffer), count,
                    [this](auto... arguments) { return stream_.Write(arguments...); });
}

std::int64_t TOleStream::Seek(std::int64_t offset, SeekOrigin origin) {
  std::uint64_t position = 0;
  // The origin is passed on as a number, so the values of SeekOrigin must equal the host's 0, 1
  // and 2.
  Check(stream_.Seek(offset, static_cast<std::uint32_t>(origin), &position));
  return static_cast<std::int64_t>(position);
}

}  // namespace meshlo
