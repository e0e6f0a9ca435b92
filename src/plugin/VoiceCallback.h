#pragma once

#include <functional>

#include "hosting/VoiceCallbackIf.h"

namespace meshlo {

/// A voice that the host plays on this plug-in, for those who follow it. The host answers for it as long as it has the
/// voice; then its last answers count. This plug-in keeps no such voice itself: it gets its notes as MIDI messages.
class TVoiceCallback final : public TVoiceCallbackIf {
 public:
  static constexpr std::int64_t None = -1;

  std::function<void()> OnReleased;  // the host has its voice back

  explicit TVoiceCallback(TVanticPlugHost& host) : host_(host) {}
  /// `params` are the host's own, which it keeps up to date.
  void Attach(std::int64_t hostVoice, const TVoiceParams& params);
  /// Gives the voice back when somebody followed it and nobody does any more.
  void ReleaseIfUnused();

  std::int32_t GetLength() override { return Ask(VoiceQuery::Length, info_.Length); }
  std::int32_t GetColor() override { return Ask(VoiceQuery::Colour, info_.Colour); }
  float GetVelocity() override { return Ask(VoiceQuery::Velocity, info_.Velocity); }
  float QueryEvent4() override { return Ask(VoiceQuery::ReleaseVelocity, releaseVelocity_); }
  float QueryEvent5() override { return Ask(VoiceQuery::ReleaseTime, releaseTime_); }
  TVoiceInfo GetInfo() override;
  const TVoiceParams* GetParams(bool cached) override { return cached || !params_ ? &copy_ : params_; }
  int RemoveListener(TVoiceCallbackListenerIf* listener, bool release) override;

 private:
  /// What the host says now, or said last.
  template <class T>
  T Ask(std::int64_t query, T& last);

  TVanticPlugHost& host_;
  std::int64_t hostVoice_ = None;
  const TVoiceParams* params_ = nullptr;
  TVoiceParams copy_{};
  TVoiceInfo info_{};
  float releaseVelocity_ = 0;
  float releaseTime_ = 0;
};

}  // namespace meshlo
