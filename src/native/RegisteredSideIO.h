#pragma once

#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

namespace meshlo {

class TNativeVanticPlug;

enum class SideIOKind { Inputs, Outputs };

struct TRegisteredSideIO {
  std::int64_t Key;  // the caller's identifier of the port
  std::int32_t HostIndex;
};

/// The host's inputs or outputs that the plug-in uses in addition to the main one. Each is registered with the host.
/// Any thread; the host is never called while the list is locked.
class TRegisteredSideIOList {
 public:
  TRegisteredSideIOList(TNativeVanticPlug& owner, SideIOKind kind) : owner_(owner), kind_(kind) {}

  /// Returns -1 if the list does not contain the key.
  std::ptrdiff_t IndexOf(std::int64_t key) const;
  /// Index 0 is the main input or output, which needs no registration. Setting it removes the entry.
  void SetIO(std::int64_t key, std::int32_t hostIndex);
  /// Replaces all entries.
  void Sync(std::span<const TRegisteredSideIO> entries);
  /// Registers all entries again, because the host has discarded them.
  void Reregister();

 private:
  void Register(std::int32_t hostIndex, bool registered);

  TNativeVanticPlug& owner_;
  const SideIOKind kind_;
  mutable std::mutex lock_;
  std::vector<TRegisteredSideIO> entries_;
};

}  // namespace meshlo
