#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "runtime/Exceptions.h"
#include "runtime/FunctionRef.h"
#include "runtime/Text.h"

namespace meshlo {

static_assert(std::endian::native == std::endian::little, "stored records are little-endian");

enum class SeekOrigin { Beginning, Current, End };

/// Types that are stored as their little-endian bytes.
template <class T>
concept StoredValue = std::is_arithmetic_v<T> || std::is_enum_v<T>;

/// Immutable bytes with shared ownership, so that large data need not be copied. Never nullptr.
using TSharedBytes = std::shared_ptr<const std::vector<std::byte>>;

inline TSharedBytes ShareBytes(std::vector<std::byte> bytes) {
  return std::make_shared<const std::vector<std::byte>>(std::move(bytes));
}

class TStream {
 public:
  virtual ~TStream() = default;

  // These two return the number of bytes that were transferred. It can be less than `count`, and is 0 at the end.
  virtual std::int64_t Read(void* buffer, std::int64_t count) = 0;
  virtual std::int64_t Write(const void* buffer, std::int64_t count) = 0;
  /// Returns the new position.
  virtual std::int64_t Seek(std::int64_t offset, SeekOrigin origin) = 0;
  virtual std::int64_t Size();
  virtual void SetSize(std::int64_t size);

  std::int64_t Position() { return Seek(0, SeekOrigin::Current); }
  void SetPosition(std::int64_t position) { Seek(position, SeekOrigin::Beginning); }
  std::int64_t Remaining() { return Size() - Position(); }

  // These two throw EReadError or EWriteError unless all bytes were transferred.
  void ReadBuffer(void* buffer, std::int64_t count);
  void WriteBuffer(const void* buffer, std::int64_t count);

  template <StoredValue T>
  T Get() {
    T value;
    ReadBuffer(&value, sizeof value);
    return value;
  }
  template <StoredValue T>
  void Put(T value) {
    WriteBuffer(&value, sizeof value);
  }
  void Put(std::span<const std::byte> bytes) { WriteBuffer(bytes.data(), static_cast<std::int64_t>(bytes.size())); }

  /// Returns the bytes from the position to the end, but at most `limit`. The vector has capacity for `room` more
  /// bytes.
  std::vector<std::byte> ReadRest(std::int64_t limit = INT64_MAX, std::size_t room = 0);
  /// Copies `count` bytes from the source's position, or the whole source from its start when count is 0.
  std::int64_t CopyFrom(TStream& source, std::int64_t count);
};

class TMemoryStream : public TStream {
 public:
  TMemoryStream() = default;
  explicit TMemoryStream(std::vector<std::byte> bytes) : bytes_(std::move(bytes)) {}
  explicit TMemoryStream(std::span<const std::byte> bytes) : bytes_(bytes.begin(), bytes.end()) {}

  std::int64_t Read(void* buffer, std::int64_t count) override;
  std::int64_t Write(const void* buffer, std::int64_t count) override;
  std::int64_t Seek(std::int64_t offset, SeekOrigin origin) override;
  std::int64_t Size() override { return static_cast<std::int64_t>(bytes_.size()); }
  void SetSize(std::int64_t size) override;

  std::span<const std::byte> Bytes() const { return bytes_; }
  std::span<std::byte> Bytes() { return bytes_; }
  std::vector<std::byte> Take() { return std::move(bytes_); }
  void Clear();

 private:
  std::vector<std::byte> bytes_;
  std::int64_t position_ = 0;
};

enum class FileMode { Read, ReadWrite, Create, CreateNew };

/// Unbuffered access to a file. Paths are resolved by DiskName, except that a new file gets exactly the given name.
/// FileMode::Read opens only regular files, because reading from a pipe could block forever. The constructor throws
/// EFileNotFound, EFileOpenError or EFileCreateError.
class TFileStream : public TStream {
 public:
  /// access: the permissions of a new file, before the umask is applied.
  TFileStream(StringView path, FileMode mode, unsigned access = 0666);
  ~TFileStream() override;
  TFileStream(const TFileStream&) = delete;
  TFileStream& operator=(const TFileStream&) = delete;

  std::int64_t Read(void* buffer, std::int64_t count) override;
  std::int64_t Write(const void* buffer, std::int64_t count) override;
  std::int64_t Seek(std::int64_t offset, SeekOrigin origin) override;
  std::int64_t Size() override;
  void SetSize(std::int64_t size) override;
  int Handle() const { return file_; }

 private:
  int file_ = -1;
};

/// Similar also finds files whose names differ in letter case, as DiskName does.
enum class NameMatch : std::uint8_t { Similar, Exact };

/// Replaces the whole content of a file. The new content is written to a temporary file, which then takes the old one's
/// name. The old file therefore survives a crash or a full disk. Throws EFileCreateError or EWriteError, and does not
/// replace write-protected files.
void ReplaceFile(StringView path, std::span<const std::byte> bytes, NameMatch match = NameMatch::Similar);
/// The same, but the function `write` writes the content. Its exceptions are passed on to the caller.
void ReplaceFile(StringView path, FunctionRef<void(TFileStream&)> write, NameMatch match = NameMatch::Similar);
/// Waits until a file or folder is on the disk. Ignores errors, because not all disks support this for folders.
void WriteToDisk(const std::string& path);
/// Returns whether a regular file exists at this path and is write-protected.
bool IsWriteProtected(const std::string& path);
/// Returns the content of a file. Throws the same exceptions as TFileStream.
std::vector<std::byte> ReadFile(StringView path);

/// Reads values from untrusted bytes, but never past their end. A value that does not fit is read as zero or empty, and
/// Failed() returns true from then on.
class ByteReader {
 public:
  explicit ByteReader(std::span<const std::byte> bytes) : bytes_(bytes) {}

  std::size_t Remaining() const { return bytes_.size() - position_; }
  std::size_t Position() const { return position_; }
  bool AtEnd() const { return Remaining() == 0; }
  bool Failed() const { return failed_; }

  template <StoredValue T>
  T Get() {
    T value{};
    if (const auto bytes = Take(sizeof value); !bytes.empty()) std::memcpy(&value, bytes.data(), sizeof value);
    return value;
  }
  /// Returns exactly `count` bytes, or none if fewer remain.
  std::span<const std::byte> Take(std::uint64_t count);
  void Skip(std::uint64_t count) { Take(count); }
  /// Returns the count, or 0 if the remaining bytes cannot hold that many items of `itemSize` bytes.
  std::size_t BoundedCount(std::uint64_t count, std::size_t itemSize);

 private:
  std::span<const std::byte> bytes_;
  std::size_t position_ = 0;
  bool failed_ = false;
};

}  // namespace meshlo
