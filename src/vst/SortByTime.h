#pragma once

#include <cstddef>
#include <utility>

namespace meshlo {

/// Sorts the events of a block by time. Events with equal times keep their order. Most events are already sorted, and
/// unlike std::stable_sort, this allocates no memory.
template <class Events, class Time>
void SortByTime(Events& events, Time time) {
  for (std::size_t i = 1; i < events.size(); ++i) {
    for (std::size_t k = i; k > 0 && events[k].*time < events[k - 1].*time; --k) std::swap(events[k], events[k - 1]);
  }
}

}  // namespace meshlo
