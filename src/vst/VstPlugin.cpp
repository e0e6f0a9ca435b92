/*
 * Loads a VST 2 library, brings its plug-in into a usable state, reads its properties and takes it
 * down again. The constructor runs Load, SetUp, UpdatePluginInfo and ReadNames in that order,
 * since each step uses what the previous one has stored, and it calls Unload if the result is not
 * valid. Most calls of the plug-in go through Dispatch, which guards against crashes and does
 * nothing without a working plug-in. The plug-in finds its way back to this object through
 * AEffect::resvd1, which is set after the entry point returns and marked as closed before the
 * plug-in is given up.
 */
#include "vst/VstPlugin.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>

#include "bindings/BridgeObjects.h"
#include "bindings/DynamicLibrary.h"
#include "hosting/PluginKinds.h"
#include "platform/FileNames.h"
#include "platform/GuardedCall.h"
#include "platform/WideText.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"
#include "vst/VstPluginEditor.h"

namespace meshlo {

using namespace vst2;

namespace {

constexpr std::size_t UsualEvents = 512;  // per block; more are possible, but allocate memory

/// Only one plug-in can be created at a time, because plug-ins call the host before their entry point has returned.
std::recursive_mutex creation;

// Changes only the first character and those after a space, so "Vantic tape echo" becomes "Vantic
// Tape Echo" and capitals inside a word stay.
String TitleCaseWords(String text) {
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (i == 0 || text[i - 1] == u' ') text[i] = ToUpper(text[i]);
  }
  return text;
}

// Upper limits for the counts that a plug-in reports, because buffers and tables are allocated for them.
constexpr std::int32_t MaxPins = 1024, MaxParams = 1 << 20, MaxPrograms = 1 << 16;

// Checks upper limits only. Negative counts pass, and CountPins, CountParams and CountPrograms
// turn them into 0 later.
bool HasPlausibleCounts(const AEffect& effect) {
  return std::max(effect.numInputs, effect.numOutputs) <= MaxPins && effect.numParams <= MaxParams &&
         effect.numPrograms <= MaxPrograms;
}

}  // namespace

constinit std::atomic<TVSTPlugin*> TVSTPlugin::underConstruction_{nullptr};

// Categories count from 1, so 2 gives "Synth" and 11 gives "Generator". For 0, 12 or a negative
// number, isSynth decides.
String VstCategoryName(std::intptr_t category, bool isSynth) {
  static constexpr const char16_t* names[] = {u"Effect",      u"Synth",   u"Analysis",    u"Mastering",
                                              u"Spacializer", u"Room FX", u"Surround FX", u"Restoration",
                                              u"Offline",     u"Shell",   u"Generator"};
  if (category >= 1 && category <= std::ssize(names)) return names[category - 1];
  return isSynth ? u"Synth" : u"Effect";
}

std::intptr_t TVSTPlugin::Dispatch(std::int32_t opcode, std::int32_t index, std::intptr_t value, void* ptr, float opt) {
  // A plug-in that crashed in a block may hold its locks forever, so calls by the editor's timer would deadlock.
  if (!effect_ || HasFailed()) return 0;
  return GuardedCall([&] { return effect_->dispatcher(effect_, opcode, index, value, ptr, opt); });
}

// The buffer starts zeroed, so the result is empty if the plug-in ignores the opcode or Dispatch
// skips the call. The limit is for the conversion only; the plug-in itself is not told about it.
String TVSTPlugin::ReadText(std::int32_t opcode, std::int32_t index, std::intptr_t value, std::size_t limit) {
  std::array<char, 2048> buffer{};  // plug-ins exceed the lengths that the interface specifies
  Dispatch(opcode, index, value, buffer.data());
  return AnsiBufToString(buffer.data(), limit);
}

TVSTPlugin::TVSTPlugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings)
    : TBaseAudioPlugin(host, record, settings) {
  const String path = GetRecordText(Record.Path);
  Log(u"Create VST plugin: file=\"" + path + u"\" id=" + IntToFourCC(static_cast<std::uint32_t>(Record.SubPluginId)),
      1);
  // Reserving here lets blocks with up to 512 events pass without allocating memory during
  // processing.
  queuedEvents_.reserve(UsualEvents);
  sentEvents_.reserve(UsualEvents);
  // Counted in pointer-sized units: the header of a VstEvents, then one pointer per event.
  eventBlock_.resize(EventBlockHeader + UsualEvents);
  try {
    {
      const std::scoped_lock lock(creation);
      underConstruction_ = this;
      loading_ = true;
      // Declared after the lock, so it runs before the lock is released, also when Load or SetUp
      // throws. The next plug-in to be created therefore never finds this object still registered.
      const AtExit created([this] {
        underConstruction_ = nullptr;
        loading_ = false;
      });
      Load();
      if (effect_) SetUp();
    }
    // SetActive catches a crash instead of throwing it, so SetUp can return normally although the
    // plug-in has failed.
    Valid = Valid && !HasFailed();
    UpdatePluginInfo();
    if (Valid) ReadNames();
  } catch (const Exception& e) {
    ErrorText = e.Message();
    Log(u"EXCEPTION: " + e.Message());
    Valid = false;
  }
  // Drops what the plug-in requested during creation, because its properties have just been read.
  requests_ = 0;
  if (!Valid) Unload();
  Log(u"Finished (Create)", -1);
}

void TVSTPlugin::ReadNames() {
  // Needs ParamCount, so UpdatePluginInfo must have run before.
  if (vstVersion_ < 2 && !HasFlag(effFlagsHasEditor) && !IsShell) {
    std::vector<String> names;
    for (int i = 0; i < ParamCount; ++i) names.push_back(ReadText(effGetParamName, i));
    vst1ParamNames_ = std::move(names);
  }
  if (IsShell) {
    if ((Record.Flags & PluginRecordFlag::ShellList) && Record.ShellList) {
      ShellPlugins.Assign(reinterpret_cast<const TShellPluginInfoList*>(Record.ShellList));
    } else {
      EnumShellPlugins();
    }
    // The pointer and its flag are cleared together in either case. From here on, ShellPlugins is
    // the only place to look for the list.
    Record.ShellList = 0;
    Record.Flags &= ~std::uint32_t{PluginRecordFlag::ShellList};
  }
  Vendor = ReadText(effGetVendorString);
  if (IdBytes id; QueryVst3ClassID(id)) Record.ClassId = SwapIdOrder(id);
}

void TVSTPlugin::Load() {
  const String path = GetRecordText(Record.Path);
  Log(u"loading dll");
  Log(u"  filename=" + path);
  try {
    bundle_ = GuardedCall([&] { return LoadVstBundle(path); });
  } catch (const EForeignCode&) {
    // The system's loader stays locked, so other threads cannot load libraries any more.
    ShowRestartWarning(FormatText(TranslateText(u"Error|The plugin \"%s\" crashed while it was loaded."), {Name}));
    throw;
  }
  HasEntryPoint = bundle_ != nullptr;
  if (!bundle_) {
    ErrorText = LastLibraryError(TranslateText(u"The library cannot be loaded"));
    Log(u"Failed to load plugin dll (handle=0)");
    return;
  }
  Log(u"dll loaded");

  void* entry = nullptr;
  // "main" is looked up only if the library has no "VSTPluginMain".
  for (const char* name : {"VSTPluginMain", "main"}) {
    if (!entry) entry = GetBundleFunction(bundle_, name);
  }
  HasEntryPoint = entry != nullptr;
  if (!entry) {
    Log(u"Finished (failed to find import function)", -1);
    ErrorText = TranslateText(u"The library has no plug-in entry point");
    return;
  }
  Log(u"found main function");
  directory_ = ToUtf8(ExtractFilePath(path)).substr(0, 1023);
  Log(u"dll path: " + ToUtf16(directory_));
  // Must be set before the entry point runs, because the plug-in can call the host from there.
  uniqueId_ = Record.Flags & PluginRecordFlag::SubPlugin ? Record.SubPluginId : 0;

  Log(u"Call main", 1);
  AEffect* effect = nullptr;
  try {
    // A crash is caught here, so effect stays null and the check below ends the loading with the
    // message of the crash.
    effect = GuardedCall([&] { return reinterpret_cast<EntryPoint>(entry)(&TVSTPlugin::HostCallback); });
  } catch (const Exception& e) {
    Log(u"main() crashed - EXCEPTION: " + e.Message());
    ErrorText = e.Message();
  }
  Log(u"Finished (call main)", -1);
  const bool isPlugin = effect && effect->magic == kEffectMagic;
  if (!isPlugin || !HasPlausibleCounts(*effect)) {
    // An object with the right magic number exists and has to be closed, even if its counts rule
    // it out. Without that number, its dispatcher pointer means nothing and must not be called.
    if (isPlugin) Close(*effect);
    Log(u"Finished (no effect)", -1);
    if (ErrorText.empty()) ErrorText = TranslateText(u"The library does not provide a plug-in");
    return;
  }
  effect_ = effect;
  effect_->resvd1 = reinterpret_cast<std::intptr_t>(this);
  // The plug-in's own number is kept before the one selected in a shell replaces it. If the
  // selected number is 0, the plug-in's own number stays, and uniqueId_ takes it over.
  reportedId_ = effect_->uniqueID;
  if ((Record.Flags & PluginRecordFlag::SubPlugin) && uniqueId_) effect_->uniqueID = uniqueId_;
  uniqueId_ = effect_->uniqueID;
}

// Sends the sample rate and block size both before and after effOpen, so they hold during opening
// and also if opening resets them. Valid must be set before SetActive, which otherwise returns
// without switching the plug-in on.
void TVSTPlugin::SetUp() {
  SetSampleRate(SampleRate);
  SetBlockSize(BlockSize);
  Dispatch(effOpen);
  SetSampleRate(SampleRate);
  SetBlockSize(BlockSize);
  Valid = true;
  SetActive(true);

  // The file name serves as the name until the plug-in reports one that is not empty.
  Name = ExtractFileNameNoExt(GetRecordText(Record.Path));
  if (Name.starts_with(u"Vantic ")) Name = TitleCaseWords(Name);
  if (const String own = ReadText(effGetEffectName); !own.empty()) Name = own;
  Dispatch(effSetEditKnobMode, 0, kLinearMode);
  IsShell = Dispatch(effGetPlugCategory) == kPlugCategShell;
  SendContentScale();
  vstVersion_ = static_cast<std::int32_t>(Dispatch(effGetVstVersion));
  // Relies on IsShell from above: a shell that reports a version below 2 does not count as VST 1.
  isVst1_ = vstVersion_ < 2 && !IsShell;
  ReadProgramNames();
  if (HasFlag(effFlagsHasEditor)) Editor = std::make_unique<TVSTPluginEditor>(*this);
  SelectProgram(0);
  StoreCurrentProgram();
  CacheVst1Programs();
}

/// Closes the plug-in. Its threads may call the host in the meantime, and even afterwards.
void TVSTPlugin::Close(AEffect& effect) {
  // Set before effClose, so that calls made while closing no longer lead to the TVSTPlugin. The
  // dispatcher is called directly because Load also closes plug-ins that never became effect_.
  effect.resvd1 = Closed;
  TryGuardedCall([&] { effect.dispatcher(&effect, effClose, 0, 0, nullptr, 0); });
}

// Goes backwards through the setup: editor, processing, plug-in, library. A second call finds null
// pointers and does nothing more, so the destructor can follow a constructor that has already
// unloaded.
void TVSTPlugin::Unload() {
  idling_ = true;  // makes Idle ignore all further requests
  Editor.reset();
  // Active is cleared even if the call fails, and a plug-in that was not active gets no
  // effMainsChanged.
  if (effect_ && std::exchange(Active, false)) {
    TryGuardedCall([&] { Dispatch(effMainsChanged, 0, 0); });
  }
  if (effect_ && HasFailed()) {
    // The failed plug-in may have left threads running. It stays in memory, but no longer has access to this object.
    effect_->resvd1 = Closed;
    KeepUntilExit(std::exchange(effect_, nullptr));
    KeepUntilExit(std::exchange(bundle_, nullptr));
    return;
  }
  if (effect_) Close(*effect_);
  effect_ = nullptr;
  if (!bundle_) return;
  try {
    GuardedCall([&] { UnloadVstBundle(bundle_); });
  } catch (const Exception& e) {
    Log(u"EXCEPTION: " + e.Message());
  }
  bundle_ = nullptr;
}

TVSTPlugin::~TVSTPlugin() {
  Log(u"TVSTPlugin.Destroy", 1);
  Unload();
  Log(u"Finished (VSTPlugin.Destroy)", -1);
}

void TVSTPlugin::UpdatePluginInfo() {
  if (!Valid) return;
  ParamCount = CountParams();
  const int inputChannels = CountPins(true), outputChannels = CountPins(false);
  // The layouts are read before the lock is taken, because this calls the plug-in once per pin.
  // Under the lock they are only swapped in, and the old buses are freed after it is released, so
  // the audio thread waits briefly.
  std::vector<TBusDescription> inputs = ReadBusLayout(inputChannels, effGetInputProperties),
                               outputs = ReadBusLayout(outputChannels, effGetOutputProperties);
  {
    const ProcessingLock lock(*this);  // the audio thread reads the buses
    const int oldInputs = Inputs.Count(), oldOutputs = Outputs.Count();
    Inputs.Buses.swap(inputs);
    Outputs.Buses.swap(outputs);
    Inputs.Reset(oldInputs);
    Outputs.Reset(oldOutputs);
    // Provide enough buffers even if the plug-in's pin descriptions do not match its number of pins.
    inputChannels_ = std::max(inputChannels, TBaseAudioPlugin::ChannelCount(true));
    // A single pin marked as stereo, for example, makes a bus of 2 channels although the plug-in
    // counts 1 pin; the larger number wins.
    outputChannels_ = std::max(outputChannels, TBaseAudioPlugin::ChannelCount(false));
  }
  replaces_ = HasFlag(effFlagsCanReplacing);
  IsGenerator = HasFlag(effFlagsIsSynth);
  ProgramCount = CountPrograms();
  // Only a clear no (-1) rules out notes, since many plug-ins answer 0, and wantsMidi_ overrides
  // even that. Sending requires a clear yes.
  TakesNotes = CanDo("receiveVstMidiEvent") >= 0 || wantsMidi_;
  SendsNotes = CanDo("sendVstMidiEvent") > 0;
}

/// Returns the number of pins. If the plug-in reports an implausible number, returns the previous one, and Process
/// keeps the plug-in silent.
int TVSTPlugin::CountPins(bool input) const {
  const std::int32_t pins = input ? effect_->numInputs : effect_->numOutputs;
  // With a limit of 1024, a report of 2000 pins returns the stored number, and -3 returns 0.
  return pins > MaxPins ? input ? inputChannels_ : outputChannels_ : std::max(0, pins);
}

std::int32_t TVSTPlugin::CountParams() const { return std::clamp(effect_->numParams, 0, MaxParams); }
std::int32_t TVSTPlugin::CountPrograms() const { return std::clamp(effect_->numPrograms, 0, MaxPrograms); }

/// Groups the pins into mono and stereo buses. Pins without a known arrangement become stereo pairs.
std::vector<TBusDescription> TVSTPlugin::ReadBusLayout(std::int32_t pins, std::int32_t opcode) {
  constexpr std::size_t maxBytes = TBusDescription::MaxNameBytes;
  std::vector<TBusDescription> buses;
  bool isIncomplete = false;  // the last bus lacks its second pin
  for (std::int32_t pin = 0; pin < pins; ++pin) {
    // The spare bytes take up what a plug-in writes beyond the end of the structure.
    struct {
      VstPinProperties Pin;
      char Spare[128];
    } answer{};
    VstPinProperties& properties = answer.Pin;
    // Set in advance, so an output counts as active if the plug-in answers without touching the
    // flags.
    if (opcode == effGetOutputProperties) properties.flags = kVstPinIsActive;
    // A pin without an answer becomes active, unnamed and of unknown arrangement, whatever was
    // written into the buffer.
    if (Dispatch(opcode, pin, 0, &answer) == 0) properties = {{}, kVstPinIsActive, kSpeakerArrUserDefined, {}, {}};
    // Some plug-ins report only the arrangement, and others only mark the first pin of a pair as stereo.
    const bool isStereo = properties.flags & kVstPinIsStereo || properties.arrangementType == kSpeakerArrStereo;
    const bool isUnknown = !isStereo && properties.arrangementType == kSpeakerArrUserDefined;
    // The label may fill its array without a terminating zero, so its length is bounded.
    const std::string label(CutUtf8({properties.label, strnlen(properties.label, sizeof properties.label)}, maxBytes));
    // A stereo bus takes the next pin whatever that pin reports; an unknown one takes it only if
    // it is unknown too. Three unknown pins thus give one stereo and one mono bus. Labels "L" and
    // "R" become "L / R", while equal labels are kept once.
    if (isIncomplete && (buses.back().Channels == 2 || isUnknown)) {
      isIncomplete = false;
      TBusDescription& bus = buses.back();
      bus.Channels = 2;
      if (bus.Name != label) bus.Name = CutUtf8(bus.Name + " / " + label, maxBytes);
    } else {
      isIncomplete = isStereo || isUnknown;
      buses.push_back({label, isStereo ? 2 : 1, (properties.flags & kVstPinIsActive) != 0});
    }
  }
  return buses;
}

// Active changes even without a plug-in, but only a real change is passed on. A crash is reported
// to the host instead of being thrown, so callers must check HasFailed.
void TVSTPlugin::SetActive(bool active) {
  const bool old = Active;
  TBaseAudioPlugin::SetActive(active);
  if (!effect_ || !Valid) return;
  try {
    if (old != active) Call([&] { effect_->dispatcher(effect_, effMainsChanged, 0, active, nullptr, 0); });
    if (active) UpdateLatency(true);
  } catch (const EForeignCode& e) {
    ErrorText = e.Message();
    Log(u"EXCEPTION in TVSTPlugin.SetActive: " + ErrorText);
    Host().PluginFailed(ErrorText);
  }
}

/// Changes a setting while the plug-in is inactive. Its latency may be different afterwards.
void TVSTPlugin::Configure(std::int32_t opcode, std::int32_t value, float opt) {
  // Active itself keeps its value during the switch, so the same test below tells whether to
  // switch the plug-in on again.
  if (Active) Dispatch(effMainsChanged, 0, 0);
  Dispatch(opcode, 0, value, nullptr, opt);
  if (!Active) return;
  Dispatch(effMainsChanged, 0, 1);
  UpdateLatency(true);
}

// Before the plug-in is loaded, Dispatch does nothing and only the base class takes the rate;
// SetUp sends it later. The same holds for the block size.
void TVSTPlugin::SetSampleRate(std::int32_t rate) {
  TBaseAudioPlugin::SetSampleRate(rate);
  Configure(effSetSampleRate, rate, static_cast<float>(rate));
}

void TVSTPlugin::SetBlockSize(std::int32_t frames) {
  TBaseAudioPlugin::SetBlockSize(frames);
  Configure(effSetBlockSize, frames, 0);
}

// Switching off and on makes the plug-in restart its processing. An inactive plug-in is left
// alone.
void TVSTPlugin::Reset() {
  if (Active) {
    SetActive(false);
    SetActive(true);
  }
}

// Each call of effShellGetNextPlugin moves the plug-in on to its next entry, until it returns 0 or
// no name. A list that is already filled is kept.
void TVSTPlugin::EnumShellPlugins() {
  if (!effect_ || ShellPlugins.Count() > 0) return;
  constexpr int maxPlugins = 4096;  // a limit for libraries that repeat themselves
  for (int i = 0; i < maxPlugins; ++i) {
    std::array<char, 1024> name{};
    const auto id = static_cast<std::uint32_t>(Dispatch(effShellGetNextPlugin, 0, 0, name.data()));
    if (!id || !name[0]) return;
    ShellPlugins.AddOrUpdate(AnsiBufToString(name.data(), 64), Record.Kind, id, {}, Inputs.Count(), Outputs.Count());
  }
}

String TVSTPlugin::GetCategoryName() { return VstCategoryName(Dispatch(effGetPlugCategory), IsGenerator); }

void TVSTPlugin::SendContentScale() {
  if (!CanDo("supportsViewDpiScaling")) return;
  Dispatch(effVendorSpecific, FourCCToInt("PreS"), FourCCToInt("AeCs"), nullptr, Host().GetHostInfo().DisplayScale);
}

bool TVSTPlugin::QueryVst3ClassID(IdBytes& id) {
  std::array<std::uint8_t, 256> buffer{};
  const bool known = Dispatch(effVendorSpecific, FourCCToInt("stCa"), FourCCToInt("FUID"), buffer.data()) != 0;
  std::copy_n(buffer.begin(), id.size(), id.begin());
  // LSP's plug-ins 1.2.21 lose the last letter of their identifier, so several of them report the same class.
  const std::uint32_t vst2Id = GetVST2UniqueId(SwapIdOrder(id));
  // If the class contains a VST 2 identifier, it must be this plug-in's own. A class that yields 0
  // cannot be compared and is accepted. A rejected one is zeroed, which makes the result false.
  if (!known || (vst2Id != 0 && vst2Id != static_cast<std::uint32_t>(uniqueId_))) id = {};
  return !IsEmptyGuid(id);
}

FUID TVSTPlugin::GetVst3ClassID() {
  IdBytes id;
  // The query writes id in either case, so it needs no initial value. The fallback depends on Name
  // and uniqueId_, so it is meaningful only after SetUp.
  return QueryVst3ClassID(id) ? FUID(SwapIdOrder(id))
                              : FUID(MakeVST2ClassGUID(Name, static_cast<std::uint32_t>(uniqueId_), false));
}

}  // namespace meshlo
