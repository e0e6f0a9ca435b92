/*
 * Keeps a table that maps host parameter indices to ports of hosted modules, and converts values
 * between the host's form and 0 to 1. An entry with a null port is free. Searches stop at
 * highestUsed_, so the methods that change entries have to keep it up to date under the same lock.
 * Get hands out a copy, which may be out of date once the lock is released; UpdateRange therefore
 * compares the ports before it writes a range back.
 */
#include "plugin/ParamLinkTable.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace meshlo {

float TParamLink::ToNormalized(std::int32_t value) const {
  if (IsFloat()) return std::bit_cast<float>(value);
  // Subtracts in double, because a range from INT32_MIN to INT32_MAX would overflow 32 bits.
  const double range = double(Range.Maximum) - Range.Minimum;
  return range == 0 ? 0 : static_cast<float>((double(value) - Range.Minimum) / range);
}

std::int32_t TParamLink::FromNormalized(double value) const {
  if (IsFloat()) return std::bit_cast<std::int32_t>(static_cast<float>(value));
  const double range = double(Range.Maximum) - Range.Minimum;
  // With a range of 10 to 20, 0.26 gives 10 + nearbyint(2.6) = 13. A NaN fails the check below and
  // gives the minimum.
  const double whole = Range.Minimum + std::nearbyint(range * value);
  if (!(whole >= INT32_MIN && whole <= INT32_MAX)) return Range.Minimum;
  return static_cast<std::int32_t>(whole);
}

TParamLink TParamLinkTable::Get(std::int64_t index) const {
  if (index < 0 || index >= Size) return {};
  const std::scoped_lock lock(lock_);
  return links_[static_cast<std::size_t>(index)];
}

std::int32_t TParamLinkTable::Add(const TParamLink& link) {
  const std::scoped_lock lock(lock_);
  const auto free = std::ranges::find(links_, nullptr, &TParamLink::Port);
  if (free == links_.end()) return -1;
  *free = link;
  const auto index = static_cast<std::int32_t>(free - links_.begin());
  highestUsed_ = std::max(highestUsed_, index);
  return index;
}

void TParamLinkTable::Set(std::int32_t index, const TParamLink& link) {
  if (index < 0 || index >= Size) return;
  const std::scoped_lock lock(lock_);
  links_[static_cast<std::size_t>(index)] = link;
  // A new link can only raise the mark; the loop below lowers it past free entries. With links at
  // 0, 3 and 7, clearing 7 brings it to 3.
  if (link.Port) highestUsed_ = std::max(highestUsed_, index);
  while (highestUsed_ >= 0 && !links_[static_cast<std::size_t>(highestUsed_)].Port) --highestUsed_;
}

void TParamLinkTable::UpdateRange(std::int64_t index, const TParamLink& link) {
  if (index < 0 || index >= Size) return;
  const std::scoped_lock lock(lock_);
  TParamLink& entry = links_[static_cast<std::size_t>(index)];
  if (entry.Port == link.Port) entry.Range = link.Range;
}

void TParamLinkTable::ClearAll() {
  const std::scoped_lock lock(lock_);
  std::ranges::fill(links_, TParamLink{});
  highestUsed_ = -1;
}

template <class Test>
std::int32_t TParamLinkTable::FindIf(Test test) const {
  const std::scoped_lock lock(lock_);
  for (std::int32_t i = 0; i <= highestUsed_; ++i) {
    const TParamLink& link = links_[static_cast<std::size_t>(i)];
    if (link.Port && test(link)) return i;
  }
  return -1;
}

std::int32_t TParamLinkTable::Find(const TModularModule* module, std::uint32_t param) const {
  return FindIf([=](const TParamLink& link) { return link.Module == module && link.Param == param; });
}

std::int32_t TParamLinkTable::IndexOf(const TModularIO* port) const {
  return FindIf([=](const TParamLink& link) { return link.Port == port; });
}

std::int32_t TParamLinkTable::HighestUsed() const {
  const std::scoped_lock lock(lock_);
  return highestUsed_;
}

}  // namespace meshlo
