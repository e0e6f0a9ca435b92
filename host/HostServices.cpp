/*
 * Implements the in-memory stream and the pass-through translator that the host offers to
 * plug-ins. Reads, writes and seeks share one position, which may lie beyond the end of the bytes.
 * Results are COM-style codes, and calls without a meaning for plain memory answer with a failure.
 */
#include "host/HostServices.h"

#include <algorithm>
#include <cstring>

#include "runtime/Text.h"

namespace meshlo::host {
namespace {

constexpr std::int32_t Ok = 0;
// The casts turn the failure codes into negative numbers, which sets them apart from Ok.
constexpr std::int32_t NotImplemented = std::int32_t(0x80004001);
constexpr std::int32_t NoInterface = std::int32_t(0x80004002);
constexpr std::int32_t InvalidFunction = std::int32_t(0x80030001);

}  // namespace

std::int32_t HostStream::QueryInterface(const void*, void** object) {
  if (object) *object = nullptr;
  return NoInterface;
}

std::int32_t HostStream::Read(void* buffer, std::uint32_t count, std::uint32_t* done) {
  // The inner minimum keeps the subtraction from wrapping when the position is past the end. With
  // 10 bytes, a request for 4 at position 8 gets 2, and at position 12 it gets 0. Both answer Ok,
  // so only the count in done tells of a short read.
  const std::size_t here = std::min<std::size_t>(count, bytes_.size() - std::min(position_, bytes_.size()));
  if (here > 0) std::memcpy(buffer, bytes_.data() + position_, here);
  position_ += here;
  if (done) *done = static_cast<std::uint32_t>(here);
  return Ok;
}

std::int32_t HostStream::Write(const void* buffer, std::uint32_t count, std::uint32_t* done) {
  if (count > 0) {
    // A gap before the position is filled with zeros: 4 bytes written at position 12 of 10 make
    // 16, with bytes 10 and 11 zero.
    if (position_ + count > bytes_.size()) bytes_.resize(position_ + count);
    std::memcpy(bytes_.data() + position_, buffer, count);
  }
  position_ += count;
  if (done) *done = count;
  return Ok;
}

std::int32_t HostStream::Seek(std::int64_t move, std::uint32_t origin, std::uint64_t* position) {
  const std::int64_t bases[] = {0, static_cast<std::int64_t>(position_), static_cast<std::int64_t>(bytes_.size())};
  // Origins 0, 1 and 2 are start, position and end. With 10 bytes, a move of -4 from the end leads
  // to 6, while -11 is refused and leaves the position as it was.
  if (origin > 2 || bases[origin] + move < 0) return InvalidFunction;
  position_ = static_cast<std::size_t>(bases[origin] + move);
  if (position) *position = position_;
  return Ok;
}

std::int32_t HostStream::SetSize(std::uint64_t size) {
  // The position stays, even if it is now past the end.
  bytes_.resize(size);
  return Ok;
}

std::int32_t HostStream::CopyTo(IHostStream*, std::uint64_t, std::uint64_t*, std::uint64_t*) { return NotImplemented; }
// Writes go straight into the bytes, so there is nothing left to flush.
std::int32_t HostStream::Commit(std::uint32_t) { return Ok; }
std::int32_t HostStream::Revert() { return NotImplemented; }
std::int32_t HostStream::LockRegion(std::uint64_t, std::uint64_t, std::uint32_t) { return InvalidFunction; }
std::int32_t HostStream::UnlockRegion(std::uint64_t, std::uint64_t, std::uint32_t) { return InvalidFunction; }
std::int32_t HostStream::Stat(void*, std::uint32_t) { return NotImplemented; }
std::int32_t HostStream::Clone(IHostStream**) { return NotImplemented; }

void HostTranslator::Translate(const char* text, char* buffer, std::int32_t size) {
  // A negative size becomes 0; cast as it is, it would turn into a huge one.
  CopyUtf8(buffer, static_cast<std::size_t>(std::max(size, 0)), std::string_view(text));
}

}  // namespace meshlo::host
