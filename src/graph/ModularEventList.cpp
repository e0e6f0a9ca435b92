#include "graph/ModularEventList.h"

namespace meshlo {

void TModularEventList::SetDoubleBuffered(bool doubleBuffered) {
  doubleBuffered_ = doubleBuffered;
  write_.clear();
}

void TModularEventList::Reserve(std::size_t events) {
  read_.reserve(events);
  if (doubleBuffered_) write_.reserve(events);
}

void TModularEventList::AddEvent(const TModularEvent& event) {
  (doubleBuffered_ ? write_ : read_).push_back(event);
  if (meter_) *meter_ = 1;
}

void TModularEventList::AddVoiceStart(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t byteA,
                                      std::uint8_t byteB, std::uint64_t data, std::uint32_t intC, std::uint32_t intD,
                                      float valueA, float valueB) {
  AddEvent({.Kind = ModularEventKind::VoiceStart,
            .Voice = {.OutputIndex = outputIndex,
                      .VoiceTag = voiceTag,
                      .ValueA = valueA,
                      .ValueB = valueB,
                      .ByteA = byteA,
                      .ByteB = byteB,
                      .IntC = intC,
                      .IntD = intD,
                      .Data = data}});
}

void TModularEventList::AddVoiceUpdate(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t byteA,
                                       std::uint8_t byteB, std::uint32_t intD, float valueA) {
  AddEvent({.Kind = ModularEventKind::VoiceUpdate,
            .Voice = {.OutputIndex = outputIndex,
                      .VoiceTag = voiceTag,
                      .ValueA = valueA,
                      .ByteA = byteA,
                      .ByteB = byteB,
                      .IntD = intD}});
}

void TModularEventList::AddVoiceRelease(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t byteB,
                                        float valueA) {
  AddEvent({.Kind = ModularEventKind::VoiceRelease,
            .Voice = {.OutputIndex = outputIndex, .VoiceTag = voiceTag, .ValueA = valueA, .ByteB = byteB}});
}

void TModularEventList::AddParamValue(std::uint64_t sourceID, std::uint32_t paramID, std::uint32_t extra, float value) {
  AddEvent({.Kind = ModularEventKind::ParamValue,
            .Param = {.SourceID = sourceID, .ParamID = paramID, .Value = value, .Extra = extra}});
}

void TModularEventList::AddMIDIMessage(std::uint32_t port, std::uint8_t status, std::uint8_t data1,
                                       std::uint8_t data2) {
  AddEvent({.Kind = ModularEventKind::MidiMessage,
            .Midi = {.MidiPort = port, .Status = status, .Data1 = data1, .Data2 = data2}});
}

void TModularEventList::SwapBuffers() {
  read_.clear();
  read_.swap(write_);
}

}  // namespace meshlo
