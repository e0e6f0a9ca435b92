#include "hosting/BaseAudioPlugin.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "hosting/Midi.h"
#include "runtime/MainQueue.h"
#include "settings/Translation.h"

namespace meshlo {

namespace {

std::uint32_t NoteMessage(std::uint32_t status, std::uint8_t channel, float key, std::uint8_t velocity) {
  const float data1 = std::nearbyint(std::clamp(key, 0.0f, 127.0f));
  return PackMidi(status | (channel & 15u), static_cast<std::uint32_t>(data1), velocity);
}

}  // namespace

void TBusTable::Reset(int first) {
  States.resize(Buses.size());
  for (std::size_t i = static_cast<std::size_t>(std::max(first, 0)); i < Buses.size(); ++i) {
    States[i] = {0, Buses[i].ActiveByDefault};
  }
}

TBaseAudioPlugin::TBaseAudioPlugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings)
    : Record(record),
      Name(GetRecordText(record.Name)),
      DisplayName(Name),
      SampleRate(settings.SampleRate),
      BlockSize(settings.BlockSize),
      Tempo(settings.Tempo),
      StepsPerBar(settings.StepsPerBar),
      StepsPerBeat(settings.StepsPerBeat),
      PPQ(settings.PPQ),
      ownHost_(host ? nullptr : std::make_unique<TDummyHost>()),
      host_(host ? host : ownHost_.get()) {}

TBaseAudioPlugin::~TBaseAudioPlugin() { FreeEditors(); }

void TBaseAudioPlugin::NotifyLoaded() {
  Loading = false;
  host_->PluginLoaded();
}

void TBaseAudioPlugin::GetOptions(std::uint32_t& mask, std::uint32_t& values) {
  mask = ~0u;
  values = 0;
  for (int i = 0; i < OptionCount; ++i) values |= std::uint32_t{GetOption(i)} << i;
}

void TBaseAudioPlugin::SetOptions(std::uint32_t mask, std::uint32_t values) {
  for (int i = 0; i < OptionCount; ++i) {
    if (mask >> i & 1) SetOption(i, values >> i & 1);
  }
}

void TBaseAudioPlugin::NoteOn(const TNoteOn& note) {
  const ProcessingLock lock(*this);
  SendMidiMessage(0, NoteMessage(MidiStatus::NoteOn, note.Channel, note.Pitch, note.Velocity), note.FrameOffset);
}

void TBaseAudioPlugin::NoteOff(const TNoteOff& note) {
  const ProcessingLock lock(*this);
  SendMidiMessage(0, NoteMessage(MidiStatus::NoteOff, note.Channel, note.Key, note.ReleaseVelocity), note.FrameOffset);
}

void TBaseAudioPlugin::UpdateTiming() {
  if (Tempo > 0 && TicksPerStep > 0) SamplesPerTick = SampleRate * 15.0 / (Tempo * TicksPerStep);
}

void TBaseAudioPlugin::SetSampleRate(std::int32_t rate) {
  SampleRate = rate;
  UpdateTiming();
}

void TBaseAudioPlugin::SetTempo(double tempo) {
  Tempo = tempo;
  UpdateTiming();
}

void TBaseAudioPlugin::SetTimeSignature(std::int32_t stepsPerBar, std::int32_t stepsPerBeat, std::int32_t ppq) {
  if (stepsPerBar < 1 || stepsPerBeat < 1 || ppq < 1) return;
  StepsPerBar = stepsPerBar;
  StepsPerBeat = stepsPerBeat;
  PPQ = ppq;
  TicksPerStep = std::max(ppq / stepsPerBeat, 1);
  UpdateTiming();
}

void TBaseAudioPlugin::SetSongPosition(std::int64_t position, bool set, bool /*notify*/) {
  SongPosition = position;
  if (set) SongPositionSet = true;
}

void TBaseAudioPlugin::SetProcessMode(std::int32_t mode) {
  ProcessMode = mode;
  UpdateLatency(true);
}

void TBaseAudioPlugin::SetIOLatency(std::int32_t input, std::int32_t output) {
  InputLatency = input;
  OutputLatency = output;
}

void TBaseAudioPlugin::SetParamValue(int index, float value, bool /*forceEditors*/, bool report) {
  if (report) ParamAutomated(index, value);
}

void TBaseAudioPlugin::SetProgramName(int /*index*/, String& /*name*/, bool notify) {
  if (notify) NotifyPluginChanged(PluginChangeFlag::Display, true);
}

void TBaseAudioPlugin::BusesChanged(bool refresh) {
  if (refresh) UpdatePluginInfo();
}

void TBaseAudioPlugin::SetBusActive(bool input, int index, bool active) {
  TBusTable& buses = Buses(input);
  if (index >= 0 && index < static_cast<int>(buses.States.size())) {
    buses.States[static_cast<std::size_t>(index)].Active = active;
  }
}

int TBaseAudioPlugin::ChannelCount(bool input) {
  int count = 0;
  for (const TBusDescription& bus : Buses(input).Buses) count += bus.Channels;
  return count;
}

int TBaseAudioPlugin::ActivateNextBus(bool input) {
  TBusTable& buses = Buses(input);
  if (buses.ActiveExtra >= buses.MaxExtra) return -1;
  const int index = buses.ActiveExtra++;
  BusesChanged(true);
  return index;
}

void TBaseAudioPlugin::DeactivateBus(bool input, int count) {
  TBusTable& buses = Buses(input);
  if (count >= buses.ActiveExtra) return;
  --buses.ActiveExtra;
  BusesChanged(true);
}

void TBaseAudioPlugin::ResetBusStates(int firstInput, int firstOutput) {
  Inputs.Reset(firstInput);
  Outputs.Reset(firstOutput);
}

int TBaseAudioPlugin::ExtraBusIndex(bool input, int port) {
  const TBusTable& buses = Buses(input);
  return port - (buses.Count() - buses.ActiveExtra);
}

void TBaseAudioPlugin::UpdateScaleFactor() {
  EditorScale = GetOption(11) || ScaleOverride != -1 ? host_->GetHostInfo().DisplayScale : 1.0f;
}

TBaseAudioPluginEditor* TBaseAudioPlugin::GetEditor(int index) const {
  return index >= 0 && index < EditorCount() ? editors_[static_cast<std::size_t>(index)].get() : nullptr;
}

void TBaseAudioPlugin::FreeEditors() {
  // An editor that closes may look at the list: it no longer finds itself there.
  for (auto& editor : editors_) {
    const auto freed = std::exchange(editor, nullptr);
  }
  editors_.clear();
}

void TBaseAudioPlugin::IdleEditors(bool force) {
  if (!MainQueue::OnMainThread()) return;  // parameters change on the audio thread, too
  for (int i = 0; i < EditorCount(); ++i) {
    if (TBaseAudioPluginEditor* editor = GetEditor(i); editor && (force || !editor->SkipIdle)) editor->Idle();
  }
}

void TBaseAudioPlugin::UpdateEditorScales() {
  for (int i = 0; i < EditorCount(); ++i) {
    if (TBaseAudioPluginEditor* editor = GetEditor(i)) editor->UpdateScale();
  }
}

void TBaseAudioPlugin::ShowRestartWarning(StringView text) {
  host_->MessageBox(String(text) +
                        u"\r\nYou are advised to restart Orvane.\r\nDon't save your song now, or make sure you have a "
                        u"backup!",
                    static_cast<int>(MessageStyle::Warning));
}

void TBaseAudioPlugin::ReportStateError(StringView what, StringView consequence) {
  const String message = ReplaceAll(TranslateText(what), u"%s", Name) + u"\r\n" + TranslateText(consequence);
  Log(message);
  host_->MessageBox(message, MessageStyle::Warning);
}

}  // namespace meshlo
