#pragma once

#include <algorithm>
#include <atomic>
#include <climits>
#include <memory>
#include <optional>
#include <span>
#include <thread>
#include <vector>

#include "audio/ChannelSample.h"
#include "graph/ModularMap.h"
#include "modules/HeldNotes.h"
#include "modules/HeldPedals.h"
#include "modules/ModularPluginCallback.h"
#include "modules/ModularPluginFormCallback.h"
#include "modules/VanticPlugin.h"
#include "platform/AudioMutex.h"

namespace meshlo {

class TAudioPluginCallback;
class TOVPluginCallback;

/// The port index of a parameter port says in its top four bits what it belongs to.
namespace ParamPort {
constexpr std::uint32_t IndexMask = 0x0FFFFFFF;
constexpr std::uint32_t Parameter = 0;
constexpr std::uint32_t OutputController = 0x10000000;

constexpr std::uint32_t MakeID(std::uint32_t kind, std::uint32_t index) { return kind + (index & IndexMask); }
constexpr int IndexOf(std::uint32_t id) { return static_cast<int>(id & IndexMask); }
constexpr std::uint32_t KindOf(std::uint32_t id) { return id & ~IndexMask; }
}  // namespace ParamPort

/// The input of one plug-in parameter.
class TModularPluginParamInput final : public TModularInput {
 public:
  Relaxed<bool> AwaitingValue = true;  // the host may set the parameter: no connection has

  TModularPluginParamInput(TModularModule* module, StringView name, std::uint64_t id)
      : TModularInput(module, name, PortType::Param, 0, id) {}
};

/// What the owner keeps with a module: until it joins the graph, or for a plug-in that is missing.
struct THostTempStorage {
  virtual ~THostTempStorage() = default;
};

/// What a module loads.
struct TLoadPluginRec {
  TPluginRecord Info{};
  std::vector<TSharedBytes> States{};   // of the plug-in, as GetPluginStates gave them; none for a new one
  const TIOIDList* SavedIOs = nullptr;  // identifiers for the ports
  // Under which the state was saved; empty when it is this plug-in's.
  String LegacyName{};
  std::int32_t LegacyKind = 0;
};

/// The graph module that hosts one plug-in: a native one, or the wrapper with a plug-in of another format in it.
///
/// Main thread, unless stated. The audio thread processes under the graph lock; whatever it reads changes under that
/// lock.
class TModularPlugin final : public TModularModule {
 public:
  TModularPluginCallbackIntf& Callback;
  std::unique_ptr<THostTempStorage> HostTemp;
  TPluginRecord PluginRecord;
  String LibraryBaseName;

  std::int32_t LowestKey = 0;
  std::int32_t HighestKey = INT_MAX;
  std::int32_t RootNote = 60;
  Relaxed<std::int32_t> LastTweakedParam = -1;
  Relaxed<std::uint32_t> LastTweakTime = 0;  // milliseconds of GetTickCount

  TChannelSample ChannelSample;

  /// Then give it the host's settings and call Load.
  TModularPlugin(TModularMap* map, TModularPluginCallbackIntf& callback, std::uint64_t id = 0);
  ~TModularPlugin() override;

  // --- Loading

  /// Free the module when it is neither Loaded nor Loading afterwards.
  void Load(const TLoadPluginRec& request);
  /// Called by Load, or later by a plug-in that loads in the background.
  void FinishLoad();
  void Unload();
  /// In place of Load, for a plug-in that cannot be loaded: shows the ports that it had. The module stays silent.
  void LoadPlaceholder(StringView name, const TIOIDList& ports);
  bool Loaded() const { return loaded_; }
  bool Loading() const { return loading_; }
  /// nullptr while nothing is loaded.
  TVanticPlugin* Plugin() const { return plugin_.get(); }
  /// After a crash, too.
  bool Disabled() const { return disabled_; }
  /// Why the module is silent: its plug-in is missing or has crashed. Empty while all is well.
  String GetProblem() const;
  bool IsEffect() const { return plugin_ && plugin_->IsEffect; }
  /// Plays notes, though it may hear sound, too.
  bool IsInstrument();
  /// What the user knows it by: for the wrapper that of the plug-in in it.
  const String& PluginName() const { return plugin_ && plugin_->IsWrapper() ? plugin_->DisplayName : Name; }
  /// The host maker's controller plug-in.
  bool IsControlPlugin() const;

  // --- What the host says

  // A plug-in that is loaded later gets these, too.
  void SetSampleRate(std::int32_t rate);
  void SetTempo(float tempo);
  void SetTimeSignature(std::int32_t stepsPerBar, std::int32_t stepsPerBeat, std::int32_t ppq);

  void SetProcessMode(std::int32_t mode);
  void SetPlaying(bool playing);
  void SetIOLatency(std::int32_t input, std::int32_t output);
  void SetActive(bool active);
  void SetSampleRenderer(const TAudioRenderer* renderer) { ChannelSample.Renderer = renderer; }
  void SongPositionChanged();
  void SetMidiPan(std::int32_t pan);  // -64 to 64
  void SetMidiVolume(float volume);
  void SetMidiPitch(std::int32_t cents);
  void Reset();
  /// Stops what sounds.
  void SetKeyRange(std::int32_t lowest, std::int32_t highest, std::int32_t root);

  // --- Parameters, 0 to 1. Any thread.

  enum SetParamFlag : unsigned { UpdateEditors = 1, Report = 2 };
  void SetParamValue(int index, unsigned flags, float value);
  float GetParamValue(int index);
  std::int32_t GetParamKind(int index);
  String GetNativeParamText(int index, float value);
  /// Reads what the plug-in says of the parameter into the properties; they stay when it does not exist.
  void QueryNativeParamInfo(int index, TModularIOParamProperties& properties);
  std::int64_t NativeParamQuery(TParamTextQuery& record);

  // --- Further calls of the plug-in

  /// A file that the plug-in uses; empty when there is none at the index.
  String GetNativeText(int index);
  std::int64_t NativeDispatch(std::int64_t id, std::int64_t index, std::int64_t value);
  bool LoadFile(StringView fileName, bool asData);
  void Idle();
  void HideAllWindows();
  void ForwardWindowMessage(TMessage& message);

  // --- Ports

  TModularInput* VoiceInput() const { return voiceInput_; }
  TModularIO* FindParamPort(bool isInput, std::uint32_t portIndex) const;
  /// For the controller plug-in: gives a parameter or controller a port, with a name of its own when there is one.
  void ExposeControlPort(int index, StringView name);
  static constexpr int MaxControlPorts = 4096;

  // --- Presets: the plug-in's programs, then the files of the database

  /// Of its files, below the host's folders for presets.
  String PresetFolder() const;
  int GetPresetCount();
  void GetPresetLists(std::vector<String>& programs, std::vector<String>& files);
  String GetPresetName(int index);
  int GetCurrentPreset() const { return currentPreset_; }
  /// False when it does not load, of which the user hears.
  bool SetCurrentPreset(int index);
  /// On or back to the next one that the menu shows and that loads. The user hears of one that does not.
  void StepPreset(int delta);
  /// A project says which one its settings came from. It may have another number by now, or not be there.
  void RestoreCurrentPreset(int index, StringView name);
  /// What the project is to say; -1 for none.
  std::pair<int, String> PresetForProject();
  /// A state file, or a preset file of the plug-in's own format. False when nothing changed.
  bool LoadPreset(StringView fileName);
  /// Of its own format, as ".fxp". None for native plug-ins.
  std::vector<String> PresetFileTypes();
  bool AcceptsPresetFile(StringView fileName);
  /// A state file of this plug-in, from any folder.
  bool IsOwnStateFile(StringView fileName);
  /// By its ending, of any plug-in.
  static bool IsPresetFile(StringView fileName);
  /// One that the user brings. It may be for another plug-in, which they hear then. False when nothing changed.
  bool LoadDroppedPreset(StringView fileName);
  /// False when the user keeps what they built, as a graph within this one, and no preset has.
  bool ConfirmReplace();
  /// Replaces the file as a whole.
  void SavePreset(StringView fileName);
  bool LoadSampleFile(StringView fileName);
  /// A file that the user chose, now or with a project or preset: tells them when it does not load.
  void LoadChosenSample(StringView fileName);

  // --- The plug-in's state

  /// False when the plug-in failed at it. What it raises passes on.
  bool SaveRestorePluginState(TStream& stream, bool save);
  /// What a project keeps: states that the plug-in refused, then the one that it had at the last UpdatePluginState.
  std::vector<TSharedBytes> GetPluginStates() const;
  /// Raises what the plug-in raises.
  void UpdatePluginState();

  // --- Editor

  /// Shows the editor in a window of its own, or inside `parent`.
  void ShowEditor(EditorMode mode, TViewHandle parent = 0, const TEditorOpenRequest& request = {}) {
    formCallback_->ShowEditor(mode, parent, request);
  }
  bool ForwardKeyEvent(bool down, int key, TShiftState shift) {
    return formCallback_->ForwardKeyEvent(down, key, shift);
  }
  bool ForwardMouseWheel(int x, int y, int delta, std::uint32_t shift) {
    return formCallback_->ForwardMouseWheel(x, y, delta, shift);
  }
  /// All else about the editor and its window.
  TModularPluginFormCallback& FormCallback() const { return *formCallback_; }

  // --- TModularModule

  void SetName(StringView name) override;
  void SetCaption(StringView caption) override;
  void DeleteIO(TModularIO* port) override;
  void ClearIOs() override;
  void RebuildPotentialIOs() override;
  TModularIO* ActivatePotentialIO(TModularPotentialIO& potential, bool isInput, bool enable) override;
  void PotentialIOReady(TModularIO* port) override;
  void AddPortGroup(bool isInput) override;
  void SetBlockSize(std::uint32_t frames) override;
  void Tick() override { tickPending_ = true; }
  void Process(std::uint32_t frames) override;
  void EndBlock() override;
  void IOChanged(TModularConnection* connection) override;
  String GetInfoText() const override { return ownInfoText_.empty() ? InfoText : ownInfoText_; }
  bool IsDebugMode() const override { return plugin_ && plugin_->IsDebugMode(); }
  Stats GetStats() const override;

 private:
  friend class TAudioPluginCallback;
  friend class TModularPluginFormCallback;
  friend class TOVPluginCallback;

  struct LoadInProgress {
    std::unique_ptr<TVanticPlugin> Plugin;
    std::vector<TSharedBytes> States;
    std::optional<TIOIDList> SavedIOs;
    String LegacyName;
    std::int32_t LegacyKind;
  };
  /// Beside those of PluginChangeFlag.
  enum Change : unsigned { AudioPortsChanged = 0x100, EventPortsChanged = 0x200 };
  /// An event for one of the outputs: the voice output of that number, the MIDI output, or the controller's.
  struct OutputEvent {
    PortType Type;
    std::uint32_t PortIndex;
    TModularEvent Event;
  };

  std::unique_ptr<TVanticPlugin> CreatePlugin();
  void SetPlugin(std::unique_ptr<TVanticPlugin> plugin);
  void ReportFailedLoad(StringView what);
  void ShowCurrentPreset(int index);
  void RestoreStates(const LoadInProgress& load);
  std::int64_t AskToRestoreState();
  void KeepRefusedState(const TSharedBytes& state);
  bool ApplyState(const LoadInProgress& load, const TSharedBytes& state);
  bool ApplyPredecessorState(const LoadInProgress& load, std::span<const std::byte> bytes);
  void UpdateTiming();

  // Audio thread, or a worker.
  void HandleEvent(TModularInput& input, const TModularEvent& event);
  void HandleMidi(const MidiEvent& event, const TModularConnection* connection);
  void StartNote(const TNoteOn& note, const TModularConnection* connection);
  void EndNote(const TNoteOff& note, const TModularConnection* connection);
  void SetPedal(const THeldPedals::Pedal& pedal, std::uint8_t value);
  /// Those that a connection brought, or all.
  void ReleaseHeldNotes(const TModularConnection* connection = nullptr);
  void ReleasePedals(const TModularConnection* connection);
  void UpdateLatency();
  void FadeOutputs(std::uint32_t frames);
  void CheckLatency();
  void Crashed();
  String CrashMessage() const;
  void EndSentNotes();

  // Any thread.
  bool InBlock() const;
  void QueueChanges(unsigned changes);
  void ApplyChanges();
  void SendEvent(const OutputEvent& event);
  void SendWaitingEvents();
  TModularOutput* FindOutput(PortType type, std::uint32_t portIndex) const;
  TModularOutput* VoiceOutput(int index) const;

  void CollectNamedControllers();
  void BuildPorts();
  void BuildEventPorts();
  void ShowSavedParamPorts();
  TModularIODescription FindSaved(bool isInput, std::uint32_t index, PortType type) const;
  bool HasPort(std::uint64_t id) const;
  void CreateAudioPort(bool isInput, int bus, bool removable);
  String AudioPortName(bool isInput, int bus) const;
  void RebuildAudioPorts(bool isInput);
  void ResizePointers();
  TModularIO* CreateParamPort(bool isInput, const TModularIODescription& entry);
  String ParamPortName(std::uint32_t portIndex) const;
  TModularIO* ShowParamPort(bool isInput, std::uint32_t portIndex);
  void HideParamPort(bool isInput, std::uint32_t portIndex);
  /// That the user knows by a name.
  bool HasParam(int index) const;
  void HideControllerOutputs(int first, int count);
  void RefreshParamPorts();
  void RefreshControllerOutputs();
  void RefreshVoiceOutputNames();

  struct PresetFile {
    String Name;  // below the preset folder
    std::uint8_t Root;
  };
  void ListPresets();
  int ProgramCount() const;
  const PresetFile* FindPresetFile(int index) const;
  String PathOf(const PresetFile& file) const;
  int FindPreset(StringView fileName);
  bool ApplyPresetState(std::vector<std::byte> bytes);
  void ReplaceSample(TWAVSample& processed);
  void SendSample();

  std::unique_ptr<TAudioPluginCallback> audioCallback_;
  std::unique_ptr<TOVPluginCallback> nativeCallback_;
  std::unique_ptr<TModularPluginFormCallback> formCallback_;
  std::unique_ptr<TVanticPlugin> plugin_;

  std::unique_ptr<LoadInProgress> load_;
  bool loaded_ = false;
  Relaxed<bool> loading_ = false;
  int pendingPluginOption_ = -1;

  // What the host said last. The tempo comes with the audio, and plug-ins ask from any thread.
  Relaxed<std::int32_t> sampleRate_ = 44100;
  std::uint32_t blockSize_ = 0;
  Relaxed<float> tempo_ = 120;
  Relaxed<std::int32_t> stepsPerBar_ = 4;
  Relaxed<std::int32_t> stepsPerBeat_ = 4;
  Relaxed<std::int32_t> ppq_ = 96;
  Relaxed<std::int32_t> ticksPerStep_ = 24;
  Relaxed<float> samplesPerTick_ = 1;

  std::atomic<bool> disabled_ = true;
  std::atomic<bool> tickPending_ = false;
  std::atomic<bool> rawMidiInput_ = false;  // notes reach the plug-in as MIDI messages
  std::atomic<unsigned> pendingChanges_ = 0;
  std::atomic<bool> latencyQueued_ = false;
  std::atomic<std::thread::id> blockThread_;  // runs the plug-in's part of a block
  std::atomic<bool> hasWaitingEvents_ = false;
  AudioMutex waitingEventsLock_;            // a leaf
  std::vector<OutputEvent> waitingEvents_;  // sent outside of the block, also by the audio thread

  // Under the graph lock.
  static constexpr std::size_t SpareBuses = 64;  // so that a plug-in that changes its buses while it runs finds silence
  std::vector<float*> inputPointers_;            // by bus, then the spare ones
  std::vector<float*> outputPointers_;
  std::vector<float> spareInput_;  // for buses without an active port
  std::vector<float> spareOutput_;
  THeldNotes heldNotes_;
  THeldPedals heldPedals_;

  String ownInfoText_;                       // of the plug-in
  String lastMessage_;                       // that the plug-in gave on the main thread
  String loadingPreset_;                     // the file that the plug-in's messages are about
  std::vector<TSharedBytes> refusedStates_;  // by the plug-in, when it was loaded
  TSharedBytes stateAfterRefusal_;           // that it had instead; nullptr when it refused none
  TSharedBytes keptState_;                   // that a preset has, too
  Relaxed<bool> quiet_ = false;              // the user does not hear of what fails
  bool restoringState_ = false;
  bool flagsChangedWhileRestoring_ = false;

  // Ports, borrowed from the lists of the module.
  TModularInput* voiceInput_ = nullptr;
  TModularOutput* midiOutput_ = nullptr;
  std::vector<TModularOutput*> voiceOutputs_;
  mutable AudioMutex paramPortsLock_;     // a leaf; the main thread alone changes the two lists
  std::vector<TModularIO*> paramInputs_;  // new ones by index, restored ones at the end
  std::vector<TModularIO*> paramOutputs_;
  std::vector<int> namedControllers_;
  std::optional<TIOIDList> savedIOs_;  // of the last load

  std::optional<std::vector<PresetFile>> presetFiles_;  // once listed
  int currentPreset_ = -1;
  std::pair<int, String> missingPreset_{-1, {}};  // that the project named
};

}  // namespace meshlo
