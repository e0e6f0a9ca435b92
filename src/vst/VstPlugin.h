#pragma once

#include <array>
#include <atomic>
#include <optional>
#include <thread>
#include <vector>

#include "bindings/abi/CocoaBridge.h"
#include "hosting/BaseAudioPlugin.h"
#include "hosting/Vst2State.h"
#include "platform/AudioMutex.h"
#include "platform/LockFreeQueue.h"
#include "runtime/FunctionRef.h"
#include "vst/Fuid.h"
#include "vst/FxFile.h"
#include "vst/Vst2Abi.h"

namespace meshlo {

/// The parameter values of a program when it was selected.
///
/// They are used even if the plug-in has program chunks. Such a chunk may contain the other programs, too. Some
/// plug-ins return the previous program's chunk until they have processed audio, and others ignore program changes for
/// two seconds after a chunk was set.
struct TProgramState {
  int Program = -1;
  String Name;
  String Folder;  // shown before the name
  std::vector<float> Values;

  bool IsValid() const { return Program >= 0; }
};

/// Hosts one VST 2 plug-in.
///
/// The parameter values of a program are stored when it is selected, and restored before another one is selected, so
/// that edits do not change the plug-in's programs. Some older states request the plug-in's own programs instead. Edits
/// then remain in them, and parameter values are saved for all programs, not only for the current one.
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
  std::int32_t GetReportedID() override { return reportedId_; }
  /// Returns the number at the last UpdatePluginInfo, even if the plug-in has changed it since.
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
  void SetProgramName(int index, String& name, bool notify) override;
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
  TPresetFormats PresetFormats() const override { return pfVstProgram | pfVstBank; }
  bool LoadCubasePreset(TStream& stream) override;
  void SaveCubasePreset(TStream& stream, bool asProgram) override;
  bool LoadVstPreset(TStream& stream) override;

  // Editor.
  bool KeyDown(const TPluginKeyEvent& event) override { return SendEditorKey(true, event); }
  bool KeyUp(const TPluginKeyEvent& event) override { return SendEditorKey(false, event); }
  bool MouseWheel(int delta) override;
  /// Opens the plug-in's editor in an X11 window. The first size that the plug-in requests in this call is refused,
  /// because some plug-ins scale their contents only if they have to resize their window themselves. If all requests
  /// were refused, rounding errors in the plug-in would enlarge the window each time.
  void OpenEditor(void* window);
  /// Resizes the editor to the size that the plug-in has requested.
  void ResizeEditor(int width, int height);

  /// Returns the class identifier of the VST 3 plug-in that replaces this one. If the plug-in does not report it, it is
  /// made of the plug-in's name and identifier.
  FUID GetVst3ClassID();

  /// Calls the plug-in's dispatcher. Throws EForeignCode if the call fails. Returns 0 if there is no plug-in, or it has
  /// failed before.
  std::intptr_t Dispatch(std::int32_t opcode, std::int32_t index = 0, std::intptr_t value = 0, void* ptr = nullptr,
                         float opt = 0);
  bool HasFlag(std::int32_t flag) const { return effect_ && (effect_->flags & flag); }
  /// Returns 1 for yes, -1 for no, and 0 if the plug-in does not know.
  std::int32_t CanDo(const char* text) {
    return static_cast<std::int32_t>(Dispatch(vst2::effCanDo, 0, 0, const_cast<char*>(text)));
  }

  /// The host callback for all plug-ins. Any thread.
  static std::intptr_t HostCallback(vst2::AEffect* effect, std::int32_t opcode, std::int32_t index, std::intptr_t value,
                                    void* ptr, float opt);

 private:
  /// A parameter that the plug-in changed, and the value that was last reported to the owner.
  struct Automated {
    std::int32_t Param = -1;
    float Reported = 0;
    std::uint32_t Block = 0;  // number of the block at that time
  };
  /// The last time information for one thread of the plug-in. It must stay valid until that thread requests it again.
  struct ThreadTime {
    std::atomic<std::thread::id> Thread;
    vst2::VstTimeInfo Info;
  };

  // The value of AEffect::resvd1 once the plug-in no longer has a TVSTPlugin.
  static constexpr std::intptr_t Closed = -1;
  static constexpr std::size_t EventBlockHeader = offsetof(vst2::VstEvents, events) / sizeof(std::intptr_t);
  /// Requests that the plug-in made during a call, on any of its threads. The next Idle handles them.
  enum Request : unsigned { DisplayUpdate = 1, IOChange = 2, EditorSizeCheck = 4 };

  // Loading.
  void Load();
  void UpdatePluginInfo();
  void EnumShellPlugins();
  void SetUp();
  void ReadNames();
  void Unload();
  static void Close(vst2::AEffect& effect);
  // The plug-in's current counts, within limits. The plug-in may change them while it runs, even to implausible values.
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
  void ReportLateValues();
  vst2::VstTimeInfo* FillTimeInfo(std::int32_t request);
  vst2::VstTimeInfo& TimeOfThread();

  // Programs.
  void SelectProgram(int index);
  void VisitPrograms(FunctionRef<void(int program)> visit);
  /// Returns whether all parameter values of all programs can be read in reasonable time.
  bool CanReadAllValues() const;
  void ReadProgramNames();
  /// Reads the name of the current program again. Returns whether it has changed.
  bool UpdateProgramName();
  String* ListedName(int program);
  String ReadProgramName(int index);
  void WriteProgramName(int index, StringView name, bool notify);
  void SetChangedValues(std::span<const float> values, bool report = false);
  TProgramState CaptureProgramState();
  void ApplyProgramState(const TProgramState& state);
  /// Stores the state that SetCurrentProgram restores before it selects another program.
  void StoreCurrentProgram();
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
  /// Returns the chunk in the plug-in's own memory. It is valid until the next call of the plug-in.
  std::span<const std::byte> RequestChunk(bool asProgram);
  std::vector<std::byte> GetChunk(bool asProgram);
  bool ConfirmPresetID(std::int32_t id);
  FxRecord ProgramRecord(int program);
  std::vector<FxRecord> ProgramRecords();

  bool SendEditorKey(bool down, const TPluginKeyEvent& event);
  void IdleEditor();

  // The object that is being created. Plug-ins call the host before their entry point has returned.
  static std::atomic<TVSTPlugin*> underConstruction_;

  vst2::AEffect* effect_ = nullptr;  // owned by the plug-in
  VstBundle bundle_ = nullptr;
  // While loading, the identifier that was selected in a shell, or 0. Afterwards, the plug-in's own identifier.
  std::int32_t uniqueId_ = 0;
  std::int32_t reportedId_ = 0;  // see GetReportedID
  std::int32_t vstVersion_ = 0;
  std::string directory_;

  std::atomic<unsigned> requests_{0};
  std::atomic<std::uint32_t> wantedEditorSize_{0};  // width << 16 | height; 0 for none
  std::atomic<bool> wantsMidi_{false};
  std::atomic<bool> needsIdle_{false};
  bool refusesNextSize_ = false;  // see OpenEditor
  bool idling_ = false;
  bool loading_ = false;  // the plug-in or its state is being loaded
  bool isVst1_ = false;
  bool replaces_ = false;  // overwrites the output buffers instead of adding to them
  int inputChannels_ = 0;
  int outputChannels_ = 0;
  std::atomic<bool> transportChanged_{false};       // a transport change has not been reported yet
  std::array<ThreadTime, 64> times_{};              // any further threads share the last entry
  TMultiWriterQueue<Automated> automated_{64, 64};  // parameters to read again; any that do not fit are dropped
  std::atomic<std::uint32_t> blocks_{0};

  bool cyclePositions_ = true;  // the plug-in receives the loop positions
  bool ownPrograms_ = false;
  bool hasChunk_ = false;                            // the plug-in has saved or restored a chunk before
  std::optional<std::vector<String>> programNames_;  // only for plug-ins that cannot report them while playing
  std::optional<std::vector<String>> vst1ParamNames_;
  TProgramState currentProgram_;
  std::vector<TProgramState> vst1Programs_;

  AudioMutex eventLock_;
  std::vector<vst2::VstMidiEvent> queuedEvents_;  // any thread, under eventLock_
  std::vector<vst2::VstMidiEvent> sentEvents_;    // audio thread
  std::vector<std::intptr_t> eventBlock_;         // a VstEvents with pointers to sentEvents_
};

/// Returns "Synth", "Effect" and so on.
String VstCategoryName(std::intptr_t category, bool isSynth);
/// Some plug-ins draw a meter as 19 characters, either DEL or "-". Replaces these by characters that fonts contain.
String ConvertBarDisplay(StringView text, char16_t filled, char16_t empty);

}  // namespace meshlo
