/*
 * Connects controls to the platform's file drag and drop, in both directions. For incoming drags,
 * each registered control has a Receiver that reads the file list into its TDropFileTarget and
 * lets Offer work out one effect through the events. For outgoing drags, Execute hands the list to
 * the system and stays in that call until the drag is over, while a callback leads back to
 * ShowFeedback and BeforeDrop. AfterDrop then reports the result.
 */
#include "window/DropFiles.h"

#include "bindings/DragDrop.h"
#include "runtime/Scope.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TDropFileTarget)
MESHLO_DEFINE_CLASS(TDropFileSource)

std::int32_t SingleDropEffect(std::int32_t effects) { return effects & -effects; }

/// Receives the platform's drag events for one control.
struct TDropFileTarget::Receiver final : IDropTarget {
  TDropFileTarget& Owner;
  TWinControl* Control;

  Receiver(TDropFileTarget& owner, TWinControl* control) : Owner(owner), Control(control) {
    control->SetDropTarget(this);
  }
  ~Receiver() {
    // Another TDropFileTarget may have registered the same control since. Its receiver must stay
    // in place.
    if (Control->DropTarget() == this) Control->SetDropTarget(nullptr);
  }
  // The control holds the address of this object, so it must not be copied.
  Receiver(const Receiver&) = delete;
  Receiver& operator=(const Receiver&) = delete;

  void ReadFiles(const BridgeDragData& data) {
    Owner.Files.clear();
    // A drag without a file list leaves Files empty, and Offer then answers with no effect.
    for (std::int32_t i = 0; data.Files && i < data.Files->Count; ++i)
      Owner.Files.push_back(CFStringToString(data.Files->StringAt(i)));
  }
  std::int32_t DragEnter(const BridgeDragData& data, BridgePoint position, std::int32_t allowed) override {
    ReadFiles(data);
    // DragOver gets no data of its own, so later moves rely on the list read here.
    return DragOver(position, allowed);
  }
  std::int32_t DragOver(BridgePoint position, std::int32_t allowed) override {
    return Owner.Offer(Owner.OnDragOver, Control, position, allowed);
  }
  void DragLeave() override {
    Owner.Target = nullptr;
    Owner.OnLeave(&Owner);
  }
  std::int32_t Drop(const BridgeDragData& data, BridgePoint position, std::int32_t allowed) override {
    ReadFiles(data);
    return Owner.Offer(Owner.OnDrop, Control, position, allowed);
  }
};

// Defined here because destroying receivers_ needs the complete Receiver type.
TDropFileTarget::TDropFileTarget() = default;
TDropFileTarget::~TDropFileTarget() = default;

void TDropFileTarget::Destroy() {
  UnregisterAll();
  Super::Destroy();
}

void TDropFileTarget::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  if (operation != ComponentOperation::Remove) return;
  // A receiver left behind would use the freed control in its destructor.
  std::erase_if(receivers_, [component](const auto& receiver) { return receiver->Control == component; });
  if (Target == component) Target = nullptr;
}

void TDropFileTarget::Register(TWinControl* control) {
  // Registering a control twice leaves one receiver. The old one must go first, since Unregister
  // would also remove the new one.
  Unregister(control);
  receivers_.push_back(std::make_unique<Receiver>(*this, control));
  FreeNotification(control);
}

void TDropFileTarget::Unregister(TWinControl* control) {
  std::erase_if(receivers_, [control](const auto& receiver) { return receiver->Control == control; });
  RemoveFreeNotification(control);
}

void TDropFileTarget::UnregisterAll() {
  while (!receivers_.empty()) Unregister(receivers_.back()->Control);
}

std::int32_t TDropFileTarget::Offer(TDropEvent& event, TWinControl* control, BridgePoint position,
                                    std::int32_t allowed) {
  Target = control;
  const TPoint point = control->ScreenToClient(NSPointToPoint(position));
  const TShiftState shift = KeyboardStateToShiftState();
  std::int32_t effect = allowed & DragTypes;
  OnGetDropEffect(this, shift, point, effect);
  // A handler may leave several bits or bits the source doesn't allow. With 6 (move and link) left
  // and 3 (copy and move) allowed, 6 & 3 gives 2, so move is used.
  effect = Files.empty() ? DropEffect::None : SingleDropEffect(effect & allowed);
  if (effect != DropEffect::None) event(this, shift, point, effect);
  return effect;
}

TDragResult TDropFileSource::Execute() {
  if (DragTypes == DropEffect::None || Files.empty()) return drCancel;

  const TBridgeList files(NewBridgeArray(static_cast<std::int32_t>(Files.size()), true));
  for (std::size_t i = 0; i < Files.size(); ++i) files->Items()[i] = NewBridgeString(Files[i]);
  BridgeDragData data;
  data.Files = files.get();
  struct Drag {
    TDropFileSource& Source;
    std::exception_ptr Error;  // thrown by a handler; rethrown when the system has returned
  } drag{*this, nullptr};
  const auto feedback = [](void* context, std::int32_t effect, bool dropping) {
    auto& [source, error] = *static_cast<Drag*>(context);
    try {
      if (dropping) return source.BeforeDrop(effect);
      source.ShowFeedback(effect);
    } catch (...) {
      // The exception must not pass through the system's code, so it waits in `drag`. The callback
      // returns false, which refuses the drop if BeforeDrop failed.
      error = std::current_exception();
    }
    return false;
  };
  std::int32_t effect = DropEffect::None;
  {
    ReleaseCapture();
    // Until the drag ends, forms ignore keys, so that Escape has no other effect.
    const AtExit ended([] { --GlobalState().DragDropActive; });
    ++GlobalState().DragDropActive;
    DragDrop().DoDragDrop(&data, feedback, &drag, DragTypes, &effect);
  }
  // By now the block above has lowered DragDropActive again. AfterDrop isn't called in this case.
  if (drag.Error) std::rethrow_exception(drag.Error);
  const TDragResult result = effect & DropEffect::Copy   ? drDropCopy
                             : effect & DropEffect::Move ? drDropMove
                             : effect & DropEffect::Link ? drDropLink
                                                         : drCancel;
  AfterDrop(result);
  return result;
}

bool TDropFileSource::BeforeDrop(std::int32_t effect) {
  bool continueDrop = true;
  OnDrop(this, SingleDropEffect(effect), continueDrop);
  return continueDrop;
}

void TDropFileSource::ShowFeedback(std::int32_t effect) {
  bool useDefaultCursors = true;
  OnFeedback(this, effect, useDefaultCursors);
  // When the handler has cleared the flag, its own cursor stays.
  if (useDefaultCursors) SetCursor(Screen->GetCursors(DragCursor(effect)));
}

}  // namespace meshlo
