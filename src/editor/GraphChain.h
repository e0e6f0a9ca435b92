#pragma once

#include "editor/EditorOwner.h"

// What a user would do first with a plug-in, for hosts that hand one over while nobody sees the graph: it goes in front
// of the main audio output, so that several form a chain, and the host's first MIDI port plays it.

namespace meshlo {

/// Before the module is made.
void RequestPlaceInChain(TEditorOwner& owner);
void ConnectHostMidi(TEditorOwner& owner, TModularModule& module);

}  // namespace meshlo
