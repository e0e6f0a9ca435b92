/*
 * Keeps one entry for each key in an unsorted vector, searched from the front under a lock that
 * each call takes for itself.
 */
#include "core/graph/LinkedObjectList.h"

#include <algorithm>

namespace meshlo {

void TLinkedObjectList::Link(TObject* object, std::uint64_t key, std::int64_t data) {
  const std::scoped_lock hold(lock_);
  const auto entry = std::ranges::find(entries_, key, &Entry::Key);
  if (entry == entries_.end()) {
    entries_.push_back({key, object, data});
  } else {
    *entry = {key, object, data};
  }
}

// The lock ends with the call and does not keep the borrowed object alive; its owner must.
TObject* TLinkedObjectList::GetLinked(std::uint64_t key) const {
  const std::scoped_lock hold(lock_);
  const auto entry = std::ranges::find(entries_, key, &Entry::Key);
  return entry == entries_.end() ? nullptr : entry->Object;
}

void TLinkedObjectList::Unlink(std::uint64_t key) {
  const std::scoped_lock hold(lock_);
  std::erase_if(entries_, [&](const Entry& entry) { return entry.Key == key; });
}

}  // namespace meshlo
