/*
 * Tracks the notes that the graph holds at the host, and reuses their objects so that starting one
 * seldom allocates. The first active_ entries of the pool are in use, in the order in which they
 * were started, and the rest are free. Start takes the first free entry and End returns one, while
 * the searches look at the active part alone.
 */
#include "plugin/HostOutputVoice.h"

#include <algorithm>

#include "graph/ModularConnection.h"

namespace meshlo {
namespace {

constexpr std::size_t PreparedVoices = 64;  // the audio thread only allocates if it needs more

}  // namespace

void THostOutputVoice::Attach(TVoiceCallbackIf* voice) {
  // The exchange empties voice_ before the old voice drops this listener. The second argument is
  // true when no new voice follows.
  if (TVoiceCallbackIf* old = voice_.exchange(nullptr)) old->RemoveListener(this, voice == nullptr);
  if (!voice) return;
  voice_ = voice;
  voice->AddListener(this);
}

void THostOutputVoice::Notify(int code) {
  if (code == 0) voice_ = nullptr;
}

TOutputVoicePool::TOutputVoicePool() {
  while (voices_.size() < PreparedVoices) voices_.push_back(std::make_unique<THostOutputVoice>());
}

THostOutputVoice& TOutputVoicePool::Start(const TModularConnection* connection, std::int64_t tag) {
  if (active_ == voices_.size()) voices_.push_back(std::make_unique<THostOutputVoice>());
  // Note and Channel still hold the values of the entry's previous use until they are set again.
  THostOutputVoice& voice = *voices_[active_++];
  voice.Connection = connection;
  voice.Tag = tag;
  return voice;
}

THostOutputVoice* TOutputVoicePool::Find(const TModularConnection* connection, std::int64_t tag) const {
  const auto end = voices_.begin() + static_cast<std::ptrdiff_t>(active_);
  const auto found = std::find_if(
      voices_.begin(), end, [=](const auto& voice) { return voice->Connection == connection && voice->Tag == tag; });
  return found == end ? nullptr : found->get();
}

THostOutputVoice* TOutputVoicePool::FindLast(const TModularConnection* connection) const {
  // Searching backwards finds the newest note first, whereas Find returns the oldest match.
  for (std::size_t i = active_; i-- > 0;) {
    if (voices_[i]->Connection == connection) return voices_[i].get();
  }
  return nullptr;
}

bool TOutputVoicePool::Holds(const TModularIO* port, std::uint8_t channel, std::uint8_t note) const {
  return std::any_of(voices_.begin(), voices_.begin() + static_cast<std::ptrdiff_t>(active_), [=](const auto& voice) {
    // Connection is read without a check, so active entries need one that is not null.
    return voice->Connection->Input == port && voice->Channel == channel && voice->Note == note;
  });
}

void TOutputVoicePool::End(THostOutputVoice& voice) {
  voice.Attach(nullptr);
  voice.Tag = -1;
  voice.Connection = nullptr;
  const auto end = voices_.begin() + static_cast<std::ptrdiff_t>(active_);
  const auto found = std::find_if(voices_.begin(), end, [&voice](const auto& one) { return one.get() == &voice; });
  if (found == end) return;
  // Keep the order of the other voices, so that the first of two equal notes ends first.
  std::rotate(found, found + 1, end);
  // With A, B, C active, ending A gives B, C, A and active_ = 2, so the next Start reuses A.
  --active_;
}

}  // namespace meshlo
