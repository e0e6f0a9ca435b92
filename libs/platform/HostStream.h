#pragma once

#include <cstdint>

namespace meshlo {

/// A stream of the host, with the memory layout of COM's IStream. Negative result codes are errors.
class IHostStream {
 public:
  virtual std::int32_t QueryInterface(const void* id, void** object) = 0;
  virtual std::uint32_t AddRef() = 0;
  virtual std::uint32_t Release() = 0;
  virtual std::int32_t Read(void* buffer, std::uint32_t count, std::uint32_t* done) = 0;
  virtual std::int32_t Write(const void* buffer, std::uint32_t count, std::uint32_t* done) = 0;
  /// origin: 0 from the beginning, 1 from the current position, 2 from the end.
  virtual std::int32_t Seek(std::int64_t move, std::uint32_t origin, std::uint64_t* position) = 0;
  virtual std::int32_t SetSize(std::uint64_t size) = 0;
  virtual std::int32_t CopyTo(IHostStream* target, std::uint64_t count, std::uint64_t* read,
                              std::uint64_t* written) = 0;
  virtual std::int32_t Commit(std::uint32_t flags) = 0;
  virtual std::int32_t Revert() = 0;
  virtual std::int32_t LockRegion(std::uint64_t offset, std::uint64_t count, std::uint32_t type) = 0;
  virtual std::int32_t UnlockRegion(std::uint64_t offset, std::uint64_t count, std::uint32_t type) = 0;
  virtual std::int32_t Stat(void* record, std::uint32_t flags) = 0;
  virtual std::int32_t Clone(IHostStream** copy) = 0;

 protected:
  ~IHostStream() = default;
};

}  // namespace meshlo
