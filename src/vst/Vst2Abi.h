/*
 * Declares the structures, function types and numbers that a VST 2 host and its plug-ins must
 * agree on in memory. The host passes its callback to the plug-in's entry point and receives an
 * AEffect. From then on, it calls the plug-in through the function pointers in that structure,
 * mostly through the dispatcher with an opcode, and the plug-in calls back with opcodes of its
 * own. Member order, types and values are therefore fixed, and the assertions stop the build if
 * the size of a checked structure changes.
 */
#pragma once

#include <cstddef>
#include <cstdint>

// The binary interface of VST 2.4 on 64-bit systems, under its published names.

namespace meshlo::vst2 {

struct AEffect;

using HostCallback = std::intptr_t (*)(AEffect* effect, std::int32_t opcode, std::int32_t index, std::intptr_t value,
                                       void* ptr, float opt);
using EntryPoint = AEffect* (*)(HostCallback host);

struct AEffect {
  // Four bytes of padding follow, because the pointer after it is aligned to 8. The same happens
  // after flags, which puts resvd1 at 64 instead of 60.
  std::int32_t magic;
  // The opcode decides which of the other arguments are used, and what they and the result mean.
  std::intptr_t (*dispatcher)(AEffect*, std::int32_t opcode, std::int32_t index, std::intptr_t value, void* ptr,
                              float opt);
  // Adds to the contents of the outputs, whereas processReplacing overwrites them.
  void (*process)(AEffect*, float** inputs, float** outputs, std::int32_t frames);
  void (*setParameter)(AEffect*, std::int32_t index, float value);
  float (*getParameter)(AEffect*, std::int32_t index);
  std::int32_t numPrograms;
  std::int32_t numParams;
  std::int32_t numInputs;
  std::int32_t numOutputs;
  std::int32_t flags;
  // The host can keep a pointer to its own object here, to find it again when its callback
  // receives only the AEffect.
  std::intptr_t resvd1;  // free for the host
  std::intptr_t resvd2;
  std::int32_t initialDelay;
  std::int32_t realQualities;
  std::int32_t offQualities;
  float ioRatio;
  void* object;
  void* user;
  std::int32_t uniqueID;
  std::int32_t version;
  void (*processReplacing)(AEffect*, float** inputs, float** outputs, std::int32_t frames);
  void (*processDoubleReplacing)(AEffect*, double** inputs, double** outputs, std::int32_t frames);
  char future[56];
};
static_assert(sizeof(AEffect) == 192 && offsetof(AEffect, resvd1) == 64 && offsetof(AEffect, uniqueID) == 112);

constexpr std::int32_t kEffectMagic = 0x56737450;  // "VstP"

enum AEffectFlags : std::int32_t {
  effFlagsHasEditor = 1,
  effFlagsCanReplacing = 16,
  effFlagsProgramChunks = 32,
  effFlagsIsSynth = 256,
};

// Calls from the host to the plug-in. The values are written out because the numbering has gaps,
// such as 9 after effGetParamName.
enum AEffectOpcode : std::int32_t {
  effOpen = 0,
  effClose = 1,
  effSetProgram = 2,
  effGetProgram = 3,
  effSetProgramName = 4,
  effGetProgramName = 5,
  effGetParamLabel = 6,
  effGetParamDisplay = 7,
  effGetParamName = 8,
  effSetSampleRate = 10,
  effSetBlockSize = 11,
  effMainsChanged = 12,
  effEditGetRect = 13,
  effEditOpen = 14,
  effEditClose = 15,
  effEditIdle = 19,
  effGetChunk = 23,
  effSetChunk = 24,
  effProcessEvents = 25,
  effGetProgramNameIndexed = 29,
  effGetInputProperties = 33,
  effGetOutputProperties = 34,
  effGetPlugCategory = 35,
  effGetEffectName = 45,
  effGetVendorString = 47,
  effVendorSpecific = 50,
  effCanDo = 51,
  effIdle = 53,
  effSetViewPosition = 55,
  effGetVstVersion = 58,
  effEditKeyDown = 59,
  effEditKeyUp = 60,
  effSetEditKnobMode = 61,
  effGetMidiKeyName = 66,
  effBeginSetProgram = 67,
  effEndSetProgram = 68,
  effShellGetNextPlugin = 70,
  effSetHostTempo = 0x10000,  // unpublished; passes the tempo to plug-ins by the maker of the host
};

// Calls from the plug-in to the host. They are numbered independently of AEffectOpcode: 2 is
// audioMasterCurrentId here, but effSetProgram there.
enum AudioMasterOpcode : std::int32_t {
  audioMasterAutomate = 0,
  audioMasterVersion = 1,
  audioMasterCurrentId = 2,
  audioMasterIdle = 3,
  audioMasterPinConnected = 4,
  audioMasterWantMidi = 6,
  audioMasterGetTime = 7,
  audioMasterProcessEvents = 8,
  audioMasterTempoAt = 10,
  audioMasterGetNumAutomatableParameters = 11,
  audioMasterIOChanged = 13,
  audioMasterNeedIdle = 14,
  audioMasterSizeWindow = 15,
  audioMasterGetSampleRate = 16,
  audioMasterGetBlockSize = 17,
  audioMasterGetInputLatency = 18,
  audioMasterGetOutputLatency = 19,
  audioMasterWillReplaceOrAccumulate = 22,
  audioMasterGetCurrentProcessLevel = 23,
  audioMasterGetAutomationState = 24,
  audioMasterGetVendorString = 32,
  audioMasterGetProductString = 33,
  audioMasterGetVendorVersion = 34,
  audioMasterVendorSpecific = 35,
  audioMasterCanDo = 37,
  audioMasterGetLanguage = 38,
  audioMasterGetDirectory = 41,
  audioMasterUpdateDisplay = 42,
  audioMasterBeginEdit = 43,
  audioMasterEndEdit = 44,
};

// The order differs from vst3::ViewRect. An editor 400 wide and 300 high is {0, 0, 300, 400} here
// and {0, 0, 400, 300} there.
struct ERect {
  std::int16_t top, left, bottom, right;
};
static_assert(sizeof(ERect) == 8);

enum VstEventType : std::int32_t { kVstMidiType = 1, kVstSysExType = 6 };

// The first four members are the same in all event structures, so the type can be read before the
// pointer is cast to the actual structure.
struct VstEvent {
  std::int32_t type;
  std::int32_t byteSize;
  std::int32_t deltaFrames;
  std::int32_t flags;
  char data[16];
};

/// Declared with two pointers, but contains numEvents.
struct VstEvents {
  // More than two events need a larger allocation than sizeof(VstEvents). Five events take 16 + 5
  // * 8 = 56 bytes.
  std::int32_t numEvents;
  std::intptr_t reserved;
  VstEvent* events[2];
};
static_assert(sizeof(VstEvents) == 32 && offsetof(VstEvents, events) == 16);

constexpr std::int32_t kVstMidiEventIsRealtime = 1;

struct VstMidiEvent {
  std::int32_t type;
  std::int32_t byteSize;
  std::int32_t deltaFrames;
  std::int32_t flags;
  std::int32_t noteLength;
  std::int32_t noteOffset;
  std::uint8_t midiData[4];
  std::int8_t detune;
  std::uint8_t noteOffVelocity;
  std::uint8_t reserved1;
  std::uint8_t reserved2;
};
static_assert(sizeof(VstMidiEvent) == 32);

// With 48 bytes, this is larger than a VstEvent, so it does not fit into an array of those.
// VstEvents holds pointers for this reason.
struct VstMidiSysexEvent {
  std::int32_t type;
  std::int32_t byteSize;
  std::int32_t deltaFrames;
  std::int32_t flags;
  std::int32_t dumpBytes;
  std::intptr_t resvd1;
  // Only the pointer is part of the event. The dump must stay allocated as long as the receiver
  // may read it.
  char* sysexDump;
  std::intptr_t resvd2;
};
static_assert(sizeof(VstMidiSysexEvent) == 48);

// The low bits describe the transport and the automation. From 0x100 on, each bit tells that a
// member of VstTimeInfo is filled in, and a plug-in should ignore members whose bit is missing.
enum VstTimeInfoFlags : std::int32_t {
  kVstTransportChanged = 1,
  kVstTransportPlaying = 2,
  kVstTransportCycleActive = 4,
  kVstAutomationWriting = 64,
  kVstAutomationReading = 128,
  kVstNanosValid = 0x100,
  kVstPpqPosValid = 0x200,
  kVstTempoValid = 0x400,
  kVstBarsValid = 0x800,
  kVstCyclePosValid = 0x1000,
  kVstTimeSigValid = 0x2000,
  kVstSmpteValid = 0x4000,
  kVstClockValid = 0x8000,
};

struct VstTimeInfo {
  double samplePos;
  double sampleRate;
  double nanoSeconds;
  double ppqPos;
  double tempo;
  double barStartPos;
  double cycleStartPos;
  double cycleEndPos;
  std::int32_t timeSigNumerator;
  std::int32_t timeSigDenominator;
  std::int32_t smpteOffset;
  std::int32_t smpteFrameRate;
  std::int32_t samplesToNextClock;
  // Playing with a valid tempo and time signature is 2 + 0x400 + 0x2000 = 0x2402.
  std::int32_t flags;
};
static_assert(sizeof(VstTimeInfo) == 88);

enum VstPinPropertiesFlags : std::int32_t { kVstPinIsActive = 1, kVstPinIsStereo = 2 };
enum VstSpeakerArrangementType : std::int32_t {
  kSpeakerArrUserDefined = -2,
  kSpeakerArrMono = 0,
  kSpeakerArrStereo = 1
};

struct VstPinProperties {
  char label[64];
  std::int32_t flags;
  std::int32_t arrangementType;
  char shortLabel[8];
  char future[48];
};
static_assert(sizeof(VstPinProperties) == 128);

struct MidiKeyName {
  std::int32_t thisProgramIndex;
  std::int32_t thisKeyNumber;
  char keyName[64];
  std::int32_t reserved;
  std::int32_t flags;
};
static_assert(sizeof(MidiKeyName) == 80);

// Numbered from 0 without gaps, so a new entry in the middle would shift the later ones.
// kPlugCategShell is 10.
enum VstPlugCategory : std::int32_t {
  kPlugCategUnknown,
  kPlugCategEffect,
  kPlugCategSynth,
  kPlugCategAnalysis,
  kPlugCategMastering,
  kPlugCategSpacializer,
  kPlugCategRoomFx,
  kPlugSurroundFx,
  kPlugCategRestoration,
  kPlugCategOfflineProcess,
  kPlugCategShell,
  kPlugCategGenerator,
};

enum VstProcessLevels : std::int32_t { kVstProcessLevelUnknown = 0, kVstProcessLevelOffline = 4 };
// A single answer to audioMasterGetAutomationState, not a combination of the automation bits in
// VstTimeInfoFlags.
constexpr std::int32_t kVstAutomationReadWrite = 4;
constexpr std::int32_t kVstLangEnglish = 1;
constexpr std::int32_t kLinearMode = 2;  // effSetEditKnobMode

// Bits that are combined in VstKeyCode::modifier. Shift with Control is 9.
enum VstModifierKey : std::int32_t { MODIFIER_SHIFT = 1, MODIFIER_ALTERNATE = 2, MODIFIER_CONTROL = 8 };

/// VKEY_BACK is 1 and the others follow in this order.
enum VstVirtualKey : std::uint8_t {
  VKEY_BACK = 1,
  VKEY_TAB,
  VKEY_CLEAR,
  VKEY_RETURN,
  VKEY_PAUSE,
  VKEY_ESCAPE,
  VKEY_SPACE,
  VKEY_NEXT,
  VKEY_END,
  VKEY_HOME,
  VKEY_LEFT,
  VKEY_UP,
  VKEY_RIGHT,
  VKEY_DOWN,
  VKEY_PAGEUP,
  VKEY_PAGEDOWN,
  VKEY_SELECT,
  VKEY_PRINT,
  VKEY_ENTER,
  VKEY_SNAPSHOT,
  VKEY_INSERT,
  VKEY_DELETE,
  VKEY_HELP,
  VKEY_NUMPAD0,
  VKEY_NUMPAD1,
  VKEY_NUMPAD2,
  VKEY_NUMPAD3,
  VKEY_NUMPAD4,
  VKEY_NUMPAD5,
  VKEY_NUMPAD6,
  VKEY_NUMPAD7,
  VKEY_NUMPAD8,
  VKEY_NUMPAD9,
  VKEY_MULTIPLY,
  VKEY_ADD,
  VKEY_SEPARATOR,
  VKEY_SUBTRACT,
  VKEY_DECIMAL,
  VKEY_DIVIDE,
  VKEY_F1,
  VKEY_F2,
  VKEY_F3,
  VKEY_F4,
  VKEY_F5,
  VKEY_F6,
  VKEY_F7,
  VKEY_F8,
  VKEY_F9,
  VKEY_F10,
  VKEY_F11,
  VKEY_F12,
  VKEY_NUMLOCK,
  VKEY_SCROLL,
  VKEY_SHIFT,
  VKEY_CONTROL,
  VKEY_ALT,
  VKEY_EQUALS,
};
// Checks one key in the middle and the last one, so that an omitted or additional key in the list
// stops the build.
static_assert(VKEY_F5 == 44 && VKEY_EQUALS == 57);

struct VstKeyCode {
  std::int32_t character;
  std::uint8_t virt;
  std::uint8_t modifier;
};

}  // namespace meshlo::vst2
