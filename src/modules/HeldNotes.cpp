#include "modules/HeldNotes.h"

#include <algorithm>

namespace meshlo {
namespace {

constexpr std::size_t Most = 1024;  // of each; what comes beyond is not followed

bool IsOf(const TModularConnection* wire, const auto& held) { return !wire || held.Wire == wire; }

bool IsSamePedal(const THeldNotes::Pedal& a, const THeldNotes::Pedal& b) {
  return a.Channel == b.Channel && a.Controller == b.Controller;
}

}  // namespace

THeldNotes::THeldNotes() {
  notes_.reserve(Most);
  pedals_.reserve(Most);
}

void THeldNotes::Clear() {
  notes_.clear();
  pedals_.clear();
}

void THeldNotes::Start(const Note& note) {
  if (notes_.size() < Most) notes_.push_back(note);
}

void THeldNotes::End(std::int64_t tag, float key, std::uint8_t channel, const TModularConnection* wire) {
  const auto matches = [&](const Note& held) {
    return held.Tag == tag && (tag != -1 || (held.Key == key && held.Channel == channel));
  };
  auto note = std::ranges::find_if(notes_, [&](const Note& held) { return held.Wire == wire && matches(held); });
  if (note == notes_.end()) note = std::ranges::find_if(notes_, matches);
  if (note != notes_.end()) notes_.erase(note);
}

void THeldNotes::EndAllOf(const TModularConnection* wire) {
  std::erase_if(notes_, [wire](const Note& held) { return IsOf(wire, held); });
}

bool THeldNotes::IsHeldBeside(const TModularConnection* wire, const Note& note) const {
  return std::ranges::any_of(notes_, [&](const Note& other) {
    return !IsOf(wire, other) && other.Tag == -1 && other.Key == note.Key && other.Channel == note.Channel;
  });
}

void THeldNotes::SetPedal(const Pedal& pedal, std::uint8_t value) {
  std::erase_if(pedals_,
                [&](const Pedal& held) { return IsSamePedal(held, pedal) && (value == 0 || held.Wire == pedal.Wire); });
  if (value > 0 && pedals_.size() < Most) pedals_.push_back(pedal);
}

std::optional<THeldNotes::Pedal> THeldNotes::TakePedalOf(const TModularConnection* wire) {
  for (std::size_t i = pedals_.size(); i-- > 0;) {
    const Pedal pedal = pedals_[i];
    if (!IsOf(wire, pedal)) continue;
    pedals_.erase(pedals_.begin() + static_cast<std::ptrdiff_t>(i));
    if (std::ranges::none_of(pedals_, [&](const Pedal& other) { return IsSamePedal(other, pedal); })) return pedal;
  }
  return std::nullopt;
}

}  // namespace meshlo
