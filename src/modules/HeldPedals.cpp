/*
 * Tracks held pedals per connection, so that one is released only when its last holder lets go.
 */
#include "modules/HeldPedals.h"

#include <algorithm>

namespace meshlo {
namespace {

constexpr std::size_t MaxPedals = 1024;  // further pedals are not tracked

bool IsSame(const THeldPedals::Pedal& a, const THeldPedals::Pedal& b) {
  return a.Channel == b.Channel && a.Controller == b.Controller;
}

}  // namespace

THeldPedals::THeldPedals() { pedals_.reserve(MaxPedals); }

void THeldPedals::Set(const Pedal& pedal, std::uint8_t value) {
  std::erase_if(pedals_, [&](const Pedal& held) {
    // Value 0 removes the pedal for all connections. Other values remove only this connection's
    // entry, which avoids duplicates.
    return IsSame(held, pedal) && (value == 0 || held.Connection == pedal.Connection);
  });
  if (value > 0 && pedals_.size() < MaxPedals) pedals_.push_back(pedal);
}

std::optional<THeldPedals::Pedal> THeldPedals::RemoveNext(const TModularConnection* connection) {
  // Going backwards keeps the remaining indices valid after an erase.
  for (std::size_t i = pedals_.size(); i-- > 0;) {
    const Pedal pedal = pedals_[i];
    if (connection && pedal.Connection != connection) continue;
    pedals_.erase(pedals_.begin() + static_cast<std::ptrdiff_t>(i));
    // Otherwise another entry still holds the pedal, and the search continues.
    if (std::ranges::none_of(pedals_, [&](const Pedal& other) { return IsSame(other, pedal); })) return pedal;
  }
  return std::nullopt;
}

}  // namespace meshlo
