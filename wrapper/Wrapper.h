#pragma once

#include <exception>
#include <memory>
#include <optional>
#include <vector>

#include "hosting/BaseAudioPlugin.h"
#include "platform/GuardedCall.h"
#include "vantic/NativePlug.h"
#include "wrapper/WrapperHost.h"

namespace meshlo {

/// A native plug-in that hosts one plug-in of another format. It is told which by PlugMessage::CreateModule, or by the
/// state that it loads. The host keeps the last good state of a plug-in that cannot be loaded, or that fails to give or
/// take its own. Without a plug-in it is silent.
class TVanticWrapper final : public TNativeVanticPlug {
 public:
  TVanticWrapper(TVanticPlugHost& host, std::int64_t tag);
  ~TVanticWrapper() override;

  std::int64_t HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) override;
  void IdleTick() override;
  void SaveOrLoadState(IHostStream* stream, std::int32_t save) override;
  std::int64_t GetItemName(std::int32_t section, std::int32_t index, std::int32_t value, char* buffer) override;
  std::int32_t HandleHostEvent(std::int32_t event, std::int32_t value, std::int32_t third) override;
  std::int32_t AccessParam(std::int32_t index, std::int32_t value, std::int32_t flags) override;
  void RenderEffect(const float* source, float* destination, std::int32_t frames) override;
  void RenderGenerator(float* destination, std::int32_t& frames) override;
  std::int64_t StartVoice(TVoiceParams* params, std::int64_t hostVoice) override;
  void ReleaseVoice(std::int64_t handle) override;
  void KillVoice(std::int64_t handle) override;
  std::int64_t VoiceSlot25(std::int64_t, std::int64_t, std::int64_t, std::int64_t) override { return 0; }
  void OnTick() override;
  void PlugSlot28() override {}
  void ReceiveMIDI(const TMidiMessage* message) override;
  void PlugSlot30(std::int64_t) override {}

  // What the hosted plug-in reports, through WrapperHost.
  void TellLatency();
  void TellChanges(std::uint8_t flags);
  /// The hosted plug-in has other buses now.
  void PrepareBuffers();
  /// The hosted plug-in is another one now, or has finished loading.
  void TellAll();
  /// The hosted plug-in crashed where its host does not hear of it: the next block reports that, as if it crashed
  /// there.
  void FailNextBlock(StringView message);
  /// The user chose an item of the menu that the hosted plug-in opened.
  void RunMenuItem(TMenuItemList& items, int index);

  /// The musical time at the start of the block that is rendered.
  struct Position {
    Relaxed<double> Quarters = 0;  // editors ask for it, too
    std::int64_t Samples = 0;
  };
  const Position& SongTime() const { return position_; }
  TBaseAudioPlugin* Hosted() const { return hosted_.get(); }

 private:
  /// Blocks the audio thread's render calls meanwhile.
  class RenderLock {
   public:
    explicit RenderLock(TVanticPlugHost& host) : host_(host) { host_.LockProcessing(); }
    ~RenderLock() { host_.UnlockProcessing(); }
    RenderLock(const RenderLock&) = delete;
    RenderLock& operator=(const RenderLock&) = delete;

   private:
    TVanticPlugHost& host_;
  };

  /// One direction's sound in a block: a buffer per channel, the channels of all buses one after the other; for
  /// plug-ins that take stereo frames a buffer per bus. Each is aligned and has room around it, since loops of plug-ins
  /// round up to whole vectors.
  struct Channels {
    std::vector<float> Samples;
    std::vector<float*> Pointers;
    std::vector<float*> Given;  // a copy for the plug-in, which may count them up

    void Resize(int channels, int frames);
    float* const* Give();
  };

  struct Voice {
    std::int64_t HostVoice = 0;
    float Key = 0;
    std::uint8_t Channel = 0;
    enum { Free, Sounding, Ended } State = Free;
  };

  /// For work with files and states: the host is told of their problems. A plug-in that fails is another matter, which
  /// the host finds out by the exception.
  template <class Work>
  void ReportProblems(Work work) {
    try {
      work();
    } catch (const EForeignCode&) {
      throw;
    } catch (const Exception& problem) {
      ReportPluginMessage(problem.Message());
    }
  }

  bool Create(const TPluginRecord& record, std::int32_t savedId = 0);
  bool IsSavedPlugin(TBaseAudioPlugin& plugin, std::int32_t savedId);
  void LocatePlugin(TPluginRecord& record, std::int32_t savedId);
  bool CreateFirstOf(const TBaseAudioPlugin& shell);
  void LearnLatency();
  void ActivateBuses(std::optional<ProcessingPause>& pause);
  void Forget();
  void TakeSetting(std::int64_t id, std::int64_t index, std::int64_t value);
  bool SaveState(TStream& stream);
  bool LoadState(TStream& stream);
  void SetWhatStateLeftOut(std::span<const float> values);
  bool LoadFile(StringView path);
  void SaveFile(StringView path);
  void ShowEditor(TViewHandle parent);
  void FollowEditorWindow();
  void GetEditorSize(TEditorSizeLimits& limits, TEditorSizeStep& step);
  double AskSongTime();
  void SetSongTime(double milliseconds);
  void AdvancePosition(std::int32_t frames);
  String GetParamText(std::int32_t index, float value);

  void Render(const float* source, float* destination, std::int32_t frames);
  void ReadInputs(const float* source, std::int32_t offset, std::int32_t frames);
  void WriteOutputs(float* destination, std::int32_t offset, std::int32_t frames);
  void EndVoices();
  std::int64_t VoiceValue(std::int64_t hostVoice, std::int64_t query);

  const GuardOfHost guard_{reinterpret_cast<const GuardServices*>(Request(HostRequest::GuardServices))};
  TPlugInfo info_{};
  std::string shortName_ = "Vantic Wrapper";
  WrapperHost hostIf_{*this};
  THostSettings settings_;
  std::unique_ptr<TBaseAudioPlugin> hosted_;
  TViewHandle editorParent_ = 0;  // while the editor is to be seen
  TPluginRecord record_;          // of the hosted plug-in
  Relaxed<bool> creating_ = false;
  std::exception_ptr failure_;  // raised by the next block

  Channels inputs_, outputs_;
  Position position_;
  bool playing_ = false;
  bool active_ = false;
  std::int32_t processMode_ = 512;
  std::int32_t inputLatency_ = 0;
  std::int32_t outputLatency_ = 0;
  Relaxed<std::int32_t> lastParam_ = -1;  // that was set, and to what
  Relaxed<float> lastValue_ = 0;
  std::vector<Voice> voices_ = std::vector<Voice>(64);  // more are made when they are needed
};

}  // namespace meshlo
