/*
 * Turns the host's messages and events into calls on the graph, its editor and the hosted modules.
 * HandleMessage lets the base class answer first, then typically stores a setting in a member and
 * passes it on to the modules; HandleHostEvent does the same for tempo, pan, volume and pitch. The
 * stored values are needed again later, because a module that joins the graph is set up from them.
 * Sample rate, time signature and tempo together determine the length of a tick, so each change to
 * one of them recomputes it. UITick does the recurring work: idle time for the modules first,
 * then, with its lock released, the reports to the host.
 */
#include <algorithm>
#include <bit>

#include "bindings/CocoaBridge.h"
#include "hosting/StateFile.h"
#include "platform/FileNames.h"
#include "platform/Numbers.h"
#include "plugin/MeshloPlug.h"
#include "runtime/MainQueue.h"

namespace meshlo {

namespace {

constexpr std::int32_t MaxEditorSize = 0x10000;  // for width and height

}  // namespace

std::int64_t TMeshloPlug::HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) {
  const ProgressScope progress = PassProgressOn();
  // The answer of the base class stands unless a case below replaces it. ShowEditor does not go to
  // the base class and answers 0.
  std::int64_t answer = id == PlugMessage::ShowEditor ? 0 : TNativeVanticPlug::HandleMessage(id, index, value);
  // Only the low 32 bits. Cases that receive a pointer must use `value` itself.
  const auto number = static_cast<std::int32_t>(value);
  switch (id) {
    case PlugMessage::ShowEditor:
      ShowEditor(reinterpret_cast<void*>(value));
      break;
    case PlugMessage::ProcessMode:
      processMode_ = number;
      ForEachPlugin([&](TModularPlugin& module) { module.SetProcessMode(number); });
      break;
    case PlugMessage::Reset:
      FetchHostOffset();
      ForEachPlugin([](TModularPlugin& module) { module.Reset(); });
      Map->Reset();
      RefreshLinkedParams();
      break;
    case PlugMessage::BlockSize:
      if (number < 1) break;
      Map->SetBlockSize(static_cast<std::uint32_t>(number));
      break;
    case PlugMessage::SampleRate:
      if (number < 1) break;
      // The rate must be set before UpdateSamplesPerTick, which calculates with it.
      RenderRate.SetSampleRate(number);
      Map->SetSampleRate(number);
      UpdateSamplesPerTick();
      ForEachPluginBetweenBlocks([&](TModularPlugin& module) { module.SetSampleRate(number); });
      break;
    case PlugMessage::EditorSize: {
      // Both arguments are addresses here: `index` points to four integers, the current width and
      // height followed by the largest ones, and `value` points to two more, which are written
      // only while the editor has a view.
      auto* const size = reinterpret_cast<std::int32_t*>(index);
      Editor->GetSize(size[0], size[1]);
      size[2] = size[3] = MaxEditorSize;
      if (EditorHandle) std::fill_n(reinterpret_cast<std::int32_t*>(value), 2, 1);
      break;
    }
    case PlugMessage::Capabilities:
      return 2;
    case PlugMessage::CreateModule:
      DelayLoading([&] { answer = AddRequestedModule(*reinterpret_cast<const TWrapRequest*>(value)) ? 0 : -1; });
      break;
    case PlugMessage::Active:
      active_ = value != 0;
      // A tenth of a second: 4410 frames at 44100 Hz.
      if (!active_) fadeOutFrames_ = RenderRate.SampleRate / 10;
      Editor->UpdateActivity();
      break;
    case PlugMessage::Playing:
      playing_ = value != 0;
      ForEachPlugin([this](TModularPlugin& module) { module.SetPlaying(playing_); });
      RefreshLinkedParams();
      break;
    case PlugMessage::SongPosition:
      FetchHostOffset();
      // FetchHostOffset must run first, because the flag depends on the offset it has just stored.
      fetchHostTime_ = hostOffset_ == 0;
      ForEachPlugin([](TModularPlugin& module) { module.SongPositionChanged(); });
      break;
    case PlugMessage::TimeSignature: {
      const auto& signature = *reinterpret_cast<const TTimeSignature*>(value);
      // An unusable signature leaves the previous one in force, for the modules as well as for the
      // tick length.
      if (!signature.IsUsable()) break;
      signature_ = signature;
      // With 96 ticks per quarter and 4 steps per beat, a step has 24 ticks.
      ticksPerStep_ = signature_.TicksPerQuarter / signature_.StepsPerBeat;
      UpdateSamplesPerTick();
      ForEachPluginBetweenBlocks([this](TModularPlugin& module) {
        module.SetTimeSignature(signature_.StepsPerBar, signature_.StepsPerBeat, signature_.TicksPerQuarter);
      });
      break;
    }
    case PlugMessage::CollectedFile:
      return AddressOf(fileCollector_.NextFile(index != 0));
    case PlugMessage::FileDropped:
      TakeDroppedFile(reinterpret_cast<const char*>(value), index == 1);
      break;
    case PlugMessage::TickRate:
      tickRate_ = number;
      ForEachPlugin([&](TModularPlugin& module) { module.NativeDispatch(id, 0, number); });
      Editor->SetTickRate(number);
      break;
    case PlugMessage::IOChanged:
      hostPorts_->Update(value & IOChange::Reregister);
      break;
    case PlugMessage::ParamInfo:
      // A host parameter without a linked port keeps the answer of the base class.
      if (const TParamLink link = RefreshedLink(index); link.Port) answer = link.Range.Flags;
      break;
    case PlugMessage::HostLatencies:
      inputLatency_ = static_cast<std::int32_t>(index);
      outputLatency_ = number;
      ForEachPlugin([this](TModularPlugin& module) { module.SetIOLatency(inputLatency_, outputLatency_); });
      break;
    case PlugMessage::HideAllWindows:
      Editor->HideAllPluginWindows();
      break;
    case PlugMessage::DisplayName:
      return AddressOf(GetDisplayName());
    case PlugMessage::VisibleArea: {
      const auto* const area = reinterpret_cast<const std::int64_t*>(value);
      ForEachPlugin([area](TModularPlugin& module) { module.FormCallback().FitEditorToArea(area[0], area[1]); });
      break;
    }
    case PlugMessage::Answer46:
      // The receiver is cleared before the call, so an answer reaches one module at most, and a
      // receiver set during the call is kept for the next answer.
      if (TModularPlugin* module = std::exchange(answerReceiver_, nullptr)) module->NativeDispatch(id, index, value);
      break;
    case PlugMessage::Message48:
      ForEachPlugin([&](TModularPlugin& module) { module.NativeDispatch(id, index, 0); });
      break;
    case PlugMessage::ParamText:
    case PlugMessage::ParamKind:
      return QueryParam(id, index, value, answer);
    default:
      break;
  }
  // Runs after the switch, when the holds taken by ForEachPlugin have been released. Cases that
  // return directly do not get here.
  ReportLatency();
  return answer;
}

void TMeshloPlug::ShowEditor(void* parentView) {
  // Set first, because EndUITicksWhenHidden reads it.
  editorHidden_ = parentView == nullptr;
  if (parentView) {
    StartUITicks();
    Editor->Show(parentView);
    if (std::exchange(layoutPending_, false)) Editor->PlaceHostNodes();
  } else {
    // Hosted windows are hidden before EndUITicksWhenHidden checks whether a module's editor is
    // still open.
    if (Editor->GetState().Flags & EditorFlag::HidePluginsOnClose) Editor->HideAllPluginWindows();
    EndUITicksWhenHidden();
    Editor->Hide();
  }
  EditorHandle = Editor->ViewHandle();
}

/// Ends the search for hints under the mouse, unless this editor or that of a hosted module is open. Also ends the
/// ticks if the instance was not created on the main thread.
void TMeshloPlug::EndUITicksWhenHidden() {
  bool open = !editorHidden_;
  ForEachPlugin(
      [&](TModularPlugin& module) { open |= !module.IsControlPlugin() && Editor->IsModuleEditorOpen(module); });
  if (!open) EndUITicks();
}

void TMeshloPlug::UITick() {
  // Do not wait for a thread that saves or loads the state: a plug-in may make that thread wait for this one.
  std::unique_lock lock(idleLock_, std::try_to_lock);
  // A skipped tick also skips the notifications and the latency report below; they are left to a
  // later tick.
  if (!lock) return;
  // A plug-in may run a dialog in its idle time.
  DelayLoading([this] { ForEachPlugin([](TModularPlugin& module) { module.Idle(); }); });
  if (!editorHidden_) Editor->Tick();
  lock.unlock();  // before it accepts the changes below, the host may wait for a thread that saves the state
  FlushParamNotifications();
  ReportLatency();
}

/// Without an application, there is neither a timer nor a run loop, so the host's idle call does the work of both.
void TMeshloPlug::IdleTick() {
  if (hasWindows_) return;
  Cocoa.QNApplicationProcessMessages(nullptr);  // runs the timers and watches of hosted plug-ins
  MainQueue::RunQueued();
  GuardedUITick();
}

/// isAnswer: the host sent the file in reply to BrowsePlugins.
void TMeshloPlug::TakeDroppedFile(const char* name, bool isAnswer) {
  // Taken before any check, so a request is used up even if the file has the wrong type or was
  // dropped without being asked for.
  const TModuleRequest wanted = std::exchange(ModuleRequest, {});
  const String file = ToUtf16(name ? name : "");
  if (!SameText(WideExtractFileExt(file), StateFileExtension)) return;
  // The request named an existing module, so the file is loaded into that module and no new one is
  // added.
  if (isAnswer && wanted.Module) {
    TryFile(file, [&] { return wanted.Module->LoadFile(file, true); });
    return;
  }
  TPluginLoadParams params;
  params.FileName = file;
  // A file that is not an answer keeps the default port and place, even if a request was waiting.
  if (isAnswer) {
    params.ConnectPort = wanted.ConnectPort;
    params.Place = wanted.Place;
  }
  // AddModuleFromFile then takes the caption from the preset's name, unless that is the name of
  // the wrapper plug-in.
  params.CaptionFromFileName = false;
  AddModuleWithParams(params);
}

// The first module with a non-empty focus name wins; without one, the plug-in's long name is used.
// The text is kept in a member because the host receives a bare pointer, which is valid until the
// next call replaces the text.
const char* TMeshloPlug::GetDisplayName() {
  String name;
  ForEachPlugin([&name](TModularPlugin& module) {
    if (name.empty()) name = module.FormCallback().GetFocusName();
  });
  displayName_ = name.empty() ? Info->LongName : ToUtf8(name);
  return displayName_.c_str();
}

/// Passes a query about a host parameter to the linked plug-in, with the plug-in's own parameter index.
std::int64_t TMeshloPlug::QueryParam(std::int64_t id, std::int64_t index, std::int64_t value, std::int64_t fallback) {
  // ParamText carries the parameter's index inside its query structure, ParamKind in `index`.
  auto* const query = id == PlugMessage::ParamText ? reinterpret_cast<TParamTextQuery*>(value) : nullptr;
  // Keeps the linked module from being removed while it answers.
  const ModuleHold hold(*this);
  const TParamLink link = links_.Get(query ? query->Param : index);
  auto* const plugin = dynamic_cast<TModularPlugin*>(link.Module);
  if (!plugin) return fallback;
  if (!query) return plugin->GetParamKind(static_cast<int>(link.Param));
  // The plug-in gets a copy with its own parameter index, so the host's query keeps the host's
  // index. Only the answer is copied back.
  TParamTextQuery own = *query;
  own.Param = static_cast<std::int32_t>(link.Param);
  const std::int64_t answer = plugin->NativeParamQuery(own);
  query->Answer = own.Answer;
  return answer;
}

void TMeshloPlug::FetchHostOffset() {
  THostTime time{};
  Request(HostRequest::HostTime, 1, AddressOf(&time));
  // The host's time is in milliseconds: 500 ms at 48000 Hz gives 24000 samples. If the host leaves
  // the time untouched, the offset is 0.
  hostOffset_ = RoundToInt64(RenderRate.SampleRate * time.Time * 0.001);
}

void TMeshloPlug::UpdateSamplesPerTick() {
  // Written this way, the test also rejects NaN. The old tick length then stays.
  if (!(tempo_ > 0)) return;
  // A step lasts 15 / tempo seconds. At 48000 Hz, 120 BPM and 24 ticks per step, a tick has 48000
  // * 15 / (24 * 120) = 250 samples.
  samplesPerTick_ = static_cast<float>(RenderRate.SampleRate * 15.0 / (ticksPerStep_ * double(tempo_)));
}

std::int32_t TMeshloPlug::HandleHostEvent(std::int32_t event, std::int32_t value, std::int32_t third) {
  switch (event) {
    case HostEvent::Tempo:
      // The integer holds the bits of a float: 0x42F00000 is 120. Zero, negative values and NaN
      // are ignored, so tempo_ stays a valid divisor.
      if (!(std::bit_cast<float>(value) > 0)) break;
      tempo_ = std::bit_cast<float>(value);
      UpdateSamplesPerTick();
      ForEachPlugin([this](TModularPlugin& module) { module.SetTempo(tempo_); });
      break;
    case HostEvent::MidiPan:
      midiPan_ = third;
      ForEachPlugin([this](TModularPlugin& module) { module.SetMidiPan(midiPan_); });
      break;
    case HostEvent::MidiVolume:
      // Pan and volume arrive in the third argument, tempo and pitch in the second. Volume is
      // again the bits of a float, while pan and pitch are plain integers.
      midiVolume_ = std::bit_cast<float>(third);
      ForEachPlugin([this](TModularPlugin& module) { module.SetMidiVolume(midiVolume_); });
      break;
    case HostEvent::Pitch:
      midiPitch_ = value;
      ForEachPlugin([this](TModularPlugin& module) { module.SetMidiPitch(midiPitch_); });
      break;
    default:
      break;
  }
  return 0;
}

}  // namespace meshlo
