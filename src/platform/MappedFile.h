#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace meshlo {

/// The bytes of a file without a copy. Who reads them while the file is cut short, or its disk fails, meets bad memory:
/// read them under GuardedCall.
class TMappedFile {
 public:
  /// Of an open file, which may be closed afterwards. Raises EReadError.
  explicit TMappedFile(int file);
  ~TMappedFile();
  TMappedFile(const TMappedFile&) = delete;
  TMappedFile& operator=(const TMappedFile&) = delete;

  std::span<const std::byte> Bytes() const { return bytes_; }
  /// Lets the system read a part before anyone needs it. What reaches past the end is left out.
  void Prefetch(std::int64_t offset, std::int64_t count) const;

 private:
  std::span<const std::byte> bytes_;
};

}  // namespace meshlo
