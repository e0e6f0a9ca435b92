/*
 * Keeps one slot for each host parameter, which Post overwrites and Take empties, so an index
 * passed in must be below the size given at construction.
 */
#include "plugin/ParamNotifications.h"

#include <algorithm>
#include <utility>

namespace meshlo {

void TParamNotifications::Post(std::int32_t index, float value) {
  const std::scoped_lock lock(lock_);
  entries_[static_cast<std::size_t>(index)] = {value, true};
  highest_ = std::max(highest_, index);
  pending_ = true;
}

void TParamNotifications::Discard(std::int32_t index) {
  const std::scoped_lock lock(lock_);
  entries_[static_cast<std::size_t>(index)].Pending = false;
}

std::vector<TParamNotifications::Change> TParamNotifications::Take() {
  std::vector<Change> changes;
  // Cleared before the scan, so that a Post that comes after the scan sets it again and is found
  // by the next call.
  if (!pending_.exchange(false)) return changes;
  changes.reserve(entries_.size());  // not under the lock, because the audio thread may wait for it
  const std::scoped_lock lock(lock_);
  for (std::int32_t i = 0; i <= highest_; ++i) {
    Entry& entry = entries_[static_cast<std::size_t>(i)];
    if (std::exchange(entry.Pending, false)) changes.push_back({i, entry.Value});
  }
  highest_ = -1;
  return changes;
}

}  // namespace meshlo
