/*
 * Runs the life cycle of one hosted plug-in inside a graph module and hands host calls on to it.
 * Load unloads the previous plug-in, collects the request in load_ and creates the new one;
 * FinishLoad then installs it, builds its ports, restores its state and enables it. Settings such
 * as sample rate, tempo and time signature are stored here first, so that CreatePlugin can give
 * them to a plug-in that comes later. Most forwarding methods do nothing, or return an empty or
 * zero result, while plugin_ is null. The pointer is exchanged only in SetPlugin, under the graph
 * lock.
 */
#include "modules/ModularPlugin.h"

#include <algorithm>

#include "hosting/PluginKinds.h"
#include "modules/AudioPluginCallback.h"
#include "modules/ModularPluginFormCallback.h"
#include "modules/OVPluginCallback.h"
#include "platform/FileNames.h"
#include "runtime/MainQueue.h"
#include "settings/Translation.h"
#include "vantic/MakerPlugins.h"

namespace meshlo {
namespace {

constexpr std::size_t PreparedEvents = 64;  // reserved so that the audio thread seldom allocates
constexpr int ErrorIcon = 16;               // flag of a message box

/// Returns the name under which a plug-in's files are known: the name of its library, or of the folder if the library
/// has the standard name that the host's maker gives to all plug-ins.
String BaseNameOf(const String& library) {
  // The suffix is removed before the comparison, so "Synth_x64.dll" gives "Synth", while
  // "vanticplug_x64.dll" in the folder "Synth" becomes "vanticplug" and then also gives "Synth".
  constexpr StringView bitSize = u"_x64";
  String name = ExtractFileNameNoExt(library);
  if (name.ends_with(bitSize)) name.erase(name.size() - bitSize.size());
  return SameText(name, u"vanticplug") || SameText(name, u"vanticplug_x64") ? ExtractFolderName(library) : name;
}

}  // namespace

TModularPlugin::TModularPlugin(TModularMap* map, TModularPluginCallbackIntf& callback, std::uint64_t id)
    : TModularModule(map, u"", id),
      Callback(callback),
      audioCallback_(std::make_unique<TAudioPluginCallback>(*this)),
      nativeCallback_(std::make_unique<TOVPluginCallback>(*this)),
      formCallback_(std::make_unique<TModularPluginFormCallback>(*this)),
      blockSize_(map->LongestBlock()) {
  WantsBlockEnds = true;
  ChangesInputs = true;  // foreign code might do so
  waitingEvents_.reserve(PreparedEvents);
  ChannelSample.OnProcessed = [this](TWAVSample& processed) { ReplaceSample(processed); };
  ChannelSample.OnError = [this](StringView message) { Callback.MessageBox(message, ErrorIcon); };
}

TModularPlugin::~TModularPlugin() {
  // Unload still uses the form callback and the map, so it has to run before the members are
  // destroyed. The queue is cleared last, which also covers calls that were queued during Unload.
  Unload();
  MainQueue::Remove(this);
}

void TModularPlugin::Load(const TLoadPluginRec& request) {
  Unload();
  refusedStates_.clear();
  stateAfterRefusal_.reset();
  loading_ = true;
  PluginRecord = request.Info;
  LibraryBaseName = BaseNameOf(GetRecordText(PluginRecord.Path));
  load_ = std::make_unique<LoadInProgress>();
  load_->States = request.States;
  // Copied because the request only points to the list, and FinishLoad may run after the caller's
  // list is gone.
  if (request.SavedIOs) load_->SavedIOs = *request.SavedIOs;
  load_->LegacyName = request.LegacyName;
  load_->LegacyKind = request.LegacyKind;
  load_->Plugin = CreatePlugin();
  FinishLoad();
}

// Native kinds are constructed directly. Other kinds go through the factory, which may return
// nullptr; FinishLoad then shows no message of its own, and the module simply does not become
// Loaded.
std::unique_ptr<TVanticPlugin> TModularPlugin::CreatePlugin() {
  const THostSettings settings{sampleRate_, static_cast<std::int32_t>(blockSize_), tempo_, stepsPerBar_, stepsPerBeat_,
                               ppq_};
  if (IsNativeKind(PluginRecord.Kind)) {
    return std::make_unique<TVanticPlugin>(audioCallback_.get(), PluginRecord, settings, *nativeCallback_);
  }
  auto plugin = TVanticPlugin::CreateVanticPlugin(audioCallback_.get(), PluginRecord, settings, *nativeCallback_);
  // The record of the created plug-in replaces the requested one, so that later readers of
  // PluginRecord see what is really hosted.
  if (plugin) PluginRecord = plugin->Record;
  return plugin;
}

void TModularPlugin::ReportFailedLoad(StringView what) {
  if (quiet_) return;
  // The bar separates title and message: the reason "No memory" appears under the title "Failed to
  // load". A translation has to keep both the bar and the placeholder.
  Callback.MessageBox(FormatText(TranslateText(u"Failed to load|%s"), {what}), ErrorIcon);
}

void TModularPlugin::FinishLoad() {
  // Taking load_ out of the member makes a second call return at the next line, so one load cannot
  // be completed twice.
  const std::unique_ptr<LoadInProgress> load = std::move(load_);
  if (!load) return;
  if (load->Plugin && !load->Plugin->Valid) {
    // The text is copied first because it belongs to the plug-in, which is deleted before the
    // message box opens.
    const String reason = load->Plugin->ErrorText;
    load->Plugin.reset();
    if (!reason.empty()) ReportFailedLoad(reason);
  }
  if (load->Plugin) {
    // -1 means that no priority was requested, and the plug-in keeps its own setting. 0 turns it
    // off, any positive number turns it on.
    if (pendingKeystrokePriority_ >= 0) load->Plugin->KeystrokePriority = pendingKeystrokePriority_ != 0;
    SetPlugin(std::move(load->Plugin));
    // Also assigned when the load has no saved ports, so that the list of a previously loaded
    // plug-in is not used by the steps below.
    savedIOs_ = load->SavedIOs;
    BuildPorts();
    RestoreStates(*load);
    // The sample belongs to the module and outlives a change of plug-in, so the new one has to
    // receive it again.
    if (!ChannelSample.IsEmpty()) SendSample();
    plugin_->AfterLoad();
    plugin_->UpdatePluginInfo();
    // Controllers that the state has named get no new ports, because the project lists those that have one.
    if (savedIOs_) CollectNamedControllers();
    ApplyChanges();
    ShowSavedParamPorts();
    if (savedIOs_) ArrangeIOs(*savedIOs_);
    SetName(plugin_->Name);
    InfoText = GetRecordText(plugin_->Record.Name);
    SetCaption(plugin_->DisplayName);
    WantsTicks = true;
    keptState_ = ShareBytes({});  // the project's own copy does not count: its next save overwrites it
    loaded_ = true;
  }
  // From here on the steps also run after a failed load. Once loading_ is false, GetProblem can
  // report the missing plug-in.
  UpdateLatency();
  PluginRecord.ShellList = 0;
  PluginRecord.Flags &= ~PluginRecordFlag::ShellList;
  loading_ = false;
  // Set last, because blocks skip the module while it is disabled: ports and state are complete
  // before the first block reaches the plug-in. One that failed during the restore stays disabled.
  disabled_ = !plugin_ || plugin_->HasFailed();
}

void TModularPlugin::Unload() {
  // Blocks must skip the plug-in before anything is taken apart. This also holds if there is none,
  // when the rest is left out and existing ports stay.
  disabled_ = true;
  ShowEditor(EditorMode::Hide);
  if (!plugin_) return;
  SetPlugin(nullptr);
  ClearIOs();
  Map->Notify(&TModularMapListener::ModuleIOsChanged, static_cast<TModularModule*>(this));
  rawMidiInput_ = false;
  ownInfoText_.clear();
  loaded_ = false;
}

/// The old plug-in is deleted after the lock was released, when the audio thread can no longer use it.
void TModularPlugin::SetPlugin(std::unique_ptr<TVanticPlugin> plugin) {
  {
    // Held notes, pedals and waiting events refer to the old plug-in, so they are dropped under
    // the same lock as the exchange. The lock of the events is taken inside the graph lock; taking
    // the two in the opposite order elsewhere could deadlock.
    const std::scoped_lock hold(Map->Lock());
    plugin_.swap(plugin);
    heldNotes_.Clear();
    heldPedals_.Clear();
    const std::scoped_lock holdEvents(waitingEventsLock_);
    waitingEvents_.clear();
  }
  ResizePointers();
}

String TModularPlugin::GetProblem() const {
  // The order matters: during a load plugin_ is still null and disabled_ is true, which would
  // otherwise be reported as a missing plug-in.
  if (loading_) return {};
  if (!plugin_) return TranslateText(u"This plugin is not installed");
  if (disabled_ || plugin_->HasFailed()) return TranslateText(u"This plugin crashed and is disabled");
  // The wrapper sets the info text to the name of the plug-in inside. If there is none, its last message contains the
  // reason.
  return plugin_->IsWrapper() && ownInfoText_.empty() ? lastMessage_ : String();
}

bool TModularPlugin::IsInstrument() {
  // A wrapper that counts as an effect is asked about the plug-in inside. The query is skipped if
  // the first test has already decided.
  return plugin_ && (!plugin_->IsEffect || (plugin_->IsWrapper() && NativeDispatch(PlugMessage::IsInstrument, 0, 0)));
}

bool TModularPlugin::SendsNotes() {
  return plugin_ && (!plugin_->IsWrapper() || NativeDispatch(PlugMessage::SendsNotes, 0, 0));
}

bool TModularPlugin::IsControlPlugin() const {
  const String& controller = MakerPlugins().Controller;
  // Without the test for an empty name, a plug-in that has no name would match an unset
  // controller.
  return plugin_ && !controller.empty() && SameText(plugin_->Name, controller);
}

void TModularPlugin::SetName(StringView name) {
  TModularModule::SetName(name.empty() && plugin_ ? StringView(plugin_->Name) : name);
}

void TModularPlugin::SetCaption(StringView caption) {
  TModularModule::SetCaption(caption);
  if (TPluginWindow* window = formCallback_->Window()) window->SetCaption(Caption);
}

void TModularPlugin::SetSampleRate(std::int32_t rate) {
  sampleRate_ = rate;
  if (plugin_) plugin_->SetSampleRate(rate);
  CheckLatency();
  UpdateTiming();
}

void TModularPlugin::SetTempo(float tempo) {
  tempo_ = tempo;
  if (plugin_) plugin_->SetTempo(tempo);
  UpdateTiming();
}

void TModularPlugin::SetTimeSignature(std::int32_t stepsPerBar, std::int32_t stepsPerBeat, std::int32_t ppq) {
  // An unusable signature leaves all earlier values in place. The test has to precede the division
  // by stepsPerBeat below.
  if (!TTimeSignature{stepsPerBar, stepsPerBeat, ppq}.IsUsable()) return;
  stepsPerBar_ = stepsPerBar;
  stepsPerBeat_ = stepsPerBeat;
  ppq_ = ppq;
  if (plugin_) plugin_->SetTimeSignature(stepsPerBar, stepsPerBeat, ppq);
  ticksPerStep_ = ppq / stepsPerBeat;
  UpdateTiming();
}

// With 44100 Hz, 24 ticks per step and a tempo of 120, a tick lasts 44100 * 15 / (24 * 120) =
// 229.69 samples. A tempo of 0 or less keeps the last length instead of dividing by it. The sample
// gets all values each time, so every setter of a timing value has to end here.
void TModularPlugin::UpdateTiming() {
  constexpr float stepsPerBeatAndSecond = 15;  // a beat has four steps, a minute 60 seconds
  if (tempo_ > 0) {
    samplesPerTick_ =
        static_cast<float>(sampleRate_) * stepsPerBeatAndSecond / (static_cast<float>(ticksPerStep_) * tempo_);
  }
  ChannelSample.TicksPerStep = ticksPerStep_;
  ChannelSample.TicksPerBar = ticksPerStep_ * stepsPerBar_;
  ChannelSample.PPQ = ppq_;
  ChannelSample.SamplesPerTick = samplesPerTick_;
  ChannelSample.ProjectTempo = tempo_;
}

void TModularPlugin::SetProcessMode(std::int32_t mode) {
  if (plugin_) plugin_->SetProcessMode(mode);
}

void TModularPlugin::SetPlaying(bool playing) {
  if (!plugin_) return;
  plugin_->SetPlaying(playing);
  if (!playing) ReleaseHeldNotes();
}

void TModularPlugin::SetIOLatency(std::int32_t input, std::int32_t output) {
  if (plugin_) plugin_->SetIOLatency(input, output);
}

void TModularPlugin::SetActive(bool active) {
  if (plugin_) plugin_->SetActive(active);
}

void TModularPlugin::SongPositionChanged() {
  if (plugin_) plugin_->SongPositionChanged();
}

void TModularPlugin::PrepareFirstBlock() {
  if (plugin_) plugin_->PrepareFirstBlock();
}

void TModularPlugin::SetMidiPan(std::int32_t pan) {
  // Maps -64 to 64 onto -1 to 1, so 32 becomes 0.5.
  if (plugin_) plugin_->SetMidiPan(static_cast<float>(pan) / 64);
}

void TModularPlugin::SetMidiVolume(float volume) {
  if (plugin_) plugin_->SetMidiVolume(volume);
}

void TModularPlugin::SetMidiPitch(std::int32_t cents) {
  if (plugin_) plugin_->SetMidiPitch(cents);
}

void TModularPlugin::Reset() {
  if (!plugin_) return;
  ReleaseHeldNotes();
  plugin_->Reset();
  SongPositionChanged();
}

void TModularPlugin::SetKeyRange(std::int32_t lowest, std::int32_t highest, std::int32_t root) {
  {
    const std::scoped_lock hold(Map->Lock());
    LowestKey = lowest;
    HighestKey = highest;
    RootNote = root;
    // The range is stored even without a plug-in, so it is in place for one that is loaded later.
    if (!plugin_) return;
    ReleaseHeldNotes();
  }
  // Called after the graph lock was released, so the audio thread does not wait for the plug-in's
  // own code.
  plugin_->AllNotesOff();
}

void TModularPlugin::SetParamValue(int index, unsigned flags, float value) {
  if (!ParamExists(index)) return;
  plugin_->SetParamValue(index, value, flags & UpdateEditors, flags & Report);
}

float TModularPlugin::GetParamValue(int index) { return ParamExists(index) ? plugin_->GetParamValue(index) : 0; }

std::int32_t TModularPlugin::GetParamKind(int index) { return ParamExists(index) ? plugin_->GetParamKind(index) : 0; }

String TModularPlugin::GetNativeParamText(int index, float value) {
  return plugin_ ? plugin_->GetParamDisplayFor(index, value) : String();
}

std::int64_t TModularPlugin::NativeParamQuery(TParamTextQuery& record) {
  return ParamExists(record.Param) ? plugin_->QueryParamText(record) : 0;
}

String TModularPlugin::GetUsedFile(int index) { return plugin_ ? plugin_->GetUsedFile(index) : String(); }

std::int64_t TModularPlugin::NativeDispatch(std::int64_t id, std::int64_t index, std::int64_t value) {
  // The 0 for a missing plug-in reads as "no" in queries such as IsInstrument and SendsNotes.
  return plugin_ ? plugin_->Dispatch(id, index, value) : 0;
}

bool TModularPlugin::LoadFile(StringView fileName, bool asData) {
  return plugin_ && plugin_->LoadFile(fileName, asData);
}

void TModularPlugin::Idle() {
  if (!plugin_) return;
  plugin_->Idle();
  if (plugin_->HasFailed()) HandleCrash();  // a crash with a state or file was only reported to the caller
}

void TModularPlugin::HideAllWindows() {
  if (plugin_) plugin_->HideAllWindows();
}

void TModularPlugin::ForwardWindowMessage(TMessage& message) {
  if (plugin_) plugin_->ForwardWindowMessage(message);
}

TModularModule::Stats TModularPlugin::GetStats() const {
  if (!plugin_) return {};
  return {plugin_->Inputs.MaxExtra, plugin_->Outputs.MaxExtra, plugin_->Inputs.ActiveExtra,
          plugin_->Outputs.ActiveExtra};
}

}  // namespace meshlo
