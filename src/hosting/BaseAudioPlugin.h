#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

#include "hosting/AudioPluginEditor.h"
#include "hosting/AudioPluginHost.h"
#include "hosting/ParamMenu.h"
#include "hosting/PluginRecord.h"
#include "hosting/ShellPluginInfo.h"
#include "platform/GuardedCall.h"
#include "runtime/Relaxed.h"
#include "runtime/Streams.h"

namespace meshlo {

struct TMessage;

/// What a plug-in can do, and how the module calls it.
namespace PluginCapability {
enum : std::uint32_t {
  SeveralOutputs = 0x40,  // buses
  SeveralInputs = 0x80,
  Replacing = 0x100,      // a VST2 plug-in that processes by replacing
  Buffers = 0x200,        // ProcessBuffers works; a graph's module does not call it
  Process = 0x400,        // the module calls Process
  HasSettings = 0x20000,  // that SetSettingsVisible shows
  VoicesOnly = 0x40000,   // no audio: only FlushVoices is called
  WantsTicks = 0x80000,   // Tick is called on each sequencer tick
  SendsMidi = 0x100000,   // has a MIDI output
};
}

namespace ParamFlag {
enum : std::int32_t { Automatable = 1, ReadOnly = 2, Plain = 4, Bypass = 8, SelectsProgram = 16 };
}

/// The most that a plug-in is believed to have, channels in each bus: tables and buffers are made by these.
namespace PluginLimit {
inline constexpr std::int32_t Buses = 256, Channels = 256, Params = 1 << 16, Programs = 1 << 16;
}

/// An audio or event bus of a plug-in.
struct TBusDescription {
  static constexpr std::size_t MostNameBytes = 63;
  std::string Name;
  std::int32_t Channels = 2;
  bool ActiveByDefault = false;
};

struct TBusState {
  std::int32_t State = 0;
  bool Active = false;
};

/// The buses of one direction. States has as many entries as Buses.
struct TBusTable {
  std::vector<TBusDescription> Buses;
  std::vector<TBusState> States;
  int MaxExtra = 0;
  int ActiveExtra = 0;

  int Count() const { return static_cast<int>(Buses.size()); }
  /// Gives every bus from `first` on its default state.
  void Reset(int first);
};

/// One key event as editors get it.
struct TPluginKeyEvent {
  std::uint16_t Key = 0;    // Windows virtual key
  std::uint32_t Shift = 0;  // TShiftState
  char16_t Character = 0;
};

/// A note that starts in a plug-in.
struct TNoteOn {
  std::int32_t VoiceIndex = 0;
  std::int64_t Tag = -1;  // of the voice that this note follows, -1 for a plain note
  float Key = 0;
  float Pitch = 0;
  std::uint8_t Velocity = 0;  // 0 to 127
  std::uint8_t Channel = 0;   // 0 to 15
  std::int32_t Length = -1;
  bool Flag = false;
  std::int32_t FrameOffset = 0;
  TVoiceCallbackIf* Source = nullptr;
};

struct TNoteOff {
  std::int32_t VoiceIndex = 0;
  std::int64_t Tag = -1;
  float Key = 0;
  std::uint8_t ReleaseVelocity = 64;
  std::uint8_t Channel = 0;
  bool Flag = false;
  std::int32_t FrameOffset = 0;
};

/// A hosted plug-in of any format. The kind's constructor loads the plug-in, sets Valid, calls UpdatePluginInfo and
/// adds its editor object; a plug-in that stays invalid has its reason in ErrorText and is freed by its creator.
///
/// Created and freed on the main thread. Process, ProcessBuffers, FlushVoices, FinishBlock, Tick, notes, MIDI and
/// SetParamValue run on the audio thread under the module's processing lock, everything else on the main thread.
/// Calls into foreign code go through GuardedCall. When one fails, Process, notes, Tick and everything about state and
/// files raise EForeignCode; other operations tell the owner (TAudioPluginHostIf::PluginFailed) and answer a default.
class TBaseAudioPlugin {
 public:
  static constexpr int OptionCount = 12;

  bool Valid = false;
  bool LoadStatus = true;  // false when the library has no plug-in entry
  Relaxed<bool> Active = false;
  bool Loading = false;
  String ErrorText;

  TPluginRecord Record;
  String Name;
  String DisplayName;
  String Vendor;
  String URL;
  String Email;

  // What the owner set last. Plug-ins ask for it from any thread.
  Relaxed<std::int32_t> SampleRate;
  Relaxed<std::int32_t> BlockSize;
  Relaxed<double> Tempo;
  Relaxed<std::int32_t> StepsPerBar;
  Relaxed<std::int32_t> StepsPerBeat;
  Relaxed<std::int32_t> PPQ;
  Relaxed<double> SamplesPerTick = 1;
  Relaxed<double> TicksPerStep = 1;
  Relaxed<bool> Playing = false;
  Relaxed<std::int64_t> SongPosition = 0;  // samples
  std::atomic<bool> SongPositionSet = false;
  Relaxed<std::int32_t> InputLatency = 0;
  Relaxed<std::int32_t> OutputLatency = 0;
  Relaxed<std::int32_t> ProcessMode = 512;
  std::int32_t HostValue21 = 48;
  float HostValue20 = -1;
  std::int32_t Polyphony = 0;
  bool PluginOption = true;

  // What the kind's UpdatePluginInfo says of the plug-in.
  Relaxed<std::int32_t> ParamCount = 0;
  Relaxed<std::int32_t> OutputControllerCount = 0;
  Relaxed<std::int32_t> ProgramCount = 0;
  TBusTable Inputs;
  TBusTable Outputs;
  std::vector<TBusDescription> EventInputs;
  std::vector<TBusDescription> EventOutputs;
  bool HasEditor = false;
  bool NoOwnEditor = false;
  Relaxed<bool> TakesNotes = false;
  bool IsEffect = false;
  bool IsGenerator = false;
  bool IsShell = false;
  Relaxed<std::uint32_t> Capabilities = 0;  // PluginCapability
  Relaxed<std::int32_t> Latency = 0;        // samples
  TShellPluginInfoList ShellPlugins;
  float EditorScale = 1;
  std::int32_t ScaleOverride = -1;

  /// Without a host, a private one with fixed answers serves.
  TBaseAudioPlugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings);
  virtual ~TBaseAudioPlugin();
  TBaseAudioPlugin(const TBaseAudioPlugin&) = delete;
  TBaseAudioPlugin& operator=(const TBaseAudioPlugin&) = delete;

  TAudioPluginHostIf& Host() const { return *host_; }
  bool IsValid() const { return Valid; }
  /// Its own code failed, and is not called again.
  bool HasFailed() const { return failed_; }
  /// The host renders to a file, in either of its two ways.
  bool IsOffline() const { return ProcessMode & 0x12; }

  // From the plug-in to its owner.
  void NotifyEditorResized(bool flag) { host_->EditorResized(flag); }
  virtual void NotifyParamChanged(int index, float value) { host_->ParamChanged(index, value); }
  void RequestHostIdle() { host_->RequestIdle(); }
  virtual void ShowHint(StringView text, int level) { host_->ShowHint(text, level); }
  void NotifyPluginChanged(std::uint8_t flags, bool argument) { host_->PluginChanged(flags, argument); }
  void SendMidiToHost(std::uint32_t message, bool flag, int value) { host_->OutputMidiMessage(message, flag, value); }
  void SendSysexToHost(int port, int count, const void* data) { host_->OutputSysex(port, count, data); }
  virtual bool OutputVoiceStart(const TOutputVoiceStart& voice) { return host_->OutputVoiceStart(voice); }
  virtual void OutputVoiceUpdate(int output, std::int64_t tag, std::uint8_t velocity, std::uint8_t colour, bool flag,
                                 float note) {
    host_->OutputVoiceUpdate(output, tag, velocity, colour, flag, note);
  }
  virtual void OutputVoiceRelease(int output, std::int64_t tag, std::uint8_t colour, float note) {
    host_->OutputVoiceRelease(output, tag, colour, note);
  }
  virtual void NotifyLoaded();
  virtual int ConvertTime(bool toSamples, int amount) { return host_->ConvertTime(toSamples, amount); }
  void NotifyIOChanged() { host_->IOChanged(); }
  virtual void LockProcessing(bool lock) { host_->LockProcessing(lock); }
  void NotifyLatencyChanged() { host_->LatencyChanged(); }
  bool IsAutomationEnabled() { return host_->CanAutomate() && GetOption(1); }
  virtual bool IsBusConnected(int index, bool input) { return host_->IsBusConnected(index, input); }
  virtual void Log(StringView text, bool flag = false, int indentStep = 0, bool flag2 = false) {
    host_->Log(text, flag, indentStep, flag2);
  }

  // Options: 1 allows automation reports, 11 makes the editor follow the display scale; kinds have further ones.
  bool GetOption(int index) { return options_[static_cast<std::size_t>(index)]; }
  virtual void SetOption(int index, bool value) { options_[static_cast<std::size_t>(index)] = value; }
  void GetOptions(std::uint32_t& mask, std::uint32_t& values);
  virtual void SetOptions(std::uint32_t mask, std::uint32_t values);

  // Processing.
  virtual void Process(float* const* /*inputs*/, float* const* /*outputs*/, int /*frames*/) {}
  virtual void ProcessBuffers(float* const* /*inputs*/, float* const* /*outputs*/, int /*frames*/) {}
  /// The same for a plug-in that may still have to start processing.
  virtual void ProcessBuffersActive(float* const* inputs, float* const* outputs, int frames) {
    ProcessBuffers(inputs, outputs, frames);
  }
  /// After each processed block.
  virtual void FlushVoices() {}
  /// At the end of each block of the graph.
  virtual void FinishBlock() {}
  virtual void Reset() {}
  virtual void Tick() {}
  /// message: status, data 1, data 2, the first in the lowest bits.
  virtual void SendMidiMessage(int /*port*/, std::uint32_t /*message*/, int /*frameOffset*/) {}
  virtual void NoteOn(const TNoteOn& note);
  virtual void NoteOff(const TNoteOff& note);
  virtual void KillVoice(std::int32_t /*voiceIndex*/, std::int64_t /*tag*/, float /*key*/, std::uint8_t /*channel*/,
                         int /*frameOffset*/) {}
  virtual void AllNotesOff() {}
  virtual void SetSustain(int /*channel*/, bool /*down*/) {}
  virtual void SetSostenuto(int /*channel*/, bool /*down*/) {}
  virtual void SetPitchBend(int /*bus*/, int /*channel*/, int /*cents*/, int /*frameOffset*/) {}
  virtual void SetPitchBendRange(int /*semitones*/) {}

  // The owner's settings. Overrides call the base first.
  virtual void SetActive(bool active) { Active = active; }
  virtual void SetSampleRate(std::int32_t rate);
  virtual void SetBlockSize(std::int32_t frames) { BlockSize = frames; }
  virtual void SetTempo(double tempo);
  /// Refuses steps or ticks below 1.
  virtual void SetTimeSignature(std::int32_t stepsPerBar, std::int32_t stepsPerBeat, std::int32_t ppq);
  virtual void SetPlaying(bool playing) { Playing = playing; }
  /// position: samples.
  virtual void SetSongPosition(std::int64_t position, bool set, bool notify);
  virtual void SetProcessMode(std::int32_t mode);
  virtual void SetIOLatency(std::int32_t input, std::int32_t output);
  virtual void SetHostValue20(float value) { HostValue20 = value; }
  virtual void SetHostValue21(std::int32_t value) { HostValue21 = value; }
  void SetHostValue31(std::int32_t /*value*/) {}
  virtual void SetPolyphony(std::int32_t value) { Polyphony = value; }
  virtual void SendVendorValue(std::int32_t /*value*/) {}

  // Parameters. Values are 0 to 1.
  virtual String GetParamName(int /*index*/) { return {}; }
  virtual String GetParamDisplay(int /*index*/) { return {}; }
  /// The text for a value that the parameter need not have; empty from plug-ins that cannot tell.
  virtual String GetParamDisplayFor(int /*index*/, float /*value*/) { return {}; }
  virtual String GetParamLabel(int /*index*/) { return {}; }
  virtual float GetParamValue(int /*index*/) { return 0; }
  /// Overrides set the value first. forceEditors: the plug-in's editor shows it at once, otherwise a little later.
  virtual void SetParamValue(int index, float value, bool forceEditors, bool report);
  virtual void ParamAutomated(int index, float value) { NotifyParamChanged(index, value); }
  virtual std::int32_t GetParamFlags(int /*index*/) { return ParamFlag::Automatable | ParamFlag::Plain; }
  virtual std::int32_t GetParamKind(int /*index*/) { return 0; }
  virtual void SetPluginSwitch(bool /*value*/) {}
  virtual std::int32_t GetPluginValue() { return 0; }
  virtual void ExecuteParamMenuItem(TMenuItemList& /*items*/, int /*index*/) {}
  virtual String GetOutputControllerName(int /*index*/) { return {}; }
  /// Brings the editor half of the plug-in up to date with values that were set from outside.
  virtual void SyncEditorParams() {}

  // Programs.
  virtual int GetCurrentProgram() { return 0; }
  virtual String GetProgramName(int /*index*/) { return {}; }
  virtual void SetCurrentProgram(int /*index*/) {}
  virtual void SetProgramName(int index, String& name, bool notify);

  // State and files. Problems with outside data are raised as Exception.
  /// False when the plug-in failed to give or to take its state. The user has heard of it then.
  virtual bool SaveRestoreState(TStream& /*stream*/, bool /*save*/, bool /*paramList*/) { return true; }
  virtual bool LoadVst2Chunk(TStream& /*stream*/, std::int32_t /*uniqueId*/, std::int32_t /*version*/) { return false; }
  virtual bool LoadCubasePreset(TStream& /*stream*/) { return false; }
  virtual void SaveCubasePreset(TStream& /*stream*/, bool /*asProgram*/) {}
  virtual bool LoadVstPreset(TStream& /*stream*/) { return false; }
  virtual bool SaveVstPreset(TStream& /*stream*/) { return false; }
  virtual void StoreState() {}
  virtual void RestoreStoredState() {}
  virtual bool LoadFile(StringView /*fileName*/, bool /*asData*/) { return false; }

  // Identity.
  bool IsUsable() { return true; }
  virtual bool MatchesPluginInfo(const TPluginRecord& /*record*/) { return false; }
  virtual String GetVersionString() { return u"1"; }
  virtual String GetCategoryName() { return {}; }
  virtual std::int32_t GetUniqueID() { return 0; }
  virtual String GetDescription() { return {}; }
  virtual String GetNoteName(int /*note*/) { return {}; }
  virtual bool IsDebugMode() { return false; }
  virtual void UpdatePluginInfo() {}
  virtual void EnumShellPlugins() {}
  virtual void AfterLoad() {}
  virtual void LibraryLoaded(void* /*library*/) {}
  virtual void LibraryUnloading(void* /*library*/) {}

  // Buses and latency.
  virtual void BusesChanged(bool refresh);
  virtual void NotifyBusesChanged() {}
  virtual void SetBusActive(bool input, int index, bool active);
  virtual void UpdateLatency(bool /*force*/) {}
  TBusTable& Buses(bool input) { return input ? Inputs : Outputs; }
  /// How many buffers ProcessBuffers reads or writes.
  virtual int ChannelCount(bool input);
  /// The index of the extra bus that was switched on, -1 when all are.
  int ActivateNextBus(bool input);
  void DeactivateBus(bool input, int count);
  void ResetBusStates(int firstInput, int firstOutput);
  int ExtraBusIndex(bool input, int port);

  // Editor, main thread.
  virtual void Idle() {}
  void UpdateScaleFactor();
  virtual bool KeyDown(const TPluginKeyEvent& /*event*/) { return false; }
  virtual bool KeyUp(const TPluginKeyEvent& /*event*/) { return false; }
  /// delta: WheelNotch for a step of the wheel.
  virtual bool MouseWheel(int /*delta*/) { return false; }
  virtual bool HandlesKeyMessages() { return false; }
  virtual void SetSettingsVisible(bool /*visible*/) {}
  virtual void SetEditorFlag(bool /*value*/) {}
  virtual void ForwardWindowMessage(TMessage& /*message*/) {}
  /// A turn of the mouse wheel at a point of the screen.
  virtual bool ForwardMouseWheel(int /*x*/, int /*y*/, int /*delta*/, std::uint32_t /*shift*/) { return false; }
  virtual void HideAllWindows() {}
  virtual void NotifyPosition(std::int64_t /*topLeft*/, std::int64_t /*bottomRight*/) {}
  virtual void ChannelInfoChanged(int /*kind*/) {}

  void AddEditor(std::unique_ptr<TBaseAudioPluginEditor> editor) { editors_.push_back(std::move(editor)); }
  int EditorCount() const { return static_cast<int>(editors_.size()); }
  TBaseAudioPluginEditor* GetEditor(int index) const;
  void FreeEditors();
  void IdleEditors(bool force);
  void UpdateEditorScales();

  /// Advises the user to restart the host after a plug-in failed in a way that may have damaged its data.
  void ShowRestartWarning(StringView text);

 protected:
  /// Two texts in English; "%s" in the first one stands for the plug-in.
  void ReportStateError(StringView what, StringView consequence);

  /// Calls the plug-in's own code. A failure marks the plug-in as failed and is raised on; a failed plug-in is not
  /// called again, and the answer is a default.
  template <class Function>
  std::invoke_result_t<Function&> Call(Function&& function) {
    if (failed_ || !HasPlugin()) return std::invoke_result_t<Function&>();
    try {
      return GuardedCall(function);
    } catch (const EForeignCode&) {
      failed_ = true;
      ReleaseForeignLocks();
      throw;
    }
  }
  /// The same for callers that can do nothing about a failure: the owner is told, and the answer is a default.
  template <class Function>
  std::invoke_result_t<Function&> Ask(Function&& function) {
    try {
      return Call(function);
    } catch (const EForeignCode& error) {
      host_->PluginFailed(error.Message());
      return std::invoke_result_t<Function&>();
    }
  }
  /// Its code is not called again, as after a failure.
  void GiveUp() { failed_ = true; }
  /// False while there is no plug-in object to call.
  virtual bool HasPlugin() const { return true; }
  /// Gives back what the plug-in's code took through its host object and holds in this thread.
  virtual void ReleaseForeignLocks() {}

  std::array<bool, OptionCount> options_{false, true,  true, false, false, false,
                                         false, false, true, true,  false, false};

 private:
  void UpdateTiming();

  std::atomic<bool> failed_{false};
  std::unique_ptr<TDummyHost> ownHost_;
  TAudioPluginHostIf* host_;
  std::vector<std::unique_ptr<TBaseAudioPluginEditor>> editors_;
};

/// Holds the owner's processing lock.
class ProcessingLock {
 public:
  explicit ProcessingLock(TBaseAudioPlugin& plugin) : plugin_(plugin) { plugin_.LockProcessing(true); }
  ~ProcessingLock() { plugin_.LockProcessing(false); }
  ProcessingLock(const ProcessingLock&) = delete;
  ProcessingLock& operator=(const ProcessingLock&) = delete;

 private:
  TBaseAudioPlugin& plugin_;
};

}  // namespace meshlo
