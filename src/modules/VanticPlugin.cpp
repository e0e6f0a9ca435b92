/*
 * Runs one native plug-in for the host, from loading its library to taking it down. The
 * constructor prepares the host object and the voices, then LoadPlugin creates the plug-in and
 * sends it the current settings; later setters forward changes, and Process renders the blocks.
 * Calls into foreign code go through Call, Ask or TryGuardedCall, so that a failure there can be
 * handled here. The process lock keeps rendering apart from changes that must fall between blocks,
 * and state_ holds the latest good state, which can be saved even after the plug-in has crashed.
 */
#include "modules/VanticPlugin.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <chrono>
#include <cmath>
#include <future>
#include <thread>

#include "bindings/DynamicLibrary.h"
#include "hosting/PluginKinds.h"
#include "hosting/StateFile.h"
#include "hosting/WrapperState.h"
#include "modules/VanticEngine.h"
#include "modules/VanticPluginEditor.h"
#include "platform/Files.h"
#include "platform/StreamAdapter.h"
#include "runtime/Scope.h"
#include "runtime/SpanStream.h"
#include "vantic/MakerPlugins.h"
#include "vantic/NativePlugLibrary.h"

namespace meshlo {

namespace {

constexpr int ParamNotice = 0;  // ID of the queued notices
constexpr int ParamNoticeCount = 64;
// The second argument of SaveOrLoadState when saving; RestoreState passes 0 to load.
constexpr std::int32_t SaveFlag = -1;
constexpr int Message17Value = 4;

// Both paths have to be set before plug-ins are created: CreateVanticPlugin loads one of these
// files, and the constructor recognizes a wrapper by comparing file names with both.
String effectWrapper;
String generatorWrapper;

// Host events carry only integers, so a float travels as its bit pattern: 1.0 becomes 0x3F800000.
std::int32_t FloatBits(float value) { return std::bit_cast<std::int32_t>(value); }

}  // namespace

void SetVanticWrapperPaths(StringView effectPath, StringView generatorPath) {
  effectWrapper = effectPath;
  generatorWrapper = generatorPath;
}

// Audio Unit generators are the exception among the generator kinds and run in the effect wrapper.
bool NeedsGeneratorWrapper(std::int32_t kind) {
  return IsGeneratorKind(kind) && kind != PluginKind::AudioUnitGenerator;
}

const String& VanticWrapperPath(std::int32_t kind) {
  return NeedsGeneratorWrapper(kind) ? generatorWrapper : effectWrapper;
}

// Loads a wrapper as the native plug-in and then asks it to load the plug-in of the record.
// Returns null if the wrapper file is missing, if it cannot be loaded, or if it answers the
// request with a negative number.
std::unique_ptr<TVanticPlugin> TVanticPlugin::CreateVanticPlugin(TAudioPluginHostIf* host, const TPluginRecord& record,
                                                                 const THostSettings& settings,
                                                                 TOVPluginHostIf& module) {
  const String& path = VanticWrapperPath(record.Kind);
  if (!FileExistsNotDir(path)) return nullptr;
  const std::int32_t kind = NeedsGeneratorWrapper(record.Kind) ? PluginKind::NativeGenerator : PluginKind::NativeEffect;
  // The new object gets the record of the wrapper, so its Record and Name do not describe the
  // wrapped plug-in. That one is passed on only in the request below.
  const TPluginRecord wrapper = MakePluginRecord(kind, WrapperPluginName, path);
  auto plugin = std::make_unique<TVanticPlugin>(host, wrapper, settings, module);
  if (!plugin->Valid) return nullptr;

  // The request holds bare pointers to these strings and into the record, so they have to live
  // until Dispatch returns.
  const std::string name = ToUtf8(GetRecordText(record.Name));
  const std::string file = ToUtf8(GetRecordText(record.Path));
  const auto* identity = reinterpret_cast<const std::byte*>(&record) + PluginIdentityOffset;
  TWrapRequest request{record.Kind, name.c_str(), file.c_str(), identity};
  TMemoryStream freshState;
  WriteWrapperStateData(freshState, record, false, false, {});
  // Set before the wrapped plug-in is loaded, so that SaveRestoreState has a state to write even
  // if the plug-in fails before its first successful save.
  plugin->state_ = ShareBytes(freshState.Take());
  const std::int64_t answer = plugin->Dispatch(PlugMessage::CreateModule, 0, AddressOf(&request));
  return answer < 0 ? nullptr : std::move(plugin);
}

TVanticPlugin::TVanticPlugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings,
                             TOVPluginHostIf& module, bool useSdkLibrary)
    : TForeignPlugin(host),
      Record(record),
      IsEffect(record.Kind == PluginKind::NativeEffect),
      Name(GetRecordText(record.Name)),
      DisplayName(Name),
      engine_(std::make_unique<TVanticEngine>(*this)),
      module_(module),
      sampleRate_(settings.SampleRate),
      blockSize_(settings.BlockSize),
      tempo_(settings.Tempo),
      stepsPerBar_(settings.StepsPerBar),
      stepsPerBeat_(settings.StepsPerBeat),
      ppq_(settings.PPQ),
      paramNotices_(ParamNoticeCount) {
  // voices_ holds plain pointers, while ownedVoices_ owns the objects and has to keep them alive.
  while (ownedVoices_.size() < PreparedVoices) {
    ownedVoices_.push_back(std::make_unique<TVanticVoice>());
    voices_.Add(ownedVoices_.back().get());
  }
  // The version and the scratch buffers have to be ready before LoadPlugin, because the plug-in
  // reads these fields directly.
  engine_->Version = module_.RealHost().Host.Version;
  engine_->GrowScratch(settings.BlockSize);

  const String path = GetRecordText(record.Path);
  const String name = ExtractFileName(path);
  // Only the file names are compared, not the folders. The test for an empty name keeps a plug-in
  // without a path from matching a wrapper path that has not been set.
  isWrapper_ = !name.empty() &&
               (SameText(name, ExtractFileName(effectWrapper)) || SameText(name, ExtractFileName(generatorWrapper)));
  try {
    LoadPlugin(useSdkLibrary);
  } catch (const EForeignCode& error) {
    // LoadPlugin sets Valid before it sends the first settings, so it has to be taken back if one
    // of those calls fails.
    Valid = false;
    ErrorText = error.Message();
  }
}

void TVanticPlugin::LoadPlugin(bool useSdkLibrary) {
  const String path = GetRecordText(Record.Path);
  const auto tag = AddressOf(this);
  {
    const SavedSignalHandlers signals;
    // The block ends both objects as soon as the plug-in exists, before any settings are sent.
    const During loading(loading_, true);
    plug_ = Call([&] {
      // Without a path, the module creates the plug-in itself and no library is loaded here.
      return path.empty() ? module_.CreateHostedPlugin(engine_.get(), *this)
                          : LoadNativePlugLibrary(path, tag, *engine_, library_, useSdkLibrary);
    });
  }
  if (!plug_ || !plug_->Info) return;

  Valid = true;
  SetPolyphony(plug_->Info->DefaultPolyphony);
  TTimeSignature signature{stepsPerBar_, stepsPerBeat_, ppq_};
  // The settings are sent directly, because setters such as SetSampleRate skip a value that equals
  // the stored one, and the constructor has already stored them all. The signature is a local
  // variable, so its address is good only during this call.
  Call([&] {
    plug_->HandleMessage(PlugMessage::SampleRate, 0, sampleRate_);
    plug_->HandleMessage(PlugMessage::BlockSize, 0, blockSize_);
    plug_->HandleMessage(PlugMessage::TimeSignature, 0, AddressOf(&signature));
    plug_->HandleHostEvent(HostEvent::Tempo, FloatBits(static_cast<float>(tempo_)), 0);
    plug_->HandleMessage(PlugMessage::Message17, 0, Message17Value);
    plug_->HandleMessage(PlugMessage::Playing, 0, playing_);
    plug_->HandleMessage(PlugMessage::ProcessMode, 0, StandardProcessMode);
    wideScale_ = plug_->HandleMessage(PlugMessage::WideScale, 0, 0) != 0;
  });
  Editor = std::make_unique<TVanticPluginEditor>(*this);
  BusesChanged();
}

TVanticPlugin::~TVanticPlugin() {
  // The editor goes first, while the plug-in it belongs to still exists.
  Editor.reset();
  {
    // Other modules may be following these voices in a block.
    const ProcessingLock lock(*this);
    for (const auto& voice : ownedOutputVoices_) voice->Callback.ClearListeners();
  }
  KillAllVoices();
  bool clean = !HasFailed() && !menuOpen_;  // while a menu is open, a call inside the plug-in has not returned yet
  // plug_ is cleared before DestroySelf, so requests that the plug-in makes while it is being
  // destroyed find no plug-in to call.
  TVanticPlug* const plug = std::exchange(plug_, nullptr);
  if (plug && clean) {
    // A crash in here clears the flag, and everything is then kept as after an earlier failure.
    // Locks that the plug-in still holds are released in both cases.
    clean = TryGuardedCall([plug] { plug->DestroySelf(); });
    ReleaseForeignLocks();
  }
  if (clean) {
    // The library is freed after the plug-in, whose DestroySelf runs code from it.
    if (library_) TryGuardedCall([this] { FreeLibrary(library_); });
  } else {
    // The plug-in may still have running threads or unfinished calls, so its library, the plug-in and the host object
    // are never deleted.
    engine_->Orphan();
    KeepUntilExit(engine_.release());
    KeepUntilExit(plug);
  }
}

TVanticPlugHost& TVanticPlugin::HostObject() const { return *engine_; }

// Undoes the holds that the plug-in has left open, one level at a time: after three unmatched
// calls of LockProcessing, the first loop runs three times.
void TVanticPlugin::ReleaseForeignLocks() {
  while (processHolds_.Depth() > 0) engine_->UnlockProcessing();
  while (staticHolds_.Depth() > 0) engine_->UnlockStatic(0);
}

std::int64_t TVanticPlugin::Dispatch(std::int64_t id, std::int64_t index, std::int64_t value) {
  return Ask([&] { return plug_->HandleMessage(id, index, value); });
}

void TVanticPlugin::SendHostEvent(std::int32_t event, std::int32_t value, std::int32_t third) {
  Ask([&] { plug_->HandleHostEvent(event, value, third); });
}

String TVanticPlugin::ItemText(std::int32_t section, std::int32_t index, std::int32_t value) {
  // Larger than the interface requires, because some plug-ins write too much.
  std::array<char, 1024> text{};
  Ask([&] { plug_->GetItemName(section, index, value, text.data()); });
  // Ends the text if the plug-in filled the whole array. If it wrote nothing, the text is empty,
  // because the array starts with zeros.
  text.back() = 0;
  return ToUtf16(text.data());
}

void TVanticPlugin::ResumeProcessing() {
  // The count never falls below 0, so a surplus call does nothing. If another thread changes the
  // count first, the exchange fails, loads the new value and tries again, or stops at 0. resumed_
  // is set before the count drops, so that Process can tell that there was an interruption.
  int count = suspendCount_;
  if (count > 0) resumed_ = true;
  while (count > 0 && !suspendCount_.compare_exchange_weak(count, count - 1)) {
  }
}

/// Gives the plug-in access to the buffers of the block through its host object.
struct TVanticPlugin::BlockBuffers {
  // The pointers are valid only during the block. They are cleared on every way out, and
  // GetIOBuffer then returns no buffer.
  TVanticPlugin& Plugin;

  BlockBuffers(TVanticPlugin& plugin, float* const* inputs, float* const* outputs) : Plugin(plugin) {
    Plugin.inputs_ = inputs;
    Plugin.outputs_ = outputs;
  }
  ~BlockBuffers() { Plugin.inputs_ = Plugin.outputs_ = nullptr; }
};

// Returns true if the sound does not continue smoothly from the last block, so that the caller can
// fade. The process lock is held while the block is rendered.
bool TVanticPlugin::Process(float* const* inputs, float* const* outputs, int frames) {
  bool jumps = false;
  {
    const std::scoped_lock lock(processLock_);
    // The order matters: an inactive plug-in lets the input through even while it is suspended.
    const Sound sound = InfoFlags() & PlugFlag::NoAudio || !Active ? Sound::Input
                        : suspendCount_ > 0                        ? Sound::Silence
                                                                   : Sound::Plugin;
    const Sound lastSound = std::exchange(lastSound_, sound);
    // A change between plug-in, silence and input counts as a jump. If processing was suspended
    // and resumed between two blocks, both have the sound of the plug-in, and only resumed_
    // reveals the gap. The very first block has nothing to jump from.
    jumps = lastSound != Sound::Unknown && (lastSound != sound || resumed_);
    if (resumed_) resumed_ = false;
    const BlockBuffers buffers(*this, inputs, outputs);
    // Only the main buses are passed as arguments. The plug-in gets the others from its host
    // object, through BlockBuffers.
    const float* source = Inputs.Count() > 0 ? inputs[0] : nullptr;
    float* destination = Outputs.Count() > 0 ? outputs[0] : nullptr;
    if (sound == Sound::Input) {
      // The buffers hold interleaved stereo, so 512 frames are 1024 values.
      if (source && destination) std::copy_n(source, frames * 2, destination);
    } else if (sound == Sound::Plugin) {
      const bool generates = InfoFlags() & PlugFlag::Generator;
      Call([&] {
        generates ? plug_->RenderGenerator(destination, frames) : plug_->RenderEffect(source, destination, frames);
      });
    } else if (isWrapper_) {
      // Reached only during silence. A wrapper learns how many frames it misses; other plug-ins
      // are not called.
      Call([&] { plug_->HandleMessage(PlugMessage::SkippedFrames, 0, frames); });
    }
  }
  FlushVoices();
  return jumps;
}

void TVanticPlugin::Reset() {
  Dispatch(PlugMessage::Reset);
  KillAllVoices();
  // Comes after the message, because the plug-in may drop the pitch while it handles the reset.
  RestoreMidiPitch();
  resumed_ = false;  // the next block starts without a fade
}

void TVanticPlugin::Tick() {
  RefreshVoices();
  if (InfoFlags() & PlugFlag::WantsTicks) {
    const std::scoped_lock lock(processLock_);
    Call([&] { plug_->OnTick(); });
  }
  RefreshVoices();
}

void TVanticPlugin::SendMidiMessage(std::uint32_t message) {
  if (!rawMidiInput_) return;
  // The lowest byte is the status: 0x00643C90 is split into 0x90, 0x3C and 0x64, a note-on for key
  // 60 with velocity 100.
  const auto byte = [message](int index) { return static_cast<std::uint8_t>(message >> index * 8); };
  const TMidiMessage record{byte(0), byte(1), byte(2), 0};
  const std::scoped_lock lock(processLock_);
  Call([&] { plug_->ReceiveMIDI(&record); });
}

void TVanticPlugin::SetActive(bool active) {
  Dispatch(PlugMessage::Active, 0, active);
  // Changed after the message, so that Process does not render until the plug-in knows that it is
  // active.
  Active = active;
}

void TVanticPlugin::SetSampleRate(std::int32_t rate) {
  if (rate == sampleRate_) return;
  sampleRate_ = rate;
  // Makes the change fall between two blocks, never into one.
  const std::scoped_lock lock(processLock_);
  Dispatch(PlugMessage::SampleRate, 0, rate);
  RestoreMidiPitch();
  resumed_ = false;  // the next block starts without a fade
}

void TVanticPlugin::SetBlockSize(std::int32_t frames) {
  blockSize_ = frames;
  const std::scoped_lock lock(processLock_);
  // The buffers grow before the plug-in hears of the new size, because it may use them for blocks
  // of that size at once.
  engine_->GrowScratch(frames);
  Dispatch(PlugMessage::BlockSize, 0, frames);
  RestoreMidiPitch();
}

void TVanticPlugin::SetTempo(double tempo) {
  if (tempo == tempo_) return;
  tempo_ = tempo;
  SendHostEvent(HostEvent::Tempo, FloatBits(static_cast<float>(tempo)));
}

void TVanticPlugin::SetTimeSignature(std::int32_t stepsPerBar, std::int32_t stepsPerBeat, std::int32_t ppq) {
  if (stepsPerBar == stepsPerBar_ && stepsPerBeat == stepsPerBeat_ && ppq == ppq_) return;
  // Values below 1 are refused before anything is stored, so the last valid signature stays in
  // force.
  if (stepsPerBar < 1 || stepsPerBeat < 1 || ppq < 1) return;
  stepsPerBar_ = stepsPerBar;
  stepsPerBeat_ = stepsPerBeat;
  ppq_ = ppq;
  TTimeSignature signature{stepsPerBar, stepsPerBeat, ppq};
  Dispatch(PlugMessage::TimeSignature, 0, AddressOf(&signature));
}

void TVanticPlugin::SetPlaying(bool playing) {
  if (playing == playing_) return;
  playing_ = playing;
  Dispatch(PlugMessage::Playing, 0, playing);
}

void TVanticPlugin::SongPositionChanged() { Dispatch(PlugMessage::SongPosition); }

void TVanticPlugin::PrepareFirstBlock() {
  // lastSound_ is unknown until Process has run once, so a wrapper gets the song position before
  // its first block.
  if (isWrapper_ && lastSound_ == Sound::Unknown) SongPositionChanged();
}

void TVanticPlugin::SetProcessMode(std::int32_t mode) {
  if (std::exchange(processMode_, mode) == mode) return;
  Dispatch(PlugMessage::ProcessMode, 0, mode);
  RestoreMidiPitch();
}

void TVanticPlugin::SetIOLatency(std::int32_t input, std::int32_t output) {
  if (input == inputLatency_ && output == outputLatency_) return;
  inputLatency_ = input;
  outputLatency_ = output;
  Dispatch(PlugMessage::HostLatencies, input, output);
}

void TVanticPlugin::SetPolyphony(std::int32_t value) { SendHostEvent(HostEvent::Polyphony, value); }

void TVanticPlugin::SetMidiPan(float pan) {
  // Channel 0 stands for all channels here, because the loop below gives them the same pan.
  if (pan == channels_[0].Pan) return;
  for (ChannelState& channel : channels_) channel.Pan = pan;
  if (SendsMidi) {
    // The event carries the pan twice, counted from 0 and from the centre: 0.5 gives 96 and 32,
    // and -1 gives 0 and -64.
    const auto position = static_cast<std::int32_t>(std::nearbyint(pan * 64));
    SendHostEvent(HostEvent::MidiPan, position + 64, position);
  }
}

void TVanticPlugin::SetMidiVolume(float volume) {
  if (volume == channels_[0].Volume) return;
  for (ChannelState& channel : channels_) channel.Volume = volume;
  if (SendsMidi) {
    // Sends the volume as a MIDI value and also exactly, as float bits. With the default rounding,
    // 0.5 gives 63.5 and thus 64.
    SendHostEvent(HostEvent::MidiVolume, static_cast<std::int32_t>(std::nearbyint(volume * 127)), FloatBits(volume));
  }
}

void TVanticPlugin::SetMidiPitch(std::int32_t cents) {
  // Stored even if no MIDI is sent. There is no test for an unchanged value, because
  // RestoreMidiPitch sends the stored one again.
  midiPitch_ = cents;
  if (SendsMidi) SendHostEvent(HostEvent::Pitch, cents);
}

/// Some plug-ins reset the pitch when they load a state or a preset file, when they are reset, or when the sample rate,
/// the block size or the process mode changes.
void TVanticPlugin::RestoreMidiPitch() {
  // A pitch of 0 needs no message, since that is where a reset leaves the plug-in.
  if (midiPitch_ != 0) SetMidiPitch(midiPitch_);
}

void TVanticPlugin::SetCurrentProgram(int index) {
  if (!Valid) return;
  Dispatch(PlugMessage::SelectProgram, index);
}

bool TVanticPlugin::SaveRestoreState(TStream& stream, bool save) {
  // Loading takes everything that is left in the stream, so the caller has to limit it to this
  // state.
  if (!save) return RestoreState(ShareBytes(stream.ReadRest()));
  const AtExit put([&] { stream.Put(std::span(*state_)); });  // the last valid state, even if the plug-in crashes
  // A result of false means that the plug-in gave no new state; the previous one is still written
  // when the method ends.
  return UpdateState();
}

bool TVanticPlugin::UpdateState() {
  // A plug-in that has failed is not called again here, and state_ keeps its last good content.
  if (HasFailed()) return false;
  TMemoryStream state;
  TStreamAdapter adapter(state);
  stateFailed_ = false;
  Call([&] { plug_->SaveOrLoadState(&adapter, SaveFlag); });
  // An error of the stream is raised only now, outside the plug-in, and before state_ is replaced.
  adapter.RaiseError();
  if (!stateFailed_) state_ = ShareBytes(state.Take());
  return !stateFailed_;
}

/// The plug-in may have crashed while it held a lock of its own, and could now deadlock. It is therefore called on
/// another thread, and this thread waits for it only for a limited time.
bool TVanticPlugin::RescueState() {
  constexpr std::chrono::seconds timeout{2};
  // Shared by both threads, so that a call that returns after the timeout still finds its stream
  // and its promise.
  struct Answer {
    TMemoryStream State;
    TStreamAdapter Adapter{State};
    std::promise<bool> Whole;
    std::atomic<bool> Awaited = true;  // the owner is still waiting; afterwards, it may be deleted
  };
  if (!plug_ || std::exchange(triedRescue_, true)) return false;  // the first attempt may still be running
  const auto answer = std::make_shared<Answer>();
  std::future<bool> whole = answer->Whole.get_future();
  stateFailed_ = false;
  std::thread([this, answer, plug = plug_, save = isWrapper_ ? SaveAfterFailure : SaveFlag] {
    const bool done = TryGuardedCall([&] { plug->SaveOrLoadState(&answer->Adapter, save); });
    // Runs on this thread, because the failed call took its locks here. After the timeout, this
    // object must not be touched any more.
    if (!done && answer->Awaited) ReleaseForeignLocks();
    answer->Whole.set_value(done);
  }).detach();
  answer->Awaited = whole.wait_for(timeout) == std::future_status::ready;
  // The order matters: after a timeout, get() would wait for the stuck call without limit. The
  // state is read only once the other thread has finished writing it.
  if (!answer->Awaited || !whole.get() || stateFailed_) return false;
  state_ = ShareBytes(answer->State.Take());
  return true;
}

bool TVanticPlugin::RestoreState(TSharedBytes state) {
  // New blocks are silent from here on, and the empty locked block below waits for one that is
  // still running. The lock is not held during the load, so the audio thread does not wait for the
  // plug-in. Processing resumes on every way out.
  SuspendProcessing();
  const AtExit resume([this] { ResumeProcessing(); });
  { const std::scoped_lock endOfBlock(processLock_); }
  // Stored before the plug-in sees it, so these bytes can still be saved if loading them crashes
  // the plug-in. The parameter keeps its own share, which the stream reads from.
  state_ = state;
  TSpanStream stream(*state);
  TStreamAdapter adapter(stream);
  stateFailed_ = false;
  Call([&] { plug_->SaveOrLoadState(&adapter, 0); });
  RestoreMidiPitch();
  return !stateFailed_;
}

bool TVanticPlugin::LoadStateFile(StringView path) {
  if (!FileExistsNotDir(path)) return false;
  TPluginPresetInfo preset;
  ReadPluginPresetInfo(path, preset);
  // A preset of another plug-in is refused. Name comes from the record, so a display name set by
  // the plug-in has no influence.
  if (!SameText(preset.Name, Name)) return false;
  TMemoryStream state(std::move(preset.State));
  return SaveRestoreState(state, false);
}

bool TVanticPlugin::LoadFile(StringView fileName, bool asData) {
  if (!FileExistsNotDir(fileName)) return false;
  // With asData, even a state file goes to the plug-in as an ordinary file.
  if (!asData && SameText(WideExtractFileExt(fileName), StateFileExtension)) return LoadStateFile(fileName);
  const std::string name = ToUtf8(fileName);
  const auto answer =
      Call([&] { return plug_->HandleMessage(PlugMessage::FileDropped, asData, AddressOf(name.c_str())); });
  RestoreMidiPitch();
  // Only a wrapper's answer of 0 counts as a failure.
  return answer != 0 || !isWrapper_;  // other plug-ins return arbitrary values
}

void TVanticPlugin::Idle() {
  paramNotices_.Drain([&](const TQueuedMessage& notice) {
    if (notice.Id != ParamNotice) return;
    // The notice only says which parameter changed. The value is read now, so several notices for
    // one parameter all show the latest value.
    AccessParam(static_cast<int>(notice.Param), 0, ParamAccess::Get | ParamAccess::UpdateEditor);
  });
  if (idleMode_ == IdleWhen::Always || (idleMode_ == IdleWhen::EditorOpen && Editor && Editor->IsOpen)) {
    Ask([&] { plug_->IdleTick(); });
  }
}

/// Sends a message for which the plug-in returns the address of a text, or 0 if there is none.
String TVanticPlugin::DispatchForText(std::int64_t id, std::int64_t index) {
  String text;
  Ask([&] {
    const auto* answer = reinterpret_cast<const char*>(plug_->HandleMessage(id, index, 0));
    // The text is copied inside the guarded call, because the address comes from the plug-in and
    // may be bad. If the call fails, the result is empty.
    if (answer) text = ToUtf16(answer);
  });
  return text;
}

String TVanticPlugin::GetDescription() { return DispatchForText(PlugMessage::DisplayName); }
String TVanticPlugin::GetUsedFile(int index) { return DispatchForText(PlugMessage::CollectedFile, index); }
String TVanticPlugin::GetProgramName(int index) { return ItemText(ItemName::Program, index); }
// Only exactly 1 counts, since plug-ins may answer unknown messages with arbitrary values.
bool TVanticPlugin::IsDebugMode() { return Dispatch(PlugMessage::DebugMode) == 1; }
void TVanticPlugin::AfterLoad() { Dispatch(PlugMessage::Loaded); }
void TVanticPlugin::HideAllWindows() { Dispatch(PlugMessage::HideAllWindows); }

void TVanticPlugin::SetSettingsVisible(bool visible) {
  // The plug-in may respond with the same request.
  if (std::exchange(inSettingsCall_, true)) return;
  Dispatch(PlugMessage::SettingsVisible, 0, visible);
  inSettingsCall_ = false;
}

void TVanticPlugin::NotifyVisibleArea(std::int64_t topLeft, std::int64_t bottomRight) {
  std::int64_t values[2] = {topLeft, bottomRight};
  Dispatch(PlugMessage::VisibleArea, 0, AddressOf(values));
}

std::int64_t TVanticPlugin::QueryParamText(TParamTextQuery& record) {
  return Dispatch(PlugMessage::ParamText, 0, AddressOf(&record));
}

TBufferInfo TVanticPlugin::GetIOBuffer(bool input, int index) {
  const int count = Buses(input).Count();
  float* const* buffers = input ? inputs_ : outputs_;
  TBufferInfo buffer{};
  // Outside a block there are no buffers, and the address stays null. An index out of range takes
  // the nearest bus: with three buses, 7 gives the third and -1 the first.
  if (buffers && count > 0) buffer.Buffer = buffers[std::clamp(index, 0, count - 1)];
  if (input) buffer.Flags |= 1;
  return buffer;
}

}  // namespace meshlo
