/*
 * Copies out of the caller's bytes from one position that reading and seeking share.
 */
#include "runtime/SpanStream.h"

#include <algorithm>

namespace meshlo {

std::int64_t TSpanStream::Read(void* buffer, std::int64_t count) {
  // Seek may leave the position past the end: with 10 bytes and position 12, -2 becomes 0 and
  // nothing is copied. The inner max keeps clamp's bounds in order.
  const std::int64_t part =
      std::clamp<std::int64_t>(std::ssize(bytes_) - position_, 0, std::max<std::int64_t>(count, 0));
  if (part > 0) std::memcpy(buffer, bytes_.data() + position_, static_cast<std::size_t>(part));
  position_ += part;
  return part;
}

std::int64_t TSpanStream::Seek(std::int64_t offset, SeekOrigin origin) {
  const std::int64_t from = origin == SeekOrigin::Beginning ? 0
                            : origin == SeekOrigin::Current ? position_
                                                            : std::ssize(bytes_);
  return position_ = std::max<std::int64_t>(0, from + offset);
}

}  // namespace meshlo
