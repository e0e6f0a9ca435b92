#pragma once

#include "platform/HostStream.h"
#include "runtime/Streams.h"

namespace meshlo {

/// A call of the host's stream failed; the code is in the message.
MESHLO_EXCEPTION(EOleSysError, Exception);

/// A stream object of the host as a TStream. Raises EOleSysError when the host reports a failure. Its size is never
/// changed.
class TOleStream final : public TStream {
 public:
  /// Holds a reference for as long as it lives.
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
