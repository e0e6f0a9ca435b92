/*
 * Keeps the held notes in order of arrival, in a vector whose full capacity is reserved at
 * construction, so adding up to the limit never allocates.
 */
#include "modules/HeldNotes.h"

#include <algorithm>

namespace meshlo {
namespace {

constexpr std::size_t MaxNotes = 1024;  // further notes are not tracked

bool IsFrom(const TModularConnection* connection, const THeldNotes::Note& held) {
  return !connection || held.Connection == connection;
}

}  // namespace

THeldNotes::THeldNotes() { notes_.reserve(MaxNotes); }

void THeldNotes::Start(const Note& note) {
  if (notes_.size() < MaxNotes) notes_.push_back(note);
}

void THeldNotes::End(std::int64_t tag, float key, std::uint8_t channel, const TModularConnection* connection) {
  const auto matches = [&](const Note& held) {
    // With a tag, key and channel are ignored. With -1, both must be equal, so key 60 on channel 1
    // does not end key 60 on channel 2.
    return held.Tag == tag && (tag != -1 || (held.Key == key && held.Channel == channel));
  };
  auto note =
      std::ranges::find_if(notes_, [&](const Note& held) { return held.Connection == connection && matches(held); });
  if (note == notes_.end()) note = std::ranges::find_if(notes_, matches);
  // Only one note is removed per call, and an end without a match is ignored.
  if (note != notes_.end()) notes_.erase(note);
}

void THeldNotes::EndAll(const TModularConnection* connection) {
  std::erase_if(notes_, [connection](const Note& held) { return IsFrom(connection, held); });
}

bool THeldNotes::IsHeldByOther(const TModularConnection* connection, const Note& note) const {
  return std::ranges::any_of(notes_, [&](const Note& other) {
    // Notes with a tag do not count here.
    return !IsFrom(connection, other) && other.Tag == -1 && other.Key == note.Key && other.Channel == note.Channel;
  });
}

}  // namespace meshlo
