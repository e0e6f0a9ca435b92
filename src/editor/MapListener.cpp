#include "editor/MapListener.h"

#include "editor/ModuleVisualObject.h"

namespace meshlo {

void TMapListener::MapDestroying() { scene_.ForgetMap(); }

// Names and latencies may change on the audio thread, in the middle of a block.
void TMapListener::MapLatencyChanged() { scene_.RequestRefresh(); }
void TMapListener::ModuleLatencyChanged(TModularModule*) { scene_.RequestRefresh(); }
void TMapListener::ModuleNameChanged(TModularModule*) { scene_.RequestRefresh(); }

void TMapListener::ModuleAdded(TModularModule* module) { scene_.AddBox(*module); }

void TMapListener::ModulePluginChanged(TModularModule* module) {
  if (TModuleVisualObject* box = scene_.FindBox(module)) box->UpdateThumbnail();
}

void TMapListener::ModuleIOsChanged(TModularModule* module) {
  if (TModuleVisualObject* box = scene_.FindBox(module)) box->RebuildPorts();
}

void TMapListener::ModuleRemoving(TModularModule* module) {
  if (TModuleVisualObject* box = scene_.FindBox(module)) scene_.RemoveItem(*box);
}

void TMapListener::Connected(TModularConnection*) { scene_.Invalidate(); }
void TMapListener::Disconnecting(TModularConnection* connection) { scene_.ForgetConnection(connection); }

/// Called when the user asks for a new name in the window of the module's editor.
void TMapListener::ModuleRenameRequested(TModularModule* module) {
  if (scene_.FindBox(module)) scene_.OnRenameModule(*module);
}

}  // namespace meshlo
