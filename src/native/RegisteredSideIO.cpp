#include "native/RegisteredSideIO.h"

#include <algorithm>

#include "native/NativePlug.h"

namespace meshlo {
namespace {

auto Find(auto& entries, std::int64_t key) { return std::ranges::find(entries, key, &TRegisteredSideIO::Key); }

}  // namespace

std::ptrdiff_t TRegisteredSideIOList::IndexOf(std::int64_t key) const {
  const std::scoped_lock lock(lock_);
  const auto found = Find(entries_, key);
  return found == entries_.end() ? -1 : found - entries_.begin();
}

void TRegisteredSideIOList::Register(std::int32_t hostIndex, bool registered) {
  owner_.Request(kind_ == SideIOKind::Inputs ? HostRequest::RegisterInput : HostRequest::RegisterOutput, hostIndex,
                 registered);
}

void TRegisteredSideIOList::SetIO(std::int64_t key, std::int32_t hostIndex) {
  const auto count = static_cast<std::int32_t>(owner_.Request(HostRequest::CountIO, kind_ == SideIOKind::Outputs));
  const std::int32_t last = std::max(count - 1, 0);
  hostIndex = std::clamp(hostIndex, kind_ == SideIOKind::Outputs ? -last : 0, last);

  std::int32_t old = 0;
  bool shared = false;
  {
    const std::scoped_lock lock(lock_);
    const auto found = Find(entries_, key);
    if (found != entries_.end()) {
      old = found->HostIndex;
      if (old == hostIndex) return;
      entries_.erase(found);
      shared = std::ranges::any_of(entries_, [old](const TRegisteredSideIO& io) { return io.HostIndex == old; });
    }
    if (hostIndex != 0) entries_.push_back({key, hostIndex});
  }
  if (old != 0 && !shared) Register(old, false);
  if (hostIndex != 0) Register(hostIndex, true);
}

void TRegisteredSideIOList::Sync(std::span<const TRegisteredSideIO> entries) {
  std::vector<TRegisteredSideIO> removed;
  {
    const std::scoped_lock lock(lock_);
    std::ranges::copy_if(entries_, std::back_inserter(removed),
                         [entries](const TRegisteredSideIO& io) { return Find(entries, io.Key) == entries.end(); });
  }
  for (const TRegisteredSideIO& io : removed) SetIO(io.Key, 0);
  for (const TRegisteredSideIO& io : entries) SetIO(io.Key, io.HostIndex);
}

void TRegisteredSideIOList::Reregister() {
  std::vector<TRegisteredSideIO> entries;
  {
    const std::scoped_lock lock(lock_);
    entries = entries_;
  }
  for (const TRegisteredSideIO& io : entries) Register(io.HostIndex, true);
}

}  // namespace meshlo
