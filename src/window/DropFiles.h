#pragma once

#include <memory>
#include <vector>

#include "bindings/DragDrop.h"
#include "window/WinControl.h"

namespace meshlo {

/// DropEffect bits: 1 copy, 2 move, 4 link.
using TDropEvent = Event<void(TObject* sender, TShiftState shift, TPoint point, std::int32_t& effect)>;

/// Takes files that are dropped on controls.
class TDropFileTarget : public TComponent {
  MESHLO_CLASS(TDropFileTarget, TComponent)
 public:
  std::int32_t DragTypes = DropEffect::Copy;  // the effects that it takes
  std::vector<String> Files;                  // of the drag that is over it, or was dropped last
  TWinControl* Target = nullptr;              // the control that it is over
  /// The point is in the target's client coordinates. A handler refuses a drop with the effect 0.
  TDropEvent OnDragOver, OnDrop;
  /// Gets all effects that are possible and leaves the one to use.
  TDropEvent OnGetDropEffect;
  TNotifyEvent OnLeave;

  TDropFileTarget();
  ~TDropFileTarget() override;
  void Destroy() override;
  void Notification(TComponent* component, ComponentOperation operation) override;

  void Register(TWinControl* control);
  void Unregister(TWinControl* control);
  void UnregisterAll();

 private:
  struct Receiver;

  std::int32_t Offer(TDropEvent& event, TWinControl* control, BridgePoint position, std::int32_t allowed);

  std::vector<std::unique_ptr<Receiver>> receivers_;
};

enum TDragResult { drDropCopy, drDropMove, drDropLink, drCancel };

/// Lets the user drag files out of the program.
class TDropFileSource : public TComponent {
  MESHLO_CLASS(TDropFileSource, TComponent)
 public:
  std::vector<String> Files;
  std::int32_t DragTypes = DropEffect::Copy;
  /// The files are about to be dropped, and must exist when this returns. False cancels the drop.
  Event<void(TObject* sender, std::int32_t dragType, bool& continueDrop)> OnDrop;
  Event<void(TObject* sender, TDragResult result)> OnAfterDrop;
  /// What a drop here would do; a handler may show a cursor of its own.
  Event<void(TObject* sender, std::int32_t effect, bool& useDefaultCursors)> OnFeedback;

  /// Returns when the files were dropped or the drag was cancelled.
  virtual TDragResult Execute();

 protected:
  /// Called when the drag begins, and whenever what a drop would do has changed.
  virtual void ShowFeedback(std::int32_t effect);
  virtual TCursor DragCursor(std::int32_t effect) const { return effect == DropEffect::None ? crNoDrop : crDrag; }
  /// False cancels the drop.
  virtual bool BeforeDrop(std::int32_t effect);
  virtual void AfterDrop(TDragResult result) { OnAfterDrop(this, result); }
};

/// The effect to use of several: copying before moving before linking.
std::int32_t SingleDropEffect(std::int32_t effects);

}  // namespace meshlo
