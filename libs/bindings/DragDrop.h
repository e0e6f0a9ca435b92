#pragma once

#include "bindings/abi/DragDrop.h"

namespace meshlo {

/// The drag-and-drop entries of the platform bridge library. If an entry is missing, its function does nothing and
/// returns 0.
struct TDragDropEntries {
#define MESHLO_ENTRY(name, result, arguments) result(*name) arguments;
  MESHLO_DRAG_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
};

/// Binds the entries at the first call.
const TDragDropEntries& DragDrop();

}  // namespace meshlo
