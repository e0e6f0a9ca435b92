/*
 * Passes the drag events of views to the drop targets registered for them, and starts drags
 * through an entry of the Cocoa library. ProcessDragOver and ProcessDragDrop compare the view with
 * the one entered last and derive from this when a target gets DragEnter, DragOver, DragLeave or
 * Drop. The map holds plain pointers that are not deleted here, so a target has to live until it
 * is revoked.
 */
#include "bindings/abi/DragDrop.h"

#include <map>
#include <utility>

#include "bundle/CocoaEntry.h"
#include "bundle/Export.h"

using namespace meshlo;

namespace {

constexpr std::int32_t Done = 0, InvalidArgument = static_cast<std::int32_t>(0x80070057),
                       AlreadyRegistered = static_cast<std::int32_t>(0x80040101),
                       NotRegistered = static_cast<std::int32_t>(0x80040100);

struct DropTargets {
  std::map<BridgeHandle, IDropTarget*> ByView;
  BridgeHandle Entered = nullptr;  // the view that the drag is over

  IDropTarget* Find(BridgeHandle view) const {
    const auto found = ByView.find(view);
    return found == ByView.end() ? nullptr : found->second;
  }

  // Entered changes before the old target is called, so a nested call already sees the new view.
  // Null is never registered, so entering it only sends DragLeave to the old target.
  void Enter(BridgeHandle view, BridgePoint position, BridgeDrag& event) {
    if (IDropTarget* left = Find(std::exchange(Entered, view))) left->DragLeave();
    if (IDropTarget* target = Find(view); target && event.Data) {
      event.Effect = target->DragEnter(*event.Data, position, event.Allowed);
    }
  }
};

DropTargets& Targets() {
  static DropTargets& targets = *new DropTargets;  // never deleted, because it is used while the process exits
  return targets;
}

}  // namespace

#define MESHLO_ENTRY(name, result, arguments) MESHLO_EXPORT result name arguments;
MESHLO_DRAG_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY

std::int32_t RegisterDragDrop(BridgeHandle view, IDropTarget* target) {
  if (!view || !target) return InvalidArgument;
  return Targets().ByView.emplace(view, target).second ? Done : AlreadyRegistered;
}

// Forgets the entered view too, so that a target registered for it later in the same drag gets
// DragEnter first. The revoked target gets no DragLeave.
std::int32_t RevokeDragDrop(BridgeHandle view) {
  if (Targets().Entered == view) Targets().Entered = nullptr;
  return Targets().ByView.erase(view) ? Done : NotRegistered;
}

std::int32_t IsDragDropRegistered(BridgeHandle view) { return Targets().Find(view) != nullptr; }

void ProcessDragOver(BridgeHandle view, BridgePoint position, BridgeDrag* event) {
  if (view != Targets().Entered) return Targets().Enter(view, position, *event);
  if (IDropTarget* target = Targets().Find(view)) event->Effect = target->DragOver(position, event->Allowed);
}

void ProcessDragDrop(BridgeHandle view, BridgePoint position, BridgeDrag* event) {
  if (view != Targets().Entered) Targets().Enter(view, position, *event);
  // The drop ends the drag: the target gets no DragLeave afterwards, and the next drag begins with
  // DragEnter even over the same view.
  Targets().Entered = nullptr;
  IDropTarget* target = Targets().Find(view);
  if (target && event->Data) event->Effect = target->Drop(*event->Data, position, event->Allowed);
}

std::int32_t DoDragDrop(const BridgeDragData* data, BridgeDragFeedback feedback, void* context, std::int32_t allowed,
                        std::int32_t* effect) {
  auto* run = CocoaEntry<std::int32_t(const BridgeDragData*, std::int32_t, BridgeDragFeedback, void*)>("QNRunDrag");
  *effect = run ? run(data, allowed, feedback, context) : DropEffect::None;
  return *effect == DropEffect::None ? DragCanceled : DragDropped;
}
