/*
 * Supplies the default behaviour that plug-in formats build on. Notes and pitch bends become MIDI
 * messages for the virtual SendMidiMessage. The setters store the owner's values, and a change of
 * rate, tempo or time signature also recomputes SamplesPerTick. Snapshots of the state go through
 * the format's own SaveRestoreState.
 */
#include "hosting/BaseAudioPlugin.h"

#include <algorithm>
#include <cmath>

#include "hosting/Midi.h"
#include "settings/Translation.h"

namespace meshlo {

namespace {

// The key is limited before it is rounded, so data 1 stays within 0 to 127. Fractions are lost:
// 60.4 is sent as 60.
std::uint32_t NoteMessage(std::uint32_t status, std::uint8_t channel, float key, std::uint8_t velocity) {
  const float data1 = std::nearbyint(std::clamp(key, 0.0f, 127.0f));
  return PackMidi(status | (channel & 15u), static_cast<std::uint32_t>(data1), velocity);
}

}  // namespace

// Entries before `first` keep their state, and a negative `first` resets them all. Must run after
// Buses has changed, because it also brings Active to the same size.
void TBusTable::Reset(int first) {
  Active.resize(Buses.size());
  for (std::size_t i = static_cast<std::size_t>(std::max(first, 0)); i < Buses.size(); ++i) {
    Active[i] = Buses[i].ActiveByDefault;
  }
}

TBaseAudioPlugin::TBaseAudioPlugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings)
    : TForeignPlugin(host),
      Record(record),
      Name(GetRecordText(record.Name)),
      DisplayName(Name),
      SampleRate(settings.SampleRate),
      BlockSize(settings.BlockSize),
      Tempo(settings.Tempo),
      StepsPerBar(settings.StepsPerBar),
      StepsPerBeat(settings.StepsPerBeat),
      PPQ(settings.PPQ) {}

void TBaseAudioPlugin::NoteOn(const TNoteOn& note) {
  const ProcessingLock lock(*this);
  SendMidiMessage(0, NoteMessage(MidiStatus::NoteOn, note.Channel, note.Pitch, note.Velocity), note.FrameOffset);
}

void TBaseAudioPlugin::NoteOff(const TNoteOff& note) {
  const ProcessingLock lock(*this);
  SendMidiMessage(0, NoteMessage(MidiStatus::NoteOff, note.Channel, note.Key, note.ReleaseVelocity), note.FrameOffset);
}

/// By convention, the pitch wheel has a range of two semitones.
void TBaseAudioPlugin::SetPitchBend(int cents) {
  constexpr int middle = 0x2000, range = 200;
  // Scaling by 8191 instead of 8192 keeps the top within 14 bits: 200 cents give 16383, 0 gives
  // 8192 and -200 gives 1. The message carries the low seven bits first.
  const auto position = static_cast<std::uint32_t>(middle + std::clamp(cents, -range, range) * (middle - 1) / range);
  SendMidiMessage(0, PackMidi(MidiStatus::PitchBend, position & 0x7F, position >> 7), 0);
}

void TBaseAudioPlugin::UpdateTiming() {
  // 15 / Tempo is the length of a step in seconds. At 44100 Hz, tempo 120 and 24 ticks per step, a
  // tick has 229.6875 samples. Without a positive tempo the last value stays, which avoids a
  // division by zero.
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
  // This is an integer division: 96 / 4 gives 24, but 3 / 4 would give 0. The minimum of 1 keeps
  // the divisor in UpdateTiming positive.
  TicksPerStep = std::max(ppq / stepsPerBeat, 1);
  UpdateTiming();
}

void TBaseAudioPlugin::SetSongPosition(std::int64_t samples, bool /*hasJumped*/) { SongPosition = samples; }

void TBaseAudioPlugin::SetProcessMode(std::int32_t mode) {
  // Stored first, so that an override of UpdateLatency already sees the new mode through
  // IsOffline.
  ProcessMode = mode;
  UpdateLatency(true);
}

void TBaseAudioPlugin::SetIOLatency(std::int32_t input, std::int32_t output) {
  InputLatency = input;
  OutputLatency = output;
}

void TBaseAudioPlugin::SetBusActive(bool input, int index, bool active) {
  TBusTable& buses = Buses(input);
  // Active is checked rather than Buses, so calls have no effect until TBusTable::Reset has sized
  // it.
  if (index >= 0 && index < std::ssize(buses.Active)) buses.Active[static_cast<std::size_t>(index)] = active;
}

// Inactive buses count as well, so switching a bus does not change the result.
int TBaseAudioPlugin::ChannelCount(bool input) {
  int count = 0;
  for (const TBusDescription& bus : Buses(input).Buses) count += bus.Channels;
  return count;
}

void TBaseAudioPlugin::StoreState() {
  TMemoryStream state;
  // If saving returns false, the partial data is dropped and the previous snapshot is lost too. If
  // it throws, the previous snapshot remains.
  storedState_ = SaveRestoreState(state, true) ? state.Take() : std::vector<std::byte>();
}

void TBaseAudioPlugin::RestoreStoredState() {
  TMemoryStream state(storedState_);
  // The snapshot is not cleared here, so it can be restored repeatedly.
  if (!storedState_.empty()) SaveRestoreState(state, false);
}

void TBaseAudioPlugin::ShowRestartWarning(StringView text) {
  const String message = TranslateText(
      u"%s\r\nYou are advised to restart Orvane.\r\nDon't save your song now, or make sure you have a backup!");
  Host().MessageBox(FormatText(message, {text}), static_cast<int>(MessageStyle::Warning));
}

void TBaseAudioPlugin::ReportStateError(StringView what, StringView consequence) {
  const String message = FormatText(TranslateText(what), {Name}) + u"\r\n" + TranslateText(consequence);
  Log(message);
  Host().MessageBox(message, MessageStyle::Warning);
}

}  // namespace meshlo
