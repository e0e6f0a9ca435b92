/*
 * Shifts positions by the window's start and leaves the position itself to the underlying stream.
 */
#include "runtime/StreamWindow.h"

#include <algorithm>

namespace meshlo {

TStreamWindow::TStreamWindow(TStream& stream, std::int64_t start, std::int64_t size)
    : stream_(stream), start_(start), size_(size) {
  stream_.SetPosition(start);
}

std::int64_t TStreamWindow::Read(void* buffer, std::int64_t count) {
  // Position() goes through Seek, so a stream that stands before the window is first moved to its
  // start.
  const std::int64_t left = std::max<std::int64_t>(0, size_ - Position());
  return stream_.Read(buffer, std::min(count, left));
}

std::int64_t TStreamWindow::Seek(std::int64_t offset, SeekOrigin origin) {
  const std::int64_t from = origin == SeekOrigin::Beginning ? 0
                            : origin == SeekOrigin::Current ? stream_.Position() - start_
                                                            : size_;
  // With start 100 and size 50, seeking -10 from the end moves the stream to 140 and returns 40.
  return stream_.Seek(start_ + std::max<std::int64_t>(0, from + offset), SeekOrigin::Beginning) - start_;
}

}  // namespace meshlo
