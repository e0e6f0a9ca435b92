/*
 * Gathers the events of one port, either in a single list or through two buffers. The typed
 * methods each fill one member of the event's union and hand the result to AddEvent, which picks
 * the buffer and raises the meter. With two buffers, events wait in write_ until SwapBuffers turns
 * them into the readable list.
 */
#include "graph/ModularEventList.h"

namespace meshlo {

void TModularEventList::SetDoubleBuffered(bool doubleBuffered) {
  doubleBuffered_ = doubleBuffered;
  // Drops events still waiting for a swap. Without this they would turn up after a later switch
  // back to two buffers.
  write_.clear();
}

void TModularEventList::Reserve(std::size_t events) {
  read_.reserve(events);
  // Both buffers take turns as the readable one, so both need the room. Call SetDoubleBuffered
  // first: write_ is skipped while that mode is off.
  if (doubleBuffered_) write_.reserve(events);
}

void TModularEventList::AddEvent(const TModularEvent& event) {
  (doubleBuffered_ ? write_ : read_).push_back(event);
  if (meter_) *meter_ = 1;
}

void TModularEventList::AddNoteOn(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t velocity,
                                  std::uint8_t channel, std::uint64_t source, std::uint32_t length, std::uint32_t flags,
                                  float key, float pitch) {
  AddEvent({.Kind = ModularEventKind::NoteOn,
            .Voice = {.OutputIndex = outputIndex,
                      .VoiceTag = voiceTag,
                      .Key = key,
                      .Pitch = pitch,
                      .Velocity = velocity,
                      .Channel = channel,
                      .Length = length,
                      .Flags = flags,
                      .Source = source}});
}

void TModularEventList::AddNoteOff(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t velocity,
                                   std::uint8_t channel, std::uint32_t flags, float key) {
  AddEvent({.Kind = ModularEventKind::NoteOff,
            .Voice = {.OutputIndex = outputIndex,
                      .VoiceTag = voiceTag,
                      .Key = key,
                      .Velocity = velocity,
                      .Channel = channel,
                      .Flags = flags}});
}

void TModularEventList::AddNoteKill(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t channel, float key) {
  AddEvent({.Kind = ModularEventKind::NoteKill,
            .Voice = {.OutputIndex = outputIndex, .VoiceTag = voiceTag, .Key = key, .Channel = channel}});
}

void TModularEventList::AddParamValue(std::uint64_t sourceID, std::uint32_t paramID, std::uint32_t flags, float value) {
  AddEvent({.Kind = ModularEventKind::ParamValue,
            .Param = {.SourceID = sourceID, .ParamID = paramID, .Value = value, .Flags = flags}});
}

void TModularEventList::AddMIDIMessage(std::uint32_t port, std::uint8_t status, std::uint8_t data1,
                                       std::uint8_t data2) {
  AddEvent({.Kind = ModularEventKind::MidiMessage,
            .Midi = {.MidiPort = port, .Status = status, .Data1 = data1, .Data2 = data2}});
}

void TModularEventList::SwapBuffers() {
  // Clearing keeps the capacity, so writers get an empty buffer with its memory back. With 3
  // events in read_ and 2 in write_, the swap leaves 2 readable and none waiting.
  read_.clear();
  read_.swap(write_);
}

}  // namespace meshlo
