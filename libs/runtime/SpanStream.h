#pragma once

#include "runtime/Streams.h"

namespace meshlo {

/// A read-only stream over bytes that belong to the caller. They are not copied.
class TSpanStream final : public TStream {
 public:
  explicit TSpanStream(std::span<const std::byte> bytes) : bytes_(bytes) {}

  std::int64_t Read(void* buffer, std::int64_t count) override;
  std::int64_t Write(const void*, std::int64_t) override { return 0; }
  std::int64_t Seek(std::int64_t offset, SeekOrigin origin) override;

 private:
  std::span<const std::byte> bytes_;
  std::int64_t position_ = 0;
};

}  // namespace meshlo
