#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "vantic/VanticPlug.h"

namespace meshlo::host {

struct MidiEvent {
  std::int64_t Frame;
  TMidiMessage Message;
  std::int64_t NoteStart = Frame;  // at the same frame, notes end before others start
};

struct Note {
  std::int64_t Start;
  std::int64_t End;
  std::uint8_t Key;
  std::uint8_t Velocity;
};

struct ParamChange {
  std::int64_t Frame;
  std::int32_t Index;
  double Value;  // 0 to 1
};

struct Options {
  std::string Command;
  std::string Project;  // opened and saved; sets State and Save
  std::string In;
  std::string Out;
  std::string State;
  std::string Save;
  std::string Log;
  std::string Picture;
  std::int64_t Frames = -1;  // -1: not set
  int Rate = 0;              // 0: not set
  int Block = 64;            // frames; notes from one plug-in to another take effect at the start of a block
  int Width = 0;
  int Height = 0;
  bool Scan = false;
  bool Retry = false;
  std::vector<std::string> Add;
  std::vector<Note> Notes;
  std::vector<MidiEvent> Midi;  // includes the notes
  std::vector<ParamChange> Params;
};

/// Parses the words after the program's name. All paths in the result are absolute. Throws an Exception that explains
/// what is wrong with the words.
Options ParseOptions(std::span<const char* const> words);

extern const char UsageText[];

}  // namespace meshlo::host
