#pragma once

#include <array>
#include <atomic>
#include <optional>
#include <thread>
#include <vector>

#include "bindings/BridgeObjects.h"
#include "hosting/BaseAudioPlugin.h"
#include "hosting/Vst2State.h"
#include "platform/AudioMutex.h"
#include "platform/LockFreeQueue.h"
#include "runtime/FunctionRef.h"
#include "vst/Fuid.h"
#include "vst/FxFile.h"
#include "vst/Vst2Abi.h"

namespace meshlo {

/// A program as it was when it was selected: its chunk, or its parameter values.
struct TProgramState {
  int Program = -1;
  String Name;
  String Folder;  // shown before the name
  std::vector<std::byte> Chunk;
  std::vector<float> Values;

  bool IsValid() const { return Program >= 0; }
};

/// Hosts one VST 2 plug-in.
///
/// The state of the current program is kept, and put back before another one is selected, so that edits do not change
/// the stored program; the saved state holds only the current program. Some older states ask for the plug-in's own
/// programs, which then are used and saved as they are.
class TVSTPlugin final : public TBaseAudioPlugin {
 public:
  TVSTPlugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings);
  ~TVSTPlugin() override;

  // Activation and identity.
  void Reset() override;
  void SetSampleRate(std::int32_t rate) override;
  void SetBlockSize(std::int32_t frames) override;
  void SetActive(bool active) override;
  String GetCategoryName() override;
  std::int32_t GetUniqueID() override { return effect_ ? effect_->uniqueID : 0; }
  /// As of the last UpdatePluginInfo, whatever the plug-in has changed since.
  int ChannelCount(bool input) override { return input ? inputChannels_ : outputChannels_; }

  // Parameters and programs.
  String GetParamName(int index) override;
  String GetParamDisplay(int index) override;
  String GetParamLabel(int index) override;
  float GetParamValue(int index) override;
  void SetParamValue(int index, float value, bool updateEditor, bool report) override;
  int GetCurrentProgram() { return static_cast<int>(Dispatch(vst2::effGetProgram)); }
  String GetProgramName(int index) override;
  void SetCurrentProgram(int index) override;
  void UseOwnPrograms(bool value);
  bool UsesOwnPrograms() const { return ownPrograms_; }

  // Processing.
  void Process(float* const* inputs, float* const* outputs, int frames) override;
  void SendMidiMessage(int port, std::uint32_t message, int frameOffset) override;
  void NoteOn(const TNoteOn& note) override;
  void NoteOff(const TNoteOff& note) override;
  void SetTempo(double tempo) override;
  void SetPlaying(bool playing) override;
  void SetSongPosition(std::int64_t samples, bool hasJumped) override;
  String GetNoteName(int note) override;
  void Idle() override;
  void UpdateLatency(bool notify) override;

  // State and files.
  bool SaveRestoreState(TStream& stream, bool save) override;
  const char* PresetFileTypes() const override { return ".fxp.fxb"; }
  bool LoadCubasePreset(TStream& stream) override;
  void SaveCubasePreset(TStream& stream, bool asProgram) override;
  bool LoadVstPreset(TStream& stream) override;

  // Editor.
  bool KeyDown(const TPluginKeyEvent& event) override { return SendEditorKey(true, event); }
  bool KeyUp(const TPluginKeyEvent& event) override { return SendEditorKey(false, event); }
  bool MouseWheel(int delta) override;
  /// The plug-in asked for another size of it.
  void ResizeEditor(int width, int height);

  /// The class id of the VST 3 plug-in that replaces this one: as the plug-in says it, else made of its name and id.
  FUID GetVst3ClassID();

  /// One call of the plug-in's dispatcher. Raises EForeignCode when it fails, answers 0 without a plug-in.
  std::intptr_t Dispatch(std::int32_t opcode, std::int32_t index = 0, std::intptr_t value = 0, void* ptr = nullptr,
                         float opt = 0);
  bool HasFlag(std::int32_t flag) const { return effect_ && (effect_->flags & flag); }
  bool CanDo(const char* text) { return Dispatch(vst2::effCanDo, 0, 0, const_cast<char*>(text)) != 0; }

  /// What every plug-in gets as its host. Any thread.
  static std::intptr_t HostCallback(vst2::AEffect* effect, std::int32_t opcode, std::int32_t index, std::intptr_t value,
                                    void* ptr, float opt);

 private:
  /// A parameter that the plug-in changed, and what the host was told of it.
  struct Automated {
    std::int32_t Param = -1;
    float Told = 0;
    std::uint32_t Block = 0;  // that ran then
  };
  /// What a thread was told last of the time. It may look at it until it asks again.
  struct ThreadTime {
    std::atomic<std::thread::id> Thread;
    vst2::VstTimeInfo Info;
  };

  static constexpr std::intptr_t Closed = -1;  // in place of its host object: it is gone, for the plug-in
  static constexpr std::size_t EventBlockHeader = offsetof(vst2::VstEvents, events) / sizeof(std::intptr_t);
  /// What the plug-in asked for from inside a call, on any of its threads. The next Idle does it.
  enum Request : unsigned { DisplayUpdate = 1, IOChange = 2, EditorSizeCheck = 4 };

  // Loading.
  void Load();
  void UpdatePluginInfo();
  void EnumShellPlugins();
  void SetUp();
  void ReadNames();
  void Unload();
  static void Close(vst2::AEffect& effect);
  // What the plug-in counts now: it may change that while it runs, also to what is beyond reason.
  int CountPins(bool input) const;
  std::int32_t CountParams() const;
  std::int32_t CountPrograms() const;
  std::vector<TBusDescription> ReadBusLayout(std::int32_t pins, std::int32_t opcode);
  String ReadText(std::int32_t opcode, std::int32_t index = 0, std::intptr_t value = 0, std::size_t limit = 512);
  void Configure(std::int32_t opcode, std::int32_t value, float opt);
  bool QueryVst3ClassID(IdBytes& id);
  void SendContentScale();

  // Host callback.
  static std::intptr_t Answer(TVSTPlugin* plugin, bool hasEffect, std::int32_t opcode, std::int32_t index,
                              std::intptr_t value, void* ptr);
  std::intptr_t HandleHostOpcode(std::int32_t opcode, std::int32_t index, std::intptr_t value, void* ptr);
  void UpdateDisplay();
  void UpdateIO();
  void Automate(int index);
  void TellLateValues();
  vst2::VstTimeInfo* FillTimeInfo(std::int32_t request);
  vst2::VstTimeInfo& TimeOfThread();

  // Programs.
  void SelectProgram(int index);
  void VisitPrograms(FunctionRef<void(int program)> visit);
  /// False for what would take for ever to read or to write, value by value.
  bool HasCountableValues() const;
  void ReadProgramNames();
  /// Answers whether the current program has another name than it had.
  bool FollowProgramName();
  String* ListedName(int program);
  String ReadProgramName(int index);
  void WriteProgramName(int index, StringView name, bool notify);
  void SetChangedValues(std::span<const float> values);
  TProgramState CaptureProgramState();
  void ApplyProgramState(const TProgramState& state);
  /// What SetCurrentProgram puts back when the program is left.
  void KeepCurrentProgram();
  void CacheVst1Programs();

  // Processing.
  void Queue(const vst2::VstMidiEvent& event);
  void QueueNote(std::uint8_t status, float pitch, std::uint8_t velocity, bool realtime, int frameOffset);
  void TakeQueuedEvents();
  void Render(void (*process)(vst2::AEffect*, float**, float**, std::int32_t), float* const* inputs,
              float* const* outputs, int frames);
  void SendEventsToHost(const vst2::VstEvents& events);

  // State.
  bool SaveState(TStream& stream);
  void SaveValues(TStream& stream, bool all);
  bool RestoreState(TStream& stream);
  void RestoreValues(const TVst2State& state, int program);
  void RestoreChunk(std::vector<std::byte> chunk, bool asProgram);
  void LoadBank(std::vector<std::byte> chunk);
  /// It stays the plug-in's, and good until the next call.
  std::span<const std::byte> AskForChunk(bool asProgram);
  std::vector<std::byte> GetChunk(bool asProgram);
  bool ConfirmPresetID(std::int32_t id);
  FxRecord ProgramRecord(int program);
  std::vector<FxRecord> ProgramRecords();

  bool SendEditorKey(bool down, const TPluginKeyEvent& event);
  void IdleEditor();

  static std::atomic<TVSTPlugin*> underConstruction_;  // asked for by plug-ins whose entry has not returned yet

  vst2::AEffect* effect_ = nullptr;  // the plug-in's
  VstBundle bundle_ = nullptr;
  std::int32_t uniqueId_ = 0;  // of the shell's sub-plug-in while it loads, then the plug-in's own
  std::int32_t vstVersion_ = 0;
  std::string directory_;

  std::atomic<unsigned> requests_{0};
  std::atomic<std::uint32_t> wantedEditorSize_{0};  // width << 16 | height; 0 for none
  std::atomic<bool> wantsMidi_{false};
  std::atomic<bool> needsIdle_{false};
  bool idling_ = false;
  bool loading_ = false;  // the plug-in, or its state
  bool isVst1_ = false;
  bool replaces_ = false;  // what is in the output buffers
  int inputChannels_ = 0;
  int outputChannels_ = 0;
  std::atomic<bool> transportChanged_{false};  // playing, or its place, since the plug-in asked last
  std::uint32_t timeOrigin_ = 0;               // milliseconds
  std::array<ThreadTime, 64> times_{};         // more threads than that share the last one
  TLFFIFO_MW<Automated> automated_{64, 64};    // to be looked at again; what is too much is left out
  std::atomic<std::uint32_t> blocks_{0};

  bool cyclePositions_ = true;  // are told to the plug-in
  bool ownPrograms_ = false;
  bool hasChunk_ = false;                            // the plug-in gave or got one
  std::optional<std::vector<String>> programNames_;  // of plug-ins that cannot tell them while they play
  std::optional<std::vector<String>> vst1ParamNames_;
  TProgramState currentProgram_;
  std::vector<TProgramState> vst1Programs_;

  AudioMutex eventLock_;
  std::vector<vst2::VstMidiEvent> queuedEvents_;  // any thread, under eventLock_
  std::vector<vst2::VstMidiEvent> sentEvents_;    // audio thread
  std::vector<std::intptr_t> eventBlock_;         // a VstEvents with as many pointers as sentEvents_ may need
};

/// "Synth", "Effect", ...
String VstCategoryName(std::intptr_t category, bool isSynth);
/// Meters drawn with 19 characters of DEL and "-" get characters that fonts have.
String ConvertBarDisplay(StringView text, char16_t filled, char16_t empty);

}  // namespace meshlo
