#pragma once

#include "bindings/abi/DragDrop.h"

namespace meshlo {

/// The drag-and-drop entries of the platform bridge library. A missing one answers 0 and does nothing.
struct TDragDropEntries {
#define MESHLO_ENTRY(name, result, arguments) result(*name) arguments;
  MESHLO_DRAG_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
};

/// Bound at the first use.
const TDragDropEntries& DragDrop();

}  // namespace meshlo
