/*
 * Creates the headless editor if there is no host application. Otherwise, it installs the
 * wrapper's window function before it creates the editor with windows.
 */
#include "editor/GraphEditor.h"

#include "editor/HeadlessEditor.h"
#include "editor/WindowEditor.h"
#include "editor/WrapperWindow.h"
#include "vantic/NativePlugLibrary.h"

namespace meshlo {

std::unique_ptr<TGraphEditor> CreateGraphEditor(TEditorOwner& owner) {
  if (!HostApplication()) return std::make_unique<THeadlessEditor>(owner);
  CreatePluginWindow = CreateWrapperWindow;
  return std::make_unique<TWindowEditor>(owner);
}

}  // namespace meshlo
