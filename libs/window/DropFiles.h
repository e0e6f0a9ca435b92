#pragma once

#include <memory>
#include <vector>

#include "window/WinControl.h"

namespace meshlo {

/// DropEffect bits: 1 copy, 2 move, 4 link.
using TDropEvent = Event<void(TObject* sender, TShiftState shift, TPoint point, std::int32_t& effect)>;

/// Receives files that are dropped on controls.
class TDropFileTarget : public TComponent {
  MESHLO_CLASS(TDropFileTarget, TComponent)
 public:
  std::int32_t DragTypes = DropEffect::Copy;  // the accepted effects
  std::vector<String> Files;                  // the files of the current drag, or of the last drop
  TWinControl* Target = nullptr;              // the control under the drag
  /// The point is in the target's client coordinates. A handler rejects a drop by setting the effect to 0.
  TDropEvent OnDragOver, OnDrop;
  /// `effect` holds all possible effects, and the handler leaves the one to use.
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
  /// Called just before the files are dropped. They must exist when the handler returns. Clearing `continueDrop`
  /// cancels the drop.
  Event<void(TObject* sender, std::int32_t dragType, bool& continueDrop)> OnDrop;
  Event<void(TObject* sender, TDragResult result)> OnAfterDrop;
  /// Reports the effect that a drop at the current position would have. A handler that shows its own cursor clears
  /// `useDefaultCursors`.
  Event<void(TObject* sender, std::int32_t effect, bool& useDefaultCursors)> OnFeedback;

  /// Runs the drag. Returns when the files were dropped or the drag was canceled.
  virtual TDragResult Execute();

 protected:
  /// Called when the drag begins, and whenever the effect of a drop changes.
  virtual void ShowFeedback(std::int32_t effect);
  virtual TCursor DragCursor(std::int32_t effect) const { return effect == DropEffect::None ? crNoDrop : crDrag; }
  /// Returns whether the drop may continue.
  virtual bool BeforeDrop(std::int32_t effect);
  virtual void AfterDrop(TDragResult result) { OnAfterDrop(this, result); }
};

/// Returns the first of several effects: copy before move before link.
std::int32_t SingleDropEffect(std::int32_t effects);

}  // namespace meshlo
