#pragma once

#include <cstdint>
#include <vector>

#include "runtime/Relaxed.h"

namespace meshlo {

class TModularConnection;

enum class ModularEventKind : std::int32_t {
  None = -1,
  NoteOn = 2,
  NoteOff = 3,   // Velocity is the release velocity
  NoteKill = 4,  // ends the note immediately
  ParamValue = 5,
  MidiMessage = 6,
};

struct VoiceEvent {
  std::uint32_t OutputIndex = 0;
  std::int32_t VoiceTag = 0;  // negative for notes that are not voices of the graph
  float Key = 0;
  float Pitch = 0;  // a key number, with fractions
  std::uint8_t Velocity = 0;
  std::uint8_t Channel = 0;
  std::uint32_t Length = 0;
  std::uint32_t Flags = 0;        // 1: played live
  std::uint32_t FrameOffset = 0;  // within the block
  std::uint64_t Source = 0;       // address of a TVoiceCallbackIf, or 0
};

struct ParamEvent {
  std::uint64_t SourceID = 0;
  std::uint32_t ParamID = 0;
  float Value = 0;          // 0 to 1
  std::uint32_t Flags = 0;  // 1: the host may still set the parameter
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
    VoiceEvent Voice{};  // NoteOn, NoteOff and NoteKill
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
  void AddNoteOn(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t velocity, std::uint8_t channel,
                 std::uint64_t source, std::uint32_t length, std::uint32_t flags, float key, float pitch);
  void AddNoteOff(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t velocity, std::uint8_t channel,
                  std::uint32_t flags, float key);
  void AddNoteKill(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t channel, float key);
  void AddParamValue(std::uint64_t sourceID, std::uint32_t paramID, std::uint32_t flags, float value);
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
