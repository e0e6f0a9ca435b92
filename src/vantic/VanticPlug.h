#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/HostStream.h"

// The binary interface between a host and its native plug-ins. Both sides are built separately, so the order of the
// virtual functions, their arguments and the numbers below must never change. Strings are zero-terminated UTF-8. An
// empty string stands for a missing one. Neither class has a base or a virtual destructor; derived classes add theirs
// after the functions declared here.

namespace meshlo {

#pragma pack(push, 1)
/// The properties that a plug-in reports.
struct alignas(4) TPlugInfo {
  std::uint32_t Version;
  const char* LongName;
  const char* ShortName;
  std::uint32_t Flags;  // PlugFlag
  std::int32_t ParamCount;
  std::int32_t DefaultPolyphony;
  std::int32_t OutputControllerCount;
  std::int32_t OutputVoiceCount;
  std::int32_t Reserved[30];
};

/// The outputs of a plug-in are numbered in this order: the main output, the sends, the extra outputs.
inline constexpr int SendOutputs = 4, FirstExtraOutput = 1 + SendOutputs;

struct TBufferInfo {
  float* Buffer;  // stereo frames; nullptr if the host has no buffer for this input or output
  std::uint32_t Flags;
};

struct TMidiMessage {
  std::uint8_t Status;
  std::uint8_t Data1;
  std::uint8_t Data2;
  std::uint8_t Port;
};

struct alignas(4) TVoiceLevels {
  float Pan;     // -1 to 1
  float Volume;  // 1 is unity
  float Pitch;   // cents
  float Extra[2];
};

/// The initial and the current levels of a voice. The owner of the record keeps it up to date.
struct alignas(4) TVoiceParams {
  TVoiceLevels Initial;
  TVoiceLevels Final;
};

/// TVoiceLevels in the form for plug-ins without PlugFlag::FloatVoiceLevels.
struct alignas(4) TVoiceLevelsInt {
  std::int32_t Pan;  // -64 to 64
  float Volume;
  std::int32_t Pitch;
  float Extra[2];
};

/// The record that VoiceQuery::Info fills in.
struct TVoiceInfo {
  std::int32_t Length;  // -1 if unknown
  std::int32_t Color;   // its lowest four bits are the MIDI channel
  float Velocity;       // 0 to 1
  std::int32_t Flags;
  float Reserved[8];
};

/// How many steps and ticks a bar has: the record of PlugMessage::TimeSignature.
struct TTimeSignature {
  std::int32_t StepsPerBar;
  std::int32_t StepsPerBeat;
  std::int32_t TicksPerQuarter;

  /// Returns whether all three counts can be used in calculations.
  bool IsUsable() const { return StepsPerBar >= 1 && StepsPerBeat >= 1 && TicksPerQuarter >= StepsPerBeat; }
};

/// The record of PlugMessage::CreateModule: a plug-in to be hosted.
struct TWrapRequest {
  std::int32_t Kind;
  const char* Name;
  const char* FileName;
  const void* Identity;  // nullptr, or 16 bytes; the wrapper expects 40
};

/// The record of PlugMessage::Snapshot. The pixels are 24-bit, bottom row first, rows without padding.
struct TSnapshotRequest {
  std::uint8_t* Pixels;
  std::int32_t MaxWidth;
  std::int32_t MaxHeight;
  std::int32_t Unused;
  std::int32_t Width;  // Width and Height are written by the plug-in
  std::int32_t Height;
};

/// The record of PlugMessage::ParamText.
struct TParamTextQuery {
  std::int32_t Param;
  std::int32_t Words[2];
  std::int64_t Answer;
};

/// The record that HostRequest::ParamMenuEntry returns.
struct TParamMenuEntry {
  const char* Text;
  std::uint64_t Flags;  // HostMenuFlag
};
namespace HostMenuFlag {
enum : std::uint64_t { Disabled = 1, Checked = 2 };
}

/// The record that HostRequest::InputName and OutputName fill in. Some hosts fill only Name.
struct TBusName {
  char Name[256];
  char LongName[256];
  std::uint32_t Flags;
  std::int32_t Index;
};

/// The record that HostRequest::HostTime fills in.
struct THostTime {
  double Time;
  std::int64_t Reserved;
};
#pragma pack(pop)

static_assert(sizeof(TPlugInfo) == 160 && offsetof(TPlugInfo, Flags) == 20 && offsetof(TPlugInfo, Reserved) == 40);
static_assert(sizeof(TBufferInfo) == 12 && sizeof(TMidiMessage) == 4);
static_assert(sizeof(TVoiceParams) == 40 && sizeof(TVoiceLevelsInt) == sizeof(TVoiceLevels));
static_assert(sizeof(TVoiceInfo) == 48 && sizeof(TTimeSignature) == 12);
static_assert(sizeof(TWrapRequest) == 28 && offsetof(TWrapRequest, Identity) == 20);
static_assert(sizeof(TSnapshotRequest) == 28 && offsetof(TSnapshotRequest, Width) == 20);
static_assert(sizeof(TParamTextQuery) == 20 && offsetof(TParamTextQuery, Answer) == 12);
static_assert(sizeof(TParamMenuEntry) == 16 && sizeof(THostTime) == 16);
static_assert(sizeof(TBusName) == 520 && offsetof(TBusName, Index) == 516);

namespace PlugFlag {
enum : std::uint32_t {
  Generator = 1u << 0,       // renders through RenderGenerator, otherwise through RenderEffect
  Hybrid = 1u << 2,          // rejected by our host side; a generator with this flag receives notes as MIDI messages
  TakesSamples = 1u << 3,    // an audio file that is dropped on its window becomes its sample
  TakesVoices = 1u << 4,     // an effect that renders voices
  WantsTicks = 1u << 5,      // OnTick is called on every sequencer tick
  NoAudio = 1u << 6,         // processes no audio
  ChannelLevels = 1u << 14,  // receives MIDI pan, MIDI volume and pitch as host events, and sends MIDI
  FloatVoiceLevels = 1u << 21,
  WantsWindowMessages = 1u << 22,
  HasSettings = 1u << 24,  // has a settings page, shown by PlugMessage::SettingsVisible
  OffersKeystrokePriority = 1u << 25,
};
}  // namespace PlugFlag

/// Messages for TVanticPlug::HandleMessage. The comments describe index, value and the result where they are used.
namespace PlugMessage {
enum : std::int64_t {
  ShowEditor = 0,      // value: parent view, 0 hides
  ProcessMode = 1,     // value
  Reset = 2,           // no arguments
  BlockSize = 3,       // value: frames
  SampleRate = 4,      // value: Hz
  EditorSize = 5,      // index: int32[4], smallest and largest size; value: int32[2], steps; filled by the plug-in
  Capabilities = 7,    // returns 2
  CreateModule = 8,    // value: TWrapRequest*; returns -1 if the plug-in cannot be loaded
  SelectProgram = 9,   // index
  SampleData = 10,     // value: the processed sample
  Active = 11,         // value: 0 or 1
  Playing = 12,        // value: 0 or 1
  SongPosition = 13,   // no arguments
  TimeSignature = 14,  // value: TTimeSignature*
  CollectedFile = 15,  // index; returns a string
  Message17 = 17,      // value
  FileDropped = 18,    // index: 1 in reply to BrowsePlugins, value: path; the wrapper returns 1 if it used the file
  HostValue20 = 20,    // value
  TickRate = 21,       // value: per second
  EditorFlag = 22,     // value
  PopupAnswer = 23,    // index: a navigation control, value: its movement; returns whether an open menu used it
  IOChanged = 25,      // value: IOChange flags
  ParamInfo = 26,      // index: parameter; returns ParamInfoFlag
  SettingsVisible = 29,
  HostLatencies = 30,      // index: input, value: output
  HostValue31 = 31,        // value
  DefaultActive = 32,      // index: 0 inputs, 1 outputs, 2 voice outputs; returns a count, or -1 for none
  HideAllWindows = 34,     // no arguments
  Snapshot = 35,           // value: TSnapshotRequest*
  KeystrokePriority = 36,  // value: 0 or 1
  DisplayName = 37,        // returns a string
  VisibleArea = 39,        // value: int64[2], top left and bottom right of the visible area, x in the lower half
  Loaded = 40,             // no arguments
  Answer46 = 46,           // index, value
  DebugMode = 47,          // returns 0 or 1
  Message48 = 48,          // index, value
  WideScale = 50,          // returns non-zero if integers from 0 to 2^30 stand for 0 to 1, otherwise 0 to 65536 do
  ParamText = 51,          // value: TParamTextQuery*
  ParamKind = 52,          // index: parameter
  Last = 52,
  // Only the wrapper handles these. The first three pass input to its hosted plug-in's editor, and return non-zero if
  // the editor used it.
  EditorKeyDown = 1000,   // index: character * 65536 + virtual key, value: shift state
  EditorKeyUp = 1001,     // the same
  EditorWheel = 1002,     // index: 120 per step
  PresetFormats = 1003,   // returns the TPresetFormats that the hosted plug-in can save
  SavePresetFile = 1004,  // value: path
  IsInstrument = 1005,    // returns 0 or 1, independent of the kind under which the host loaded the plug-in
  FollowsMidi = 1006,     // index: parameter; returns whether it only follows a MIDI controller
  SendsNotes = 1007,      // returns whether the hosted plug-in can send notes
  ComparePlugin = 1008,   // value: TWrapperContents* of a state; returns how its plug-in differs, see PluginDifference
  SkippedFrames = 1009,   // value: length of a block in which the plug-in is suspended; sent during that block
};
}  // namespace PlugMessage

namespace PluginDifference {
enum : std::int64_t { None, OtherFormat, OtherPlugin };
}

namespace IOChange {
enum : std::int64_t { Layout = 1, Reregister = 2 };
}

namespace ParamInfoFlag {
enum : std::uint32_t { Float = 2 };  // values are 32-bit floats from 0 to 1, otherwise integers in a range
}

/// Events for TVanticPlug::HandleHostEvent.
namespace HostEvent {
enum : std::int32_t {
  Tempo = 0,       // value: float bits, beats per minute
  Polyphony = 1,   // value
  MidiPan = 2,     // value: 0 to 128, third value: -64 to 64
  MidiVolume = 3,  // value: 0 to 127, third value: float bits, 0 to 1
  Pitch = 4,       // value
};
}  // namespace HostEvent

/// Flags of TVanticPlug::AccessParam.
namespace ParamAccess {
enum : std::int32_t {
  Set = 1,
  Get = 2,
  ShowHint = 4,
  UpdateEditor = 16,
  FullScale = 32,  // the value is an integer from 0 to FullScaleValue that stands for 0 to 1
};
inline constexpr std::int32_t FullScaleValue = 1 << 30;
inline constexpr std::int32_t NarrowScaleValue = 65536;
}  // namespace ParamAccess

/// Sections of TVanticPlug::GetItemName.
namespace ItemName {
enum : std::int32_t {
  Param = 0,
  ParamValue = 1,
  Note = 2,
  HostText4 = 4,
  HostText5 = 5,
  Program = 6,
  OutputController = 7,
  VoiceOutput = 9,
};
}  // namespace ItemName

/// Events of HostVoiceEvent and OutputVoiceEvent. Floats are passed as their bits.
namespace VoiceQuery {
enum : std::int64_t {
  Length = 1,
  Color = 2,
  Velocity = 3,
  ReleaseVelocity = 4,
  ReleaseTime = 5,
  Info = 7,  // value: TVoiceInfo*
};
}  // namespace VoiceQuery

/// Requests for TVanticPlugHost::HandleMessage. The comments describe index and value, separated by a comma, and the
/// result. The host defines the requests that are named after their number; relays pass them on unchanged.
namespace HostRequest {
enum : std::int64_t {
  ParamMenuCommand = 0,  // parameter, item
  EditorResized = 2,     // no arguments
  PluginChanged = 3,     // 0, PluginChange
  Request4 = 4,
  WantsNotes = 5,  // 0, 0 or 1
  Request6 = 6,
  Request7 = 7,            // index, text; returns a string
  ParamNamesChanged = 8,   // first, last parameter
  ProgramCount = 9,        // 0, count
  SetDisplayName = 10,     // 0, text
  IdleMode = 13,           // 0, IdleWhen
  AbsoluteFileName = 14,   // 0, text; returns a string
  BrowsePlugins = 15,      // 1 effects, 2 generators; plus 4 for the whole list
  Request16 = 16,          // index, value
  Request17 = 17,          // index, value
  ParamMenuEntry = 18,     // parameter, item; returns TParamMenuEntry*
  MessageBox = 19,         // text, flags; returns the button
  NoteOn = 20,             // note word, velocity
  NoteOff = 21,            // note word, release velocity
  ShowHint = 22,           // 0, text
  Request23 = 23,          // no arguments
  Request24 = 24,          // returns 0
  OutputControllers = 25,  // first, count
  ParamCountChanged = 27,  // no arguments
  StoredFileName = 28,     // 0, text; returns a string
  GetFolder = 29,          // HostFolder, value; returns a string
  LatencyChanged = 30,     // 0, samples
  OpenContentPage = 31,    // 0, text or 0
  Request32 = 32,          // flag, text
  ThreadingAllowed = 33,   // 0, 0 or 1
  Request34 = 34,
  SetInfoText = 35,        // 0, text
  HostTime = 36,           // selector, THostTime* or double*
  HostTime2 = 37,          // selector, value
  HostRange = 38,          // index, int64[2]; returns non-zero if filled
  Request40 = 40,          // no arguments
  Sysex = 41,              // port, data
  Request42 = 42,          // index, text
  Request43 = 43,          // 0, text
  ShowInBrowser = 44,      // kind, text
  PluginMessage = 45,      // 0, text
  GetWindow = 46,          // returns a window handle
  GetDataFolder = 47,      // returns a string
  ModulesChanged = 48,     // no arguments
  Request49 = 49,          // 0, text
  CountIO = 50,            // 0 inputs, 1 outputs; returns a count
  InputName = 51,          // host input, TBusName*; returns non-zero if it exists
  OutputName = 52,         // host output, TBusName*; returns non-zero if it exists
  ShowPluginEditor = 53,   // 0, value
  ParamsAreFloat = 54,     // first, last parameter
  SettingsVisible = 55,    // 0, flag
  NoteEvent = 56,          // note word, velocity, below 1 for a release
  ShowPluginPicker = 57,   // 0, 1 effects, 0 generators, -2 both; the choice arrives with CreateModule
  TimerValue = 58,         // returns a value of the shared timer
  Request59 = 59,          // no arguments
  Request60 = 60,          // index, value
  Request61 = 61,          // index; returns a string
  FileDraggedOut = 63,     // a file that the user dragged out was dropped, and is about to be written
  Request64 = 64,          // no arguments
  ForwardKey = 65,         // key * 65536 + shift state, value; returns non-zero if used
  Request66 = 66,          // index, value
  KeystrokePriority = 67,  // 0, flag
  GetFolderWide = 68,      // index; returns a UTF-16 string
  PluginMenuLayout = 69,   // returns a PluginMenuLayout
  Request70 = 70,          // index, text
  PathManager = 71,        // returns the path manager
  RegisterInput = 72,      // host input, 0 or 1
  RegisterOutput = 73,     // host output, 0 or 1
  ShowParamMenu = 75,      // parameter
  Request83 = 83,          // index, value
  Request84 = 84,          // index, value
  ReportException = 85,    // text, text
  Translator = 86,         // returns the translator
  EditorWindow = 89,       // window, 0 or 1
  ModulesChanging = 91,    // no arguments
  GetText92 = 92,          // 0, buffer of 512 bytes
  GuardServices = 1000,    // returns GuardServices*, or 0 if the host has none
  StateFailed = 1001,      // sent while saving or loading the state; the host must keep the last good one
};
}  // namespace HostRequest

/// Follows the name of the sender at the start of a HostRequest::PluginMessage.
inline constexpr char SenderEnd[] = " says: ";

/// Values of HostRequest::PluginChanged that a hosted plug-in sends.
namespace PluginChange {
enum : std::int64_t { ParamCount = 0, Display = 6, OutputControllers = 7, VoiceOutputs = 9 };
}

/// Folder indexes of HostRequest::GetFolder.
namespace HostFolder {
enum : std::int64_t { Main = 0, Data = 1, User = 2, Plugin = 3, Generator = 4, Effect = 5, PluginDatabase = 6 };
}

/// How menus of plug-ins show the folders of the database. Any other value counts as Titles.
enum class PluginMenuLayout : std::int64_t { Titles = 0, SubMenus = 1, Flat = 2 };

/// Values of HostRequest::IdleMode. With any other value, IdleTick is never called.
namespace IdleWhen {
enum : std::int64_t { EditorOpen = 1, Always = 2 };
}

/// Flags of HostRequest::MessageBox, and the buttons that it returns. In the last two, "Yes" overwrites the user's
/// work, so their default button is the last one.
namespace MessageStyle {
enum : std::int64_t { Error = 16, Question = 36, Warning = 48, Replace = 0x134, ReplaceOrCancel = 0x233 };
inline constexpr std::int64_t YesButton = 6, NoButton = 7;
constexpr bool IsQuestion(std::int64_t style) {
  return style == Question || style == Replace || style == ReplaceOrCancel;
}
}  // namespace MessageStyle

/// Both HandleMessage functions pass records and strings as addresses.
inline std::int64_t AddressOf(const void* data) { return reinterpret_cast<std::int64_t>(data); }

/// A plug-in, as its host uses it.
class TVanticPlug {
 public:
  std::int64_t HostTag = 0;         // the `tag` argument of the host's functions
  const TPlugInfo* Info = nullptr;  // never nullptr once the plug-in has been created
  void* EditorHandle = nullptr;     // native view of the editor, nullptr while there is none
  std::uint8_t Reserved[132] = {};

  // Called on the main thread, unless stated otherwise.

  /// Deletes the plug-in. The host may then unload its library.
  virtual void DestroySelf() = 0;
  /// Handles a PlugMessage. SongPosition and SkippedFrames may arrive on the audio thread.
  virtual std::int64_t HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) = 0;
  /// Called regularly, as requested with HostRequest::IdleMode.
  virtual void IdleTick() = 0;
  /// save: non-zero writes the state to the stream, 0 reads it. Some hosts call this on a thread of their own.
  virtual void SaveOrLoadState(IHostStream* stream, std::int32_t save) = 0;
  /// Writes a text to the buffer. section: an ItemName. value: the parameter value, only for ItemName::ParamValue.
  virtual std::int64_t GetItemName(std::int32_t section, std::int32_t index, std::int32_t value, char* buffer) = 0;

  // Called on the main thread and on the audio thread.

  /// Handles a HostEvent.
  virtual std::int32_t HandleHostEvent(std::int32_t event, std::int32_t value, std::int32_t third) = 0;
  /// Sets or reads a parameter. flags: ParamAccess. FullScale alone only converts the value to the parameter's range.
  virtual std::int32_t AccessParam(std::int32_t index, std::int32_t value, std::int32_t flags) = 0;

  // Called under the lock of TVanticPlugHost::LockProcessing, usually on the audio thread.

  /// Process a block of stereo frames. PlugFlag::Generator decides which of the two functions is called.
  virtual void RenderEffect(const float* source, float* destination, std::int32_t frames) = 0;
  virtual void RenderGenerator(float* destination, std::int32_t& frames) = 0;
  /// Starts a note. The host updates `params` until the note has ended. Returns the plug-in's handle for the voice, or
  /// -1 if the plug-in does not play it.
  virtual std::int64_t StartVoice(TVoiceParams* params, std::int64_t hostVoice) = 0;
  /// Called when the key is up and no pedal holds the note. The plug-in calls DeleteVoice once the note is silent.
  virtual void ReleaseVoice(std::int64_t handle) = 0;
  /// Ends a note immediately. The plug-in does not call DeleteVoice for it.
  virtual void KillVoice(std::int64_t handle) = 0;
  virtual std::int64_t VoiceSlot25(std::int64_t handle, std::int64_t event, std::int64_t value, std::int64_t flags) = 0;
  virtual std::int64_t PlugSlot26(std::int64_t a, std::int64_t b, std::int64_t c) = 0;
  /// Called on sequencer ticks, for plug-ins with PlugFlag::WantsTicks.
  virtual void OnTick() = 0;
  virtual void PlugSlot28() = 0;
  /// Plug-ins request these messages with HostRequest::WantsNotes.
  virtual void ReceiveMIDI(const TMidiMessage* message) = 0;
  virtual void PlugSlot30(std::int64_t value) = 0;
  /// Returns a property of a note that the plug-in has started with CreateOutputVoice. event: a VoiceQuery.
  /// May be called on any thread, and without the lock.
  virtual std::int64_t OutputVoiceEvent(std::int64_t handle, std::int64_t event, std::int64_t value,
                                        std::int64_t flags) = 0;
  /// Called when the host has ended such a note, because no other plug-in plays it any more.
  virtual void KillOutputVoice(std::int64_t handle) = 0;

 protected:
  ~TVanticPlug() = default;
};

/// The host, as a plug-in uses it. May be called on any thread, unless stated otherwise.
/// tag: the plug-in's HostTag. voice: the `hostVoice` of StartVoice, or the result of CreateOutputVoice.
class TVanticPlugHost {
 public:
  std::uint32_t Version = 0;  // read by plug-ins directly

  /// Handles a HostRequest. A returned string is valid until the same thread makes its next request.
  virtual std::int64_t HandleMessage(std::int64_t tag, std::int64_t request, std::int64_t index,
                                     std::int64_t value) = 0;
  /// Reports that the plug-in has changed a parameter, for example in its editor. value: in the parameter's range.
  virtual void NotifyParamChanged(std::int64_t tag, std::int32_t index, std::int32_t value) = 0;
  /// Shows a text in the host's hint bar.
  virtual void ShowHint(std::int64_t tag, const char* text) = 0;
  /// Converts pan and volume to the levels of both channels. pan: -64 to 64.
  virtual void PanVolumeToLevelsInt(std::int32_t pan, float volume, float* left, float* right) = 0;
  /// Releases a note as if its key had been released.
  virtual void ReleaseVoice(std::int64_t voice) = 0;
  /// Reports that a note has ended. If `flags` is not 0, the host calls KillVoice for it.
  virtual void DeleteVoice(std::int64_t voice, std::int64_t flags) = 0;
  /// Returns a property of a note. event: a VoiceQuery.
  virtual std::int64_t HostVoiceEvent(std::int64_t voice, std::int64_t event, std::int64_t value,
                                      std::int64_t flags) = 0;
  /// Take and release the recursive lock under which the plug-in processes blocks, notes and MIDI messages.
  virtual void LockProcessing() = 0;
  virtual void UnlockProcessing() = 0;
  /// message: the bytes of a TMidiMessage, with Status in the lowest byte.
  virtual void SendMIDIOut(std::int64_t tag, std::uint32_t message) = 0;
  virtual void HostCall23(std::int64_t tag, std::uint32_t message) = 0;
  /// Add a signal to a stereo buffer while the levels move towards their targets. The current levels are updated.
  virtual void AddMonoToStereoRamped(const float* source, float* destination, std::int32_t frames, float targetLeft,
                                     float targetRight, float* currentLeft, float* currentRight) = 0;
  virtual void AddStereoRamped(const float* source, float* destination, std::int32_t frames, float targetLeft,
                               float targetRight, float* currentLeft, float* currentRight) = 0;
  /// Lets the user edit a text in a buffer of 261 bytes. The low byte of the result is non-zero if the user accepted.
  virtual std::int64_t PromptText(std::int64_t tag, char* text, std::int64_t value, std::int64_t flags) = 0;
  virtual std::int64_t HostCall27(std::int64_t index, std::int64_t value) = 0;
  virtual std::int64_t HostCall28(std::int64_t index, std::int64_t value) = 0;
  /// Return the song position in the host's own unit.
  virtual std::int64_t GetSongTimeInt() = 0;
  virtual double GetSongTime(std::int64_t value) = 0;
  virtual std::int64_t HostCall31(std::int64_t value) = 0;
  /// Sends the value of an output controller: 0 to FullScaleValue, or to NarrowScaleValue without WideScale.
  virtual void SendParamValueOut(std::int64_t tag, std::int32_t index, std::int32_t value) = 0;
  virtual float* HostCall33(std::int32_t index) = 0;
  virtual void HostCall34() = 0;
  virtual void HostCall35() = 0;
  /// record: 108 bytes, filled by the host.
  virtual std::int64_t HostCall36(std::int64_t buffer, void* record) = 0;
  /// Shapes `count` samples of the destination with one of the host's tables. The first curve is 1.
  virtual void RenderFromWaveTable(std::int32_t group, std::int32_t curve, float* destination, std::int32_t count,
                                   float a, float b, float c) = 0;
  /// Return the buffer of an output while a block is being processed, otherwise nullptr.
  virtual float* GetOutputBufferPtr(std::int32_t index) = 0;
  virtual float* GetOutputBufferPtrEx(std::int64_t tag, std::int32_t index) = 0;
  /// Lets the user edit a name and a color. Returns non-zero if the user accepted. Main thread only.
  /// name: receives at most 255 bytes. color: 0xFFFFFFFF if there is no color to edit.
  virtual std::int32_t ShowRenameDialog(std::int32_t x, std::int32_t y, const char* caption, char* name,
                                        std::uint32_t* color) = 0;
  virtual void HostCall41() = 0;
  virtual void HostCall42() = 0;
  /// record: 552 bytes, filled by the host.
  virtual std::int64_t HostCall43(std::int64_t index, std::int64_t value, void* record) = 0;
  /// Converts pan and volume to the levels of both channels. pan: -1 to 1.
  virtual void PanVolumeToLevels(float pan, float volume, float* left, float* right) = 0;
  /// Take and release the lock under which the host starts and ends notes.
  virtual void LockVoices(std::int64_t tag) = 0;
  virtual void UnlockVoices(std::int64_t tag) = 0;
  /// Take and release a lock that all plug-ins share.
  virtual std::int64_t LockStatic(std::int64_t value) = 0;
  virtual std::int64_t UnlockStatic(std::int64_t value) = 0;
  /// Get the buffer of an input or output while a block is being processed.
  /// In record->Flags, 0 requests the buffer, and 1 reports an output as filled.
  virtual void GetInputBufferInfo(std::int64_t tag, std::int32_t index, TBufferInfo* record) = 0;
  virtual void GetOutputBufferInfo(std::int64_t tag, std::int32_t index, TBufferInfo* record) = 0;
  /// Starts a note at a voice output. The plug-in updates `params` until the note has ended. Returns the host's handle
  /// for the voice, or -1 if the output is not connected. plugVoice: the plug-in's handle.
  virtual std::int64_t CreateOutputVoice(TVoiceParams* params, std::int32_t output, std::int64_t plugVoice) = 0;
  /// Releases the key of a note that was started with CreateOutputVoice.
  virtual void SendOutputNoteOff(std::int64_t voice) = 0;
  /// Ends such a note, after releasing its key if necessary.
  virtual void ReleaseOutputVoice(std::int64_t voice) = 0;
  virtual std::int64_t HostCall54() = 0;
  /// buffer: 256 bytes that contain a string, which the host changes. Returns non-zero on success.
  virtual std::int64_t HostCall55(std::int64_t code, std::int64_t index, const char* text, char* buffer, std::int64_t a,
                                  std::int64_t b, std::int64_t c, std::int64_t d, std::int64_t e) = 0;
  /// Between these calls, which may be nested, the host starts no blocks of the plug-in.
  virtual void SuspendProcessing() = 0;
  virtual void ResumeProcessing() = 0;

 protected:
  ~TVanticPlugHost() = default;
};

/// The two exports of every native plug-in library. A host with windows calls SetExternalAppHandle first, with its
/// application object.
using CreatePlugInstanceFunction = TVanticPlug*(TVanticPlugHost* host, std::int64_t tag);
using SetExternalAppHandleFunction = void(void* application);
inline constexpr char CreatePlugInstanceName[] = "CreatePlugInstance";
inline constexpr char SetExternalAppHandleName[] = "SetExternalAppHandle";

}  // namespace meshlo
