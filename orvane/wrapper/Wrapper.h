#pragma once

#include <exception>
#include <memory>
#include <optional>
#include <vector>

#include "hosting/BaseAudioPlugin.h"
#include "hosting/WrapperState.h"
#include "native/NativePlug.h"
#include "platform/GuardedCall.h"
#include "wrapper/WrapperHost.h"

namespace meshlo {

/// A native plug-in that hosts one plug-in of another format, which PlugMessage::CreateModule or a saved state selects.
/// If that plug-in cannot be loaded, or fails to save or restore its state, the wrapper's host keeps the last good
/// state. The output is silent as long as no plug-in is loaded.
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

  // Reports from the hosted plug-in, which arrive through WrapperHost.
  void ReportLatency();
  void ReportChanges(std::uint8_t flags);
  /// Activates buses and allocates buffers again, after a change of the hosted plug-in's buses, the module's ports or
  /// the block size.
  void PrepareBuffers();
  /// Reports everything about the hosted plug-in, because it has been replaced or has finished loading.
  void ReportAll();
  /// Makes the next block throw an EForeignCode with this message. Calls that save the state throw one, too. For
  /// crashes of the hosted plug-in in calls from which exceptions do not reach the host.
  void FailNextBlock(StringView message);
  /// See TAudioPluginHostIf.
  void ProcessSilence();
  /// Runs the item that the user chose in the hosted plug-in's menu.
  void RunMenuItem(TMenuItemList& items, int index);

  /// The musical time at the start of the current block.
  struct Position {
    Relaxed<double> Quarters = 0;  // also read by plug-in editors
    std::int64_t Samples = 0;
  };
  const Position& SongTime() const { return position_; }
  TBaseAudioPlugin* Hosted() const { return hosted_.get(); }

 private:
  /// Keeps the audio thread from rendering as long as the object exists.
  class RenderLock {
   public:
    explicit RenderLock(TVanticPlugHost& host) : host_(host) { host_.LockProcessing(); }
    ~RenderLock() { host_.UnlockProcessing(); }
    RenderLock(const RenderLock&) = delete;
    RenderLock& operator=(const RenderLock&) = delete;

   private:
    TVanticPlugHost& host_;
  };

  /// The audio of one direction in a block. There is one buffer per channel, in the order of the buses, or one per bus
  /// for plug-ins that take interleaved stereo frames. All buffers are aligned and have spare room around them, because
  /// loops in plug-ins round up to whole vectors.
  struct Channels {
    std::vector<float> Samples;
    std::vector<float*> Pointers;
    std::vector<float*> PointerCopies;  // passed to the plug-in, which may increment them

    void Resize(int channels, int frames);
    float* const* CopyPointers();
  };

  struct Voice {
    std::int64_t HostVoice = 0;
    float Key = 0;
    std::uint8_t Channel = 0;
    enum { Free, Sounding, Ended } State = Free;
  };

  /// Does work with files and states, and reports its errors to the host as messages. A crash of the hosted plug-in is
  /// passed on as an exception, by which the host recognizes it.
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

  bool Create(const TPluginRecord& record, const TWrapperContents& saved = {});
  bool IsSavedPlugin(TBaseAudioPlugin& plugin, const TWrapperContents& saved);
  bool LocatePlugin(TPluginRecord& record, std::int32_t savedId);
  bool CreateFirstOf(const TBaseAudioPlugin& shell);
  void ProbeLatency();
  void ActivateBuses(std::optional<ProcessingPause>& pause);
  void DeleteHosted();
  void ApplySetting(std::int64_t id, std::int64_t index, std::int64_t value);
  bool SavesValues() const;
  bool SaveState(TStream& stream);
  bool LoadState(TStream& stream);
  void RestoreOmittedSettings(std::span<const float> values);
  bool LoadFile(StringView path);
  void SaveFile(StringView path);
  void ShowEditor(TViewHandle parent);
  void FollowEditorWindow();
  void GetEditorSize(TEditorSizeLimits& limits, TEditorSizeStep& step);
  double GetHostSongTime();
  void SetSongTime(double milliseconds);
  void AdvancePosition(std::int32_t frames);
  String GetParamText(std::int32_t index, float value);

  void Render(const float* source, float* destination, std::int32_t frames);
  void ReadInputs(const float* source, std::int32_t offset, std::int32_t frames);
  void WriteOutputs(float* destination, std::int32_t offset, std::int32_t frames);
  void EndVoices();
  std::int64_t QueryHostVoice(std::int64_t hostVoice, std::int64_t query);

  const HostGuard guard_{reinterpret_cast<const GuardServices*>(Request(HostRequest::GuardServices))};
  TPlugInfo info_{};
  std::string shortName_ = "Vantic Wrapper";
  WrapperHost hostIf_{*this};
  THostSettings settings_;
  std::unique_ptr<TBaseAudioPlugin> hosted_;
  TViewHandle editorParent_ = 0;  // not 0 while the editor is open
  TPluginRecord record_;          // describes the hosted plug-in
  Relaxed<bool> creating_ = false;
  std::exception_ptr failure_;        // is thrown by the next block
  Relaxed<bool> hasFailure_ = false;  // may be read without the render lock

  Channels inputs_, outputs_;
  Position position_;
  bool playing_ = false;
  bool active_ = false;
  std::int32_t processMode_ = 512;
  std::int32_t inputLatency_ = 0;
  std::int32_t outputLatency_ = 0;
  Relaxed<std::int32_t> lastParam_ = -1;  // index and value of the last parameter that was set
  Relaxed<float> lastValue_ = 0;
  std::vector<Voice> voices_ = std::vector<Voice>(64);  // grows when all are in use
};

}  // namespace meshlo
