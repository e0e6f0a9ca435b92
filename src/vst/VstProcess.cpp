#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/GuardedCall.h"
#include "vst/VstPlugin.h"

namespace meshlo {

using namespace vst2;

void TVSTPlugin::Queue(const VstMidiEvent& event) {
  const std::scoped_lock lock(eventLock_);
  queuedEvents_.push_back(event);
}

void TVSTPlugin::SendMidiMessage(int /*port*/, std::uint32_t message, int frameOffset) {
  if (!TakesNotes) return;
  VstMidiEvent event{};
  event.type = kVstMidiType;
  event.byteSize = 24;
  event.deltaFrames = frameOffset;
  for (int i = 0; i < 3; ++i) event.midiData[i] = static_cast<std::uint8_t>(message >> 8 * i);
  Queue(event);
}

void TVSTPlugin::QueueNote(std::uint8_t status, float pitch, std::uint8_t velocity, bool realtime, int frameOffset) {
  if (!TakesNotes) return;
  const float rounded = std::nearbyint(pitch);
  VstMidiEvent event{};
  event.type = kVstMidiType;
  event.byteSize = 24;
  event.deltaFrames = frameOffset;
  event.flags = realtime ? kVstMidiEventIsRealtime : 0;
  event.midiData[0] = status;
  event.midiData[1] = static_cast<std::uint8_t>(std::clamp(rounded, 0.f, 127.f));
  event.midiData[2] = velocity;
  event.detune = static_cast<std::int8_t>(std::nearbyint((pitch - rounded) * 100));
  if ((status & 0xF0) == 0x80) event.noteOffVelocity = velocity;
  Queue(event);
}

void TVSTPlugin::NoteOn(const TNoteOn& note) {
  QueueNote(static_cast<std::uint8_t>(0x90 | (note.Channel & 15)), note.Pitch, note.Velocity, note.Flag,
            note.FrameOffset);
}

void TVSTPlugin::NoteOff(const TNoteOff& note) {
  QueueNote(static_cast<std::uint8_t>(0x80 | (note.Channel & 15)), note.Key, note.ReleaseVelocity, note.Flag,
            note.FrameOffset);
}

void TVSTPlugin::SendEvents() {
  sentEvents_.clear();
  {
    const std::scoped_lock lock(eventLock_);
    std::swap(queuedEvents_, sentEvents_);
  }
  if (!TakesNotes) return;
  // Plug-ins expect them in time order; equal times stay in the order in which they came.
  for (std::size_t i = 1; i < sentEvents_.size(); ++i) {
    for (std::size_t k = i; k > 0 && sentEvents_[k].deltaFrames < sentEvents_[k - 1].deltaFrames; --k) {
      std::swap(sentEvents_[k], sentEvents_[k - 1]);
    }
  }
  constexpr std::size_t headerWords = offsetof(VstEvents, events) / sizeof(std::intptr_t);
  eventBlock_.resize(std::max(eventBlock_.size(), headerWords + std::max<std::size_t>(sentEvents_.size(), 2)));
  eventBlock_[0] = static_cast<std::intptr_t>(sentEvents_.size());  // numEvents is the low half of the first word
  eventBlock_[1] = 0;
  for (std::size_t i = 0; i < sentEvents_.size(); ++i) {
    eventBlock_[headerWords + i] = reinterpret_cast<std::intptr_t>(&sentEvents_[i]);
  }
  Dispatch(effProcessEvents, 0, 0, eventBlock_.data());
}

void TVSTPlugin::Process(float* const* inputs, float* const* outputs, int frames) {
  SendEvents();
  if (!(Capabilities & PluginCapability::Process) || !effect_) return;
  GuardedCall(
      [&] { effect_->processReplacing(effect_, const_cast<float**>(inputs), const_cast<float**>(outputs), frames); });
}

void TVSTPlugin::ProcessBuffers(float* const* inputs, float* const* outputs, int frames) {
  SendEvents();
  if (!effect_) return;
  const bool replaces =
      effect_->processReplacing && ((Capabilities & PluginCapability::Replacing) || !effect_->process);
  const auto process = replaces ? effect_->processReplacing : effect_->process;
  if (!replaces) {
    for (std::int32_t i = 0; i < effect_->numOutputs; ++i) std::fill_n(outputs[i], frames, 0.f);
  }
  if (process) {
    GuardedCall([&] { process(effect_, const_cast<float**>(inputs), const_cast<float**>(outputs), frames); });
  }
}

void TVSTPlugin::SendEventsToHost(const VstEvents& events) {
  const VstEvent* const* list = events.events;
  for (std::int32_t i = 0; i < events.numEvents; ++i) {
    const VstEvent* event = list[i];
    if (!event) continue;
    if (event->type == kVstMidiType) {
      const auto& data = reinterpret_cast<const VstMidiEvent*>(event)->midiData;
      SendMidiToHost(data[0] | std::uint32_t{data[1]} << 8 | std::uint32_t{data[2]} << 16, true, -1);
    } else if (event->type == kVstSysExType) {
      const auto* sysex = reinterpret_cast<const VstMidiSysexEvent*>(event);
      if (sysex->sysexDump && sysex->dumpBytes > 0) SendSysexToHost(0, sysex->dumpBytes, sysex->sysexDump);
    }
  }
}

void TVSTPlugin::SetTempo(double tempo) {
  TBaseAudioPlugin::SetTempo(tempo);
  Dispatch(effSetHostTempo, 0, std::lrint(SamplesPerTick * TicksPerStep), nullptr, static_cast<float>(tempo));
}

void TVSTPlugin::SetPlaying(bool playing) {
  if (playing != Playing) playStateChanged_ = true;
  TBaseAudioPlugin::SetPlaying(playing);
}

void TVSTPlugin::UpdateLatency(bool notify) {
  if (!effect_) return;
  const std::int32_t latency = std::max(0, effect_->initialDelay);
  if (latency == Latency) return;
  Latency = latency;
  if (notify) NotifyLatencyChanged();
}

String TVSTPlugin::GetNoteName(int note) {
  MidiKeyName name{};
  name.thisProgramIndex = GetProgramIndex();
  name.thisKeyNumber = note;
  if (Dispatch(effGetMidiKeyName, 0, 0, &name) == 0) return {};
  return ToUtf16({name.keyName, strnlen(name.keyName, sizeof name.keyName - 1)});
}

void TVSTPlugin::Idle() {
  bool resize = editorSize_ == EditorSize::Pending;
  TBaseAudioPluginEditor* editor = GetEditor(0);
  if (editorSize_ == EditorSize::Check && editor && editor->IsOpen) {
    const int width = editor->Width, height = editor->Height;
    editor->UpdateScale();
    if (editor->Width != width || editor->Height != height) {
      resize = true;
      pendingWidth_ = editor->Width;
      pendingHeight_ = editor->Height;
    }
  }
  editorSize_ = EditorSize::Settled;
  if (resize) ResizeEditors(pendingWidth_, pendingHeight_);
  if (needsIdle_) needsIdle_ = Dispatch(effIdle) == 1;
  if (editor && editor->IsOpen) Dispatch(effEditIdle);
}

}  // namespace meshlo
