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

/// Which of the host's inputs or outputs the plug-in uses beside the main one. The host is told of each. Any thread;
/// the host is never called under the list's lock.
class TRegisteredSideIOList {
 public:
  TRegisteredSideIOList(TNativeVanticPlug& owner, SideIOKind kind) : owner_(owner), kind_(kind) {}

  /// -1 when absent.
  std::ptrdiff_t IndexOf(std::int64_t key) const;
  /// Index 0 is the main one, which needs no registration: it removes the entry.
  void SetIO(std::int64_t key, std::int32_t hostIndex);
  /// Makes the list hold exactly these.
  void Sync(std::span<const TRegisteredSideIO> entries);
  /// The host forgot what was registered.
  void Reregister();

 private:
  void Register(std::int32_t hostIndex, bool registered);

  TNativeVanticPlug& owner_;
  const SideIOKind kind_;
  mutable std::mutex lock_;
  std::vector<TRegisteredSideIO> entries_;
};

}  // namespace meshlo
