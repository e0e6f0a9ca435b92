#pragma once

#include "platform/HostStream.h"
#include "runtime/Streams.h"

namespace meshlo {

/// Thrown if a function of the host's stream fails. The message contains the result code.
MESHLO_EXCEPTION(EOleSysError, Exception);

/// A TStream that reads and writes a stream of the host. Throws EOleSysError if the host reports an error. SetSize does
/// nothing.
class TOleStream final : public TStream {
 public:
  /// Adds a reference to the stream, which the destructor releases.
  explicit TOleStream(IHostStream& stream) : stream_(stream) { stream_.AddRef(); }
  ~TOleStream() override { stream_.Release(); }
  TOleStream(const TOleStream&) = delete;
  TOleStream& operator=(const TOleStream&) = delete;

  std::int64_t Read(void* buffer, std::int64_t count) override;
  std::int64_t Write(const void* buffer, std::int64_t count) override;
  std::int64_t Seek(std::int64_t offset, SeekOrigin origin) override;
  void SetSize(std::int64_t) override {}

 private:
  IHostStream& stream_;
};

}  // namespace meshlo
