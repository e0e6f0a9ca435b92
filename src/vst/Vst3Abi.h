/*
 * Declares the structures, numbers and interfaces through which a VST 3 host and its plug-ins call
 * each other. The host obtains a factory, creates a component from it, and asks that for its other
 * interfaces by identifier. Audio, events and parameter changes then travel in a ProcessData for
 * each block, while edits from the plug-in's window come back through IComponentHandler. Both
 * sides are compiled separately, so the order of members and functions is part of the contract: a
 * function inserted or moved here still compiles, but calls the wrong entry of the plug-in's
 * table.
 */
#pragma once

#include <cstddef>
#include <cstdint>

#include "vst/Fuid.h"

// The binary interface of VST 3 on 64-bit Linux, under its published names. Interfaces have no virtual destructor, and
// their functions are declared in table order.

namespace meshlo::vst3 {

using tresult = std::int32_t;
using TBool = std::uint8_t;
using TChar = char16_t;
using String128 = TChar[128];
using ParamID = std::uint32_t;
using ParamValue = double;
// The largest ParamID, which stands for no parameter. Identifiers are not indices:
// getParameterInfo takes an index and returns the identifier that the other functions expect.
constexpr ParamID kNoParamId = 0xFFFFFFFF;
using SpeakerArrangement = std::uint64_t;

// Success is 0, so a result must be compared with kResultOk. Used as a condition, it would be true
// for kResultFalse and for errors. This also holds for functions that answer a question, such as
// canResize.
enum Result : tresult {
  kNoInterface = -1,
  kResultOk = 0,
  kResultFalse = 1,
  kInvalidArgument = 2,
  kNotImplemented = 3,
  kInternalError = 4,
  kNotInitialized = 5,
};

enum MediaTypes : std::int32_t { kAudio, kEvent };
enum BusDirections : std::int32_t { kInput, kOutput };
enum SymbolicSampleSizes : std::int32_t { kSample32, kSample64 };
// Offline is 2 here, but 4 in the process levels of VST 2, so the numbers cannot be passed from
// one format to the other.
enum ProcessModes : std::int32_t { kRealtime, kPrefetch, kOffline };
enum BusFlags : std::uint32_t { kDefaultActive = 1 };
// A set of bits with one per speaker, so the number of bits is the number of channels. kStereo is
// 1 + 2 for left and right, and kMono is a single bit of its own rather than the left speaker.
enum Speakers : SpeakerArrangement { kMono = 0x80000, kStereo = 3 };
enum SeekMode : std::int32_t { kIBSeekSet, kIBSeekCur, kIBSeekEnd };

enum ParameterFlags : std::int32_t {
  kCanAutomate = 1,
  kIsReadOnly = 2,
  kIsHidden = 0x10,
  kIsProgramChange = 0x8000,
  kIsBypass = 0x10000
};

// Bits that restartComponent receives together. A plug-in whose latency and parameter titles
// changed sends 8 + 16 = 24.
enum RestartFlags : std::int32_t {
  kReloadComponent = 1,
  kIoChanged = 2,
  kParamValuesChanged = 4,
  kLatencyChanged = 8,
  kParamTitlesChanged = 16,
  kMidiCCAssignmentChanged = 32,
};

// The bits that also exist in VST 2 have the same values there, for example 0x400 for the tempo
// and 0x8000 for the clock. kContTimeValid has no counterpart in VstTimeInfoFlags.
enum StatesAndFlags : std::uint32_t {
  kPlaying = 0x2,
  kCycleActive = 0x4,
  kSystemTimeValid = 0x100,
  kProjectTimeMusicValid = 0x200,
  kTempoValid = 0x400,
  kBarPositionValid = 0x800,
  kCycleValid = 0x1000,
  kTimeSigValid = 0x2000,
  kClockValid = 0x8000,
  kContTimeValid = 0x20000,
};

// The type selects the member of the union in Event. There is no type for incoming controllers,
// because they reach the plug-in as parameter changes, which IMidiMapping assigns.
enum EventTypes : std::uint16_t { kNoteOnEvent = 0, kNoteOffEvent = 1, kDataEvent = 2, kLegacyMIDICCOutEvent = 65535 };
constexpr std::uint16_t kIsLive = 1;
constexpr std::uint32_t kMidiSysEx = 0;
/// Numbers that follow those of the MIDI controllers. The last two occur only in LegacyMIDICCOutEvent.
enum ControllerNumbers : std::int16_t {
  // MIDI controllers end at 127, so the additional numbers start directly after them.
  kAfterTouch = 128,
  kPitchBend = 129,
  kCtrlProgramChange = 130,
  kCtrlPolyPressure = 131
};

struct PFactoryInfo {
  char vendor[64];
  char url[256];
  char email[128];
  std::int32_t flags;
};
static_assert(sizeof(PFactoryInfo) == 452);

struct PClassInfo {
  std::uint8_t cid[16];
  std::int32_t cardinality;
  char category[32];
  char name[64];
};
static_assert(sizeof(PClassInfo) == 116);

// Starts with the members of PClassInfo in the same order, so the first 116 bytes are the same in
// both.
struct PClassInfo2 {
  std::uint8_t cid[16];
  std::int32_t cardinality;
  char category[32];
  char name[64];
  std::uint32_t classFlags;
  char subCategories[128];
  char vendor[64];
  char version[64];
  char sdkVersion[64];
};
static_assert(sizeof(PClassInfo2) == 440);

// Only the name, vendor and versions are UTF-16. The category and subcategories remain char, which
// puts vendor at 16 + 4 + 32 + 128 + 4 + 128 = 312.
struct PClassInfoW {
  std::uint8_t cid[16];
  std::int32_t cardinality;
  char category[32];
  TChar name[64];
  std::uint32_t classFlags;
  char subCategories[128];
  TChar vendor[64];
  TChar version[64];
  TChar sdkVersion[64];
};
static_assert(sizeof(PClassInfoW) == 696 && offsetof(PClassInfoW, vendor) == 312);

struct BusInfo {
  std::int32_t mediaType;
  std::int32_t direction;
  std::int32_t channelCount;
  // A String128 takes 256 bytes, and the terminating zero is one of its 128 characters.
  String128 name;
  std::int32_t busType;
  std::uint32_t flags;
};
static_assert(sizeof(BusInfo) == 276);

struct RoutingInfo {
  std::int32_t mediaType, busIndex, channel;
};

// Four bytes of padding precede sampleRate. The host passes this to setupProcessing while the
// component is inactive, and later blocks may not exceed maxSamplesPerBlock.
struct ProcessSetup {
  std::int32_t processMode;
  std::int32_t symbolicSampleSize;
  std::int32_t maxSamplesPerBlock;
  double sampleRate;
};
static_assert(sizeof(ProcessSetup) == 24);

struct AudioBusBuffers {
  std::int32_t numChannels;
  // One bit per channel, starting with the lowest. If both channels of a stereo bus are silent,
  // this is 3.
  std::uint64_t silenceFlags;
  // One pointer per channel. The samples are floats, which corresponds to kSample32.
  float* const* channelBuffers32;
};
static_assert(sizeof(AudioBusBuffers) == 24);

struct ParameterInfo {
  ParamID id;
  String128 title;
  String128 shortTitle;
  String128 units;
  // The number of steps between values, not of values. 0 means continuous and 1 is a switch. With
  // 3 steps, the four normalized values are 0, 1/3, 2/3 and 1.
  std::int32_t stepCount;
  ParamValue defaultNormalizedValue;
  std::int32_t unitId;
  std::int32_t flags;
};
static_assert(sizeof(ParameterInfo) == 792);

struct NoteOnEvent {
  std::int16_t channel, pitch;
  float tuning, velocity;
  std::int32_t length, noteId;
};
// The members are not in the order of NoteOnEvent: the tuning comes last here, so the two cannot
// be read through each other.
struct NoteOffEvent {
  std::int16_t channel, pitch;
  float velocity;
  std::int32_t noteId;
  float tuning;
};
struct DataEvent {
  std::uint32_t size, type;
  // The event contains only the pointer, so the bytes must stay valid while the receiver reads the
  // event.
  const std::uint8_t* bytes;
};
struct LegacyMIDICCOutEvent {
  std::uint8_t controlNumber;
  // value2 is used only for pitch bend and polyphonic pressure, which need a second data byte.
  std::int8_t channel, value, value2;
};

// type must be set together with the matching member of the union, because the receiver has no
// other way to know which one is valid.
struct Event {
  std::int32_t busIndex;
  std::int32_t sampleOffset;
  double ppqPosition;
  std::uint16_t flags;
  std::uint16_t type;
  union {
    NoteOnEvent noteOn;
    NoteOffEvent noteOff;
    DataEvent data;
    LegacyMIDICCOutEvent midiCCOut;
    // Keeps the union at 24 bytes with an alignment of 8, whatever the other members need.
    // NoteOnEvent takes only 20. With the union at offset 24, an event has 48 bytes.
    std::uint64_t largest[3];
  };
};
static_assert(sizeof(Event) == 48 && offsetof(Event, noteOn) == 24);

struct ProcessContext {
  // A combination of StatesAndFlags. The sample rate and projectTimeSamples are always valid, and
  // the other times only if their bit is set.
  std::uint32_t state;
  double sampleRate;
  std::int64_t projectTimeSamples;
  std::int64_t systemTime;
  std::int64_t continousTimeSamples;
  double projectTimeMusic;
  // The start of the current bar in quarter notes, not a bar number. In 4/4, it is 8 throughout
  // the third bar.
  double barPositionMusic;
  double cycleStartMusic;
  double cycleEndMusic;
  double tempo;
  std::int32_t timeSigNumerator;
  std::int32_t timeSigDenominator;
  std::uint8_t chord[4];
  std::int32_t smpteOffsetSubframes;
  std::uint32_t frameRate[2];
  std::int32_t samplesToNextClock;
};
static_assert(sizeof(ProcessContext) == 112 && offsetof(ProcessContext, samplesToNextClock) == 104);

// Units form a tree. The root has the identifier 0, and -1 as parentUnitId or programListId means
// that there is none.
struct UnitInfo {
  std::int32_t id;
  std::int32_t parentUnitId;
  String128 name;
  std::int32_t programListId;
};
static_assert(sizeof(UnitInfo) == 268);

struct ProgramListInfo {
  std::int32_t id;
  String128 name;
  std::int32_t programCount;
};
static_assert(sizeof(ProgramListInfo) == 264);

struct ContextMenuItem {
  String128 name;
  std::int32_t tag;
  std::int32_t flags;
};
static_assert(sizeof(ContextMenuItem) == 264);

struct ViewRect {
  std::int32_t left, top, right, bottom;
};

struct CommandInfo {
  String128 title;
  std::int32_t flags;
};
static_assert(sizeof(CommandInfo) == 260);

/// Defines the identifier of an interface, in interface order.
#define VST3_IID(a, b, c, d) static constexpr IdBytes Iid = InterfaceId(a, b, c, d)

// All interfaces begin with these three functions, so any interface pointer can be used as an
// FUnknown. Objects are destroyed by the last release. Without a virtual destructor, they must not
// be deleted through an interface pointer.
struct FUnknown {
  VST3_IID(0x00000000, 0x00000000, 0xC0000000, 0x00000046);
  // On success, the returned pointer already carries a reference, which the caller must release.
  // iid points to 16 bytes in interface order, so it is compared with Iid and not with the bytes
  // of an FUID.
  virtual tresult queryInterface(const std::uint8_t* iid, void** obj) = 0;
  virtual std::uint32_t addRef() = 0;
  virtual std::uint32_t release() = 0;
};

struct IBStream : FUnknown {
  VST3_IID(0xC3BF6EA2, 0x30994752, 0x9B6BF990, 0x1EE33E9B);
  // May deliver fewer bytes than requested at the end of the stream. Callers may pass null for
  // numBytesRead, and likewise for numBytesWritten and the result of seek, so an implementation
  // must check before storing.
  virtual tresult read(void* buffer, std::int32_t numBytes, std::int32_t* numBytesRead) = 0;
  virtual tresult write(void* buffer, std::int32_t numBytes, std::int32_t* numBytesWritten) = 0;
  virtual tresult seek(std::int64_t pos, std::int32_t mode, std::int64_t* result) = 0;
  virtual tresult tell(std::int64_t* pos) = 0;
};

// Has no identifier of its own, so IPluginBase::Iid is the one inherited from FUnknown. Each
// initialize needs a matching terminate before the last release.
struct IPluginBase : FUnknown {
  virtual tresult initialize(FUnknown* context) = 0;
  virtual tresult terminate() = 0;
};

struct IPluginFactory : FUnknown {
  VST3_IID(0x7A4D811C, 0x52114A1F, 0xAED9D2EE, 0x0B43BF9F);
  virtual tresult getFactoryInfo(PFactoryInfo* info) = 0;
  virtual std::int32_t countClasses() = 0;
  virtual tresult getClassInfo(std::int32_t index, PClassInfo* info) = 0;
  // Takes two identifiers: cid selects the class to create and iid the interface of it to return.
  // The caller owns the reference to the new object.
  virtual tresult createInstance(const std::uint8_t* cid, const std::uint8_t* iid, void** obj) = 0;
};

// Extends the function table of IPluginFactory, whose entries are 3 to 6, by entry 7. An older
// factory has no such entry, so this interface must be requested with queryInterface and not
// obtained by a cast.
struct IPluginFactory2 : IPluginFactory {
  VST3_IID(0x0007B650, 0xF24B4C0B, 0xA464EDB9, 0xF00B2ABB);
  virtual tresult getClassInfo2(std::int32_t index, PClassInfo2* info) = 0;
};

struct IPluginFactory3 : IPluginFactory2 {
  VST3_IID(0x4555A2AB, 0xC1234E57, 0x9B122910, 0x36878931);
  virtual tresult getClassInfoUnicode(std::int32_t index, PClassInfoW* info) = 0;
  virtual tresult setHostContext(FUnknown* context) = 0;
};

struct IComponent : IPluginBase {
  VST3_IID(0xE831FF31, 0xF2D54301, 0x928EBBEE, 0x25697802);
  // Fails if the plug-in has no separate controller class. In that case, the component may
  // implement IEditController itself.
  virtual tresult getControllerClassId(std::uint8_t* classId) = 0;
  virtual tresult setIoMode(std::int32_t mode) = 0;
  virtual std::int32_t getBusCount(std::int32_t type, std::int32_t dir) = 0;
  virtual tresult getBusInfo(std::int32_t type, std::int32_t dir, std::int32_t index, BusInfo& bus) = 0;
  virtual tresult getRoutingInfo(RoutingInfo& in, RoutingInfo& out) = 0;
  // Buses are activated while the component is inactive, that is, before setActive(1).
  virtual tresult activateBus(std::int32_t type, std::int32_t dir, std::int32_t index, TBool state) = 0;
  virtual tresult setActive(TBool state) = 0;
  // IEditController declares setState and getState with the same signatures. In a class that
  // derives from both interfaces, a single override serves both tables.
  virtual tresult setState(IBStream* state) = 0;
  virtual tresult getState(IBStream* state) = 0;
};

// The changes of one parameter within a block. Points are ordered by sampleOffset, and their
// values are normalized to the range from 0 to 1.
struct IParamValueQueue : FUnknown {
  VST3_IID(0x01263A18, 0xED074F6F, 0x98C9D356, 0x4686F9BA);
  virtual ParamID getParameterId() = 0;
  virtual std::int32_t getPointCount() = 0;
  virtual tresult getPoint(std::int32_t index, std::int32_t& sampleOffset, ParamValue& value) = 0;
  // index is an output: it receives the position of the new point.
  virtual tresult addPoint(std::int32_t sampleOffset, ParamValue value, std::int32_t& index) = 0;
};

struct IParameterChanges : FUnknown {
  VST3_IID(0xA4779663, 0x0BB64A56, 0xB44384A8, 0x466FEB9D);
  virtual std::int32_t getParameterCount() = 0;
  // The queue belongs to the list, and no reference is added for the caller, so it must not be
  // released.
  virtual IParamValueQueue* getParameterData(std::int32_t index) = 0;
  virtual IParamValueQueue* addParameterData(const ParamID& id, std::int32_t& index) = 0;
};

struct IEventList : FUnknown {
  VST3_IID(0x3A2C4214, 0x346349FE, 0xB2C4F397, 0xB9695A44);
  virtual std::int32_t getEventCount() = 0;
  // Fills the caller's structure. For a DataEvent, this copies only the pointer to the bytes.
  virtual tresult getEvent(std::int32_t index, Event& e) = 0;
  virtual tresult addEvent(Event& e) = 0;
};

struct ProcessData {
  std::int32_t processMode;
  std::int32_t symbolicSampleSize;
  // Can be 0, when the host only delivers parameter changes without audio.
  std::int32_t numSamples;
  std::int32_t numInputs;
  std::int32_t numOutputs;
  AudioBusBuffers* inputs;
  AudioBusBuffers* outputs;
  IParameterChanges* inputParameterChanges;
  IParameterChanges* outputParameterChanges;
  IEventList* inputEvents;
  IEventList* outputEvents;
  // May be null, as may the parameter changes and event lists, so a plug-in has to check each
  // pointer before using it.
  ProcessContext* processContext;
};
static_assert(sizeof(ProcessData) == 80);

// Implemented by the same object as IComponent. The usual order is setBusArrangements and
// setupProcessing while inactive, then setActive(1), setProcessing(1) and process for each block,
// and the reverse to stop.
struct IAudioProcessor : FUnknown {
  VST3_IID(0x42043F99, 0xB7DA453C, 0xA569E79D, 0x9AAEC33D);
  virtual tresult setBusArrangements(SpeakerArrangement* inputs, std::int32_t numIns, SpeakerArrangement* outputs,
                                     std::int32_t numOuts) = 0;
  virtual tresult getBusArrangement(std::int32_t dir, std::int32_t index, SpeakerArrangement& arrangement) = 0;
  virtual tresult canProcessSampleSize(std::int32_t symbolicSampleSize) = 0;
  // May change at run time. The plug-in reports this with restartComponent(kLatencyChanged), and
  // the host then asks again.
  virtual std::uint32_t getLatencySamples() = 0;
  virtual tresult setupProcessing(ProcessSetup& setup) = 0;
  virtual tresult setProcessing(TBool state) = 0;
  virtual tresult process(ProcessData& data) = 0;
  // 0 means that there is no tail, and 0xFFFFFFFF that it never ends.
  virtual std::uint32_t getTailSamples() = 0;
};

struct IAudioPresentationLatency : FUnknown {
  VST3_IID(0x309ECE78, 0xEB7D4FAE, 0x8B2225D9, 0x09FD08B6);
  virtual tresult setAudioPresentationLatencySamples(std::int32_t dir, std::int32_t busIndex,
                                                     std::uint32_t latency) = 0;
};

// Declared in advance, because the view and the frame refer to each other.
struct IPlugFrame;

struct IPlugView : FUnknown {
  VST3_IID(0x5BC32507, 0xD06049EA, 0xA6151B52, 0x2B755B29);
  virtual tresult isPlatformTypeSupported(const char* type) = 0;
  // On Linux, parent is the number of an X11 window that is passed as a pointer, so it must not be
  // dereferenced. The host calls setFrame before this, and removed before it destroys the window.
  virtual tresult attached(void* parent, const char* type) = 0;
  virtual tresult removed() = 0;
  virtual tresult onWheel(float distance) = 0;
  virtual tresult onKeyDown(char16_t key, std::int16_t keyCode, std::int16_t modifiers) = 0;
  virtual tresult onKeyUp(char16_t key, std::int16_t keyCode, std::int16_t modifiers) = 0;
  virtual tresult getSize(ViewRect* size) = 0;
  virtual tresult onSize(ViewRect* newSize) = 0;
  virtual tresult onFocus(TBool state) = 0;
  virtual tresult setFrame(IPlugFrame* frame) = 0;
  virtual tresult canResize() = 0;
  // The plug-in may change the rectangle to the nearest size that it supports, so the host must
  // use the result and not its own proposal.
  virtual tresult checkSizeConstraint(ViewRect* rect) = 0;
};

struct IPlugViewContentScaleSupport : FUnknown {
  VST3_IID(0x65ED9690, 0x8AC44525, 0x8AADEF7A, 0x72EA703F);
  virtual tresult setContentScaleFactor(float factor) = 0;
};

struct IPlugFrame : FUnknown {
  VST3_IID(0x367FAF01, 0xAFA94693, 0x8D4DA2A0, 0xED0882A3);
  // The request comes from the plug-in. The host resizes its window and then confirms the size by
  // calling onSize of the view.
  virtual tresult resizeView(IPlugView* view, ViewRect* newSize) = 0;
};

struct IEventHandler : FUnknown {
  VST3_IID(0x561E65C9, 0x13A0496F, 0x813A2C35, 0x654D7983);
  virtual void onFDIsSet(int fd) = 0;
};

struct ITimerHandler : FUnknown {
  VST3_IID(0x10BDD94F, 0x41424774, 0x821FAD8F, 0xECA72CA9);
  virtual void onTimer() = 0;
};

// Linux has no event loop that every program shares, so plug-ins let the host watch their file
// descriptors and timers. They request this interface from the IPlugFrame.
struct IRunLoop : FUnknown {
  VST3_IID(0x18C35366, 0x97764F1A, 0x9C5B8385, 0x7A871389);
  virtual tresult registerEventHandler(IEventHandler* handler, int fd) = 0;
  // Must be called before the handler is destroyed, since the loop would otherwise call a deleted
  // object.
  virtual tresult unregisterEventHandler(IEventHandler* handler) = 0;
  virtual tresult registerTimer(ITimerHandler* handler, std::uint64_t milliseconds) = 0;
  virtual tresult unregisterTimer(ITimerHandler* handler) = 0;
};

// Declared in advance for setComponentHandler.
struct IComponentHandler;

struct IEditController : IPluginBase {
  VST3_IID(0xDCD7BBE3, 0x7742448D, 0xA874AACC, 0x979C759E);
  // Receives the state that IComponent::getState wrote, so that the controller shows the values of
  // the component. The stream must be back at its start. The controller's own state follows
  // through setState.
  virtual tresult setComponentState(IBStream* state) = 0;
  virtual tresult setState(IBStream* state) = 0;
  virtual tresult getState(IBStream* state) = 0;
  virtual std::int32_t getParameterCount() = 0;
  virtual tresult getParameterInfo(std::int32_t index, ParameterInfo& info) = 0;
  // string has room for a String128. The pointer does not carry this length, so the implementation
  // must limit itself to 128 characters.
  virtual tresult getParamStringByValue(ParamID id, ParamValue value, TChar* string) = 0;
  virtual tresult getParamValueByString(ParamID id, TChar* string, ParamValue& value) = 0;
  // Plain values are in the parameter's own unit. For a linear range from 0 to 200, the normalized
  // value 0.25 is 50.
  virtual ParamValue normalizedParamToPlain(ParamID id, ParamValue value) = 0;
  virtual ParamValue plainParamToNormalized(ParamID id, ParamValue value) = 0;
  virtual ParamValue getParamNormalized(ParamID id) = 0;
  // Only updates what the controller shows. The audio side gets the value separately, through
  // inputParameterChanges.
  virtual tresult setParamNormalized(ParamID id, ParamValue value) = 0;
  virtual tresult setComponentHandler(IComponentHandler* handler) = 0;
  virtual IPlugView* createView(const char* name) = 0;
};

struct IMidiMapping : FUnknown {
  VST3_IID(0xDF0FF9F7, 0x49B74669, 0xB63AB732, 0x7ADBF5E5);
  // Anything but kResultOk means that the controller is not assigned, and id is then not to be
  // used. The host asks again after kMidiCCAssignmentChanged.
  virtual tresult getMidiControllerAssignment(std::int32_t busIndex, std::int16_t channel, std::int16_t controller,
                                              ParamID& id) = 0;
};

// Programs are addressed by the identifier of their list and an index in it. The identifier comes
// from getProgramListInfo and may differ from listIndex.
struct IUnitInfo : FUnknown {
  VST3_IID(0x3D4BD6B5, 0x913A4FD2, 0xA886E768, 0xA5EB92C1);
  virtual std::int32_t getUnitCount() = 0;
  virtual tresult getUnitInfo(std::int32_t unitIndex, UnitInfo& info) = 0;
  virtual std::int32_t getProgramListCount() = 0;
  virtual tresult getProgramListInfo(std::int32_t listIndex, ProgramListInfo& info) = 0;
  virtual tresult getProgramName(std::int32_t listId, std::int32_t programIndex, TChar* name) = 0;
  virtual tresult getProgramInfo(std::int32_t listId, std::int32_t programIndex, const char* attributeId,
                                 TChar* attributeValue) = 0;
  virtual tresult hasProgramPitchNames(std::int32_t listId, std::int32_t programIndex) = 0;
  virtual tresult getProgramPitchName(std::int32_t listId, std::int32_t programIndex, std::int16_t midiPitch,
                                      TChar* name) = 0;
  virtual std::int32_t getSelectedUnit() = 0;
  virtual tresult selectUnit(std::int32_t unitId) = 0;
  virtual tresult getUnitByBus(std::int32_t type, std::int32_t dir, std::int32_t busIndex, std::int32_t channel,
                               std::int32_t& unitId) = 0;
  virtual tresult setUnitProgramData(std::int32_t listOrUnitId, std::int32_t programIndex, IBStream* data) = 0;
};

struct IProgramListData : FUnknown {
  VST3_IID(0x8683B01F, 0x7B354F70, 0xA2651DEC, 0x353AF4FF);
  virtual tresult programDataSupported(std::int32_t listId) = 0;
  virtual tresult getProgramData(std::int32_t listId, std::int32_t programIndex, IBStream* data) = 0;
  virtual tresult setProgramData(std::int32_t listId, std::int32_t programIndex, IBStream* data) = 0;
};

struct IAttributeList : FUnknown {
  VST3_IID(0x1E5F0AEB, 0xCC7F4533, 0xA2544011, 0x38AD5EE4);
  virtual tresult setInt(const char* id, std::int64_t value) = 0;
  virtual tresult getInt(const char* id, std::int64_t& value) = 0;
  virtual tresult setFloat(const char* id, double value) = 0;
  virtual tresult getFloat(const char* id, double& value) = 0;
  virtual tresult setString(const char* id, const TChar* string) = 0;
  // The size is in bytes, not in characters: a String128 is passed as 256.
  virtual tresult getString(const char* id, TChar* string, std::uint32_t sizeInBytes) = 0;
  virtual tresult setBinary(const char* id, const void* data, std::uint32_t sizeInBytes) = 0;
  // Returns a pointer to data that the list owns. The caller must not free it, and has to copy
  // what it needs beyond the life of the list.
  virtual tresult getBinary(const char* id, const void*& data, std::uint32_t& sizeInBytes) = 0;
};

struct IMessage : FUnknown {
  VST3_IID(0x936F033B, 0xC6C047DB, 0xBB0882F8, 0x13C1E613);
  virtual const char* getMessageID() = 0;
  virtual void setMessageID(const char* id) = 0;
  // The list belongs to the message, and no reference is added for the caller.
  virtual IAttributeList* getAttributes() = 0;
};

struct IConnectionPoint : FUnknown {
  VST3_IID(0x70A4156F, 0x6E6E4026, 0x989148BF, 0xAA60D8D1);
  // Connects one direction only, so the host calls it on both the component and the controller,
  // each with the other.
  virtual tresult connect(IConnectionPoint* other) = 0;
  virtual tresult disconnect(IConnectionPoint* other) = 0;
  virtual tresult notify(IMessage* message) = 0;
};

struct IInfoListener : FUnknown {
  VST3_IID(0x0F194781, 0x8D984ADA, 0xBBA0C1EF, 0xC011D8D0);
  virtual tresult setChannelContextInfos(IAttributeList* list) = 0;
};

// The host passes this as the context of initialize. Plug-ins create their IMessage objects
// through createInstance.
struct IHostApplication : FUnknown {
  VST3_IID(0x58E595CC, 0xDB2D4969, 0x8B6AAF8C, 0x36A664E5);
  virtual tresult getName(TChar* name) = 0;
  virtual tresult createInstance(std::uint8_t* cid, std::uint8_t* iid, void** obj) = 0;
};

struct IComponentHandler : FUnknown {
  VST3_IID(0x93A0BEA3, 0x0BD045DB, 0x8E890B0C, 0xC1E46AC6);
  // An edit is a sequence of beginEdit, any number of performEdit and endEdit for the same
  // parameter, so that the host can record a gesture as a whole.
  virtual tresult beginEdit(ParamID id) = 0;
  virtual tresult performEdit(ParamID id, ParamValue value) = 0;
  virtual tresult endEdit(ParamID id) = 0;
  virtual tresult restartComponent(std::int32_t flags) = 0;
};

struct IContextMenuTarget : FUnknown {
  VST3_IID(0x3CDF2E75, 0x85D34144, 0xBF86D36B, 0xD7C4894D);
  virtual tresult executeMenuItem(std::int32_t tag) = 0;
};

// Items are added with their target first. When the user chooses one in the popup, its target
// receives executeMenuItem with the item's tag.
struct IContextMenu : FUnknown {
  VST3_IID(0x2E93C863, 0x0C9C4588, 0x97DBECF5, 0xAD17817D);
  virtual std::int32_t getItemCount() = 0;
  virtual tresult getItem(std::int32_t index, ContextMenuItem& item, IContextMenuTarget** target) = 0;
  virtual tresult addItem(const ContextMenuItem& item, IContextMenuTarget* target) = 0;
  virtual tresult removeItem(const ContextMenuItem& item, IContextMenuTarget* target) = 0;
  virtual tresult popup(std::int32_t x, std::int32_t y) = 0;
};

struct IComponentHandler3 : FUnknown {
  VST3_IID(0x69F11617, 0xD26B400D, 0xA4B6B964, 0x7B6EBBAB);
  // paramID may be null, for a menu that belongs to no particular parameter. The caller releases
  // the returned menu.
  virtual IContextMenu* createContextMenu(IPlugView* plugView, const ParamID* paramID) = 0;
};

struct IUnitHandler : FUnknown {
  VST3_IID(0x4B5147F8, 0x4654486B, 0x8DAB30BA, 0x163A3C56);
  virtual tresult notifyUnitSelection(std::int32_t unitId) = 0;
  virtual tresult notifyProgramListChange(std::int32_t listId, std::int32_t programIndex) = 0;
};

// Extensions by another maker. Plug-ins request them from the component handler.

struct IContextInfoProvider : FUnknown {
  VST3_IID(0x483E61EA, 0x17994494, 0x8199A35A, 0xEBB35E3C);
  virtual tresult getContextInfoValue(std::int32_t& value, const char* id) = 0;
  virtual tresult getContextInfoString(TChar* string, std::int32_t maxCharCount, const char* id) = 0;
};

struct IContextInfoProvider2 : IContextInfoProvider {
  VST3_IID(0x61E45968, 0x3D364F39, 0xB15E1733, 0x4944172B);
  using IContextInfoProvider::getContextInfoValue;
  // Overload for double beside the inherited one for integers. The type of the caller's variable
  // decides, since a reference does not convert: a float variable matches neither.
  virtual tresult getContextInfoValue(double& value, const char* id) = 0;
  // The overloads take consecutive table entries in the order of declaration, so exchanging them
  // would compile but call the wrong one.
  virtual tresult setContextInfoValue(const char* id, double value) = 0;
  virtual tresult setContextInfoValue(const char* id, std::int32_t value) = 0;
  virtual tresult setContextInfoString(const char* id, TChar* string) = 0;
};

struct IContextInfoHandler : FUnknown {
  VST3_IID(0xC3B17BC0, 0x2C174494, 0x80293402, 0xFBC4BBF8);
  virtual void notifyContextInfoChange() = 0;
};

// Derives from FUnknown and not from IContextInfoHandler, so an object that supports both has to
// answer queryInterface for each.
struct IContextInfoHandler2 : FUnknown {
  VST3_IID(0x31E29A7A, 0xE55043AD, 0x8B95B9B8, 0xDA1FBE1E);
  virtual void notifyContextInfoChange(const char* id) = 0;
};

struct ICommandList : FUnknown {
  VST3_IID(0xC5A687DB, 0x82F344E9, 0xB378254A, 0x47C4D712);
  virtual std::int32_t getCommandCount() = 0;
  virtual tresult getCommandInfo(std::int32_t index, CommandInfo& info) = 0;
  virtual tresult executeCommand(std::int32_t index) = 0;
};

struct IHostCommandHandler : FUnknown {
  VST3_IID(0xF92032CD, 0x7A84407C, 0xABE6F863, 0x058EA6C2);
  virtual ICommandList* createParamCommands(ParamID tag) = 0;
  // Shows the commands of a list, such as one from createParamCommands. Commands are identified by
  // their index in the list.
  virtual tresult popupCommandMenu(ICommandList* commandList, std::int32_t x, std::int32_t y, IPlugView* view) = 0;
};

#undef VST3_IID

}  // namespace meshlo::vst3
