#pragma once

#include <cstddef>
#include <utility>

namespace meshlo {

/// Puts the events of a block into the order of their time; equal times stay in the order in which they came. Most of
/// them stand right already, and unlike the library's stable sort this allocates nothing.
template <class Events, class Time>
void SortByTime(Events& events, Time time) {
  for (std::size_t i = 1; i < events.size(); ++i) {
    for (std::size_t k = i; k > 0 && events[k].*time < events[k - 1].*time; --k) std::swap(events[k], events[k - 1]);
  }
}

}  // namespace meshlo
