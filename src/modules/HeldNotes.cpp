#include "modules/HeldNotes.h"

#include <algorithm>

namespace meshlo {
namespace {

constexpr std::size_t Most = 1024;  // what comes beyond is not followed

bool IsOf(const TModularConnection* wire, const THeldNotes::Note& held) { return !wire || held.Wire == wire; }

}  // namespace

THeldNotes::THeldNotes() { notes_.reserve(Most); }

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

}  // namespace meshlo
