/*
 * Fills a table of drag-and-drop functions once, at the first use.
 */
#include "bindings/DragDrop.h"

#include "bindings/TesselLibrary.h"

namespace meshlo {

namespace {

template <class Result, class... Arguments>
void Bind(Result (*&entry)(Arguments...), const char* name) {
  entry = TesselEntry<Result(Arguments...)>(name);
  // A lambda without captures converts to a function pointer, so callers can use each entry
  // without a null check.
  if (!entry) entry = [](Arguments...) { return Result(); };
}

}  // namespace

const TDragDropEntries& DragDrop() {
  static const TDragDropEntries entries = [] {
    TDragDropEntries bound;
#define MESHLO_ENTRY(name, result, arguments) Bind(bound.name, #name);
    MESHLO_DRAG_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
    return bound;
  }();
  return entries;
}

}  // namespace meshlo
