#pragma once

#include <exception>

#include "platform/HostStream.h"
#include "runtime/Streams.h"

namespace meshlo {

/// Gives foreign code access to one of our streams during a call. References are counted, but do not keep the adapter
/// alive. Foreign code receives errors as result codes. After the call, RaiseError throws the first error as an
/// exception.
class TStreamAdapter final : public IHostStream {
 public:
  explicit TStreamAdapter(TStream& stream) : stream_(stream) {}
  TStreamAdapter(const TStreamAdapter&) = delete;
  TStreamAdapter& operator=(const TStreamAdapter&) = delete;

  void RaiseError() const {
    if (error_) std::rethrow_exception(error_);
  }

  std::int32_t QueryInterface(const void* id, void** object) override;
  std::uint32_t AddRef() override { return ++references_; }
  std::uint32_t Release() override { return --references_; }
  std::int32_t Read(void* buffer, std::uint32_t count, std::uint32_t* done) override;
  std::int32_t Write(const void* buffer, std::uint32_t count, std::uint32_t* done) override;
  std::int32_t Seek(std::int64_t move, std::uint32_t origin, std::uint64_t* position) override;
  std::int32_t SetSize(std::uint64_t size) override;
  std::int32_t CopyTo(IHostStream* target, std::uint64_t count, std::uint64_t* read, std::uint64_t* written) override;
  std::int32_t Commit(std::uint32_t flags) override;
  std::int32_t Revert() override;
  std::int32_t LockRegion(std::uint64_t offset, std::uint64_t count, std::uint32_t type) override;
  std::int32_t UnlockRegion(std::uint64_t offset, std::uint64_t count, std::uint32_t type) override;
  std::int32_t Stat(void* record, std::uint32_t flags) override;
  std::int32_t Clone(IHostStream** copy) override;

 private:
  template <class Body>
  std::int32_t Try(Body body);

  TStream& stream_;
  std::uint32_t references_ = 1;
  std::exception_ptr error_;
};

}  // namespace meshlo
