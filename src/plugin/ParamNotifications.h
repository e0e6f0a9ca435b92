#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "platform/AudioMutex.h"

namespace meshlo {

/// Collects changes of host parameters on other threads, so that the main thread can report them to the host. Only the
/// last change of each parameter is kept. May be used on any thread; the lock is a leaf.
class TParamNotifications {
 public:
  struct Change {
    std::int32_t Index;
    float Value;  // 0 to 1
  };

  explicit TParamNotifications(std::int32_t size) : entries_(static_cast<std::size_t>(size)) {}

  void Post(std::int32_t index, float value);
  /// Discards a change that has not been reported yet.
  void Discard(std::int32_t index);
  /// Returns the changes since the last call, sorted by index.
  std::vector<Change> Take();

 private:
  struct Entry {
    float Value = 0;
    bool Pending = false;
  };
  std::atomic<bool> pending_ = false;
  AudioMutex lock_;
  std::vector<Entry> entries_;
  std::int32_t highest_ = -1;
};

}  // namespace meshlo
