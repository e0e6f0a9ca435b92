#pragma once

#include <atomic>
#include <climits>
#include <memory>
#include <optional>
#include <span>
#include <thread>
#include <vector>

#include "graph/ModularMap.h"
#include "hosting/ChannelSample.h"
#include "hosting/PresetFormats.h"
#include "modules/HeldNotes.h"
#include "modules/HeldPedals.h"
#include "modules/ModularPluginCallback.h"
#include "modules/ModularPluginFormCallback.h"
#include "modules/VanticPlugin.h"
#include "platform/AudioMutex.h"

namespace meshlo {

class TAudioPluginCallback;
class TOVPluginCallback;

/// The top four bits of a parameter port's index tell what the port belongs to: a parameter or an output controller.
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
  // No connection has set the parameter yet, so the host may do so.
  Relaxed<bool> AwaitingValue = true;

  TModularPluginParamInput(TModularModule* module, StringView name, std::uint64_t id)
      : TModularInput(module, name, PortType::Param, 0, id) {}
};

/// Data that the owner attaches to a module: until the module joins the graph, or while its plug-in is missing.
struct TOwnerData {
  virtual ~TOwnerData() = default;
};

/// The plug-in that a module loads, with its saved state.
struct TLoadPluginRec {
  TPluginRecord Info{};
  std::vector<TSharedBytes> States{};   // as returned by GetPluginStates; empty for a new plug-in
  const TIOIDList* SavedIOs = nullptr;  // the saved ports, whose IDs are used again
  // The plug-in that saved the state, if this one replaces it. Otherwise empty.
  String LegacyName{};
  std::int32_t LegacyKind = 0;
};

/// The graph module that hosts one plug-in: a native one, or the wrapper with a plug-in of another format inside.
///
/// Unless stated otherwise, functions are called on the main thread. The audio thread processes under the graph lock.
/// Everything that it reads is changed under the same lock.
class TModularPlugin final : public TModularModule {
 public:
  TModularPluginCallbackIntf& Callback;
  std::unique_ptr<TOwnerData> OwnerData;
  TPluginRecord PluginRecord;
  String LibraryBaseName;

  std::int32_t LowestKey = 0;
  std::int32_t HighestKey = INT_MAX;
  std::int32_t RootNote = 60;
  Relaxed<std::int32_t> LastTweakedParam = -1;
  Relaxed<std::uint32_t> LastTweakTime = 0;  // milliseconds of GetTickCount

  TChannelSample ChannelSample;

  /// After construction, pass on the host's settings and call Load.
  TModularPlugin(TModularMap* map, TModularPluginCallbackIntf& callback, std::uint64_t id = 0);
  ~TModularPlugin() override;

  // --- Loading

  /// Loads the plug-in. If the module is neither Loaded nor Loading afterwards, the caller has to delete it.
  void Load(const TLoadPluginRec& request);
  /// Completes loading. Called by Load, or later if the plug-in loads in the background.
  void FinishLoad();
  void Unload();
  /// Call this instead of Load if the plug-in is missing. Creates the ports that it had. The module stays silent.
  void LoadPlaceholder(StringView name, const TIOIDList& ports);
  bool Loaded() const { return loaded_; }
  bool Loading() const { return loading_; }
  /// Returns nullptr while no plug-in is loaded.
  TVanticPlugin* Plugin() const { return plugin_.get(); }
  /// Returns whether blocks skip the plug-in, because it is not loaded or has crashed.
  bool Disabled() const { return disabled_; }
  /// Returns why the module is silent: its plug-in is missing or has crashed. Empty if there is no problem.
  String GetProblem() const;
  bool IsEffect() const { return plugin_ && plugin_->IsEffect; }
  /// Returns whether the plug-in plays notes. It may process audio as well.
  bool IsInstrument();
  /// Returns whether the plug-in can send notes. Native plug-ins do not report this, so the result is true.
  bool SendsNotes();
  /// Returns the name that the user knows. For the wrapper, this is the name of the plug-in inside.
  const String& PluginName() const { return plugin_ && plugin_->IsWrapper() ? plugin_->DisplayName : Name; }
  /// Returns whether this is the controller plug-in by the maker of the host.
  bool IsControlPlugin() const;

  // --- Settings from the host

  // These settings also reach a plug-in that is loaded later.
  void SetSampleRate(std::int32_t rate);
  void SetTempo(float tempo);
  void SetTimeSignature(std::int32_t stepsPerBar, std::int32_t stepsPerBeat, std::int32_t ppq);

  void SetProcessMode(std::int32_t mode);
  void SetPlaying(bool playing);
  void SetIOLatency(std::int32_t input, std::int32_t output);
  void SetActive(bool active);
  void SetRenderRate(const TRenderRate* rate) { ChannelSample.RenderRate = rate; }
  void SongPositionChanged();
  void PrepareFirstBlock();
  void SetMidiPan(std::int32_t pan);  // -64 to 64
  void SetMidiVolume(float volume);
  void SetMidiPitch(std::int32_t cents);
  void Reset();
  /// Also ends all notes.
  void SetKeyRange(std::int32_t lowest, std::int32_t highest, std::int32_t root);

  // --- Parameters, 0 to 1. Any thread.

  enum SetParamFlag : unsigned { UpdateEditors = 1, Report = 2 };
  void SetParamValue(int index, unsigned flags, float value);
  float GetParamValue(int index);
  std::int32_t GetParamKind(int index);
  String GetNativeParamText(int index, float value);
  /// Reads flags and range of the parameter from the plug-in. The properties stay unchanged if the parameter does not
  /// exist.
  void QueryNativeParamInfo(int index, TModularIOParamProperties& properties);
  std::int64_t NativeParamQuery(TParamTextQuery& record);

  // --- Other calls to the plug-in

  /// Returns the path, or an empty string if there is no file with this index.
  String GetUsedFile(int index);
  std::int64_t NativeDispatch(std::int64_t id, std::int64_t index, std::int64_t value);
  bool LoadFile(StringView fileName, bool asData);
  void Idle();
  void HideAllWindows();
  void ForwardWindowMessage(TMessage& message);

  // --- Ports

  TModularInput* VoiceInput() const { return voiceInput_; }
  TModularIO* FindParamPort(bool isInput, std::uint32_t portIndex) const;
  /// For the controller plug-in: adds a port for the parameter and for the output controller with this index, if they
  /// exist. `name` replaces the name of the ports unless it is empty.
  void ExposeControlPort(int index, StringView name);
  static constexpr int MaxControlPorts = 4096;

  // --- Presets: the plug-in's programs, then the files of the database

  /// Returns the folder of the plug-in's preset files, relative to the host's preset folders.
  String PresetFolder() const;
  int GetPresetCount();
  void GetPresetLists(std::vector<String>& programs, std::vector<String>& files);
  String GetPresetName(int index);
  /// Returns -1 if there is none, or if it is missing.
  int GetCurrentPreset();
  /// Returns false if the preset does not load. The user then gets a message.
  bool SetCurrentPreset(int index);
  /// Selects the next or previous preset that has a name and loads. Only the first preset that fails to load is
  /// reported to the user.
  void StepPreset(int delta);
  /// Sets the current preset as a project has saved it, without loading the preset. If its index has changed, the
  /// preset is found by its name. A missing preset becomes the current one once it is listed, unless there already is
  /// one.
  void RestoreCurrentPreset(int index, StringView name);
  /// Returns index and name of the current preset, even if it is missing. The index is -1 if there is none.
  std::pair<int, String> PresetForProject();
  /// Loads a state file, or a preset file in the plug-in's own format. Returns false if nothing changed.
  bool LoadPreset(StringView fileName);
  /// Returns the formats of preset files that the plug-in can save. Native plug-ins have none.
  TPresetFormats PresetFormats();
  bool AcceptsPresetFile(StringView fileName);
  /// Returns whether the file is a state file of this plug-in. The file may be in any folder.
  bool IsOwnStateFile(StringView fileName);
  /// Returns whether the extension is that of a state file, or of a preset file in a format that the plug-in reads.
  bool AcceptsDroppedPreset(StringView fileName);
  /// Loads a preset that the user dropped on the plug-in. If it is for another plug-in, the user gets a message.
  /// Returns false if nothing changed.
  bool LoadDroppedPreset(StringView fileName);
  /// Returns whether a preset may replace the plug-in's state. If the plug-in contains a graph that is not saved as a
  /// preset, the user is asked.
  bool ConfirmReplace();
  /// An existing file is replaced as a whole.
  void SavePreset(StringView fileName);
  bool LoadSampleFile(StringView fileName);
  /// Loads a file that the user has chosen, now or earlier with a project or preset. If it does not load, the user gets
  /// a message.
  void LoadChosenSample(StringView fileName);

  // --- The plug-in's state

  /// Returns false if the plug-in reports a failure. Exceptions from the plug-in are passed on.
  bool SaveRestorePluginState(TStream& stream, bool save);
  /// Returns the states that a project saves: those that the plug-in refused, then its own state at the last
  /// UpdatePluginState.
  std::vector<TSharedBytes> GetPluginStates() const;
  /// Exceptions from the plug-in are passed on.
  void UpdatePluginState();

  // --- Editor

  /// Shows, hides or toggles the editor, in a window of its own or inside `parent`.
  void ShowEditor(EditorMode mode, TViewHandle parent = 0, const TEditorOpenRequest& request = {}) {
    formCallback_->ShowEditor(mode, parent, request);
  }
  bool ForwardKeyEvent(bool down, int key, TShiftState shift) {
    return formCallback_->ForwardKeyEvent(down, key, shift);
  }
  bool ForwardMouseWheel(int x, int y, int delta, std::uint32_t shift) {
    return formCallback_->ForwardMouseWheel(x, y, delta, shift);
  }
  /// Everything else about the editor and its window.
  TModularPluginFormCallback& FormCallback() const { return *formCallback_; }

  // --- TModularModule

  void SetName(StringView name) override;
  void SetCaption(StringView caption) override;
  void DeleteIO(TModularIO* port) override;
  void ClearIOs() override;
  void ListPotentialIOs() override;
  TModularIO* ShowOrHideIO(TModularPotentialIO& potential, bool isInput, bool enable) override;
  void RemovableIOHidden(TModularIO* port) override;
  void AddPortGroup(bool isInput) override;
  void SetBlockSize(std::uint32_t frames) override;
  void Tick() override { tickPending_ = true; }
  void Process(std::uint32_t frames) override;
  void EndBlock() override;
  void ConnectionSilenced(TModularConnection* connection) override;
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
  /// Further flags for QueueChanges, in addition to those of PluginChangeFlag.
  enum Change : unsigned { AudioPortsChanged = 0x100, EventPortsChanged = 0x200 };
  /// An event for the output with this type and port index.
  struct OutputEvent {
    PortType Type;
    std::uint32_t PortIndex;
    TModularEvent Event;
  };

  std::unique_ptr<TVanticPlugin> CreatePlugin();
  void SetPlugin(std::unique_ptr<TVanticPlugin> plugin);
  void ReportFailedLoad(StringView what);
  void ChoosePreset(int index);
  void ShowPresetName();
  void RestoreStates(const LoadInProgress& load);
  std::int64_t AskToRestoreState();
  void KeepRefusedState(const TSharedBytes& state);
  bool ApplyState(const LoadInProgress& load, const TSharedBytes& state);
  bool ApplyPredecessorState(const LoadInProgress& load, std::span<const std::byte> bytes);
  bool RescueState();
  void UpdateTiming();

  // Audio thread, or a worker.
  void HandleEvent(TModularInput& input, const TModularEvent& event);
  void HandleMidi(const MidiEvent& event, const TModularConnection* connection);
  void StartNote(const TNoteOn& note, const TModularConnection* connection);
  void EndNote(const TNoteOff& note, const TModularConnection* connection);
  void SetPedal(const THeldPedals::Pedal& pedal, std::uint8_t value);
  void ApplyChannelMode(std::uint8_t controller, std::uint8_t channel, const TModularConnection* connection);
  /// Ends the notes that arrived through the connection, or all notes without a connection.
  void ReleaseHeldNotes(const TModularConnection* connection = nullptr);
  void ReleasePedals(const TModularConnection* connection);
  void UpdateLatency();
  void FadeOutputs(std::uint32_t frames);
  void CheckLatency();
  void HandleCrash();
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
  bool HasPort(std::uint64_t id, PortType type) const;
  void CreateAudioPort(bool isInput, int bus, bool removable);
  String AudioPortName(bool isInput, int bus) const;
  void RebuildAudioPorts(bool isInput);
  void ResizePointers();
  TModularIO* CreateParamPort(bool isInput, const TModularIODescription& entry);
  String ParamPortName(std::uint32_t portIndex) const;
  TModularIO* ShowParamPort(bool isInput, std::uint32_t portIndex);
  void HideParamPort(bool isInput, std::uint32_t portIndex);
  bool ParamExists(int index) const { return plugin_ && index >= 0 && index < plugin_->ParamCount; }
  /// Returns whether the parameter exists and has a name or a port.
  bool HasParam(int index) const;
  /// Returns whether the parameter only follows a MIDI controller. Some plug-ins have one for each controller of each
  /// channel.
  bool FollowsMidi(int index);
  void HideControllerOutputs(int first, int count);
  void RefreshParamPorts();
  void RefreshControllerOutputs();
  void RefreshVoiceOutputNames();

  struct PresetFile {
    String Name;  // relative to the preset folder
    std::uint8_t Root;
  };
  void ListPresets();
  int ProgramCount() const;
  const PresetFile* FindPresetFile(int index) const;
  String PathOf(const PresetFile& file) const;
  int FindPreset(StringView fileName);
  String ReasonToRefuse(StringView fileName);
  void EndNotesAndResume();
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
  int pendingKeystrokePriority_ = -1;

  // The latest settings from the host. The tempo is set on the audio thread, and plug-ins read the settings on any
  // thread.
  Relaxed<std::int32_t> sampleRate_ = 44100;
  std::uint32_t blockSize_ = 0;
  Relaxed<float> tempo_ = 120;
  Relaxed<std::int32_t> stepsPerBar_ = 4;
  Relaxed<std::int32_t> stepsPerBeat_ = 4;
  Relaxed<std::int32_t> ppq_ = 96;
  Relaxed<std::int32_t> ticksPerStep_ = 24;
  Relaxed<float> samplesPerTick_ = 1;

  std::atomic<bool> disabled_ = true;
  std::atomic<bool> needsRescue_ = false;  // the plug-in has crashed, and its settings have not been read since
  std::atomic<bool> tickPending_ = false;
  std::atomic<bool> rawMidiInput_ = false;  // notes reach the plug-in as MIDI messages
  std::atomic<unsigned> pendingChanges_ = 0;
  std::atomic<bool> latencyQueued_ = false;
  std::atomic<std::thread::id> blockThread_;  // the thread that runs the plug-in for a block; none between blocks
  std::atomic<bool> hasWaitingEvents_ = false;
  AudioMutex waitingEventsLock_;            // only paramPortsLock_ may be taken inside
  std::vector<OutputEvent> waitingEvents_;  // sent by other threads or between blocks

  // Under the graph lock.
  static constexpr std::size_t SpareBuses = 64;  // silent, for a plug-in that adds buses while it processes
  std::vector<float*> inputPointers_;            // one per bus, then the spare ones
  std::vector<float*> outputPointers_;
  std::vector<float> spareInput_;  // used by buses without an active port
  std::vector<float> spareOutput_;
  THeldNotes heldNotes_;
  THeldPedals heldPedals_;

  String ownInfoText_;                       // set by the plug-in
  String lastMessage_;                       // the plug-in's last message on the main thread
  String loadingPreset_;                     // the preset file that is being loaded, for the log
  std::vector<TSharedBytes> refusedStates_;  // states that the plug-in refused when it was loaded
  TSharedBytes stateAfterRefusal_;           // the plug-in's state after a refusal; nullptr if it refused none
  TSharedBytes keptState_;                   // the last state that was loaded from a preset or saved as one
  String keptFile_;                          // the file of that preset
  Relaxed<bool> quiet_ = false;              // failures are not reported to the user
  bool restoringState_ = false;
  bool flagsChangedWhileRestoring_ = false;

  // Ports, borrowed from the lists of the module.
  TModularInput* voiceInput_ = nullptr;
  TModularOutput* midiOutput_ = nullptr;
  std::vector<TModularOutput*> voiceOutputs_;
  mutable AudioMutex paramPortsLock_;     // a leaf; only the main thread changes the two lists
  std::vector<TModularIO*> paramInputs_;  // new ones by index, restored ones at the end
  std::vector<TModularIO*> paramOutputs_;
  std::vector<int> namedControllers_;
  std::optional<TIOIDList> savedIOs_;  // the ports in the last state that was loaded

  std::optional<std::vector<PresetFile>> presetFiles_;  // unset until the files are listed
  std::pair<int, String> chosenPreset_{-1, {}};         // last known index and name, kept if the preset is missing
  bool isProgramChosen_ = false;                        // one of the plug-in's own programs, not a file
};

}  // namespace meshlo
