#include <algorithm>
#include <bit>

#include "hosting/Midi.h"
#include "plugin/MeshloPlug.h"

namespace meshlo {
namespace {

constexpr std::int64_t LinkVelocityEvent = 6;

}  // namespace

void TMeshloPlug::RenderEffect(const float* source, float* destination, std::int32_t frames) {
  // If the host has processed no blocks while this instance was off, except for a short fade-out, the song has
  // continued without the modules.
  if (const int left = loading_ ? 0 : fadeOutFrames_.exchange(0); left > 0) {
    if (active_) {
      ForEachPlugin([](TModularPlugin& module) { module.SongPositionChanged(); });
    } else {
      fadeOutFrames_ = left - frames;
    }
  }
  // The host may request more frames than the block size that it has set.
  for (std::int32_t start = 0; start < frames && !loading_;) {
    FetchHostTime();
    start += RenderBlock(source, destination, start, frames - start);
  }
  ReportLatency();
}

void TMeshloPlug::ReportLatency() {
  if (loading_) return;
  const std::int32_t latency = Map->OutputLatency();
  if (reportedLatency_.exchange(latency) != latency) Request(HostRequest::LatencyChanged, 0, latency);
}

void TMeshloPlug::FetchHostTime() {
  if (!fetchHostTime_) return;
  THostTime time{};
  Request(HostRequest::HostTime, 0, AddressOf(&time));
  hostTime_ = std::bit_cast<std::int64_t>(time.Time);
  fetchHostTime_ = false;
}

std::int32_t TMeshloPlug::RenderBlock(const float* source, float* destination, std::int32_t start,
                                      std::int32_t frames) {
  // Hold the lock until the events are sent. The block size must not change before that, and the events refer to voices
  // of the modules.
  const std::scoped_lock lock(Map->Lock());
  frames = std::min(frames, static_cast<std::int32_t>(Map->LongestBlock()));
  const bool measuring = Map->Measuring();
  if (measuring) {
    if (const std::int32_t rate = Map->SampleRate() / 2; rate != processItem_.Rate()) processItem_.SetRate(rate);
    processItem_.Start();
  }
  hostPorts_->ReadInputs(source, start, frames);
  Map->Process(static_cast<std::uint32_t>(frames));
  std::fill_n(destination + 2 * std::ptrdiff_t(start), 2 * std::ptrdiff_t(frames), 0.0f);
  hostPorts_->MixOutputs(destination, start, frames);
  SendEventsToHost();
  if (measuring) {
    processItem_.StopAndCount(static_cast<std::uint32_t>(frames));
    Map->ComputeCPUFigures(processItem_.GetValue());
  }
  return frames;
}

void TMeshloPlug::SendEventsToHost() {
  for (TModularInput* input : Map->ToNode->ActiveInputs) {
    auto* const port = dynamic_cast<THostEventInput*>(input);
    if (!port) continue;
    for (const TModularEvent& event : port->Events.Events()) {
      switch (event.Kind) {
        case ModularEventKind::NoteOn:
          StartOutputVoice(*port, event);
          break;
        case ModularEventKind::NoteOff:
        case ModularEventKind::NoteKill:
          EndOutputVoice(*port, event);
          break;
        case ModularEventKind::MidiMessage:
          TrackMidi(*port, event);
          SendMIDI(event.Midi.Status, event.Midi.Data1, event.Midi.Data2, *port);
          break;
        default:
          break;
      }
    }
  }
}

void TMeshloPlug::SendMIDI(std::uint8_t status, std::uint8_t data1, std::uint8_t data2, const THostEventInput& port) {
  const TMidiMessage message{status, data1, data2, static_cast<std::uint8_t>(port.HostPortIndex)};
  Host.SendMIDIOut(HostTag, std::bit_cast<std::uint32_t>(message));
}

namespace {

/// Returns the tag of a voice. If it has none, makes one from its pitch.
std::int64_t TagOf(const VoiceEvent& event) {
  return event.VoiceTag >= 0 ? event.VoiceTag : -static_cast<std::int64_t>(event.Key);
}

/// Makes a tag for a MIDI note from its channel and key. It differs from the tags of all voices.
std::int64_t TagOf(std::uint8_t channel, std::uint8_t key) { return INT64_MIN + channel * 256 + key; }

}  // namespace

/// Keeps track of the notes and pedals of each connection, so that they can be released when the connection falls
/// silent.
void TMeshloPlug::TrackMidi(THostEventInput& port, const TModularEvent& event) {
  const MidiEvent& midi = event.Midi;
  const int message = midi.Status & 0xF0;
  const std::uint8_t channel = midi.Status & 15;
  if (message == MidiStatus::Controller && IsPedal(midi.Data1)) {
    port.Pedals.Set({event.Connection, channel, midi.Data1}, midi.Data2);
  }
  if (message != MidiStatus::NoteOn && message != MidiStatus::NoteOff) return;
  const std::int64_t tag = TagOf(channel, midi.Data1);
  const std::scoped_lock lock(outputVoiceLock_);
  THostOutputVoice* const voice = outputVoices_.Find(event.Connection, tag);
  if (message == MidiStatus::NoteOff || midi.Data2 == 0) {
    if (voice) outputVoices_.End(*voice);
  } else if (!voice) {
    THostOutputVoice& started = outputVoices_.Start(event.Connection, tag);
    started.Note = midi.Data1;
    started.Channel = channel;
  }
}

void TMeshloPlug::StartOutputVoice(const THostEventInput& port, const TModularEvent& event) {
  const std::scoped_lock lock(outputVoiceLock_);
  THostOutputVoice& voice = outputVoices_.Start(event.Connection, TagOf(event.Voice));
  voice.Attach(reinterpret_cast<TVoiceCallbackIf*>(event.Voice.Source));
  voice.Note = static_cast<std::uint8_t>(static_cast<std::int32_t>(event.Voice.Key));
  voice.Channel = event.Voice.Channel & 15;
  SendMIDI(MidiStatus::NoteOn | voice.Channel, voice.Note, event.Voice.Velocity, port);
}

void TMeshloPlug::EndOutputVoice(const THostEventInput& port, const TModularEvent& event) {
  const std::scoped_lock lock(outputVoiceLock_);
  THostOutputVoice* voice = outputVoices_.Find(event.Connection, event.Voice.VoiceTag);
  if (!voice) voice = outputVoices_.Find(event.Connection, TagOf(event.Voice));
  if (!voice) return;
  SendMIDI(MidiStatus::NoteOff | (event.Voice.Channel & 15), voice->Note, event.Voice.Velocity, port);
  outputVoices_.End(*voice);
}

/// Releases the notes and pedals of a connection that was removed or muted. A key keeps sounding while another
/// connection to the port holds it.
void TMeshloPlug::EndOutputVoicesOf(const TModularConnection* connection) {
  auto* const port = dynamic_cast<THostEventInput*>(connection->Input);
  if (!port) return;
  const std::scoped_lock graph(Map->Lock());
  const std::scoped_lock voices(outputVoiceLock_);
  while (THostOutputVoice* voice = outputVoices_.FindLast(connection)) {
    const std::uint8_t channel = voice->Channel, note = voice->Note;
    outputVoices_.End(*voice);
    if (!outputVoices_.Holds(port, channel, note)) SendMIDI(MidiStatus::NoteOff | channel, note, 0, *port);
  }
  while (const auto pedal = port->Pedals.RemoveNext(connection)) {
    SendMIDI(MidiStatus::Controller | pedal->Channel, pedal->Controller, 0, *port);
  }
}

void TMeshloPlug::ReceiveMIDI(const TMidiMessage* message) {
  const std::scoped_lock lock(Map->Lock());
  for (TModularOutput* output : Map->FromNode->ActiveOutputs) {
    auto* port = dynamic_cast<THostEventOutput*>(output);
    if (!port || port->HostPortIndex != message->Port) continue;
    port->Events.AddMIDIMessage(message->Port, message->Status, message->Data1, message->Data2);
    return;
  }
}

/// Rejects the voice, because notes reach the graph as MIDI messages.
std::int64_t TMeshloPlug::StartVoice(TVoiceParams*, std::int64_t hostVoice) {
  Host.HostVoiceEvent(hostVoice, LinkVelocityEvent, linkVelocity_, 0);
  return -1;
}

void TMeshloPlug::SetLinkVelocity(bool link) {
  Host.LockVoices(HostTag);
  linkVelocity_ = link;
  Host.UnlockVoices(HostTag);
}

}  // namespace meshlo
