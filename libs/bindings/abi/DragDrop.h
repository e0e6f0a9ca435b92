#pragma once

#include <cstdint>

#include "bindings/abi/CocoaBridge.h"

// Drag and drop between programs, through the platform bridge library. Main thread only.

namespace meshlo {

/// Receives what is dropped on a view. Positions are in screen coordinates. `allowed` contains the DropEffect bits that
/// the source permits. The functions return the effect of a drop at this position.
class IDropTarget {
 public:
  virtual std::int32_t DragEnter(const BridgeDragData& data, BridgePoint position, std::int32_t allowed) = 0;
  virtual std::int32_t DragOver(BridgePoint position, std::int32_t allowed) = 0;
  virtual void DragLeave() = 0;
  virtual std::int32_t Drop(const BridgeDragData& data, BridgePoint position, std::int32_t allowed) = 0;
};

enum DragStatus : std::int32_t { DragDropped = 0x40100, DragCanceled = 0x40101 };

// The entries, as MESHLO_ENTRY(name, result, arguments). A view has at most one target, which belongs to the caller.
// ProcessDragOver and ProcessDragDrop pass a drag event to the target of `view`, and write the result into the event.
// With a null view, they tell the last target that the drag has left.
#define MESHLO_DRAG_ENTRIES(MESHLO_ENTRY)                                                                     \
  MESHLO_ENTRY(DoDragDrop, std::int32_t,                                                                      \
               (const BridgeDragData* data, BridgeDragFeedback feedback, void* context, std::int32_t allowed, \
                std::int32_t* effect))                                                                        \
  MESHLO_ENTRY(RegisterDragDrop, std::int32_t, (BridgeHandle view, IDropTarget * target))                     \
  MESHLO_ENTRY(RevokeDragDrop, std::int32_t, (BridgeHandle view))                                             \
  MESHLO_ENTRY(IsDragDropRegistered, std::int32_t, (BridgeHandle view))                                       \
  MESHLO_ENTRY(ProcessDragOver, void, (BridgeHandle view, BridgePoint position, BridgeDrag * event))          \
  MESHLO_ENTRY(ProcessDragDrop, void, (BridgeHandle view, BridgePoint position, BridgeDrag * event))

}  // namespace meshlo
