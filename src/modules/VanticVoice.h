#pragma once

#include <atomic>
#include <cstdint>

#include "hosting/VoiceCallbackIf.h"

namespace meshlo {

class TVanticPlugin;

enum class VoiceStage : std::uint8_t {
  Sounding,
  Ended,           // the plug-in has ended the voice
  Released,        //
  ReleasePending,  // released while a pedal held the voice; the pedal is up now
};

/// A note that a native plug-in plays. The plug-in identifies the voice by the address of this object. Used under the
/// plug-in's voice lock.
class TVanticVoice final : public TVoiceCallbackListenerIf {
 public:
  static constexpr std::int64_t Free = -1;

  TVoiceParams Levels{};
  struct {
    TVoiceLevelsInt Initial, Final;
  } IntLevels{};  // the same levels for plug-ins that read integers
  std::int64_t Tag = Free;
  float Pitch = 0;          // a key number, with fractions
  float Transposition = 0;  // cents
  std::uint8_t Channel = 0;
  std::uint8_t Velocity = 0;
  std::uint8_t ReleaseVelocity = 0;
  VoiceStage Stage = VoiceStage::Sounding;
  bool Killed = false;
  bool HeldBySostenuto = false;
  bool ReleaseSent = false;  // the plug-in has received the release
  std::int64_t Handle = -1;  // the plug-in's own handle

  ~TVanticVoice() override { Attach(nullptr); }
  /// Follows the voice that this note comes from; nullptr for none.
  void Attach(TVoiceCallbackIf* source);
  TVoiceCallbackIf* Source() const { return source_; }
  void Notify(int code) override;
  void Reset();

 private:
  std::atomic<TVoiceCallbackIf*> source_{nullptr};
};

struct TOutputVoice;

/// Gives other modules access to a voice that a native plug-in plays on one of its voice outputs.
class TOutputVoiceCallback final : public TVoiceCallbackIf {
 public:
  TOutputVoiceCallback(TVanticPlugin& plugin, TOutputVoice& voice) : plugin_(plugin), voice_(voice) {}
  void SetParams(TVoiceParams* live, const TVoiceParams& copy);

  std::int32_t GetLength() override;
  std::int32_t GetColor() override;
  float GetVelocity() override;
  float GetReleaseVelocity() override;
  float GetReleaseTime() override;
  TVoiceInfo GetInfo() override;
  const TVoiceParams* GetParams(bool cached) override { return cached || !live_ ? &copy_ : live_; }
  int RemoveListener(TVoiceCallbackListenerIf* listener, bool release) override;

 private:
  std::int64_t Ask(std::int64_t event, std::int64_t value = 0);

  TVanticPlugin& plugin_;
  TOutputVoice& voice_;
  const TVoiceParams* live_ = nullptr;  // the plug-in's own record
  TVoiceParams copy_{};
};

/// Identifies a note at the voice outputs of a plug-in.
struct TOutputNote {
  std::int64_t PlugHandle = -1;  // the plug-in's own handle
  std::int32_t Output = 0;
  std::int64_t Tag = TVanticVoice::Free;
  float Key = 0;
  std::uint8_t Channel = 0;  // 0 to 15
};

/// A voice at an output of a plug-in. Used under the plug-in's output voice lock. The plug-in identifies the voice by
/// the address of this object, which is reused once no event can refer to the voice any more.
struct TOutputVoice {
  TOutputVoiceCallback Callback;
  TOutputNote Note;
  bool NoteOffSent = false;
  bool Ended = false;
  int BlocksSinceEnd = 0;

  explicit TOutputVoice(TVanticPlugin& plugin) : Callback(plugin, *this) {}
};

}  // namespace meshlo
