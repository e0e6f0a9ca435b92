#pragma once

#include <cstdint>
#include <vector>

namespace meshlo {

class TModularOutput;

enum class ModularEventKind : std::int32_t {
  None = -1,
  VoiceStart = 2,
  VoiceUpdate = 3,   // a note-off with its release velocity
  VoiceRelease = 4,  // ends the voice at once
  ParamValue = 5,
  MidiMessage = 6,
};

struct VoiceEvent {
  std::uint32_t OutputIndex;
  std::int32_t VoiceTag;  // negative: no voice of the graph
  float ValueA;           // pitch, as a MIDI key
  float ValueB;
  std::uint8_t ByteA;  // velocity
  std::uint8_t ByteB;  // MIDI channel
  std::uint32_t IntC;
  std::uint32_t IntD;
  std::uint32_t FrameOffset;  // within the block
  std::uint64_t Data;         // the source voice
};

struct ParamEvent {
  std::uint64_t SourceID;
  std::uint32_t ParamID;
  float Value;  // 0 to 1
  std::uint32_t Extra;
};

struct MidiEvent {
  std::uint32_t MidiPort;
  std::uint8_t Status;
  std::uint8_t Data1;
  std::uint8_t Data2;
};

struct TModularEvent {
  ModularEventKind Kind = ModularEventKind::None;
  union {
    VoiceEvent Voice{};  // the three voice kinds
    ParamEvent Param;
    MidiEvent Midi;
  };
};

/// The events of one block at one port. What is added to a double-buffered list can be read after the next Swap.
/// One thread writes at a time; buffers keep their storage.
class TModularEventList {
 public:
  /// `meter`: the output whose activity shows that events pass, or nullptr.
  explicit TModularEventList(TModularOutput* meter) : meter_(meter) {}

  void SetDoubleBuffered(bool doubleBuffered);

  void AddEvent(const TModularEvent& event);
  void AddVoiceStart(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t byteA, std::uint8_t byteB,
                     std::uint64_t data, std::uint32_t intC, std::uint32_t intD, float valueA, float valueB);
  void AddVoiceUpdate(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t byteA, std::uint8_t byteB,
                      std::uint32_t intD, float valueA);
  void AddVoiceRelease(std::uint32_t outputIndex, std::int32_t voiceTag, std::uint8_t byteB, float valueA);
  void AddParamValue(std::uint64_t sourceID, std::uint32_t paramID, std::uint32_t extra, float value);
  void AddMIDIMessage(std::uint32_t port, std::uint8_t status, std::uint8_t data1, std::uint8_t data2);

  /// What readers see, in the order of adding.
  const std::vector<TModularEvent>& Events() const { return read_; }
  void Swap();
  void Clear() { read_.clear(); }
  void ClearAll();

 private:
  TModularOutput* meter_;
  bool doubleBuffered_ = false;
  std::vector<TModularEvent> read_;
  std::vector<TModularEvent> write_;  // used when double-buffered
};

}  // namespace meshlo
