#pragma once

#include "runtime/Streams.h"

namespace meshlo {

/// A read-only stream over a part of another stream. The two share one position, so only one can be used at a time.
class TStreamWindow final : public TStream {
 public:
  TStreamWindow(TStream& stream, std::int64_t start, std::int64_t size);

  std::int64_t Read(void* buffer, std::int64_t count) override;
  std::int64_t Write(const void*, std::int64_t) override { return 0; }
  std::int64_t Seek(std::int64_t offset, SeekOrigin origin) override;
  std::int64_t Size() override { return size_; }

 private:
  TStream& stream_;
  const std::int64_t start_;
  const std::int64_t size_;
};

}  // namespace meshlo
