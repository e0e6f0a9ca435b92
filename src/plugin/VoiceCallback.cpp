/*
 * Reads a voice's values from the host while it exists and from the last known copies afterwards.
 * Removing a listener can trigger the release, which stores the final values before deleting the
 * host's voice.
 */
#include "plugin/VoiceCallback.h"

#include <bit>
#include <utility>

namespace meshlo {

template <class T>
T TVoiceCallback::QueryHost(std::int64_t query, T& last) {
  // The lower 32 bits contain the integer, or the bits of the float.
  if (hostVoice_ != None) {
    last = std::bit_cast<T>(static_cast<std::uint32_t>(host_.HostVoiceEvent(hostVoice_, query, 0, 0)));
  }
  return last;
}

template std::int32_t TVoiceCallback::QueryHost(std::int64_t, std::int32_t&);
template float TVoiceCallback::QueryHost(std::int64_t, float&);

void TVoiceCallback::Attach(std::int64_t hostVoice, const TVoiceParams& params) {
  hostVoice_ = hostVoice;
  params_ = &params;
  copy_ = params;
}

TVoiceInfo TVoiceCallback::GetInfo() {
  if (hostVoice_ != None) host_.HostVoiceEvent(hostVoice_, VoiceQuery::Info, AddressOf(&info_), 0);
  return info_;
}

int TVoiceCallback::RemoveListener(TVoiceCallbackListenerIf* listener, bool release) {
  const int count = TVoiceCallbackIf::RemoveListener(listener, release);
  if (release) ReleaseIfUnused();
  return count;
}

void TVoiceCallback::ReleaseIfUnused() {
  if (hostVoice_ == None || !IsAbandoned()) return;
  // The results are ignored: these calls refresh the stored values while the host can still
  // answer.
  GetInfo();
  GetReleaseTime();
  GetReleaseVelocity();
  params_ = nullptr;
  // hostVoice_ becomes None before DeleteVoice runs, so a nested call finds nothing left to
  // release.
  host_.DeleteVoice(std::exchange(hostVoice_, None), 0);
  if (OnReleased) OnReleased();
}

}  // namespace meshlo
