#include "platform/BufferedFileStream.h"

#include <algorithm>

namespace meshlo {

TBufferedFileStream::TBufferedFileStream(StringView path, FileMode mode, std::int64_t bufferSize)
    : TFileStream(path, mode), buffer_(static_cast<std::size_t>(std::max<std::int64_t>(bufferSize, 1))) {}

TBufferedFileStream::~TBufferedFileStream() {
  try {
    Flush();
  } catch (const EWriteError&) {
  }
}

void TBufferedFileStream::Flush() {
  if (!dirty_) return;
  TFileStream::Seek(start_, SeekOrigin::Beginning);
  const std::int64_t count = end_ - start_;
  if (TFileStream::Write(buffer_.data(), count) != count) throw EWriteError("Stream write error");
  dirty_ = false;
}

void TBufferedFileStream::Refill() {
  Flush();
  TFileStream::Seek(position_, SeekOrigin::Beginning);
  start_ = end_ = position_;
  end_ += TFileStream::Read(buffer_.data(), static_cast<std::int64_t>(buffer_.size()));
}

std::int64_t TBufferedFileStream::Read(void* buffer, std::int64_t count) {
  if (count <= 0) return 0;
  if (count >= static_cast<std::int64_t>(buffer_.size())) {
    Flush();
    TFileStream::Seek(position_, SeekOrigin::Beginning);
    count = TFileStream::Read(buffer, count);
  } else {
    if (position_ < start_ || position_ + count > end_) Refill();
    count = std::min(count, end_ - position_);
    std::memcpy(buffer, At(position_), static_cast<std::size_t>(count));
  }
  position_ += count;
  return count;
}

std::int64_t TBufferedFileStream::Write(const void* buffer, std::int64_t count) {
  if (count <= 0) return 0;
  const auto room = static_cast<std::int64_t>(buffer_.size());
  if (count >= room) {
    Flush();
    TFileStream::Seek(position_, SeekOrigin::Beginning);
    count = TFileStream::Write(buffer, count);
    position_ += count;
    start_ = end_ = position_;  // discards the buffer, which may be out of date
    return count;
  }
  if (position_ < start_ || position_ > end_ || position_ + count > start_ + room) Refill();
  std::memcpy(At(position_), buffer, static_cast<std::size_t>(count));
  dirty_ = true;
  position_ += count;
  end_ = std::max(end_, position_);
  return count;
}

std::int64_t TBufferedFileStream::Seek(std::int64_t offset, SeekOrigin origin) {
  const std::int64_t from = origin == SeekOrigin::Beginning ? 0 : origin == SeekOrigin::Current ? position_ : Size();
  return position_ = std::max<std::int64_t>(0, from + offset);
}

std::int64_t TBufferedFileStream::Size() { return std::max(TFileStream::Size(), dirty_ ? end_ : 0); }

void TBufferedFileStream::SetSize(std::int64_t size) {
  Flush();
  TFileStream::SetSize(size);
  start_ = end_ = position_;
}

}  // namespace meshlo
