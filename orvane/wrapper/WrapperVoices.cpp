#include <algorithm>
#include <bit>
#include <cmath>

#include "wrapper/Wrapper.h"

// Hosted plug-ins play notes, so a voice starts and ends one note. The host's voice is deleted at the end of the block
// in which the note ended, even if the plug-in is still audible.

namespace meshlo {

std::int64_t TVanticWrapper::QueryHostVoice(std::int64_t hostVoice, std::int64_t query) {
  return Host.HostVoiceEvent(hostVoice, query, 0, 0);
}

std::int64_t TVanticWrapper::StartVoice(TVoiceParams* params, std::int64_t hostVoice) {
  if (!hosted_ || !params) return -1;
  const float velocity =
      std::bit_cast<float>(static_cast<std::int32_t>(QueryHostVoice(hostVoice, VoiceQuery::Velocity)));
  Voice voice;
  voice.HostVoice = hostVoice;
  constexpr float middleC = 60;
  voice.Key = middleC + params->Final.Pitch / 100;  // includes the module's transposition
  voice.Channel = static_cast<std::uint8_t>(QueryHostVoice(hostVoice, VoiceQuery::Color) & 15);
  voice.State = Voice::Sounding;
  auto place = std::ranges::find(voices_, Voice::Free, &Voice::State);
  if (place == voices_.end()) place = voices_.insert(voices_.end(), Voice());
  *place = voice;
  hosted_->NoteOn({.Tag = 0,
                   .Key = voice.Key,
                   .Pitch = voice.Key,
                   .Velocity = static_cast<std::uint8_t>(std::clamp(std::lrint(velocity * 128), 1l, 127l)),
                   .Channel = voice.Channel});
  return place - voices_.begin();
}

void TVanticWrapper::ReleaseVoice(std::int64_t handle) {
  if (handle < 0 || handle >= std::ssize(voices_)) return;
  Voice& voice = voices_[static_cast<std::size_t>(handle)];
  if (voice.State != Voice::Sounding) return;
  const float velocity =
      std::bit_cast<float>(static_cast<std::int32_t>(QueryHostVoice(voice.HostVoice, VoiceQuery::ReleaseVelocity)));
  if (hosted_) {
    hosted_->NoteOff({.Tag = 0,
                      .Key = voice.Key,
                      .ReleaseVelocity = static_cast<std::uint8_t>(std::clamp(std::lrint(velocity * 127), 0l, 127l)),
                      .Channel = voice.Channel});
  }
  voice.State = Voice::Ended;
}

void TVanticWrapper::KillVoice(std::int64_t handle) {
  if (handle < 0 || handle >= std::ssize(voices_)) return;
  ReleaseVoice(handle);
  voices_[static_cast<std::size_t>(handle)].State = Voice::Free;  // the host deletes its voice itself
}

void TVanticWrapper::EndVoices() {
  for (Voice& voice : voices_) {
    if (voice.State != Voice::Ended) continue;
    voice.State = Voice::Free;
    Host.DeleteVoice(voice.HostVoice, 0);
  }
}

}  // namespace meshlo
