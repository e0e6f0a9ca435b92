#pragma once

#include <vector>

#include "host/Options.h"

namespace meshlo::host {

/// The events of a render, all at the start of a block, because many effects do not support blocks of changing size.
struct Events {
  /// The frame of settings that apply from the start. Plug-ins may load files for them, which takes time.
  static constexpr std::int64_t BeforeSound = -1;

  std::vector<ParamChange> Params;
  std::vector<MidiEvent> Midi;
};

/// Moves each event before `end` to the nearest start of a block. The order is kept, and every note lasts at least one
/// block.
Events AlignToBlocks(const Options& options, int block, std::int64_t end);

/// Returns whether the message ends a note. A note-on with velocity 0 also does.
bool EndsNote(const TMidiMessage& message);

}  // namespace meshlo::host
