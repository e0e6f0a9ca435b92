#pragma once

#include "runtime/Streams.h"

namespace meshlo {

/// A file that is read and written field by field: what is smaller than the buffer goes through it, the rest past it.
class TBufferedFileStream final : public TFileStream {
 public:
  static constexpr std::int64_t UsualSize = 32768;

  TBufferedFileStream(StringView path, FileMode mode, std::int64_t bufferSize = UsualSize);
  /// Writes what is left and keeps quiet when that fails; call Flush before to know.
  ~TBufferedFileStream() override;

  std::int64_t Read(void* buffer, std::int64_t count) override;
  std::int64_t Write(const void* buffer, std::int64_t count) override;
  std::int64_t Seek(std::int64_t offset, SeekOrigin origin) override;
  std::int64_t Size() override;
  void SetSize(std::int64_t size) override;
  /// Raises EWriteError.
  void Flush();

 private:
  void Refill();
  std::byte* At(std::int64_t position) { return buffer_.data() + (position - start_); }

  std::vector<std::byte> buffer_;
  std::int64_t position_ = 0;
  std::int64_t start_ = 0;  // the part of the file that the buffer mirrors
  std::int64_t end_ = 0;
  bool dirty_ = false;
};

}  // namespace meshlo
