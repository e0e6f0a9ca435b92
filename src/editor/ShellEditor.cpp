/*
 * Supplies a THeadlessEditor as the shell editor, owned by the caller.
 */
#include "editor/ShellEditor.h"

#include "editor/HeadlessEditor.h"

namespace meshlo {

std::unique_ptr<TShellEditor> CreateShellEditor(TEditorOwner& owner) {
  return std::make_unique<THeadlessEditor>(owner);
}

}  // namespace meshlo
