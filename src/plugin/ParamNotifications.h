#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "platform/AudioMutex.h"

namespace meshlo {

/// Changes of host parameters that other threads report and the main thread tells the host. Of several changes of one
/// parameter the last one counts. Any thread; the lock is a leaf.
class TParamNotifications {
 public:
  struct Change {
    std::int32_t Index;
    std::int32_t Value;
  };

  explicit TParamNotifications(std::int32_t size) : entries_(static_cast<std::size_t>(size)) {}

  void Post(std::int32_t index, std::int32_t value);
  /// What was posted since the last call, by ascending index.
  std::vector<Change> Take();

 private:
  struct Entry {
    std::int32_t Value = 0;
    bool Pending = false;
  };
  std::atomic<bool> pending_ = false;
  AudioMutex lock_;
  std::vector<Entry> entries_;
  std::int32_t highest_ = -1;
};

}  // namespace meshlo
