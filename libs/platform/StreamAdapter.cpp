#include "platform/StreamAdapter.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace meshlo {

namespace {

constexpr std::int32_t Ok = 0;
constexpr auto NotImplemented = static_cast<std::int32_t>(0x80004001);
constexpr auto NoInterface = static_cast<std::int32_t>(0x80004002);
constexpr auto Failure = static_cast<std::int32_t>(0x80004005);
constexpr auto InvalidFunction = static_cast<std::int32_t>(0x80030001);

using InterfaceId = std::array<std::uint8_t, 16>;
constexpr InterfaceId Unknown{0, 0, 0, 0, 0, 0, 0, 0, 0xC0, 0, 0, 0, 0, 0, 0, 0x46};
constexpr InterfaceId Stream{0x0C, 0, 0, 0, 0, 0, 0, 0, 0xC0, 0, 0, 0, 0, 0, 0, 0x46};
constexpr InterfaceId SequentialStream{0x30, 0x3A, 0x73, 0x0C, 0x1C, 0x2A, 0xCE, 0x11,
                                       0xAD, 0xE5, 0x00, 0xAA, 0x00, 0x44, 0x77, 0x3D};

template <class T>
void Report(T* answer, std::int64_t value) {
  if (answer) *answer = static_cast<T>(value);
}

}  // namespace

template <class Body>
std::int32_t TStreamAdapter::Try(Body body) {
  try {
    return body();
  } catch (...) {
    if (!error_) error_ = std::current_exception();
    return Failure;
  }
}

std::int32_t TStreamAdapter::QueryInterface(const void* id, void** object) {
  const auto is = [id](const InterfaceId& known) { return std::memcmp(id, known.data(), known.size()) == 0; };
  const bool known = is(Unknown) || is(SequentialStream) || is(Stream);
  *object = known ? this : nullptr;
  if (!known) return NoInterface;
  AddRef();
  return Ok;
}

std::int32_t TStreamAdapter::Read(void* buffer, std::uint32_t count, std::uint32_t* done) {
  Report(done, 0);
  return Try([&] {
    Report(done, stream_.Read(buffer, count));
    return Ok;
  });
}

std::int32_t TStreamAdapter::Write(const void* buffer, std::uint32_t count, std::uint32_t* done) {
  Report(done, 0);
  return Try([&] {
    stream_.WriteBuffer(buffer, count);
    Report(done, count);
    return Ok;
  });
}

std::int32_t TStreamAdapter::Seek(std::int64_t move, std::uint32_t origin, std::uint64_t* position) {
  if (origin > 2) return InvalidFunction;
  return Try([&] {
    Report(position, stream_.Seek(move, static_cast<SeekOrigin>(origin)));
    return Ok;
  });
}

std::int32_t TStreamAdapter::SetSize(std::uint64_t size) {
  return Try([&] {
    stream_.SetSize(static_cast<std::int64_t>(size));
    return Ok;
  });
}

std::int32_t TStreamAdapter::CopyTo(IHostStream* target, std::uint64_t count, std::uint64_t* read,
                                    std::uint64_t* written) {
  return Try([&] {
    std::array<std::byte, 4096> block;
    std::uint64_t copied = 0;
    std::int32_t result = Ok;
    while (copied < count && result == Ok) {
      const auto wanted = static_cast<std::int64_t>(std::min<std::uint64_t>(count - copied, block.size()));
      const std::int64_t got = stream_.Read(block.data(), wanted);
      if (got <= 0) break;
      std::uint32_t done = 0;
      result = target->Write(block.data(), static_cast<std::uint32_t>(got), &done);
      copied += done;
      if (done < got) break;
    }
    Report(read, static_cast<std::int64_t>(copied));
    Report(written, static_cast<std::int64_t>(copied));
    return result;
  });
}

std::int32_t TStreamAdapter::Commit(std::uint32_t /*flags*/) { return Ok; }
std::int32_t TStreamAdapter::Revert() { return Ok; }
std::int32_t TStreamAdapter::LockRegion(std::uint64_t, std::uint64_t, std::uint32_t) { return InvalidFunction; }
std::int32_t TStreamAdapter::UnlockRegion(std::uint64_t, std::uint64_t, std::uint32_t) { return InvalidFunction; }
std::int32_t TStreamAdapter::Stat(void*, std::uint32_t) { return NotImplemented; }
std::int32_t TStreamAdapter::Clone(IHostStream**) { return NotImplemented; }

}  // namespace meshlo
