#pragma once

#include <cstdint>
#include <vector>

#include "runtime/Relaxed.h"

namespace meshlo {

class TModularConnection;

enum class ModularEventKind : std::int32_t {
  None = -1,
  VoiceStart = 2,
  VoiceUpdate = 3,   // a note-off with its release velocity
  VoiceRelease = 4,  // ends the voice immediately
  ParamValue = 5,
  MidiMessage = 6,
};

struct VoiceEvent {
  std::uint32_t OutputIndex = 0;
  std::int32_t VoiceTag = 0;  // negative for notes that are not voices of the graph
  float ValueA = 0;           // pitch, as a MIDI key
  float ValueB = 0;
  std::uint8_t ByteA = 0;  // velocity
  std::uint8_t ByteB = 0;  // MIDI channel
  std::uint32_t IntC = 0;
  std::uint32_t IntD = 0;
  std::uint32_t FrameOffset = 0;  // within the block
  std::uint64_t Data = 0;         // the source voice
};

struct ParamEvent {
  std::uint64_t SourceID = 0;
  std::uint32_t ParamID = 0;
  float Value = 0;  // 0 to 1
  std::uint32_t Extra = 0;
};

struct MidiEvent {
  std::uint32_t MidiPort = 0;
  std::uint8_t Status = 0;
  std::uint8_t Data1 = 0;
  std::uint8_t Data2 = 0;
};

struct TModularEvent {
  ModularEventKind Kind = ModularEventKind::None;
  union {
    VoiceEvent Voice{};  // VoiceStart, VoiceUpdate and VoiceRelease
    ParamEvent Param;
    MidiEvent Midi;
  };
  // The connection that delivered the event to an input. Valid until the end of the block.
  const TModularConnection* Connection = nullptr;
};

/// The events of one port in one block. Events that are added to a double-buffered list can be read after the next
/// Swap. Only one thread may write at a time. The buffers keep their memory.
class TModularEventList {
 public:
  /// Sets the meter that jumps to 1 whenever an event is added.
  void SetMeter(Relaxed<float>* meter) { meter_ = meter; }
  void SetDoubleBuffered(bool doubleBuffered);
  /// Allocates room for that many events in advance.
  void Reserve(std::size_t events);

  void AddEvent(const TModularEvent& event);
  void AddVoiceStart(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t byteA, std::uint8_t byteB,
                     std::uint64_t data, std::uint32_t intC, std::uint32_t intD, float valueA, float valueB);
  void AddVoiceUpdate(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t byteA, std::uint8_t byteB,
                      std::uint32_t intD, float valueA);
  void AddVoiceRelease(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t byteB, float valueA);
  void AddParamValue(std::uint64_t sourceID, std::uint32_t paramID, std::uint32_t extra, float value);
  void AddMIDIMessage(std::uint32_t port, std::uint8_t status, std::uint8_t data1, std::uint8_t data2);

  /// Returns the readable events in the order in which they were added.
  const std::vector<TModularEvent>& Events() const { return read_; }
  void Swap() {
    if (doubleBuffered_ && !(read_.empty() && write_.empty())) SwapBuffers();
  }
  void Clear() { read_.clear(); }

 private:
  void SwapBuffers();

  Relaxed<float>* meter_ = nullptr;
  bool doubleBuffered_ = false;
  std::vector<TModularEvent> read_;
  std::vector<TModularEvent> write_;  // used when double-buffered
};

}  // namespace meshlo
