#pragma once

#include <array>
#include <atomic>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "bindings/abi/Vst3Module.h"
#include "hosting/BaseAudioPlugin.h"
#include "hosting/Vst2State.h"
#include "platform/AudioMutex.h"
#include "vst/Vst3Host.h"
#include "vst/Vst3Objects.h"
#include "vst/Vst3RunLoop.h"

namespace meshlo {

/// Hosts one class of a VST 3 module. If the module has several classes and none is selected, the object becomes a
/// shell, which lists the classes and plays nothing.
///
/// The host refers to parameters by index. A parameter keeps its index when the module reorders or extends its list,
/// and the indexes are saved with the state.
class TVST3Plugin final : public TBaseAudioPlugin {
 public:
  TVST3Plugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings);
  ~TVST3Plugin() override;

  // Set-up and identity.
  void SetBusActive(bool input, int index, bool active) override;
  void SetActive(bool active) override;
  void Reset() override;
  void SetSampleRate(std::int32_t rate) override;
  void SetBlockSize(std::int32_t frames) override;
  void SetProcessMode(std::int32_t mode) override;
  void SetIOLatency(std::int32_t input, std::int32_t output) override;
  void UpdateLatency(bool notify) override;
  void Idle() override;
  String GetCategoryName() override { return category_; }
  void ChannelInfoChanged(int kind) override;

  // Processing.
  /// Activates the plug-in first if necessary.
  void Process(float* const* inputs, float* const* outputs, int frames) override;
  void SendMidiMessage(int port, std::uint32_t message, int frameOffset) override;
  void NoteOn(const TNoteOn& note) override;
  void NoteOff(const TNoteOff& note) override;
  void SetPitchBend(int cents) override;
  void SetPitchBendRange(int semitones) override { pitchBendRange_ = semitones < 1 ? 2 : semitones; }

  // Parameters and programs.
  String GetParamName(int index) override;
  String GetParamLabel(int index) override;
  String GetParamDisplay(int index) override { return GetParamDisplayFor(index, GetParamValue(index)); }
  String GetParamDisplayFor(int index, float value) override;
  float GetParamValue(int index) override;
  std::int32_t GetParamFlags(int index) override;
  void SetParamValue(int index, float value, bool updateEditor, bool report) override;
  void KeepParamIndexes(const TBaseAudioPlugin& other) override;
  int GetCurrentProgram() const { return currentProgram_; }
  void ExecuteParamMenuItem(TMenuItemList& items, int index) override;
  String GetProgramName(int index) override;
  void SetCurrentProgram(int index) override;

  // State.
  bool SaveRestoreState(TStream& stream, bool save) override;
  bool LoadVst2Chunk(TStream& stream, std::int32_t uniqueId, std::int32_t version) override;
  TPresetFormats PresetFormats() const override { return pfVst3Preset; }
  bool LoadVstPreset(TStream& stream) override;
  bool SaveVstPreset(TStream& stream) override { return SaveVstPreset(stream, {}); }
  /// metaInfo: a description of the preset for other hosts, as XML. May be empty.
  bool SaveVstPreset(TStream& stream, std::string_view metaInfo);

  /// Returns -1 if the module has no such parameter.
  int ParamIndexOf(vst3::ParamID id);
  /// Sends a value to the processor with the next block that has frames left for it, and to the controller with the
  /// next Idle. Any thread. ownFrame: the order of the change matters. It gets its own frame, after all earlier notes
  /// and changes of this kind, and later notes and changes never get an earlier frame.
  void QueueParamChange(vst3::ParamID id, int frameOffset, double value, bool ownFrame = false);
  /// Makes the next Idle read the parameters, buses or other properties that have changed (flags of restartComponent).
  /// Any thread.
  void RequestRestart(std::int32_t flags) { restartRequests_ |= flags; }
  /// Like RequestRestart, for the list of programs.
  void RequestPrograms() { restartRequests_ |= ProgramsChanged; }

  // Editor.
  bool KeyDown(const TPluginKeyEvent& event) override;
  bool KeyUp(const TPluginKeyEvent& event) override;
  bool MouseWheel(int delta) override;
  TVST3RunLoop& RunLoop() const { return runLoop_; }
  TVST3RunLoop& WindowRunLoop() const { return windowRunLoop_; }

  /// The module's edit controller; nullptr for a shell.
  vst3::IEditController* Controller() const { return controller_.Get(); }
  /// Returns a new edit controller, or an empty reference if the module cannot create one.
  PluginRef<vst3::IEditController> CreateController(TVST3Host& host);
  Vst3Module* Module() const { return module_; }
  /// Returns another reference to the module. The caller must release it.
  Vst3Module* OpenModule() const;
  /// Returns the host object that the module's factory received. It is never deleted.
  TVST3Host& ModuleHost() const;
  /// Disables the plug-in after a crash in its view. Also disables all windows of its module.
  void ViewFailed(StringView reason);
  /// The view has resized itself, and the owner has not been notified yet.
  std::atomic<bool> EditorResizePending{false};

 private:
  struct ParamSlot {
    vst3::ParameterInfo Info{};
    double EditorValue = 0;
    bool Pending = false;  // EditorValue has not been passed to the controller yet
  };
  struct Program {
    std::int32_t Unit, List, Index;
  };
  struct PresetFile {
    String Name;  // as shown
    String Path;
  };
  static constexpr std::int32_t ProgramsChanged = 1 << 30;  // in addition to the flags of restartComponent
  /// The parameters that the MIDI controllers of each channel control. They are read in advance, because the module
  /// must be called on the main thread for that.
  using MidiParams = std::array<std::array<vst3::ParamID, vst3::kPitchBend + 1>, 16>;
  /// The buffers of all buses of one direction in a block.
  using BusBuffers = std::vector<vst3::AudioBusBuffers>;

  // Loading.
  bool Load();
  bool ChooseClass();
  bool CreateComponent();
  void ConnectComponents();
  void Unload();
  void Abandon();
  template <class T>
  PluginRef<T> CreateInstance(const std::uint8_t* classId);

  // Buses and activation.
  void Restart(std::int32_t flags);
  /// Reads what blocks depend on, such as buses and parameters, while the plug-in is inactive.
  void UpdateProcessor();
  std::int32_t CountBuses(std::int32_t type, bool input);
  void UpdateAudioBuses(bool input);
  void UpdateEventBuses(bool input);
  void ApplyBusArrangements();
  void SetupProcessing();
  void SetProcessingActive(bool active);
  void HandleLatencyChange();

  // Processing.
  void FillBusBuffers(BusBuffers& buffers, TBusTable& table, float* const* channels);
  void FillContext(vst3::ProcessContext& context);
  void ForwardOutputs();
  void AddEvent(vst3::Event event);
  std::int32_t EventBus(int port) const;
  void UpdateMidiMapping();
  bool MidiParam(int bus, int channel, int controller, vst3::ParamID& id) const;
  void SelectProgramParam(int program, int frameOffset);

  // Parameters and programs.
  void UpdateParameterList();
  ParamSlot* SlotOf(int index);  // with paramLock_ held
  void RebuildParamIndexMap();   // also with paramLock_ held
  bool FindParam(int index, vst3::ParameterInfo& info);
  /// Returns whether the parameter only follows a MIDI wheel or pedal, and is not a setting.
  bool FollowsMidi(vst3::ParamID id);
  /// Sends a value to the controller with the next Idle.
  void QueueEditorValue(vst3::ParamID id, double value);
  void FlushEditorParams();
  void DropParamChanges();
  String ReadProgramName(std::int32_t list, std::int32_t index);
  void SelectProgram(vst3::ParamID param, std::int32_t program);
  void UpdatePrograms();
  void ScanPresetFiles();

  // State.
  bool SaveState(TStream& stream);
  bool RestoreState(TStream& stream);
  enum class StateResult { Done, None, Failed };
  StateResult GetState(TVST3BStream& stream, bool ofController);
  vst3::tresult GetComponentState(TVST3BStream& stream);
  vst3::tresult SetComponentState(TVST3BStream& stream);
  bool SetState(std::vector<std::byte> component, std::vector<std::byte> controller, bool hasController);
  std::vector<std::pair<vst3::ParamID, double>> PendingChanges();
  void RestoreParamMap(std::span<const std::byte> chunk);
  void RestoreChanges(std::span<const std::byte> chunk);
  bool RestoreVst2Values(const TVst2State& saved);
  bool RestoreVst2Bank(std::int32_t uniqueId, std::int32_t version, std::vector<std::byte> chunk);

  /// Sends the properties of the mixer channel to the plug-in. keys: those that have changed, by default all.
  void SendChannelInfo();
  void SendChannelInfo(std::span<const char* const> keys);

  // Both run loops belong to the module.
  TVST3RunLoop& runLoop_;
  TVST3RunLoop& windowRunLoop_;
  Vst3Module* module_ = nullptr;
  HostRef<TVST3Host> hostObject_;
  PluginRef<vst3::IComponent> component_;
  PluginRef<vst3::IAudioProcessor> processor_;
  PluginRef<vst3::IEditController> controller_;
  bool singleComponent_ = false;  // the component is its own controller
  PluginRef<vst3::IConnectionPoint> componentPoint_, controllerPoint_;
  PluginRef<vst3::IUnitInfo> unitInfo_;
  PluginRef<vst3::IMidiMapping> midiMapping_;
  PluginRef<vst3::IProgramListData> programData_;
  String category_;

  // The input and output of a block. Any thread writes the pending lists, under inputLock_. The others belong to the
  // thread that processes the block, but saving reads the inputChanges_, so they also change only under the lock.
  // paramLock_ may be taken while inputLock_ is held.
  AudioMutex inputLock_;
  HostRef<TVST3ParameterChanges> pendingChanges_, inputChanges_, outputChanges_;
  HostRef<TVST3EventList> pendingEvents_, inputEvents_, outputEvents_;
  std::int32_t lastFrame_ = -1;    // the last frame with a pending note or a change that has its own frame, or -1
  bool isLastFrameTaken_ = false;  // a change has that frame as its own
  BusBuffers inputBuffers_, outputBuffers_;
  bool processing_ = false;
  int uselessRestarts_ = 0;         // consecutive restarts that did not change the latency
  std::int64_t processedTime_ = 0;  // frames, independent of the song position
  Relaxed<int> eventInputs_ = 0;
  Relaxed<int> pitchBendRange_ = 2;                 // semitones
  std::vector<MidiParams> midiParams_;              // one per event input, but at least one
  std::unordered_set<vst3::ParamID> midiParamIds_;  // all parameters in midiParams_; main thread only

  std::atomic<std::int32_t> restartRequests_{0};
  AudioMutex paramLock_;  // a leaf: nothing is called under it
  std::vector<ParamSlot> params_;
  std::vector<int> slotOfIndex_;  // -1 if the module no longer has the parameter
  std::unordered_map<vst3::ParamID, int> indexOfId_;
  bool indexesInUse_ = false;  // the owner may refer to parameters by their index
  std::atomic<bool> editorParamsPending_{false};

  std::vector<Program> programs_;
  std::vector<PresetFile> presetFiles_;  // listed after the programs of the module
  int currentProgram_ = 0;

  bool cyclePositions_ = true;  // not used, but saved for the VST 2 version of the plug-in
  bool hasState_ = false;       // the component has saved or restored a state before

  /// The last state that was loaded, and what the component returned as its state right after that. Some plug-ins apply
  /// a loaded state only with the next block, and return the old one until then.
  struct {
    std::vector<std::byte> Loaded, Returned;
  } lateState_;
  std::atomic<bool> awaitsBlock_{false};  // no block has been processed since that state was loaded
};

/// Replaces characters that are not allowed in file names by underscores.
String SanitizeFileName(StringView text);

}  // namespace meshlo
