/*
 * Runs a plug-in through the generic::IPlugin interface and presents it to the host as a
 * TBaseAudioPlugin. The constructor loads a library, asks its entry function for the plug-in and
 * initializes it. UpdatePluginInfo and ReadNameAndEditor then copy what the plug-in reports into
 * the fields of the base class. Later requests are forwarded, and every call into the plug-in goes
 * through GuardedCall, TryGuardedCall, Call or Ask. The bus tables are shared with the audio
 * thread, so they change under a ProcessingLock. Teardown has a fixed order: editor, host object,
 * Close, and later Destroy and the library.
 */
#include "hosting/GenericPlugin.h"

#include <algorithm>
#include <array>

#include "bindings/DynamicLibrary.h"
#include "hosting/GenericPluginEditor.h"
#include "hosting/GenericPluginHost.h"
#include "hosting/PluginFileInfo.h"
#include "platform/WideText.h"
#include "runtime/MainQueue.h"
#include "window/ControlTypes.h"

namespace meshlo {

namespace {

/// Copies the string into a field. A string that fills the field has no terminating zero.
template <std::size_t Size>
void FillField(char (&field)[Size], StringView text) {
  const std::string utf8 = ToUtf8(text);
  const std::string_view cut = CutUtf8(utf8, Size);
  // std::copy has no bound of its own, so the cut text must not exceed Size bytes. Its result is
  // where the zeros begin: "Synth" in a field of 8 bytes is followed by 3 zeros, which also clear
  // any old contents.
  std::fill(std::copy(cut.begin(), cut.end(), field), std::end(field), '\0');
}

generic::Description Describe(const TPluginRecord& record) {
  generic::Description description{};
  description.Kind = record.Kind;
  FillField(description.Name, GetRecordText(record.Name));
  FillField(description.Path, GetRecordText(record.Path));
  description.ClassId = record.ClassId;
  description.UniqueId = record.SubPluginId;
  return description;
}

struct Bit {
  std::uint32_t From;
  std::uint32_t To;
};

// Maps each known bit on its own and drops bits that the table lacks. With ModifierBits, ssShift |
// ssLeft becomes Modifier::Shift | Modifier::Left.
std::uint32_t Translate(std::uint32_t bits, std::span<const Bit> table) {
  std::uint32_t result = 0;
  for (const Bit& bit : table) {
    if (bits & bit.From) result |= bit.To;
  }
  return result;
}

// Bits of the number that GetCapabilities returns. UpdatePluginInfo tests them one by one, so
// other bits are ignored.
enum PluginAbility : std::uint32_t { RendersBuffers = 2, NeedsTicks = 32 };

constexpr Bit ModifierBits[] = {
    {ssShift, generic::Modifier::Shift},   {ssCtrl, generic::Modifier::Ctrl},   {ssAlt, generic::Modifier::Alt},
    {ssLeft, generic::Modifier::Left},     {ssRight, generic::Modifier::Right}, {ssMiddle, generic::Modifier::Middle},
    {ssDouble, generic::Modifier::Double}, {ssTouch, generic::Modifier::Touch}, {ssPen, generic::Modifier::Pen},
    {ssSuper, generic::Modifier::Super},
};

/// The stream that the plug-in reads and writes.
class TGenericPluginStream final : public generic::IStream {
 public:
  // Holds the whole data in memory, so the plug-in never touches the host's own stream. After a
  // save, the caller takes the bytes from here.
  TMemoryStream Memory;

  TGenericPluginStream() = default;
  ~TGenericPluginStream() = default;
  /// Contains the rest of the source.
  explicit TGenericPluginStream(TStream& source) : Memory(source.ReadRest()) {}

  std::int64_t GetSize() override { return Memory.Size(); }
  std::int64_t GetPosition() override { return Memory.Position(); }
  void SetPosition(std::int64_t position) override {
    ServeForeign([&] { Memory.SetPosition(position); });
  }
  std::int32_t Read(void* buffer, std::int32_t count) override {
    // The count comes from the plug-in and may be negative. It is raised to 0 so that it cannot
    // turn into a huge size.
    return ServeForeign([&] { return static_cast<std::int32_t>(Memory.Read(buffer, std::max(count, 0))); });
  }
  std::int32_t Write(const void* buffer, std::int32_t count) override {
    return ServeForeign([&] { return static_cast<std::int32_t>(Memory.Write(buffer, std::max(count, 0))); });
  }
};

}  // namespace

// The host object is made before LoadPlugin runs, because the plug-in receives its address on
// creation. An EForeignCode error is turned into Valid and ErrorText, so construction still
// completes and the destructor will clean up whatever was loaded.
TGenericPlugin::TGenericPlugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings,
                               StringView libraryPath)
    : TBaseAudioPlugin(host, record, settings), hostObject_(std::make_unique<TGenericPluginHost>(*this)) {
  try {
    LoadPlugin(libraryPath, settings);
  } catch (const EForeignCode& error) {
    Valid = false;
    ErrorText = error.Message();
  }
}

void TGenericPlugin::LoadPlugin(StringView libraryPath, const THostSettings& settings) {
  const generic::Description description = Describe(Record);
  // plug_ is assigned only after the entry function has returned, so a callback made during
  // creation still finds it null. A missing library or entry function also gives nullptr.
  plug_ = GuardedCall([&]() -> generic::IPlugin* {
    library_ = LoadLibrary(libraryPath);
    auto* create = library_ ? Entry<generic::CreatePluginFunction>(library_, generic::CreatePluginName) : nullptr;
    return create ? create(hostObject_.get(), &description) : nullptr;
  });
  // If initialization is refused, plug_ stays set, and the destructor still has a plug-in to close
  // and destroy.
  if (!plug_ || !Call([&] { return plug_->Initialize(&settings); })) return;
  Valid = true;
  UpdatePluginInfo();
  ReadNameAndEditor();
}

TGenericPlugin::~TGenericPlugin() {
  // The editor goes first, because closing it calls into the plug-in, which must still exist then.
  Editor.reset();
  hostObject_->Orphan();
  // Clearing the field makes HasPlugin return false from here on, while the local pointer carries
  // the plug-in through the rest of the teardown.
  generic::IPlugin* plug = std::exchange(plug_, nullptr);
  if (HasFailed()) {
    // The failed plug-in may have left threads running, so its library and its host object stay in memory.
    KeepUntilExit(hostObject_.release());
    KeepUntilExit(plug);
    return;
  }
  if (!plug) {
    if (library_) TryGuardedCall([&] { FreeLibrary(library_); });
    return;
  }
  // The destructor may be called from within the plug-in's own code. The plug-in is therefore destroyed when the main
  // thread is idle again, and its library is unloaded afterwards.
  TryGuardedCall([&] { plug->Close(); });
  // The closure captures no `this`, since this object is gone when it runs. It owns the host
  // object, so the plug-in can still reach that during Destroy. The library is freed only if
  // Destroy succeeded, because otherwise its code may still be needed.
  MainQueue::Queue([plug, library = library_, host = std::shared_ptr<TGenericPluginHost>(std::move(hostObject_))] {
    if (TryGuardedCall([&] { plug->Destroy(); })) TryGuardedCall([&] { FreeLibrary(library); });
  });
}

// Runs after initialization and again from FinishLoading, so the name and the active state are
// refreshed while an existing editor is kept. Answers count as yes only if they are exactly 1.
void TGenericPlugin::ReadNameAndEditor() {
  Active = Ask([&] { return plug_->IsActive(); }) == 1;
  generic::Description description{};
  Ask([&] { plug_->GetDescription(&description); });
  DisplayName = AnsiBufToString(description.Name, generic::TextSize - 1);
  if (Editor || Ask([&] { return plug_->HasEditor(); }) != 1) return;
  generic::IEditor* editor = Ask([&] { return plug_->GetEditor(); });
  Editor = std::make_unique<TGenericPluginEditor>(*this, editor);
}

void TGenericPlugin::UpdateBuses() {
  const ProcessingLock lock(*this);  // no block may run until the owner has adapted its buffers
  UpdatePluginInfo();
  Host().IOChanged();
}

// The buses, name and editor are brought up to date before the host hears that the plug-in is
// loaded, so it does not read stale values.
void TGenericPlugin::FinishLoading() {
  UpdateBuses();
  ReadNameAndEditor();
  Host().PluginLoaded();
}

// Collects the descriptions in a local vector first, so the plug-in is questioned before this
// method takes its lock. UpdateBuses already holds a ProcessingLock when it gets here, so the lock
// must allow nesting on one thread.
void TGenericPlugin::ReadBuses(bool input) {
  TBusTable& buses = Buses(input);
  const int oldCount = buses.Count();
  std::vector<TBusDescription> descriptions;
  Ask([&] {
    generic::IBusList* list = input ? plug_->GetInputs() : plug_->GetOutputs();
    // A null list gives no buses, and a negative count skips the loop. Larger counts stop at
    // PluginLimit::Buses.
    const std::int32_t count = list ? std::min(list->GetCount(), PluginLimit::Buses) : 0;
    for (std::int32_t i = 0; i < count; ++i) {
      TBusDescription& bus = descriptions.emplace_back();
      generic::BusInfo info{};
      // The entry was already added, so a bus that cannot be read keeps its default description
      // and the later buses keep their indexes.
      if (!list->GetBus(i, &info)) continue;
      // The plug-in may have filled the whole field, so the text is terminated here before it is
      // read as a string.
      info.Name[generic::TextSize - 1] = 0;
      bus.Name = CutUtf8(info.Name, TBusDescription::MaxNameBytes);
      bus.Channels = std::clamp(info.Channels, 0, PluginLimit::Channels);
      // The flag has opposite meanings for the two directions. Flag 1 makes an input active and an
      // output inactive; flag 0 makes an input inactive and an output active.
      bus.ActiveByDefault = (info.Flag == 1) == input;
    }
  });
  const ProcessingLock lock(*this);  // the audio thread reads the buses
  // The swap keeps the locked section short: the old descriptions end up in the local vector,
  // which is destroyed after the lock is released. Reset gets the count from before the swap.
  buses.Buses.swap(descriptions);
  buses.Reset(oldCount);
}

void TGenericPlugin::UpdatePluginInfo() {
  if (!plug_) return;
  Ask([&] { plug_->BeforeInfo(); });
  const std::uint32_t abilities = Ask([&] { return plug_->GetCapabilities(); });
  // Abilities of 34 (2 + 32) clear StereoFrames and set WantsTicks; abilities of 0 do the reverse.
  // Process chooses its call by StereoFrames.
  StereoFrames = !(abilities & RendersBuffers);
  WantsTicks = abilities & NeedsTicks;
  HasSettings = true;
  ReadBuses(true);
  ReadBuses(false);
  // Counts from the plug-in are clamped, so -1 becomes 0 and code that loops over parameters stays
  // within the limit.
  ParamCount = std::clamp(Ask([&] { return plug_->GetParamCount(); }), 0, PluginLimit::Params);
  TakesNotes = true;
  SendsNotes = true;  // unknown
  IsGenerator = Ask([&] { return plug_->GetType(); }) == PluginType::Generator;
  // Without force, a changed latency is stored but not announced to the host.
  UpdateLatency(false);
  ProgramCount = std::clamp(Ask([&] { return plug_->GetProgramCount(); }), 0, PluginLimit::Programs);
  Vendor = GetText(generic::Text::Vendor);
}

void TGenericPlugin::UpdateLatency(bool force) {
  const std::int32_t latency = Ask([&] { return plug_->GetLatency(force); });
  if (latency == Latency) return;
  // Stored before the host is told, so the host finds the new value. If Latency is 64 and the
  // plug-in answers 128, both modes store 128, but only force calls LatencyChanged. An unchanged
  // value ends the method above.
  Latency = latency;
  if (force) Host().LatencyChanged();
}

/// Calls `read` with a buffer of generic::TextSize bytes, and returns the text that the plug-in writes to it.
template <class Read>
String TGenericPlugin::ReadText(Read read) {
  // Zeroed first, so a plug-in that writes nothing yields an empty text. The last byte is left out
  // of the conversion.
  std::array<char, generic::TextSize> text{};
  Ask([&] { read(text.data()); });
  return AnsiBufToString(text.data(), text.size() - 1);
}

String TGenericPlugin::GetText(std::int32_t number) {
  return ReadText([&](char* text) { plug_->GetText(number, text); });
}

// Processing.

void TGenericPlugin::Process(float* const* inputs, float* const* outputs, int frames) {
  Call(
      [&] { StereoFrames ? plug_->Process(inputs, outputs, frames) : plug_->ProcessBuffers(inputs, outputs, frames); });
}
void TGenericPlugin::FlushVoices() {
  Call([&] { plug_->FlushVoices(); });
}
void TGenericPlugin::Tick() {
  Call([&] { plug_->Tick(); });
}
void TGenericPlugin::Reset() {
  Ask([&] { plug_->Reset(); });
}
void TGenericPlugin::SendMidiMessage(int port, std::uint32_t message, int frameOffset) {
  Call([&] { plug_->SendMidiMessage(port, message, frameOffset); });
}
void TGenericPlugin::NoteOn(const TNoteOn& note) {
  Call([&] {
    plug_->NoteOn(note.VoiceIndex, note.Tag, note.Key, note.Pitch, note.Velocity, note.Channel, note.Length,
                  note.IsLive, note.FrameOffset);
  });
}
void TGenericPlugin::NoteOff(const TNoteOff& note) {
  Call([&] {
    plug_->NoteOff(note.VoiceIndex, note.Tag, note.Key, note.ReleaseVelocity, note.Channel, note.IsLive,
                   note.FrameOffset);
  });
}
void TGenericPlugin::SetPitchBend(int cents) {
  Call([&] { plug_->SetPitchBend(0, 0, cents, 0); });
}
void TGenericPlugin::SetPitchBendRange(int semitones) {
  Ask([&] { plug_->SetPitchBendRange(semitones); });
}

// Settings.

void TGenericPlugin::SetActive(bool active) {
  TBaseAudioPlugin::SetActive(active);
  Ask([&] { plug_->SetActive(active); });
  // The plug-in is asked again, so Active holds the state it reports, which may differ from the
  // requested one.
  Active = Ask([&] { return plug_->IsActive(); }) == 1;
}
void TGenericPlugin::SetSampleRate(std::int32_t rate) {
  TBaseAudioPlugin::SetSampleRate(rate);
  Ask([&] { plug_->SetSampleRate(rate); });
}
void TGenericPlugin::SetBlockSize(std::int32_t frames) {
  TBaseAudioPlugin::SetBlockSize(frames);
  Ask([&] { plug_->SetBlockSize(frames); });
}
void TGenericPlugin::SetTempo(double tempo) {
  TBaseAudioPlugin::SetTempo(tempo);
  Ask([&] { plug_->SetTempo(tempo); });
}
void TGenericPlugin::SetTimeSignature(std::int32_t stepsPerBar, std::int32_t stepsPerBeat, std::int32_t ppq) {
  TBaseAudioPlugin::SetTimeSignature(stepsPerBar, stepsPerBeat, ppq);
  // Built from the fields of the base class rather than the arguments, so the base call above has
  // to come first.
  const generic::TimeSignature signature{StepsPerBar, StepsPerBeat, PPQ};
  Ask([&] { plug_->SetTimeSignature(&signature); });
}
void TGenericPlugin::SetPlaying(bool playing) {
  TBaseAudioPlugin::SetPlaying(playing);
  Ask([&] { plug_->SetPlaying(playing); });
}
void TGenericPlugin::SetSongPosition(std::int64_t samples, bool hasJumped) {
  TBaseAudioPlugin::SetSongPosition(samples, hasJumped);
  // The plug-in takes a 32-bit position. A position of 3000000000 samples is passed as 2147483647
  // instead of wrapping to a negative number; at 48 kHz that limit is reached after about 12.4
  // hours.
  const auto position = static_cast<std::int32_t>(std::min<std::int64_t>(samples, INT32_MAX));
  Ask([&] { plug_->SetSongPosition(position, hasJumped, hasJumped); });
}
void TGenericPlugin::SetIOLatency(std::int32_t input, std::int32_t output) {
  TBaseAudioPlugin::SetIOLatency(input, output);
  Ask([&] { plug_->SetIOLatency(input, output); });
}
void TGenericPlugin::SetHostValue20(float value) {
  Ask([&] { plug_->SetHostValue20(value); });
}
void TGenericPlugin::SetTickRate(std::int32_t value) {
  Ask([&] { plug_->SetTickRate(value); });
}
void TGenericPlugin::SetPolyphony(std::int32_t voices) {
  Ask([&] { plug_->SetPolyphony(voices); });
}

// Parameters and programs.

String TGenericPlugin::GetParamName(int index) {
  return ReadText([&](char* text) { plug_->GetParamName(index, text, generic::TextSize); });
}
String TGenericPlugin::GetParamDisplay(int index) {
  return ReadText([&](char* text) { plug_->GetParamDisplay(index, text, generic::TextSize, false); });
}
String TGenericPlugin::GetParamLabel(int index) {
  return ReadText([&](char* text) { plug_->GetParamLabel(index, text, generic::TextSize); });
}
float TGenericPlugin::GetParamValue(int index) {
  return Ask([&] { return plug_->GetParamValue(index, false); });
}
void TGenericPlugin::SetParamValue(int index, float value, bool updateEditor, bool report) {
  // The plug-in expects `report` before `updateEditor`, the reverse of this method's order. Both
  // are bool, so the compiler would not notice a swap.
  Ask([&] { plug_->SetParamValue(index, value, report, updateEditor); });
}
String TGenericPlugin::GetProgramName(int index) {
  return ReadText([&](char* text) { plug_->GetProgramName(index, false, text, generic::TextSize); });
}
void TGenericPlugin::SetCurrentProgram(int index) {
  Ask([&] { plug_->SetCurrentProgram(index, false); });
}
void TGenericPlugin::SetProgramName(int index, String& name, bool notify) {
  // The UTF-8 text is a temporary that lives only until this call ends. The name is then read
  // back, so the caller receives what the plug-in actually kept.
  Ask([&] { plug_->SetProgramName(index, ToUtf8(name).c_str(), notify); });
  name = GetProgramName(index);
}

// State and files.

bool TGenericPlugin::SaveRestoreState(TStream& stream, bool save) {
  if (save) {
    TGenericPluginStream state;
    Call([&] { plug_->SaveState(&state, 0); });
    stream.Put(state.Memory.Bytes());
  } else {
    // Takes everything that is left in the source, so the state must be the last item in the
    // stream.
    TGenericPluginStream state(stream);
    Call([&] { plug_->LoadState(&state, 0); });
  }
  return true;
}
void TGenericPlugin::StoreState() {
  Ask([&] { plug_->StoreState(); });
}
void TGenericPlugin::RestoreStoredState() {
  Ask([&] { plug_->RestoreStoredState(); });
}
bool TGenericPlugin::LoadCubasePreset(TStream& stream) {
  TGenericPluginStream preset(stream);
  Call([&] { plug_->LoadCubasePreset(&preset); });
  return true;
}
void TGenericPlugin::SaveCubasePreset(TStream& stream, bool asProgram) {
  TGenericPluginStream preset;
  Call([&] { plug_->SaveCubasePreset(&preset, asProgram); });
  stream.Put(preset.Memory.Bytes());
}
bool TGenericPlugin::LoadVstPreset(TStream& stream) {
  TGenericPluginStream preset(stream);
  Call([&] { plug_->LoadVstPreset(&preset); });
  return true;
}

// Identity.

String TGenericPlugin::GetCategoryName() { return GetText(generic::Text::Category); }
std::int32_t TGenericPlugin::GetUniqueID() {
  // Starts zeroed, so the ID is 0 if the plug-in does not fill it in.
  generic::Description description{};
  Ask([&] { plug_->GetDescription(&description); });
  return description.UniqueId;
}

// User interface.

void TGenericPlugin::Idle() {
  Ask([&] { plug_->Idle(); });
  // The cast relies on ReadNameAndEditor, which creates the editor as a TGenericPluginEditor.
  if (Editor) static_cast<TGenericPluginEditor&>(*Editor).Idle();
}
bool TGenericPlugin::KeyDown(const TPluginKeyEvent& event) {
  // The shift state is translated into the plug-in's own modifier bits. The key counts as handled
  // only if the answer is 1.
  return Ask([&] { return plug_->KeyDown(event.Key, Translate(event.Shift, ModifierBits)); }) == 1;
}
bool TGenericPlugin::KeyUp(const TPluginKeyEvent& event) {
  return Ask([&] { return plug_->KeyUp(event.Key, Translate(event.Shift, ModifierBits)); }) == 1;
}
bool TGenericPlugin::MouseWheel(int delta) {
  return Ask([&] { return plug_->MouseWheel(delta); }) == 1;
}
void TGenericPlugin::SetSettingsVisible(bool visible) {
  Ask([&] { plug_->SetSettingsVisible(visible); });
}
void TGenericPlugin::SetEditorFlag(bool value) {
  Ask([&] { plug_->SetEditorFlag(value); });
}

}  // namespace meshlo
