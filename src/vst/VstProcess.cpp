/*
 * Passes events and audio to the plug-in block by block, and does in Idle the work that must wait
 * until later. Notes and MIDI messages gather in a locked queue, which Render empties before it
 * calls the plug-in's audio function. Process only sets a request bit when the pins have changed;
 * Idle picks up such bits and makes the slower calls.
 */
#include <algorithm>
#include <cmath>

#include "hosting/Midi.h"
#include "platform/WideText.h"
#include "runtime/Scope.h"
#include "vst/SortByTime.h"
#include "vst/VstPlugin.h"
#include "vst/VstPluginEditor.h"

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
  // The lowest byte comes first: 0x643C90 becomes status 0x90, key 0x3C and velocity 0x64.
  for (int i = 0; i < 3; ++i) event.midiData[i] = static_cast<std::uint8_t>(message >> 8 * i);
  Queue(event);
}

void TVSTPlugin::QueueNote(std::uint8_t status, float pitch, std::uint8_t velocity, bool realtime, int frameOffset) {
  if (!TakesNotes) return;
  // The pitch is split into the nearest key and a rest in cents: 60.3 gives key 60 with detune 30,
  // and 60.75 gives key 61 with detune -25. The rest stays within 50 either way, which fits the
  // signed byte.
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
  if ((status & 0xF0) == MidiStatus::NoteOff) event.noteOffVelocity = velocity;
  Queue(event);
}

void TVSTPlugin::NoteOn(const TNoteOn& note) {
  QueueNote(static_cast<std::uint8_t>(MidiStatus::NoteOn | (note.Channel & 15)), note.Pitch, note.Velocity, note.IsLive,
            note.FrameOffset);
}

void TVSTPlugin::NoteOff(const TNoteOff& note) {
  QueueNote(static_cast<std::uint8_t>(MidiStatus::NoteOff | (note.Channel & 15)), note.Key, note.ReleaseVelocity,
            note.IsLive, note.FrameOffset);
}

// The lock is held only for the swap, so senders hardly wait. The emptied list becomes the new
// queue and keeps its memory. The sent events must stay in place until the next block, because
// eventBlock_ holds their addresses.
void TVSTPlugin::TakeQueuedEvents() {
  sentEvents_.clear();
  {
    const std::scoped_lock lock(eventLock_);
    std::swap(queuedEvents_, sentEvents_);
  }
  // Sorting moves the events, so it has to come before their addresses are taken below.
  SortByTime(sentEvents_, &VstMidiEvent::deltaFrames);
  // The block never shrinks, so it allocates only when there are more events than in earlier
  // blocks.
  eventBlock_.resize(std::max(eventBlock_.size(), EventBlockHeader + sentEvents_.size()));
  eventBlock_[0] = static_cast<std::intptr_t>(sentEvents_.size());  // numEvents is the low half of the first word
  for (std::size_t i = 0; i < sentEvents_.size(); ++i) {
    eventBlock_[EventBlockHeader + i] = reinterpret_cast<std::intptr_t>(&sentEvents_[i]);
  }
}

// With a null `process`, the plug-in still gets its events but renders nothing.
void TVSTPlugin::Render(void (*process)(AEffect*, float**, float**, std::int32_t), float* const* inputs,
                        float* const* outputs, int frames) {
  TakeQueuedEvents();
  Call([&] {
    // The events go first because they belong to the block of audio that is processed next.
    if (TakesNotes) effect_->dispatcher(effect_, effProcessEvents, 0, 0, eventBlock_.data(), 0);
    if (process) process(effect_, const_cast<float**>(inputs), const_cast<float**>(outputs), frames);
  });
  ++blocks_;
  // Some plug-ins change their latency while they run, without reporting it.
  if (std::max(0, effect_->initialDelay) != Latency) UpdateLatency(true);
}

void TVSTPlugin::Process(float* const* inputs, float* const* outputs, int frames) {
  if (!effect_) return;
  // The accumulating function is used only if the plug-in has one and replaces_ is off.
  const bool replaces = effect_->processReplacing && (replaces_ || !effect_->process);
  // The plug-in has added pins, for which the owner has no buffers yet.
  const bool grown = effect_->numInputs > inputChannels_ || effect_->numOutputs > outputChannels_;
  if (CountPins(true) > inputChannels_ || CountPins(false) > outputChannels_) requests_ |= IOChange;
  // The accumulating function adds to what the buffers hold, so they must start at zero. When the
  // pins have grown, nothing is rendered and the zeros are the output.
  if (!replaces || grown) {
    for (int i = 0; i < outputChannels_; ++i) std::fill_n(outputs[i], frames, 0.f);
  }
  Render(grown ? nullptr : replaces ? effect_->processReplacing : effect_->process, inputs, outputs, frames);
}

void TVSTPlugin::SendEventsToHost(const VstEvents& events) {
  const VstEvent* const* list = events.events;
  for (std::int32_t i = 0; i < events.numEvents; ++i) {
    const VstEvent* event = list[i];
    if (!event) continue;
    if (event->type == kVstMidiType) {
      const auto& data = reinterpret_cast<const VstMidiEvent*>(event)->midiData;
      Host().OutputMidiMessage(PackMidi(data[0], data[1], data[2]));
    } else if (event->type == kVstSysExType) {
      const auto* sysex = reinterpret_cast<const VstMidiSysexEvent*>(event);
      if (sysex->sysexDump && sysex->dumpBytes > 0) Host().OutputSysex(0, sysex->dumpBytes, sysex->sysexDump);
    }
  }
}

void TVSTPlugin::SetTempo(double tempo) {
  TBaseAudioPlugin::SetTempo(tempo);
  Dispatch(effSetHostTempo, 0, std::lrint(SamplesPerTick * TicksPerStep), nullptr, static_cast<float>(tempo));
}

void TVSTPlugin::SetPlaying(bool playing) {
  // The comparison must come before the base class gets the new state, or the change could go
  // unnoticed.
  if (playing != Playing) transportChanged_ = true;
  TBaseAudioPlugin::SetPlaying(playing);
}

void TVSTPlugin::SetSongPosition(std::int64_t samples, bool hasJumped) {
  TBaseAudioPlugin::SetSongPosition(samples, hasJumped);
  if (hasJumped) transportChanged_ = true;
}

void TVSTPlugin::UpdateLatency(bool notify) {
  if (!effect_) return;
  // A negative delay counts as none. Render limits it in the same way, so such a plug-in does not
  // cause an update in each block.
  const std::int32_t latency = std::max(0, effect_->initialDelay);
  if (latency == Latency) return;
  Latency = latency;
  if (notify) Host().LatencyChanged();
}

String TVSTPlugin::GetNoteName(int note) {
  MidiKeyName name{};
  name.thisProgramIndex = GetCurrentProgram();
  name.thisKeyNumber = note;
  if (Dispatch(effGetMidiKeyName, 0, 0, &name) == 0) return {};
  return AnsiBufToString(name.keyName, sizeof name.keyName - 1);
}

void TVSTPlugin::Idle() {
  if (idling_ || !effect_) return;  // plug-ins may request idle time during the calls below
  const During idling(idling_, true);
  // Taking and clearing the bits in one step loses no request: one that arrives during the calls
  // below stays for the next Idle.
  const unsigned requests = requests_.exchange(0);
  if (requests & IOChange) UpdateIO();
  if (requests & DisplayUpdate) UpdateDisplay();
  ReportLateValues();
  auto* const editor = static_cast<TVSTPluginEditor*>(Editor.get());
  const bool isOpen = editor && editor->IsOpen;
  if (isOpen && requests & EditorSizeCheck) {
    // UpdateSize overwrites the editor's size, so the old one is kept to see whether it changed.
    const int width = editor->Width, height = editor->Height;
    editor->UpdateSize();
    if (editor->Width != width || editor->Height != height) ResizeEditor(editor->Width, editor->Height);
  }
  // Width and height share one word, so they change together: 0x0190012C means 400 by 300. Zero
  // means that no size is wanted.
  if (const std::uint32_t size = wantedEditorSize_.exchange(0)) {
    ResizeEditor(static_cast<int>(size >> 16), static_cast<int>(size & 0xFFFF));
  }
  // The plug-in gets further idle calls for as long as it answers 1.
  if (needsIdle_) needsIdle_ = Dispatch(effIdle) == 1;
  if (isOpen) Dispatch(effEditIdle);
}

}  // namespace meshlo
