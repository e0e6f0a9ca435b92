#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <vector>

#include "bindings/LibraryLocator.h"
#include "hosting/AudioPluginEditor.h"
#include "hosting/ForeignPlugin.h"
#include "hosting/PluginRecord.h"
#include "modules/ForeignHolds.h"
#include "modules/VanticPluginHost.h"
#include "modules/VanticVoice.h"
#include "platform/AudioMutex.h"
#include "platform/LockFreeQueue.h"
#include "platform/QuickList.h"
#include "runtime/Object.h"
#include "runtime/Relaxed.h"
#include "runtime/Streams.h"

namespace meshlo {

class TVanticEngine;
class TVanticPluginEditor;
struct TMessage;

/// Sets the paths of the wrapper plug-ins, through which modules host plug-ins of other formats. Called once by the
/// main object.
void SetVanticWrapperPaths(StringView effectPath, StringView generatorPath);
/// Returns the path of the wrapper for a plug-in of this kind.
const String& VanticWrapperPath(std::int32_t kind);
bool NeedsGeneratorWrapper(std::int32_t kind);

/// Hosts one native plug-in, which may be the wrapper with a plug-in of another format inside.
///
/// Created and deleted on the main thread. Process, FlushVoices, FinishBlock, Tick, notes, MIDI and SetParamValue are
/// called on the audio thread, everything else on the main thread.
///
/// When the plug-in crashes, Process, notes, Tick and all functions for states and files throw EForeignCode. Other
/// functions notify the owner (TAudioPluginHostIf::PluginFailed) and return a default value.
///
/// The process lock is taken before the voice lock. The plug-in is never called under the output voice lock.
class TVanticPlugin final : public TForeignPlugin {
 public:
  /// The audio buses of one direction, including the extra ones that the user has switched on.
  struct AudioBuses {
    std::vector<TBusDescription> Buses;
    int MaxExtra = 0;
    int ActiveExtra = 0;

    int Count() const { return static_cast<int>(Buses.size()); }
  };
  /// The range of a parameter, in the plug-in's own units.
  struct ParamEntry {
    std::int32_t Minimum = 0;
    std::int32_t Maximum = 0;
    std::uint32_t Flags = 0;     // ParamInfoFlag
    bool IsMarkedFloat = false;  // set by HostRequest::ParamsAreFloat

    bool IsFloat() const { return IsMarkedFloat || Flags & ParamInfoFlag::Float; }
    /// Converts a value of the plug-in to the range 0 to 1, and back.
    float ToFloat(std::int32_t raw) const;
    std::int32_t FromFloat(float value) const;
  };

  const TPluginRecord Record;
  const bool IsEffect;  // otherwise a generator
  bool Valid = false;   // if false, ErrorText contains the reason
  String ErrorText;
  Relaxed<bool> Active = false;
  bool KeystrokePriority = true;
  Relaxed<std::uint8_t> RootNote = 60;  // voices are pitched relative to it

  // Reported by the plug-in.
  String Name;
  String DisplayName;
  AudioBuses Inputs;
  AudioBuses Outputs;
  std::vector<TBusDescription> EventOutputs;
  Relaxed<std::int32_t> ParamCount = 0;
  Relaxed<std::int32_t> OutputControllerCount = 0;
  Relaxed<std::int32_t> ProgramCount = 0;
  Relaxed<std::int32_t> Latency = 0;  // samples
  Relaxed<bool> TakesNotes = false;
  Relaxed<bool> HasAudio = true;
  Relaxed<bool> SendsMidi = false;
  bool HasSettings = false;  // can be shown with SetSettingsVisible
  std::unique_ptr<TVanticPluginEditor> Editor;

  TVanticPlugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings,
                TOVPluginHostIf& module, bool useSdkLibrary = true);
  ~TVanticPlugin();

  /// Hosts a plug-in of another format through the wrapper. Returns nullptr if there is no wrapper, or if the wrapper
  /// or the plug-in does not load.
  static std::unique_ptr<TVanticPlugin> CreateVanticPlugin(TAudioPluginHostIf* host, const TPluginRecord& record,
                                                           const THostSettings& settings, TOVPluginHostIf& module);

  /// Processes one block. Each buffer contains stereo frames. While the plug-in is suspended, the output buffers are
  /// not written. Returns whether the audio jumps after the last block, because the plug-in was suspended, resumed, or
  /// switched on or off.
  bool Process(float* const* inputs, float* const* outputs, int frames);
  /// Removes voices that have ended, and sends delayed releases. Process does this, too: call it yourself only for
  /// plug-ins without audio.
  void FlushVoices();
  /// Called at the end of each block of the graph.
  void FinishBlock();
  void Reset();
  void Tick();
  /// `message` contains the status, data 1 and data 2, with the status in the lowest bits.
  void SendMidiMessage(std::uint32_t message);
  void NoteOn(const TNoteOn& note);
  void NoteOff(const TNoteOff& note);
  void KillVoice(std::int64_t tag);
  void AllNotesOff();
  void SetSustain(int channel, bool down);
  void SetSostenuto(int channel, bool down);

  void SetActive(bool active);
  void SetSampleRate(std::int32_t rate);
  void SetBlockSize(std::int32_t frames);
  void SetTempo(double tempo);
  void SetTimeSignature(std::int32_t stepsPerBar, std::int32_t stepsPerBeat, std::int32_t ppq);
  void SetPlaying(bool playing);
  /// Called when the song position jumps. The plug-in then requests the new position.
  void SongPositionChanged();
  /// Lets a plug-in request the song position at the start of its first block, because the song has continued since the
  /// plug-in was loaded. Called on the audio thread before any module is processed. Before that block, the host might
  /// still report the position of the previous one. On a worker, the request could deadlock, because the host may wait
  /// for its audio thread.
  void PrepareFirstBlock();
  void SetProcessMode(std::int32_t mode);
  void SetIOLatency(std::int32_t input, std::int32_t output);
  void SetPolyphony(std::int32_t value);

  String GetParamName(int index);
  String GetParamDisplayFor(int index, float value);
  float GetParamValue(int index);
  void SetParamValue(int index, float value, bool updateEditor, bool report);
  std::int32_t GetParamKind(int index);
  String GetOutputControllerName(int index);
  String GetProgramName(int index);
  void SetCurrentProgram(int index);

  bool SaveRestoreState(TStream& stream, bool save);
  bool LoadFile(StringView fileName, bool asData);
  String GetDescription();
  bool IsDebugMode();
  void UpdatePluginInfo();
  void AfterLoad();
  AudioBuses& Buses(bool input) { return input ? Inputs : Outputs; }
  /// Returns false if all extra buses are already on.
  bool ActivateNextBus(bool input);
  void DeactivateBus(bool input);

  void Idle();
  /// Key events for the wrapper. Other native plug-ins get them as window messages.
  bool KeyDown(const TPluginKeyEvent& event) { return SendWrapperKey(PlugMessage::EditorKeyDown, event); }
  bool KeyUp(const TPluginKeyEvent& event) { return SendWrapperKey(PlugMessage::EditorKeyUp, event); }
  bool MouseWheel(int delta) { return isWrapper_ && Dispatch(PlugMessage::EditorWheel, delta) != 0; }
  bool HandlesKeyMessages() { return (InfoFlags() & PlugFlag::WantsWindowMessages) != 0; }
  void SetSettingsVisible(bool visible);
  void ForwardWindowMessage(TMessage& message);
  bool ForwardMouseWheel(int x, int y, int delta, std::uint32_t shift);
  void HideAllWindows();
  void NotifyVisibleArea(std::int64_t topLeft, std::int64_t bottomRight);

  /// Sends a PlugMessage to the plug-in.
  std::int64_t Dispatch(std::int64_t id, std::int64_t index = 0, std::int64_t value = 0);
  std::uint32_t InfoFlags() const { return plug_ && plug_->Info ? plug_->Info->Flags : 0; }
  TViewHandle EditorHandle() const { return plug_ ? reinterpret_cast<TViewHandle>(plug_->EditorHandle) : 0; }
  /// The object that the plug-in sees as its host.
  TVanticPlugHost& HostObject() const;
  bool IsWrapper() const { return isWrapper_; }
  /// The last valid state that was saved or loaded.
  const TSharedBytes& State() const { return state_; }
  /// Reads the plug-in's state into State(). Returns false if the plug-in reports a failure.
  bool UpdateState();
  /// Tries to read the state of a plug-in that has crashed. Further calls return false. Main thread only.
  bool RescueState();
  bool RestoreState(TSharedBytes state);
  /// Returns false if the file contains no state of this plug-in.
  bool LoadStateFile(StringView path);
  void KillAllVoices();
  void GetVoiceCounts(int& voices, int& outputVoices) const;
  /// Sets a value from the parameter list of a preset file. If `normalized`, the value is the bits of a float from 0 to
  /// 1, otherwise it is in the plug-in's own units.
  void SetParamRaw(int index, std::int32_t value, bool updateEditor, bool normalized);
  /// Gets the parameter's range and type as last read, without a call to the plug-in. Returns false if the parameter
  /// does not exist.
  bool FindParam(int index, ParamEntry& entry) const;
  /// Reads the parameter's range and type again.
  ParamEntry QueryParamInfo(int index);
  /// Returns the path, or an empty string if there is no file with this index.
  String GetUsedFile(int index);
  std::int64_t QueryParamText(TParamTextQuery& record);
  void SetMidiPan(float pan);        // -1 to 1
  void SetMidiVolume(float volume);  // 0 to 1
  void SetMidiPitch(std::int32_t cents);
  /// Returns a buffer of the block that is being processed.
  TBufferInfo GetIOBuffer(bool input, int index);
  /// Shows the owner's menu for a parameter at the mouse pointer, and waits until the menu has closed.
  void ShowParamMenu(int index);
  /// Take and release the lock under which the plug-in processes.
  void EnterProcessLock() { processLock_.lock(); }
  void LeaveProcessLock() { processLock_.unlock(); }
  /// While suspended, the plug-in renders no block.
  void SuspendProcessing() { ++suspendCount_; }
  void ResumeProcessing();

 private:
  friend class TVanticEngine;
  friend class TOutputVoiceCallback;

  struct ChannelState {
    bool Sustain = false;
    bool Sostenuto = false;
    Relaxed<float> Volume = 1;
    Relaxed<float> Pan = 0;
  };
  struct BlockBuffers;
  enum class Sound { Unknown, Silence, Input, Plugin };
  static constexpr std::int32_t StandardProcessMode = 512;
  static constexpr std::size_t PreparedVoices = 64;  // allocated in advance, so that the audio thread seldom allocates

  bool HasPlugin() const { return plug_ || loading_; }
  void ReleaseForeignLocks();
  void LoadPlugin(bool useSdkLibrary);
  void SendHostEvent(std::int32_t event, std::int32_t value, std::int32_t third = 0);
  void RestoreMidiPitch();
  String DispatchForText(std::int64_t id, std::int64_t index = 0);
  String ItemText(std::int32_t section, std::int32_t index, std::int32_t value = 0);

  void BuildPorts();
  void BusesChanged();
  int DefaultActive(std::int64_t direction, int count);
  void ReadParams(bool keepMarks);
  void CountOutputControllers();
  void MarkParamsAsFloat(int first, int last);
  std::int32_t FullScale() const { return wideScale_ ? ParamAccess::FullScaleValue : ParamAccess::NarrowScaleValue; }
  void AccessParam(int index, std::int32_t value, std::int32_t flags);
  void SetRawMidiInput(bool on);
  void ParamMenuClick(TObject* item);
  bool SendWrapperKey(std::int64_t message, const TPluginKeyEvent& event);

  // Voices.
  bool RendersVoices() const;
  void SendNoteMessage(std::uint8_t status, std::uint8_t channel, std::uint8_t data1, std::uint8_t data2);
  void UpdateVoiceParams(TVanticVoice& voice, bool cached, bool withPitchOffset);
  void RefreshVoices();
  TVanticVoice& AcquireVoice();
  TVanticVoice* FindVoice(std::int64_t tag, bool soundingOnly);
  void ReleaseVoice(TVanticVoice& voice);
  void RecycleVoice(TVanticVoice& voice);
  bool IsKnownVoice(const TVanticVoice* voice) const { return voices_.IndexOf(voice) >= 0; }
  void ReleaseHostVoice(std::int64_t voice);
  void DeleteHostVoice(std::int64_t voice, bool killed);
  std::int64_t HostVoiceEvent(std::int64_t voice, std::int64_t event, std::int64_t value);

  void PrepareOutputVoices();
  std::int64_t CreateOutputVoice(TVoiceParams* params, std::int32_t output, std::int64_t plugHandle);
  void SendOutputNoteOff(std::int64_t handle);
  /// Returns false if the voice had already ended.
  bool ReleaseOutputVoice(std::int64_t handle);
  TOutputVoice* FindOutputVoice(std::int64_t handle) const;
  void SendNoteEnd(const TOutputNote& note);
  void RecycleOutputVoices();
  /// Ends a voice that has no listeners left, and notifies the plug-in.
  void EndOutputVoice(TOutputVoice& voice);
  std::int64_t OutputVoiceEvent(std::int64_t plugHandle, std::int64_t event, std::int64_t value = 0);

  TVanticPlug* plug_ = nullptr;
  std::unique_ptr<TVanticEngine> engine_;
  LibraryHandle library_ = nullptr;
  TOVPluginHostIf& module_;
  bool isWrapper_ = false;
  bool loading_ = false;  // during the first call of the library
  bool wideScale_ = false;
  Relaxed<bool> rawMidiInput_ = false;
  bool inSettingsCall_ = false;
  Relaxed<std::int64_t> idleMode_ = IdleWhen::EditorOpen;

  // The latest settings from the owner.
  Relaxed<std::int32_t> sampleRate_, blockSize_;
  Relaxed<double> tempo_;
  Relaxed<std::int32_t> stepsPerBar_, stepsPerBeat_, ppq_;
  Relaxed<bool> playing_ = false;
  Relaxed<std::int32_t> midiPitch_ = 0;  // cents
  std::int32_t processMode_ = StandardProcessMode;
  std::int32_t inputLatency_ = 0, outputLatency_ = 0;

  TSharedBytes state_ = ShareBytes({});
  bool stateFailed_ = false;  // the plug-in reported a failure in the current or last state call
  bool triedRescue_ = false;

  std::vector<ParamEntry> params_;
  mutable AudioMutex paramLock_;  // a leaf, held for a few instructions
  TMessageQueue paramNotices_;
  Owned<TObject> paramMenu_;  // the last menu that was shown
  int menuParam_ = -1;
  bool menuOpen_ = false;

  AudioMutex processLock_;
  ForeignHolds processHolds_;
  ForeignHolds staticHolds_;
  std::atomic<int> suspendCount_{0};
  std::atomic<bool> resumed_{false};  // resumed since the last block
  Sound lastSound_ = Sound::Unknown;  // source of the last block's output
  float* const* inputs_ = nullptr;    // buffers of the block being processed, nullptr between blocks
  float* const* outputs_ = nullptr;

  mutable AudioMutex voiceLock_;
  TObjectPool<TVanticVoice> voices_{true};
  std::vector<std::unique_ptr<TVanticVoice>> ownedVoices_;
  std::array<ChannelState, 16> channels_;

  mutable AudioMutex outputVoiceLock_;
  TObjectPool<TOutputVoice> outputVoices_{true};
  std::vector<std::unique_ptr<TOutputVoice>> ownedOutputVoices_;
};

}  // namespace meshlo
