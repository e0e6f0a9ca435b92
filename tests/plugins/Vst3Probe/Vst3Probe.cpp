/*
 * Builds a plug-in module for tests of a host: one component, its controller and an optional view,
 * all steered by a single global probe. A test gets that probe through GetProbe, sets its
 * switches, and lets the host create objects through the factory. The objects read the switches
 * when they are called and write what the host did back into the probe. Component and controller
 * keep separate copies of the level and never call each other; states and parameter changes pass
 * between them only through the host.
 */
#include "plugins/Vst3Probe/Vst3Probe.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "vst/Vst3Objects.h"

using namespace meshlo;
using namespace meshlo::vst3;

// Default visibility keeps these names findable even if the library is built with hidden symbols,
// and C linkage keeps them unmangled.
#define EXPORT extern "C" __attribute__((visibility("default")))

// An effect that adds its side chain to its input and multiplies the sum by its level. Its programs belong to a
// separate unit.

namespace {

// createInstance tells the two classes apart by these. The factory lists only the component; a
// host learns the controller's identifier from getControllerClassId.
constexpr IdBytes ComponentId = InterfaceId(1, 2, 3, 4), ControllerId = InterfaceId(5, 6, 7, 8);
// Four programs make a parameter with three steps, so the programs lie at the normalized values 0,
// 1/3, 2/3 and 1.
constexpr std::int32_t ProgramUnit = 7, ProgramList = 3, Programs = 4;

Vst3Probe probe;
// Not recursive: code that holds it must not use Called, which locks it too.
std::mutex probeLock;  // several instances may write at the same time

// Counts constructions against destructions, so that a test can see whether the host released
// everything. The factory derives from Vst3Object directly and is not counted.
template <class... Interfaces>
struct Object : Vst3Object<Interfaces...> {
  Object() { ++probe.LiveObjects; }
  ~Object() override { --probe.LiveObjects; }
  // Records the call and passes the answer through, so that a method can do both in its return
  // statement. The text is copied, which allows temporary strings.
  static tresult Called(std::string_view what, tresult answer = kResultOk) {
    const std::scoped_lock lock(probeLock);
    probe.Calls.emplace_back(what);
    return answer;
  }
};

// A crash is a real write to address zero: volatile keeps the compiler from dropping it, and the
// attribute keeps the sanitizer from reporting it first. None gives false, Refusal true.
[[gnu::no_sanitize("undefined")]] bool FailsWith(Vst3Probe::Fault fault) {
  if (fault == Vst3Probe::Crash) *static_cast<volatile int*>(nullptr) = 0;
  return fault == Vst3Probe::Refusal;
}

// Holds the processor's side: its level changes by a restored state or by parameter changes in a
// block, never by setParamNormalized of the controller.
struct Component final : Object<IComponent, IAudioProcessor> {
  std::atomic<double> Level = 1;       // hosts save it while blocks are processed
  std::atomic<double> NextLevel = -1;  // becomes the Level with the next block, unless negative
  // A copy taken in setActive, so a new value in the probe stays hidden until the host activates
  // the component again.
  std::uint32_t Latency = 0;

  tresult initialize(FUnknown*) override { return Called("component initialize"); }
  tresult terminate() override { return Called("component terminate"); }
  tresult getControllerClassId(std::uint8_t* id) override {
    std::ranges::copy(ControllerId, id);
    return kResultOk;
  }
  tresult setIoMode(std::int32_t) override { return kNotImplemented; }
  // Events have one input, and one output only if the probe sends notes; the comparison yields 1
  // or 0. Audio has two inputs, the main one and the side chain, and one output.
  std::int32_t getBusCount(std::int32_t type, std::int32_t dir) override {
    return type == kEvent ? dir == kInput || probe.SendsNotes : dir == kInput ? 2 : 1;
  }
  // Bus 0 has two channels and is active by default. Bus 1, the side chain, has one channel and
  // stays off until the host activates it.
  tresult getBusInfo(std::int32_t type, std::int32_t dir, std::int32_t index, BusInfo& bus) override {
    bus = {type, dir, index == 0 ? 2 : 1, u"Bus", index, index == 0 ? kDefaultActive : 0u};
    return kResultOk;
  }
  tresult getRoutingInfo(RoutingInfo&, RoutingInfo&) override { return kNotImplemented; }
  // Only switches of the side chain are recorded; the other buses accept them silently.
  tresult activateBus(std::int32_t type, std::int32_t dir, std::int32_t index, TBool state) override {
    if (type == kAudio && dir == kInput && index == 1) Called(state ? "side chain on" : "side chain off");
    return kResultOk;
  }
  tresult setActive(TBool state) override {
    if (state) {
      Latency = probe.Latency;
      // The copy above must come first, since the host may ask for the latency from within this
      // call. The handler is the one that a controller received last, or null if there is none.
      if (probe.Handler) probe.Handler->restartComponent(kLatencyChanged);
    }
    return Called(state ? "active" : "inactive");
  }
  // The level starts with the current one, so a stream that delivers nothing changes nothing. A
  // refused level returns before the assignment and leaves the old level in force.
  tresult setState(IBStream* state) override {
    if (FailsWith(probe.SetState)) return kResultFalse;
    double level = Level;
    const tresult result = state->read(&level, sizeof level, nullptr);
    if (level == probe.RefusedLevel) return kResultFalse;
    (probe.StateNeedsBlock ? NextLevel : Level) = level;
    return result;
  }
  tresult getState(IBStream* state) override {
    if (FailsWith(probe.GetState)) return kResultFalse;
    double level = Level;
    // The level was read before, so a change that the callback makes is not in this state. The
    // exchange empties the member before the call, so a nested call does not run it again.
    if (probe.Meanwhile) std::exchange(probe.Meanwhile, nullptr)();
    return state->write(&level, sizeof level, nullptr);
  }

  tresult setBusArrangements(SpeakerArrangement*, std::int32_t, SpeakerArrangement*, std::int32_t) override {
    return kResultFalse;
  }
  tresult getBusArrangement(std::int32_t, std::int32_t, SpeakerArrangement&) override { return kNotImplemented; }
  tresult canProcessSampleSize(std::int32_t size) override { return size == kSample32 ? kResultOk : kResultFalse; }
  // Counts each query, whichever of the two values it answers with.
  std::uint32_t getLatencySamples() override {
    ++probe.LatencyQueries;
    return probe.HasLatencyNow ? probe.Latency : Latency;
  }
  tresult setupProcessing(ProcessSetup&) override { return Called("set up"); }
  tresult setProcessing(TBool) override { return kNotImplemented; }
  tresult process(ProcessData& data) override;
  std::uint32_t getTailSamples() override { return 0; }
};

// Works in a fixed order: a pending state, parameter changes, events, output, then audio. The
// samples of the block thus already use the new level.
[[gnu::no_sanitize("undefined")]] tresult Component::process(ProcessData& data) {
  if (probe.CrashInProcess) *static_cast<volatile int*>(nullptr) = 0;
  // Runs before the lock is taken, because the callback may lead to methods that record their call
  // and need the same lock.
  if (probe.Meanwhile) std::exchange(probe.Meanwhile, nullptr)();
  const std::scoped_lock lock(probeLock);
  probe.SystemTime = data.processContext->systemTime;
  probe.TimeFlags = data.processContext->state;
  // Takes the pending level and clears it in one step, so a state that arrives at the same moment
  // is used either now or with the next block. A level of 0 counts as pending.
  if (const double level = NextLevel.exchange(-1); level >= 0) Level = level;
  for (std::int32_t i = 0; i < data.inputParameterChanges->getParameterCount(); ++i) {
    IParamValueQueue* queue = data.inputParameterChanges->getParameterData(i);
    std::int32_t offset;
    ParamValue value;
    for (std::int32_t point = 0; point < queue->getPointCount(); ++point) {
      queue->getPoint(point, offset, value);
      probe.Changes.emplace_back(queue->getParameterId(), value);
    }
    // The offset and value are now those of the last point, which applies to the whole block.
    // Points at frame 0 with 0.2 and frame 64 with 0.8 give 0.8 from the first sample on.
    probe.LastChange = offset;
    if (queue->getParameterId() == Vst3Probe::Level) Level = value;
    // Queues are handled in order: if a block changes both the program and the level, the later
    // queue decides.
    if (queue->getParameterId() == Vst3Probe::Program && probe.ProgramLevel >= 0) Level = probe.ProgramLevel;
  }
  for (std::int32_t i = 0; i < data.inputEvents->getEventCount(); ++i) {
    // Appends an empty event first and lets the host's list fill it in place.
    data.inputEvents->getEvent(i, probe.Input.emplace_back());
  }
  for (Event& event : probe.Output) data.outputEvents->addEvent(event);
  // Each event is sent once. OutputLevel is not reset below, so it goes out at frame 3 of each
  // block until the test makes it negative.
  probe.Output.clear();
  if (probe.OutputLevel >= 0) {
    std::int32_t index;
    data.outputParameterChanges->addParameterData(Vst3Probe::Level, index)->addPoint(3, probe.OutputLevel, index);
  }
  // A block without outputs carries only parameters and events, so no audio buffer is touched.
  for (std::int32_t channel = 0; data.numOutputs > 0 && channel < 2; ++channel) {
    for (std::int32_t i = 0; i < data.numSamples; ++i) {
      // A side chain that is flagged as silent counts as 0 and its buffer is not read. Its one
      // channel goes to both outputs: level 0.5, input 0.4 and side chain 0.2 give 0.3.
      const float side = data.inputs[1].silenceFlags ? 0 : data.inputs[1].channelBuffers32[0][i];
      data.outputs[0].channelBuffers32[channel][i] =
          static_cast<float>(Level) * (data.inputs[0].channelBuffers32[channel][i] + side);
    }
  }
  return kResultOk;
}

// Records whether the host sets scale, frame and parent in the expected order, by choosing
// different texts for the calls.
struct View final : Object<IPlugView, IPlugViewContentScaleSupport> {
  // Refers to the probe, so the factor outlives the view and a later view starts with it.
  float& Scale = probe.ViewScale;
  bool IsAttached = false, HasFrame = false;

  tresult isPlatformTypeSupported(const char*) override { return kResultOk; }
  tresult attached(void*, const char*) override {
    if (FailsWith(probe.Attach)) return kResultFalse;
    IsAttached = true;
    return Called(Scale == 1 ? "attached" : "attached with scale");
  }
  tresult removed() override { return Called(Scale == 1 ? "removed" : "removed with scale"); }
  tresult onWheel(float) override { return kResultFalse; }
  // The numbers are decimal: the character 'a' with code 0 and no modifiers gives "key 97 0 0".
  // The answer tells the host that the key was handled.
  tresult onKeyDown(char16_t character, std::int16_t code, std::int16_t modifiers) override {
    const auto text = [](int number) { return ' ' + std::to_string(number); };
    return Called("key" + text(character) + text(code) + text(modifiers));
  }
  tresult onKeyUp(char16_t, std::int16_t, std::int16_t) override { return kResultFalse; }
  tresult getSize(ViewRect* size) override {
    // Only the width is scaled, and its fraction is cut off: 101 at a scale of 1.5 gives 151. If
    // scaling waits for the attachment, the width is 101 before it.
    const bool isScaled = IsAttached || !probe.IsScaledWhenAttached;
    *size = {0, 0, static_cast<std::int32_t>(static_cast<float>(probe.ViewWidth) * (isScaled ? Scale : 1)), 50};
    if (IsAttached && probe.HasNoSizeWhenAttached) *size = {};
    return kResultOk;
  }
  tresult onSize(ViewRect* size) override {
    if (probe.OnSize) probe.OnSize(*size);
    return kResultOk;
  }
  tresult onFocus(TBool) override { return kResultOk; }
  tresult setFrame(IPlugFrame* frame) override {
    HasFrame = frame != nullptr;
    void* runLoop = nullptr;
    if (frame && frame->queryInterface(IRunLoop::Iid.data(), &runLoop) == kResultOk) {
      probe.RunLoops.push_back(static_cast<IRunLoop*>(runLoop));
      // queryInterface added a reference, which is given back at once. The list thus holds
      // borrowed pointers, valid only as long as the host keeps its run loop.
      probe.RunLoops.back()->release();
    }
    return kResultOk;
  }
  tresult canResize() override { return kResultFalse; }
  tresult checkSizeConstraint(ViewRect*) override { return kResultOk; }
  // The factor is stored in either case; a call is recorded only if it comes before the frame.
  tresult setContentScaleFactor(float factor) override {
    Scale = factor;
    return HasFrame ? kResultOk : Called("scale without frame");
  }
};

struct Controller final : Object<IEditController, IUnitInfo, IMidiMapping, IInfoListener, IContextInfoHandler2> {
  // In the order Level, Program, Bend. The first starts at 1, like the level of the component.
  double Values[3] = {1, 0, 0.5};
  IComponentHandler* Handler = nullptr;

  // Maps the identifiers 5, 9 and 11 to 0, 1 and 2; the last comparison gives 0 or 1. Unknown
  // identifiers share the entry of Level.
  static std::size_t IndexOf(ParamID id) { return id == Vst3Probe::Bend ? 2 : id == Vst3Probe::Program; }

  tresult initialize(FUnknown*) override { return Called("controller initialize"); }
  tresult terminate() override { return Called("controller terminate"); }
  // Reads the raw double that the component's getState writes, so the two formats must change
  // together.
  tresult setComponentState(IBStream* state) override { return state->read(&Values[0], sizeof Values[0], nullptr); }
  tresult setState(IBStream*) override { return kNotImplemented; }
  tresult getState(IBStream*) override { return kNotImplemented; }
  std::int32_t getParameterCount() override { return probe.Parameters; }
  tresult getParameterInfo(std::int32_t index, ParameterInfo& info) override {
    // Also ends the title: the copy below brings no terminating zero.
    info = {};
    constexpr StringView names[] = {u"Level", u"Program", u"Bend"};
    // The limit keeps the lookup inside the three names when a test reports more parameters.
    std::ranges::copy(names[std::min(index, 2)], info.title);
    if (index == 2) {
      info.id = Vst3Probe::Bend;
      info.flags = probe.BendFlags;
      return kResultOk;
    }
    info.id = index ? Vst3Probe::Program : Vst3Probe::Level;
    info.flags = index ? kIsProgramChange : kCanAutomate;
    info.stepCount = index ? Programs - 1 : 0;
    info.unitId = index ? ProgramUnit : 0;
    return kResultOk;
  }
  tresult getParamStringByValue(ParamID, ParamValue value, TChar* text) override {
    text[0] = value < 0.5 ? u'-' : u'+';
    text[1] = 0;
    return kResultOk;
  }
  tresult getParamValueByString(ParamID, TChar*, ParamValue&) override { return kNotImplemented; }
  ParamValue normalizedParamToPlain(ParamID, ParamValue value) override { return value; }
  ParamValue plainParamToNormalized(ParamID, ParamValue value) override { return value / (Programs - 1); }
  ParamValue getParamNormalized(ParamID id) override { return Values[IndexOf(id)]; }
  tresult setParamNormalized(ParamID id, ParamValue value) override {
    Values[IndexOf(id)] = value;
    return kResultOk;
  }
  // The new handler is retained before the old one is released, so setting the same one twice
  // cannot destroy it. The pointer in the probe is borrowed from the controller's reference.
  tresult setComponentHandler(IComponentHandler* handler) override {
    if (handler) handler->addRef();
    if (Handler) Handler->release();
    probe.Handler = Handler = handler;
    return Called(handler ? "handler" : "no handler");
  }
  IPlugView* createView(const char*) override { return probe.ViewWidth ? new View : nullptr; }

  tresult getMidiControllerAssignment(std::int32_t, std::int16_t, std::int16_t controller, ParamID& id) override {
    ++probe.MappingQueries;
    // Filled in even when the answer is kResultFalse, so the host must go by the result. Bus and
    // channel are ignored, and Bend wins if both controllers have the same number.
    id = controller == probe.BendController ? Vst3Probe::Bend : Vst3Probe::Level;
    return controller == probe.LevelController || controller == probe.BendController ? kResultOk : kResultFalse;
  }

  tresult setChannelContextInfos(IAttributeList* list) override {
    return list->getInt("channel color", probe.ChannelColor);
  }
  void notifyContextInfoChange(const char* id) override { probe.ChannelKeys.emplace_back(id); }

  std::int32_t getUnitCount() override { return 2; }
  tresult getUnitInfo(std::int32_t index, UnitInfo& info) override {
    // Index 0 is the root unit, with no parent and no programs (-1). Index 1 is unit 7, a child of
    // the root that uses program list 3.
    info = {index ? ProgramUnit : 0, index ? 0 : -1, u"Unit", index ? ProgramList : -1};
    return kResultOk;
  }
  std::int32_t getProgramListCount() override { return probe.ProgramLists; }
  tresult getProgramListInfo(std::int32_t index, ProgramListInfo& info) override {
    info = {ProgramList + index, u"Programs", Programs};
    return kResultOk;
  }
  tresult getProgramName(std::int32_t list, std::int32_t index, TChar* name) override {
    ++probe.ProgramNameQueries;
    // With banks, list 3 names its programs "D" and list 4 "E", but both call their first program
    // "A". Without banks, every name is "A".
    name[0] = static_cast<TChar>(u'A' + (probe.HasBanks && index > 0 ? list : 0));
    name[1] = 0;
    return kResultOk;
  }
  tresult getProgramInfo(std::int32_t, std::int32_t, const char*, TChar*) override { return kNotImplemented; }
  tresult hasProgramPitchNames(std::int32_t, std::int32_t) override { return kResultFalse; }
  tresult getProgramPitchName(std::int32_t, std::int32_t, std::int16_t, TChar*) override { return kNotImplemented; }
  std::int32_t getSelectedUnit() override { return 0; }
  tresult selectUnit(std::int32_t) override { return kResultOk; }
  tresult getUnitByBus(std::int32_t, std::int32_t, std::int32_t, std::int32_t, std::int32_t&) override {
    return kNotImplemented;
  }
  tresult setUnitProgramData(std::int32_t, std::int32_t, IBStream*) override { return kNotImplemented; }
};

struct Factory final : Vst3Object<IPluginFactory3> {
  tresult queryInterface(const std::uint8_t* iid, void** object) override {
    // The base class is given only IPluginFactory3, so a request for the plain factory is turned
    // into one for it; the same pointer serves both.
    const bool isPlain = SameId(iid, IPluginFactory::Iid);
    return Vst3Object::queryInterface(isPlain ? IPluginFactory3::Iid.data() : iid, object);
  }
  tresult getClassInfo2(std::int32_t, PClassInfo2*) override { return kNotImplemented; }
  tresult getClassInfoUnicode(std::int32_t, PClassInfoW*) override { return kNotImplemented; }
  tresult setHostContext(FUnknown* context) override {
    // Retained before the old context is released, in case both are the same object. The reference
    // belongs to the probe, not to this factory.
    context->addRef();
    if (probe.Context) probe.Context->release();
    probe.Context = context;
    return kResultOk;
  }

  tresult getFactoryInfo(PFactoryInfo* info) override {
    *info = {"Maker", "", "", 0};
    return kResultOk;
  }
  std::int32_t countClasses() override { return probe.Classes; }
  // Ignores the index: a count above 1 lists the same component several times.
  tresult getClassInfo(std::int32_t, PClassInfo* info) override {
    *info = {{}, 0x7FFFFFFF, "Audio Module Class", "Probe"};
    std::ranges::copy(ComponentId, info->cid);
    return kResultOk;
  }
  tresult createInstance(const std::uint8_t* id, const std::uint8_t* iid, void** object) override {
    FUnknown* made = SameId(id, ComponentId) ? static_cast<IComponent*>(new Component) : nullptr;
    if (SameId(id, ControllerId)) made = static_cast<IEditController*>(new Controller);
    *object = nullptr;
    if (!made) return kNoInterface;
    const tresult result = made->queryInterface(iid, object);
    // Drops the reference that the new object started with. The caller's reference comes from
    // queryInterface; if that fails, the object is destroyed here.
    made->release();
    return result;
  }
};

}  // namespace

#ifdef LOOKS_LIKE_VSTGUI
// A weak reference lets the module load even if no library defines the function; its address is
// then null.
extern "C" [[gnu::weak]] void cairo_xcb_surface_set_size();
EXPORT auto* const UsedFunction = &cairo_xcb_surface_set_size;  // never called
#endif

// Points into the module, so a test must not use it after the module was unloaded.
EXPORT Vst3Probe* GetProbe() { return &probe; }
EXPORT bool ModuleEntry(void*) { return true; }
EXPORT bool ModuleExit() { return true; }
// Each call makes a new factory, whose first reference belongs to the caller.
EXPORT IPluginFactory* GetPluginFactory() { return new Factory; }
