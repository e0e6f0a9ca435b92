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

/// Plain values that travel as their little-endian bytes.
template <class T>
concept StoredValue = std::is_arithmetic_v<T> || std::is_enum_v<T>;

/// Bytes that several owners share, and that nobody changes: large ones are not copied. Never nullptr.
using TSharedBytes = std::shared_ptr<const std::vector<std::byte>>;

inline TSharedBytes ShareBytes(std::vector<std::byte> bytes) {
  return std::make_shared<const std::vector<std::byte>>(std::move(bytes));
}

class TStream {
 public:
  virtual ~TStream() = default;

  /// Lenient: return how many bytes were moved, 0 at the end.
  virtual std::int64_t Read(void* buffer, std::int64_t count) = 0;
  virtual std::int64_t Write(const void* buffer, std::int64_t count) = 0;
  /// Returns the new position.
  virtual std::int64_t Seek(std::int64_t offset, SeekOrigin origin) = 0;
  virtual std::int64_t Size();
  virtual void SetSize(std::int64_t size);

  std::int64_t Position() { return Seek(0, SeekOrigin::Current); }
  void SetPosition(std::int64_t position) { Seek(position, SeekOrigin::Beginning); }
  std::int64_t Remaining() { return Size() - Position(); }

  /// Strict: raise EReadError or EWriteError when not all bytes were moved.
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

  /// The bytes from the position to the end, or the first `limit` of them. The vector can grow by `room` in place.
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

/// Unbuffered file access. Names are matched as DiskName does, but new files get theirs as it is. Only ordinary files
/// are read: a pipe may never answer. Raises EFileNotFound, EFileOpenError or EFileCreateError.
class TFileStream : public TStream {
 public:
  /// access: of a file that is made here, less what the process forbids.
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

/// Whether a name may mean a file in other letter case, as DiskName finds it.
enum class NameMatch : std::uint8_t { Similar, Exact };

/// Replaces a file as a whole: writes a sibling and renames it, so that a crash or a full disk leaves the old file.
/// Raises EFileCreateError or EWriteError, also for a file that is write-protected.
void ReplaceFile(StringView path, std::span<const std::byte> bytes, NameMatch match = NameMatch::Similar);
/// The same for content that `write` puts into the new file; what it raises passes through.
void ReplaceFile(StringView path, FunctionRef<void(TFileStream&)> write, NameMatch match = NameMatch::Similar);
/// Whether the user is not to change the file. False when there is none.
bool IsWriteProtected(const std::string& path);
/// Raises as TFileStream does.
std::vector<std::byte> ReadFile(StringView path);

/// A cursor over outside bytes that cannot leave them. What does not fit reads as zero or empty, and sets Failed.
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
  /// Exactly `count` bytes, or none.
  std::span<const std::byte> Take(std::uint64_t count);
  void Skip(std::uint64_t count) { Take(count); }
  /// A count of items of `itemSize` bytes each, 0 when they cannot all be here.
  std::size_t BoundedCount(std::uint64_t count, std::size_t itemSize);

 private:
  std::span<const std::byte> bytes_;
  std::size_t position_ = 0;
  bool failed_ = false;
};

}  // namespace meshlo
