#pragma once

#include "runtime/Streams.h"

namespace meshlo {

/// A file stream with a buffer, for files that are read and written field by field. Transfers that are at least as
/// large as the buffer bypass it.
class TBufferedFileStream final : public TFileStream {
 public:
  static constexpr std::int64_t DefaultSize = 32768;

  TBufferedFileStream(StringView path, FileMode mode, std::int64_t bufferSize = DefaultSize);
  /// Writes what is still in the buffer, and ignores errors. Call Flush first to detect them.
  ~TBufferedFileStream() override;

  std::int64_t Read(void* buffer, std::int64_t count) override;
  std::int64_t Write(const void* buffer, std::int64_t count) override;
  std::int64_t Seek(std::int64_t offset, SeekOrigin origin) override;
  std::int64_t Size() override;
  void SetSize(std::int64_t size) override;
  /// Writes what is still in the buffer. Throws EWriteError.
  void Flush();

 private:
  void Refill();
  std::byte* At(std::int64_t position) { return buffer_.data() + (position - start_); }

  std::vector<std::byte> buffer_;
  std::int64_t position_ = 0;
  std::int64_t start_ = 0;  // start_ to end_ is the part of the file that the buffer holds
  std::int64_t end_ = 0;
  bool dirty_ = false;
};

}  // namespace meshlo
