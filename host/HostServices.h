/*
 * Declares what the host passes to a plug-in as its own services: a growing byte stream for state,
 * and a translator that leaves texts unchanged. To load, a stream is built from existing bytes and
 * read from the start; to save, an empty one is written and its bytes are collected afterwards.
 */
#pragma once

#include <atomic>
#include <cstddef>
#include <span>
#include <vector>

#include "platform/abi/HostStream.h"
#include "platform/abi/Translator.h"

namespace meshlo::host {

/// A stream in memory, as the host hands it over for a saved state. Lives on the caller's stack; its counter only
/// counts.
class HostStream final : public IHostStream {
 public:
  HostStream() = default;
  // Copies the bytes, so the source may go once the stream is built.
  explicit HostStream(std::span<const std::byte> bytes) : bytes_(bytes.begin(), bytes.end()) {}

  // A view, not a copy: a later Write or SetSize can move the bytes and leave it dangling.
  std::span<const std::byte> Bytes() const { return bytes_; }
  // Back at 1 when each AddRef has been matched by a Release.
  std::uint32_t References() const { return references_; }

  std::int32_t QueryInterface(const void* id, void** object) override;
  std::uint32_t AddRef() override { return ++references_; }
  // Reaching 0 deletes nothing, so the object's lifetime stays with whoever declared it.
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
  std::vector<std::byte> bytes_;
  // Shared by Read, Write and Seek. Whoever writes a state and wants to read it from the same
  // stream must seek back first.
  std::size_t position_ = 0;
  // Starts at 1 for the owner, who does not call AddRef.
  std::uint32_t references_ = 1;
};

/// Answers every text with itself.
class HostTranslator final : public ITranslator {
 public:
  // These thirteen have no effect; only Translate does any work.
  void Own0() override {}
  void Own1() override {}
  void Own2() override {}
  void Own3() override {}
  void Own4() override {}
  void Own5() override {}
  void Own6() override {}
  void Own7() override {}
  void Own8() override {}
  void Own9() override {}
  void Own10() override {}
  void Own11() override {}
  void Own12() override {}
  void Translate(const char* text, char* buffer, std::int32_t size) override;
};

}  // namespace meshlo::host
