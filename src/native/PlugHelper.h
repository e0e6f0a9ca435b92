#pragma once

#include <optional>
#include <vector>

#include "platform/Progress.h"
#include "runtime/Exceptions.h"

namespace meshlo {

class TControl;
class TNativeVanticPlug;
class TObject;

/// Keeps track of all instances of the library, and of those that show an editor. Passes hints, exceptions and progress
/// from the library's windows to the host of the instance that they belong to. Main thread only, but another thread may
/// delete an instance without windows while the main thread waits.
class TPlugHelper {
 public:
  std::int64_t HostWindow = 0;  // as last reported by the host

  void Add(TNativeVanticPlug& plug);
  void Remove(TNativeVanticPlug& plug);
  /// Starts the periodic calls of the instance's UITick.
  void StartTicks(TNativeVanticPlug& plug);
  /// Starts the ticks and the search for hints under the mouse. EditorHidden ends both, except for the ticks of an
  /// instance that KeepsTicking.
  void EditorShown(TNativeVanticPlug& plug);
  void EditorHidden(TNativeVanticPlug& plug);

 private:
  // Called by the timer in each frame.
  static void Tick(void* plug);
  static void Hover(void* self);
  void HoverNothing();
  void ShowHint(TObject* sender);
  void HandleException(TObject* sender, const Exception& exception);
  void HandleNotice(TObject* sender);
  void GetHostWindow(std::int64_t& window) { window = HostWindow; }
  TNativeVanticPlug* FindOwner(const TControl* control) const;

  std::vector<TNativeVanticPlug*> instances_;  // in the order of creation
  // The latest instance, or the first one if the latest has been deleted. Receives exceptions and progress that belong
  // to no particular instance.
  TNativeVanticPlug* defaultInstance_ = nullptr;
  std::optional<ProgressScope> progress_;  // for work that no call of the host started, such as a click in the editor
  std::vector<TNativeVanticPlug*> editors_;
  std::vector<TNativeVanticPlug*> ticking_;
  const TControl* hovered_ = nullptr;  // the last control under the mouse; may have been deleted
};

TPlugHelper& PlugHelper();

}  // namespace meshlo
