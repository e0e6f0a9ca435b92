/*
 * Declares how a host and a library of further plug-in formats talk to each other. The host gets
 * an IFormatList from the export CreateFormatList, lets an IFormat create an IScanner, and reads
 * the installed plug-ins as ListedPlugin records. A Description then tells the export CreatePlugin
 * which IPlugin to make. In the other direction, the plug-in calls the IHost that it was given.
 * Both sides are compiled separately, so they have to agree on offsets and table positions.
 */
#pragma once

#include <cstddef>
#include <cstdint>

#include "hosting/PluginRecord.h"

// The binary interface to libraries that add further plug-in formats. The first word of each object points to a table
// of functions, which take the object as their first argument. The order of the functions must never change. Strings
// are zero-terminated UTF-8, and booleans are single bytes.

namespace meshlo::generic {

using Bool = std::uint8_t;

// Counts the terminating zero, so a text has at most 127 bytes, and fewer characters if some of
// them take several bytes.
inline constexpr std::int32_t TextSize = 128;

#pragma pack(push, 1)
// Identifies a plug-in for CreatePlugin and IsSamePlugin. Both sides access the same bytes, so a
// new or resized field would shift those behind it and break existing libraries.
struct Description {
  std::int32_t Kind;  // PluginKind
  char Name[TextSize];
  char Path[512];
  TGuid ClassId;
  std::int32_t UniqueId;
};

/// An entry in the scanner's list of installed plug-ins.
struct ListedPlugin {
  Description Plugin;  // Kind identifies only the family
  std::uint16_t Type;  // PluginType
  char Vendor[TextSize];
  std::uint16_t Bits;  // 32 or 64; 0 if unknown
};

struct TimeSignature {
  std::int32_t StepsPerBar;
  std::int32_t StepsPerBeat;
  std::int32_t PPQ;
};
#pragma pack(pop)

// Lies outside the packed part but has no padding: two 4-byte numbers follow 128 bytes of text.
struct BusInfo {
  char Name[TextSize];
  std::int32_t Channels;
  // So 0 means the opposite for the two directions: an inactive input bus, but an active output
  // bus.
  std::int32_t Flag;  // 1: an input bus is active by default, an output bus is inactive by default
};

struct SizeLimits {
  std::int32_t MinWidth;
  std::int32_t MinHeight;
  std::int32_t MaxWidth;
  std::int32_t MaxHeight;
};

// ClassId begins at 4 + 128 + 512 = 644; its 16 bytes and the 4 of UniqueId make 664. These checks
// stop the build if a change breaks the layout.
static_assert(sizeof(Description) == 664 && offsetof(Description, ClassId) == 644);
static_assert(sizeof(ListedPlugin) == 796 && offsetof(ListedPlugin, Bits) == 794);
static_assert(sizeof(BusInfo) == 136 && sizeof(TimeSignature) == 12);

/// Strings of IPlugin::GetText.
namespace Text {
enum : std::int32_t { Vendor = 0, URL = 1, Email = 2, Version = 3, Category = 4 };
}

/// Modifier keys and mouse buttons.
namespace Modifier {
// Each value is a bit of its own, so they can be combined: Shift with Ctrl is 0x3.
enum : std::uint32_t {
  Shift = 0x1,
  Ctrl = 0x2,
  Alt = 0x4,
  Left = 0x8,
  Right = 0x10,
  Middle = 0x20,
  Double = 0x40,
  Touch = 0x80,
  Pen = 0x100,
  Super = 0x200,
};
}

// Passed to the plug-in for states and presets. Positions have 64 bits, but the count of one call
// has 32, so data of 2 GB or more takes several calls.
class IStream {
 public:
  virtual std::int64_t GetSize() = 0;
  virtual std::int64_t GetPosition() = 0;
  virtual void SetPosition(std::int64_t position) = 0;
  virtual std::int32_t Read(void* buffer, std::int32_t count) = 0;
  virtual std::int32_t Write(const void* buffer, std::int32_t count) = 0;

 protected:
  // Protected and not virtual: the object cannot be deleted through this interface, and the table
  // gets no destructor entries, whose number differs between compilers.
  ~IStream() = default;
};

// Comes from GetInputs or GetOutputs. It has no function to free it, because it stays the property
// of the plug-in.
class IBusList {
 public:
  virtual std::int32_t GetCount() = 0;
  virtual Bool GetBus(std::int32_t index, BusInfo* info) = 0;

 protected:
  ~IBusList() = default;
};

class IEditor {
 public:
  virtual Bool IsOpen() = 0;
  virtual void Open(void* view, std::int32_t x, std::int32_t y) = 0;
  virtual void Close() = 0;
  virtual Bool IsVisible() = 0;
  virtual void SetVisible(Bool visible) = 0;
  virtual void GetBounds(std::int32_t* left, std::int32_t* top, std::int32_t* width, std::int32_t* height) = 0;
  virtual void SetPosition(std::int32_t x, std::int32_t y) = 0;
  // Width and height are passed by address, unlike the position, so the editor can return a size
  // other than the requested one.
  virtual void SetBounds(std::int32_t x, std::int32_t y, std::int32_t* width, std::int32_t* height) = 0;
  virtual void RefreshBounds() = 0;
  virtual void UpdateScale() = 0;
  virtual void* GetView() = 0;
  virtual void GetSizeLimits(SizeLimits* limits) = 0;
  virtual void Idle() = 0;
  virtual void AfterIdle() = 0;

 protected:
  ~IEditor() = default;
};

class IPlugin {
 public:
  // Ends the life of the object, since the protected destructor rules out `delete`. The pointer
  // must not be used afterwards.
  virtual void Destroy() = 0;
  virtual Bool Initialize(const THostSettings* settings) = 0;
  virtual void Close() = 0;
  virtual void BeforeInfo() = 0;
  virtual void Reset() = 0;
  virtual Bool IsActive() = 0;
  virtual void SetActive(Bool active) = 0;
  virtual void SetSampleRate(std::int32_t rate) = 0;
  virtual void SetBlockSize(std::int32_t frames) = 0;
  virtual void SetTempo(double tempo) = 0;
  virtual void SetTimeSignature(const TimeSignature* signature) = 0;
  virtual void SetPlaying(Bool playing) = 0;
  virtual void SetSongPosition(std::int32_t position, Bool set, Bool notify) = 0;
  // The number is the position in the table, counted from 0. Such entries have to stay: without
  // this one, all later functions would move up and calls would reach the wrong ones.
  virtual void Unused13() = 0;
  virtual void SetIOLatency(std::int32_t input, std::int32_t output) = 0;
  virtual void SetHostValue20(float value) = 0;
  virtual void SetSustain(std::uint8_t channel, Bool down) = 0;
  virtual void SetSostenuto(std::uint8_t channel, Bool down) = 0;
  // The arguments are arrays of pointers, with the samples of each channel in a buffer of its own.
  // ProcessBuffers has the same signature, so the compiler would not notice if the two were
  // swapped.
  virtual void Process(float* const* inputs, float* const* outputs, std::int32_t frames) = 0;
  virtual void ProcessBuffers(float* const* inputs, float* const* outputs, std::int32_t frames) = 0;
  virtual void FlushVoices() = 0;
  virtual void SendMidiMessage(std::int32_t port, std::uint32_t message, std::int32_t frameOffset) = 0;
  // The arguments follow the fields of TNoteOn, where a tag of -1 means a plain note. In the same
  // way, NoteOff follows TNoteOff, and its velocity is that of the release.
  virtual void NoteOn(std::int32_t voiceIndex, std::int64_t tag, float key, float pitch, std::uint8_t velocity,
                      std::uint8_t channel, std::int32_t length, Bool isLive, std::int32_t frameOffset) = 0;
  virtual void NoteOff(std::int32_t voiceIndex, std::int64_t tag, float key, std::uint8_t velocity,
                       std::uint8_t channel, Bool isLive, std::int32_t frameOffset) = 0;
  virtual void KillVoice(std::int32_t voiceIndex, std::int64_t tag, float key, std::uint8_t channel,
                         std::int32_t frameOffset) = 0;
  virtual void AllNotesOff() = 0;
  virtual void Tick() = 0;
  virtual void SaveState(IStream* stream, std::int32_t flag) = 0;
  virtual void LoadState(IStream* stream, std::int32_t flag) = 0;
  virtual void Idle() = 0;
  virtual void SetTickRate(std::int32_t value) = 0;
  virtual std::int32_t GetParamCount() = 0;
  // The caller provides the buffer and its size. GetText takes no size and relies on a buffer of
  // TextSize bytes.
  virtual void GetParamName(std::int32_t index, char* text, std::int32_t size) = 0;
  virtual void GetParamDisplay(std::int32_t index, char* text, std::int32_t size, Bool flag) = 0;
  virtual void GetParamLabel(std::int32_t index, char* text, std::int32_t size) = 0;
  virtual float GetParamValue(std::int32_t index, Bool flag) = 0;
  virtual void SetParamValue(std::int32_t index, float value, Bool report, Bool forceEditors) = 0;
  virtual void Unused37() = 0;
  virtual void Unused38(Bool value) = 0;
  virtual void Unused39() = 0;
  // The bend is in cents, but SetPitchBendRange takes semitones: a range of 2 corresponds to 200
  // cents.
  virtual void SetPitchBend(std::int32_t bus, std::uint8_t channel, std::int32_t cents, std::int32_t frameOffset) = 0;
  virtual void SetPitchBendRange(std::int32_t semitones) = 0;
  virtual std::int32_t Unused42() = 0;
  virtual std::int32_t GetProgramCount() = 0;
  virtual std::int32_t GetCurrentProgram() = 0;
  virtual void GetProgramName(std::int32_t index, Bool flag, char* text, std::int32_t size) = 0;
  virtual void SetCurrentProgram(std::int32_t index, Bool flag) = 0;
  virtual void SetProgramName(std::int32_t index, const char* name, Bool notify) = 0;
  virtual void LoadCubasePreset(IStream* stream) = 0;
  virtual void SaveCubasePreset(IStream* stream, Bool asProgram) = 0;
  virtual void LoadVstPreset(IStream* stream) = 0;
  // Takes no stream, unlike SaveState: the plug-in keeps the state itself for RestoreStoredState,
  // which therefore needs an earlier call of this function.
  virtual void StoreState() = 0;
  virtual void RestoreStoredState() = 0;
  virtual Bool LoadFile(const char* path) = 0;
  virtual void GetDescription(Description* description) = 0;
  virtual Bool IsSamePlugin(const Description* description) = 0;
  virtual Bool HandlesKeyMessages() = 0;
  virtual std::uint16_t GetType() = 0;  // PluginType
  virtual std::uint32_t GetCapabilities() = 0;
  virtual void SetPolyphony(std::int32_t value) = 0;
  virtual void Unused60() = 0;
  virtual Bool KeyDown(std::uint16_t key, std::uint32_t modifiers) = 0;
  virtual Bool KeyUp(std::uint16_t key, std::uint32_t modifiers) = 0;
  virtual IBusList* GetInputs() = 0;
  virtual IBusList* GetOutputs() = 0;
  virtual void Unused65() = 0;
  virtual void NotifyBusesChanged() = 0;
  virtual void Unused67() = 0;
  virtual Bool MouseWheel(std::int32_t delta) = 0;
  virtual void SetSettingsVisible(Bool visible) = 0;
  virtual void SetEditorFlag(Bool value) = 0;
  /// point: x in the low, y in the high 32 bits.
  virtual Bool ForwardMouseWheel(std::int64_t point, std::int32_t delta, std::uint32_t modifiers) = 0;
  virtual Bool HasEditor() = 0;
  virtual IEditor* GetEditor() = 0;
  virtual void Unused74() = 0;
  virtual void Unused75() = 0;
  virtual void GetText(std::int32_t number, char* text) = 0;  // TextSize bytes
  virtual std::int32_t GetLatency(Bool force) = 0;

 protected:
  ~IPlugin() = default;
};

// The host's side, passed to CreatePlugin. It has no function to release it, so the plug-in does
// not own it, and the host has to keep it alive as long as the plug-in.
class IHost {
 public:
  virtual std::uint32_t GetFlags() = 0;  // 1: the owner can resize editors
  virtual std::uint16_t GetVersion() = 0;
  virtual void PluginLoaded() = 0;
  virtual void ParamAutomated(std::int32_t index, float value) = 0;
  virtual void EditorResized(Bool flag) = 0;
  virtual void LatencyChanged() = 0;
  /// changes: PluginChangeFlag, and 64 if the buses changed.
  virtual void PluginChanged(std::uint8_t changes, Bool flag) = 0;
  // The numbers in this name and the next count from 1, unlike those in IPlugin: this is the
  // eighth entry of the table.
  virtual void Ignored8(std::int64_t a, std::int64_t b, std::int64_t c) = 0;
  virtual void Ignored9(std::int64_t a, std::int64_t b, std::int64_t c) = 0;
  virtual void OutputParamValue(std::int32_t index, std::int32_t value) = 0;
  virtual void ParamsAdded(std::int32_t first, std::int32_t count) = 0;
  virtual void ShowHint(const char* text, Bool flag) = 0;
  virtual std::uint32_t MessageBox(const char* text, std::uint32_t flags) = 0;
  virtual void Log(const char* text, Bool flag, std::int32_t indentStep, Bool flag2) = 0;
  virtual void ShowProgress(std::int32_t percent) = 0;
  virtual void RequestIdle() = 0;
  virtual Bool ResizesEditorAtOnce() = 0;
  virtual Bool CanAutomate() = 0;
  virtual Bool IsBusConnected(std::int32_t index, Bool input) = 0;
  virtual void GetTimeInfo(std::uint32_t request, TTimeInfo* info) = 0;
  virtual std::int32_t ConvertTime(Bool toSamples, std::int32_t amount) = 0;
  virtual void OutputMidiMessage(std::uint32_t message, Bool flag) = 0;
  // System-exclusive messages vary in length and do not fit into the 32 bits of OutputMidiMessage,
  // hence the pointer and the count.
  virtual void OutputSysex(std::uint8_t port, const void* data, std::uint32_t count) = 0;
  virtual Bool OutputNoteOn(std::int32_t output, std::int64_t tag, std::uint8_t velocity, std::uint8_t channel,
                            std::int32_t length, Bool isLive, std::uint32_t note) = 0;
  virtual void OutputNoteOff(std::int32_t output, std::int64_t tag, std::uint8_t velocity, std::uint8_t channel,
                             Bool isLive, std::int32_t note) = 0;
  virtual void OutputNoteKill(std::int32_t output, std::int64_t tag, std::uint8_t channel) = 0;
  virtual IHost* GetSelf() = 0;

 protected:
  ~IHost() = default;
};

/// Lists the installed plug-ins of a format.
class IScanner {
 public:
  virtual void Release() = 0;
  virtual void Unused1() = 0;
  virtual void Unused2() = 0;
  virtual void Unused3() = 0;
  virtual void Unused4() = 0;
  virtual void Unused5() = 0;
  // May change the list, so a count or an index from before this call no longer holds.
  virtual void Refresh() = 0;
  virtual std::int32_t GetCount() = 0;
  virtual Bool GetPlugin(std::int32_t index, ListedPlugin* plugin) = 0;

 protected:
  ~IScanner() = default;
};

/// A plug-in format that the library adds.
class IFormat {
 public:
  // The caller gets no means to free the text, which stays the property of the library.
  virtual const char* GetName() = 0;
  virtual std::int32_t GetKind() = 0;  // the PluginKind of the format's effects
  virtual IScanner* CreateScanner() = 0;
  virtual void GetPluginIDText(const Description* plugin, char* text, std::int32_t size) = 0;
  virtual std::uint32_t GetCapabilities() = 0;

 protected:
  ~IFormat() = default;
};

class IFormatList {
 public:
  virtual void Release() = 0;
  virtual std::int32_t GetCount() = 0;
  // A format has no Release of its own. It belongs to the list and must not be used after the
  // list's Release.
  virtual IFormat* GetFormat(std::int32_t index) = 0;

 protected:
  ~IFormatList() = default;
};

/// The library's exports.
using CreateFormatListFunction = IFormatList*();
// The name under which the export is found. The compiler cannot compare the exported function with
// CreateFormatListFunction, so a change of that type has to be made in the libraries too.
inline constexpr char CreateFormatListName[] = "CreateFormatList";
using CreatePluginFunction = IPlugin*(IHost* host, const Description* description);
inline constexpr char CreatePluginName[] = "CreatePlugin";

}  // namespace meshlo::generic
