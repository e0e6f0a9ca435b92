/*
 * Implements the generic plug-in interfaces with small, predictable answers, so that a caller can
 * check what passes through them. CreateFormatList leads to the formats, a format creates a
 * scanner, and the scanner lists descriptions; CreatePlugin turns a description into a Level
 * object. That object owns its bus lists and its editor, and reports to the host through the
 * pointer it was created with. Many callbacks send a fixed value, or one of their arguments,
 * straight back to the host, which makes the call visible there.
 */
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "hosting/GenericInterface.h"

// A plug-in of a generic format, which a library implements: an effect that multiplies its input by "Level". Its
// initialization fails unless the plug-in is created with the name "Level".

namespace {

using namespace meshlo::generic;

// Raised by the constructor of Level and lowered by its destructor, so it returns to 0 once each
// created plug-in has been destroyed.
int livePlugins = 0;

class Buses final : public IBusList {
 public:
  // Public because Level::Reset changes it while the list is in use.
  std::int32_t Count = 2;

  explicit Buses(const char* name) : name_(name) {}
  ~Buses() = default;
  std::int32_t GetCount() override { return Count; }
  Bool GetBus(std::int32_t index, BusInfo* info) override {
    // Names count from 1: index 0 of the inputs is "In 1", and index 2 is "In 3".
    std::sprintf(info->Name, "%s %d", name_, index + 1);
    info->Channels = 2;
    info->Flag = index == 0 ? 1 : 0;
    return 1;
  }

 private:
  const char* name_;
};

/// Its height is always half its width.
class Editor final : public IEditor {
 public:
  explicit Editor(IHost* host) : host_(host) {}
  ~Editor() = default;
  Bool IsOpen() override { return view_ != nullptr; }
  void Open(void* view, std::int32_t, std::int32_t) override { view_ = view; }
  void Close() override { view_ = nullptr; }
  Bool IsVisible() override { return 1; }
  void SetVisible(Bool) override {}
  void GetBounds(std::int32_t* left, std::int32_t* top, std::int32_t* width, std::int32_t* height) override {
    *left = *top = 0;
    *width = width_;
    *height = width_ / 2;
  }
  void SetPosition(std::int32_t, std::int32_t) override {}
  // Accepts the width and writes the corrected height back through the pointer: a request for 400
  // by 400 becomes 400 by 200. The position is ignored.
  void SetBounds(std::int32_t, std::int32_t, std::int32_t* width, std::int32_t* height) override {
    width_ = *width;
    *height = width_ / 2;
  }
  void RefreshBounds() override {}
  void UpdateScale() override {}
  void* GetView() override { return view_; }
  // Both pairs keep the two-to-one shape that SetBounds enforces.
  void GetSizeLimits(SizeLimits* limits) override { *limits = {100, 50, 800, 400}; }
  void Idle() override { host_->ShowHint("Idle", 1); }
  void AfterIdle() override { host_->ShowHint("AfterIdle", 1); }

 private:
  IHost* host_;
  void* view_ = nullptr;
  std::int32_t width_ = 300;
};

// Holds one level that the parameter, the saved state and the stored state all act on. The host
// pointer is used by the callbacks and must outlive the object.
class Level final : public IPlugin {
 public:
  Level(IHost* host, const Description& description) : host_(host), description_(description) { ++livePlugins; }
  ~Level() { --livePlugins; }

  // Matches the new in CreatePlugin. The buses and the editor are members, so pointers from
  // GetInputs, GetOutputs and GetEditor end with the plug-in.
  void Destroy() override { delete this; }
  Bool Initialize(const meshlo::THostSettings*) override { return std::strcmp(description_.Name, "Level") == 0; }
  void Close() override {}
  void BeforeInfo() override {}
  /// Adds an input.
  void Reset() override {
    // The count changes before the host is told, so a host that asks for the inputs during the
    // notification already sees three.
    inputs_.Count = 3;
    host_->PluginChanged(0x41, 1);
  }
  Bool IsActive() override { return active_; }
  void SetActive(Bool active) override { active_ = active; }
  void SetSampleRate(std::int32_t) override {}
  void SetBlockSize(std::int32_t) override {}
  void SetTempo(double) override {}
  void SetTimeSignature(const TimeSignature*) override {}
  void SetPlaying(Bool) override {}
  void SetSongPosition(std::int32_t, Bool, Bool) override {}
  void Unused13() override {}
  [[gnu::no_sanitize("undefined")]] void SetIOLatency(std::int32_t input, std::int32_t) override {
    if (input < 0) *static_cast<volatile int*>(nullptr) = input;  // crashes on an unexpected value
  }
  void SetHostValue20(float) override {}
  void SetSustain(std::uint8_t, Bool) override {}
  void SetSostenuto(std::uint8_t, Bool) override {}
  void Process(float* const* inputs, float* const* outputs, std::int32_t frames) override {
    // Works on the first input and the first output only, as interleaved stereo with two values
    // per frame. At the initial level of 0.5, a sample of 0.8 becomes 0.4. Further inputs have no
    // effect on the sound.
    std::transform(inputs[0], inputs[0] + frames * 2, outputs[0], [this](float value) { return value * level_; });
  }
  void ProcessBuffers(float* const*, float* const*, std::int32_t) override {}
  void FlushVoices() override {}
  void SendMidiMessage(std::int32_t, std::uint32_t, std::int32_t) override {}
  void NoteOn(std::int32_t, std::int64_t, float, float, std::uint8_t, std::uint8_t, std::int32_t, Bool,
              std::int32_t) override {}
  void NoteOff(std::int32_t, std::int64_t, float, std::uint8_t, std::uint8_t, Bool, std::int32_t) override {}
  void KillVoice(std::int32_t, std::int64_t, float, std::uint8_t, std::int32_t) override {}
  void AllNotesOff() override {}
  void Tick() override {}
  // The state is the raw bytes of one float, without a version or a length, so LoadState must read
  // exactly what is written here.
  void SaveState(IStream* stream, std::int32_t) override { stream->Write(&level_, sizeof level_); }
  void LoadState(IStream* stream, std::int32_t) override { stream->Read(&level_, sizeof level_); }
  void Idle() override { host_->ShowProgress(50); }
  void SetTickRate(std::int32_t) override {}
  std::int32_t GetParamCount() override { return 1; }
  void GetParamName(std::int32_t, char* text, std::int32_t) override { std::strcpy(text, "Level"); }
  void GetParamDisplay(std::int32_t, char* text, std::int32_t size, Bool) override {
    std::snprintf(text, static_cast<std::size_t>(size), "%.2f", static_cast<double>(level_));
  }
  void GetParamLabel(std::int32_t, char*, std::int32_t) override {}
  float GetParamValue(std::int32_t, Bool) override { return level_; }
  // The level is stored before the host is notified, so a host that reads the value back during
  // the notification gets the new one. Without the report flag the change is silent.
  void SetParamValue(std::int32_t index, float value, Bool report, Bool) override {
    level_ = value;
    if (report) host_->ParamAutomated(index, value);
  }
  void Unused37() override {}
  void Unused38(Bool) override {}
  void Unused39() override {}
  void SetPitchBend(std::int32_t, std::uint8_t, std::int32_t, std::int32_t) override {}
  // Sends the range back as output value 1; KeyDown uses output value 0 for its modifiers, so the
  // two can be told apart.
  void SetPitchBendRange(std::int32_t semitones) override { host_->OutputParamValue(1, semitones); }
  std::int32_t Unused42() override { return 0; }
  // The largest possible count: a caller that loops over all programs or reserves room for them
  // meets the extreme case. Every index gives the same name, because there is only one buffer.
  std::int32_t GetProgramCount() override { return INT32_MAX; }
  std::int32_t GetCurrentProgram() override { return 0; }
  void GetProgramName(std::int32_t, Bool, char* text, std::int32_t) override { std::strcpy(text, program_); }
  void SetCurrentProgram(std::int32_t, Bool) override {}
  // Copies at most three characters into the four-byte buffer. The last byte stays zero from the
  // initialization, so the name is always terminated: "Lead" is kept as "Lea".
  void SetProgramName(std::int32_t, const char* name, Bool) override { std::strncpy(program_, name, 3); }
  void LoadCubasePreset(IStream*) override {}
  void SaveCubasePreset(IStream*, Bool) override {}
  void LoadVstPreset(IStream*) override {}
  // Keeps one copy in memory, apart from the streams of SaveState. Restoring before anything was
  // stored sets the level to 0.
  void StoreState() override { storedLevel_ = level_; }
  void RestoreStoredState() override { level_ = storedLevel_; }
  Bool LoadFile(const char*) override { return 0; }
  void GetDescription(Description* description) override { *description = description_; }
  // Only the names count; two descriptions that differ in their number or path are still the same
  // plug-in.
  Bool IsSamePlugin(const Description* description) override {
    return std::strcmp(description->Name, description_.Name) == 0;
  }
  Bool HandlesKeyMessages() override { return 0; }
  std::uint16_t GetType() override { return 1; }
  std::uint32_t GetCapabilities() override { return 0x5; }
  void SetPolyphony(std::int32_t) override {}
  void Unused60() override {}
  Bool KeyDown(std::uint16_t, std::uint32_t modifiers) override {
    host_->OutputParamValue(0, static_cast<std::int32_t>(modifiers));
    return 1;
  }
  Bool KeyUp(std::uint16_t, std::uint32_t) override { return 0; }
  IBusList* GetInputs() override { return &inputs_; }
  IBusList* GetOutputs() override { return &outputs_; }
  void Unused65() override {}
  void NotifyBusesChanged() override {}
  void Unused67() override {}
  Bool MouseWheel(std::int32_t) override { return 0; }
  void SetSettingsVisible(Bool) override {}
  void SetEditorFlag(Bool) override {}
  Bool ForwardMouseWheel(std::int64_t, std::int32_t, std::uint32_t) override { return 0; }
  Bool HasEditor() override { return 1; }
  IEditor* GetEditor() override { return &editor_; }
  void Unused74() override {}
  void Unused75() override {}
  void GetText(std::int32_t number, char* text) override { std::sprintf(text, "Text %d", number); }
  std::int32_t GetLatency(Bool) override { return 12; }

 private:
  IHost* host_;
  Description description_;
  Buses inputs_{"In"};
  Buses outputs_{"Out"};
  // Initialized from host_, so host_ has to stay declared above it.
  Editor editor_{host_};
  Bool active_ = 0;
  float level_ = 0.5f;
  float storedLevel_ = 0;
  char program_[4] = "";
};

/// Lists the plug-in twice, as an effect and as a generator.
class Scanner final : public IScanner {
 public:
  ~Scanner() = default;
  void Release() override { delete this; }
  void Unused1() override {}
  void Unused2() override {}
  void Unused3() override {}
  void Unused4() override {}
  void Unused5() override {}
  // The list is empty until this call. The count includes index 1, which GetPlugin refuses, so two
  // of the three entries can be read and a caller has to skip the gap rather than stop there.
  void Refresh() override { count_ = 3; }
  std::int32_t GetCount() override { return count_; }
  Bool GetPlugin(std::int32_t index, ListedPlugin* plugin) override {
    if (index == 1) return 0;
    plugin->Plugin = {9, "Level", "/plugins/level", {}, 7};
    plugin->Type = index == 0 ? 1 : 2;
    // Index 0 and index 2 describe the same plug-in and differ only in the type and in these bits.
    plugin->Bits = index == 0 ? 16 : 64;
    std::memset(plugin->Vendor, 'v', sizeof plugin->Vendor);  // without a terminating zero
    return 1;
  }

 private:
  std::int32_t count_ = 0;
};

class LevelFormat final : public IFormat {
 public:
  explicit LevelFormat(std::int32_t kind) : kind_(kind) {}
  ~LevelFormat() = default;
  const char* GetName() override { return "Level format"; }
  std::int32_t GetKind() override { return kind_; }
  // The caller takes ownership and ends it with Release, which deletes the scanner.
  IScanner* CreateScanner() override { return new Scanner; }
  void GetPluginIDText(const Description* plugin, char* text, std::int32_t size) override {
    std::snprintf(text, static_cast<std::size_t>(size), "%s %d", plugin->Name, plugin->UniqueId);
  }
  std::uint32_t GetCapabilities() override { return 0x180 | 16; }

 private:
  const std::int32_t kind_;
};

/// The second format claims the kind of native plug-ins.
class Formats final : public IFormatList {
 public:
  ~Formats() = default;
  void Release() override {}
  std::int32_t GetCount() override { return 2; }
  // Returns pointers to members, which the caller must not delete. Any index other than 0 gives
  // the second format.
  IFormat* GetFormat(std::int32_t index) override { return index == 0 ? &level_ : &native_; }

 private:
  LevelFormat level_{9}, native_{2};
};

}  // namespace

extern "C" __attribute__((visibility("default"))) IFormatList* CreateFormatList() {
  // Created on the first call and shared by all later ones, which is why Release has nothing to
  // do.
  static Formats formats;
  return &formats;
}

// Creation does not look at the name; a wrong one shows only when Initialize returns 0. The
// description is copied, so the caller may discard its own afterwards.
extern "C" __attribute__((visibility("default"))) IPlugin* CreatePlugin(IHost* host, const Description* description) {
  return new Level(host, *description);
}

extern "C" __attribute__((visibility("default"))) int CountLivePlugins() { return livePlugins; }
