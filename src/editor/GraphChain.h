#pragma once

#include "editor/EditorOwner.h"

// Connects the plug-ins that the host adds before the graph was ever shown, as a user would: each plug-in is inserted
// before the main audio output, so that several form a chain. Instruments, and effects that can send notes, receive
// notes from the host's first MIDI port. Most other effects have a port for notes, too, but ignore them.

namespace meshlo {

/// Inserts the next requested module into the chain, and sets its place: halfway between the outputs and the nearest
/// module that feeds them, or to the right of that module if there is no room. Call this before the module is created.
void RequestPlaceInChain(TEditorOwner& owner, TGraphEditor& editor);
void ConnectHostMidi(TEditorOwner& owner, TModularModule& module);
/// Returns how much lower the modules before this one must be placed if it receives notes from the host. The wire for
/// the notes passes above them. Behind a box, it would look like a wire of that box.
float RoomForHostNotes(const TModularModule& module);

}  // namespace meshlo
