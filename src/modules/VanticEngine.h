#pragma once

#include <array>
#include <atomic>
#include <climits>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <type_traits>

#include "dsp/WaveTables.h"
#include "platform/AudioMutex.h"
#include "platform/GuardedCall.h"
#include "runtime/Text.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

class TVanticPlugin;
struct TRealHost;

/// The host object of one native plug-in, which calls it on any thread. Exceptions and crashes on our side are caught
/// here, because foreign code cannot pass them on.
class TVanticEngine final : public TVanticPlugHost {
 public:
  // Plug-ins read this data directly, at fixed offsets after the version.
  std::uint32_t Reserved1 = 0;
  void* Application = nullptr;
  std::array<const float*, 6> WaveTables{SineTable, TriangleTable, SquareTable, SawTable, DecayTable, NoiseTable};
  std::uint8_t Reserved2[32] = {};
  std::array<float*, 4> Scratch{};  // each a block of stereo frames
  std::uint8_t Reserved3[120] = {};

  explicit TVanticEngine(TVanticPlugin& owner);
  ~TVanticEngine();
  /// Called when the owner is deleted but the host object has to stay. From then on, calls do nothing.
  void Orphan() { owner_ = nullptr; }
  /// Call this under the process lock.
  void GrowScratch(std::int32_t frames);

  std::int64_t HandleMessage(std::int64_t tag, std::int64_t request, std::int64_t index, std::int64_t value) override;
  void NotifyParamChanged(std::int64_t tag, std::int32_t index, std::int32_t value) override;
  void ShowHint(std::int64_t tag, const char* text) override;
  void PanVolumeToLevelsInt(std::int32_t pan, float volume, float* left, float* right) override;
  void ReleaseVoice(std::int64_t voice) override;
  void DeleteVoice(std::int64_t voice, std::int64_t flags) override;
  std::int64_t HostVoiceEvent(std::int64_t voice, std::int64_t event, std::int64_t value, std::int64_t flags) override;
  void LockProcessing() override;
  void UnlockProcessing() override;
  void SendMIDIOut(std::int64_t tag, std::uint32_t message) override;
  void HostCall23(std::int64_t tag, std::uint32_t message) override;
  void AddMonoToStereoRamped(const float* source, float* destination, std::int32_t frames, float targetLeft,
                             float targetRight, float* currentLeft, float* currentRight) override;
  void AddStereoRamped(const float* source, float* destination, std::int32_t frames, float targetLeft,
                       float targetRight, float* currentLeft, float* currentRight) override;
  std::int64_t PromptText(std::int64_t tag, char* text, std::int64_t value, std::int64_t flags) override;
  std::int64_t HostCall27(std::int64_t index, std::int64_t value) override;
  std::int64_t HostCall28(std::int64_t, std::int64_t) override { return 0; }
  std::int64_t GetSongTimeInt() override;
  double GetSongTime(std::int64_t value) override;
  std::int64_t HostCall31(std::int64_t value) override;
  void SendParamValueOut(std::int64_t tag, std::int32_t index, std::int32_t value) override;
  float* HostCall33(std::int32_t index) override;
  void HostCall34() override {}
  void HostCall35() override {}
  std::int64_t HostCall36(std::int64_t buffer, void* record) override;
  void RenderFromWaveTable(std::int32_t group, std::int32_t curve, float* destination, std::int32_t count, float a,
                           float b, float c) override;
  float* GetOutputBufferPtr(std::int32_t index) override;
  float* GetOutputBufferPtrEx(std::int64_t tag, std::int32_t index) override;
  std::int32_t ShowRenameDialog(std::int32_t x, std::int32_t y, const char* caption, char* name,
                                std::uint32_t* color) override;
  void HostCall41() override { LockProcessing(); }
  void HostCall42() override { UnlockProcessing(); }
  std::int64_t HostCall43(std::int64_t index, std::int64_t value, void* record) override;
  void PanVolumeToLevels(float pan, float volume, float* left, float* right) override;
  void LockVoices(std::int64_t) override { LockProcessing(); }
  void UnlockVoices(std::int64_t) override { UnlockProcessing(); }
  std::int64_t LockStatic(std::int64_t value) override;
  std::int64_t UnlockStatic(std::int64_t value) override;
  void GetInputBufferInfo(std::int64_t tag, std::int32_t index, TBufferInfo* record) override;
  void GetOutputBufferInfo(std::int64_t tag, std::int32_t index, TBufferInfo* record) override;
  std::int64_t CreateOutputVoice(TVoiceParams* params, std::int32_t output, std::int64_t plugVoice) override;
  void SendOutputNoteOff(std::int64_t voice) override;
  void ReleaseOutputVoice(std::int64_t voice) override;
  std::int64_t HostCall54() override { return 0; }
  std::int64_t HostCall55(std::int64_t code, std::int64_t index, const char* text, char* buffer, std::int64_t a,
                          std::int64_t b, std::int64_t c, std::int64_t d, std::int64_t e) override;
  void SuspendProcessing() override;
  void ResumeProcessing() override;

 private:
  /// Runs our side of a call with the owner as argument. Returns a default value if that fails or the owner was
  /// deleted.
  template <class Function>
  std::invoke_result_t<Function&, TVanticPlugin&> Serve(Function&& function) {
    using Result = std::invoke_result_t<Function&, TVanticPlugin&>;
    TVanticPlugin* owner = owner_;
    return owner ? ServeForeign([&] { return function(*owner); }) : Result();
  }
  /// Runs the function on the main thread: later, if the caller is on another thread. For windows, for strings that the
  /// main thread reads without a lock, and for work that would otherwise wait for the graph lock.
  void ServeOnMainThread(std::function<void(TVanticPlugin&)> function);
  std::int64_t Answer(TVanticPlugin& owner, std::int64_t request, std::int64_t index, std::int64_t value);
  std::int64_t AnswerModule(TVanticPlugin& owner, std::int64_t request, std::int64_t index, std::int64_t value);
  std::int64_t AnswerRealHost(const TRealHost& host, std::int64_t request, std::int64_t index, std::int64_t value);
  std::int64_t AnswerText(StringView text);
  std::int64_t AnswerBusName(TVanticPlugin& owner, bool input, std::int64_t index, TBusName& record);
  std::int64_t AnswerParamMenuEntry(TVanticPlugin& owner, int param, int item);

  /// The latest answers to one thread. They are valid until the thread makes its next request.
  struct Answers {
    char Text[PATH_MAX] = {};  // a fixed buffer, because plug-ins may keep its address
    char16_t WideText[261] = {};
    std::string RequestText;  // answer to request 61
    char MenuText[512] = {};
    TParamMenuEntry MenuEntry{MenuText, 0};
  };
  Answers& AnswersOfThread();

  std::atomic<TVanticPlugin*> owner_;
  std::int32_t scratchFrames_ = 0;
  std::unique_ptr<float[]> scratch_;
  AudioMutex answersLock_;  // a leaf
  std::map<std::thread::id, Answers> answers_;
};

}  // namespace meshlo
