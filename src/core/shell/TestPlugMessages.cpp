/*
 * Takes the host's messages and events and keeps the plug-in's copy of its state: block size,
 * sample rate, tempo, time signature and offset. Changes are passed on to the renderer, the graph
 * and the editor where they need them. Tempo, sample rate and time signature all lead to
 * UpdateSamplesPerTick(), which combines the latest of each.
 */
#include <bit>
#include <cmath>

#include "core/shell/TestPlug.h"

namespace meshlo {

std::int64_t TTestPlug::HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) {
  // The base class sees every message but ShowEditor, and its answer is returned unless a case
  // below returns its own.
  const std::int64_t answer = id == PlugMessage::ShowEditor ? 0 : TNativeVanticPlug::HandleMessage(id, index, value);
  const auto number = static_cast<std::int32_t>(value);
  switch (id) {
    case PlugMessage::ProcessMode:
      processMode_ = number;
      break;
    case PlugMessage::Reset:
      FetchHostOffset();
      break;
    case PlugMessage::BlockSize:
      // A size below 1 leaves the previous one in force.
      if (number < 1) break;
      blockSize_ = number;
      Map->SetBlockSize(static_cast<std::uint32_t>(number));
      break;
    case PlugMessage::SampleRate:
      Renderer.SetSampleRate(number);
      // Comes after the renderer has its new rate, which the calculation reads.
      UpdateSamplesPerTick();
      Map->SetSampleRate(number);
      processItem_.SetRate(number / 2);
      break;
    case PlugMessage::Capabilities:
      return 2;
    case PlugMessage::Active:
      active_ = value != 0;
      Editor->UpdateActivity();
      break;
    case PlugMessage::Playing:
      playing_ = value != 0;
      break;
    case PlugMessage::SongPosition:
      FetchHostOffset();
      fetchHostTime_ = hostOffset_ == 0;
      break;
    case PlugMessage::TimeSignature:
      // The value carries the address of a structure, which is copied here.
      signature_ = *reinterpret_cast<const TTimeSignature*>(value);
      // 96 ticks per quarter and 4 steps per beat give 24 ticks per step; with 0 steps the former
      // value stays.
      if (signature_.StepsPerBeat != 0) ticksPerStep_ = signature_.TicksPerQuarter / signature_.StepsPerBeat;
      UpdateSamplesPerTick();
      break;
    case PlugMessage::HostValue20:
      hostValue20_ = value;
      break;
    case PlugMessage::HostValue21:
      hostValue21_ = number;
      Editor->SetHostValue21(number);
      break;
    case PlugMessage::IOChanged:
      UpdateHostPorts(value & IOChange::Reregister);
      break;
    case PlugMessage::HostLatencies:
      inputLatency_ = static_cast<std::int32_t>(index);
      outputLatency_ = number;
      break;
    case PlugMessage::HostValue31:
      hostValue31_ = number;
      break;
    case PlugMessage::HideAllWindows:
      Editor->HideAllPluginWindows();
      break;
    default:
      break;
  }
  return answer;
}

void TTestPlug::FetchHostOffset() {
  THostTime time{};
  Request(HostRequest::HostTime, 1, reinterpret_cast<std::int64_t>(&time));
  // The time is in milliseconds: 10 at 44100 Hz makes 441 samples. Results beyond 32 bits, and
  // NaN, become 0.
  const double samples = std::nearbyint(Renderer.SampleRate * time.Time * 0.001);
  hostOffset_ = std::abs(samples) <= INT32_MAX ? static_cast<std::int32_t>(samples) : 0;
}

void TTestPlug::UpdateSamplesPerTick() {
  if (ticksPerStep_ == 0 || !(tempo_ > 0)) return;
  // At 48000 Hz, 24 ticks per step and a tempo of 120, a tick lasts 720000 / 2880 = 250 samples.
  samplesPerTick_ = static_cast<float>(Renderer.SampleRate * 15.0 / (ticksPerStep_ * double(tempo_)));
}

std::int32_t TTestPlug::HandleHostEvent(std::int32_t event, std::int32_t value, std::int32_t third) {
  switch (event) {
    case HostEvent::Tempo:
      // The tempo arrives as the bits of a float. Zero, negative values and NaN are ignored, so
      // tempo_ never takes a value that cannot be divided by.
      if (!(std::bit_cast<float>(value) > 0)) break;
      tempo_ = std::bit_cast<float>(value);
      UpdateSamplesPerTick();
      break;
    case HostEvent::Polyphony:
      polyphony_ = value;
      break;
    case HostEvent::MidiPan:
      midiPan_ = third;
      break;
    case HostEvent::MidiVolume:
      midiVolume_ = std::bit_cast<float>(third);
      break;
    case HostEvent::Pitch:
      pitchOffset_ = value;
      break;
    default:
      break;
  }
  return 0;
}

}  // namespace meshlo
