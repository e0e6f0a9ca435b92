#pragma once

#include <vector>

#include "host/Options.h"

namespace meshlo::host {

/// What a render sends to the plug-in, always where a block starts: many effects bear no blocks of changing size.
struct Events {
  /// Of what is set at the first frame. Plug-ins may load files for it, which takes time.
  static constexpr std::int64_t BeforeSound = -1;

  std::vector<ParamChange> Params;
  std::vector<MidiEvent> Midi;
};

/// The events before `end`, each at the nearest start of a block. They keep their order, and a note a block at least.
Events AlignToBlocks(const Options& options, int block, std::int64_t end);

/// A note-on without velocity does, too.
bool EndsNote(const TMidiMessage& message);

}  // namespace meshlo::host
