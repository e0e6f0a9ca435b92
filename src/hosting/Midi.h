#pragma once

#include <cstdint>

// The format in which all layers pass MIDI messages.

namespace meshlo {

/// The upper half of the first byte. The lower half is the channel.
namespace MidiStatus {
enum : std::uint8_t {
  NoteOff = 0x80,
  NoteOn = 0x90,  // with velocity 0, ends the note
  KeyPressure = 0xA0,
  Controller = 0xB0,
  Program = 0xC0,
  ChannelPressure = 0xD0,
  PitchBend = 0xE0,
};
}

namespace MidiController {
enum : std::uint8_t {
  DataEntry = 6,
  FineDataEntry = 38,
  Sustain = 64,
  Sostenuto = 66,
  DataIncrement = 96,     // the first of six controllers that select a parameter or step its value
  ParameterNumber = 101,  // the last of them
  AllSoundOff = 120,
  ResetControllers = 121,
  AllNotesOff = 123,  // higher controllers end all notes, too
};
}
constexpr bool IsPedal(std::uint8_t controller) {
  return controller == MidiController::Sustain || controller == MidiController::Sostenuto;
}

/// Packs status, data 1, data 2 and port into one word, with the status in the lowest byte.
constexpr std::uint32_t PackMidi(std::uint32_t status, std::uint32_t data1, std::uint32_t data2,
                                 std::uint32_t port = 0) {
  return status | data1 << 8 | data2 << 16 | port << 24;
}

}  // namespace meshlo
