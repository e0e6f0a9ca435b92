#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace meshlo {

/// A file that is mapped into memory instead of being copied. Read the bytes inside GuardedCall: the access fails with
/// a signal if the file has been truncated, or if its disk fails.
class TMappedFile {
 public:
  /// Maps an open file, which may be closed afterwards. Throws EReadError.
  explicit TMappedFile(int file);
  ~TMappedFile();
  TMappedFile(const TMappedFile&) = delete;
  TMappedFile& operator=(const TMappedFile&) = delete;

  std::span<const std::byte> Bytes() const { return bytes_; }
  /// Advises the system to read a part of the file in advance. The part may reach past the end of the file.
  void Prefetch(std::int64_t offset, std::int64_t count) const;

 private:
  std::span<const std::byte> bytes_;
};

}  // namespace meshlo
