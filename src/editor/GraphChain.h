#pragma once

#include "editor/EditorOwner.h"

// What a user would do first with a plug-in, for hosts that hand one over while nobody sees the graph: it goes in front
// of the main audio output, so that several form a chain, and the host's first MIDI port plays it.

namespace meshlo {

/// Before the module is made.
void RequestPlaceInChain(TEditorOwner& owner);
void ConnectHostMidi(TEditorOwner& owner, TModularModule& module);
/// How much lower than a module those in front of it stand. The host's notes come to it past them, and a wire behind a
/// box looks like one of its own.
float RoomForHostNotes(const TModularModule& module);

}  // namespace meshlo
