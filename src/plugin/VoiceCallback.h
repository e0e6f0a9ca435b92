#pragma once

#include <functional>

#include "hosting/VoiceCallbackIf.h"

namespace meshlo {

/// A voice that the host plays on this plug-in, as its listeners see it. Its values come from the host until the host's
/// voice is released. After that, the last values are kept. The main plug-in object creates no such voices, because it
/// receives its notes as MIDI messages.
class TVoiceCallback final : public TVoiceCallbackIf {
 public:
  static constexpr std::int64_t None = -1;

  std::function<void()> OnReleased;  // called after the host's voice was released

  explicit TVoiceCallback(TVanticPlugHost& host) : host_(host) {}
  /// `params` belongs to the host, which keeps it up to date.
  void Attach(std::int64_t hostVoice, const TVoiceParams& params);
  /// Releases the host's voice if its last listener has been removed. A voice that has never had a listener is kept.
  void ReleaseIfUnused();

  std::int32_t GetLength() override { return QueryHost(VoiceQuery::Length, info_.Length); }
  std::int32_t GetColor() override { return QueryHost(VoiceQuery::Color, info_.Color); }
  float GetVelocity() override { return QueryHost(VoiceQuery::Velocity, info_.Velocity); }
  float GetReleaseVelocity() override { return QueryHost(VoiceQuery::ReleaseVelocity, releaseVelocity_); }
  float GetReleaseTime() override { return QueryHost(VoiceQuery::ReleaseTime, releaseTime_); }
  TVoiceInfo GetInfo() override;
  const TVoiceParams* GetParams(bool cached) override { return cached || !params_ ? &copy_ : params_; }
  int RemoveListener(TVoiceCallbackListenerIf* listener, bool release) override;

 private:
  /// Returns the current value from the host. After the host's voice was released, returns `last`.
  template <class T>
  T QueryHost(std::int64_t query, T& last);

  TVanticPlugHost& host_;
  std::int64_t hostVoice_ = None;
  const TVoiceParams* params_ = nullptr;
  TVoiceParams copy_{};
  TVoiceInfo info_{};
  float releaseVelocity_ = 0;
  float releaseTime_ = 0;
};

}  // namespace meshlo
