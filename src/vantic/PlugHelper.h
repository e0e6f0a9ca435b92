#pragma once

#include <optional>
#include <vector>

#include "platform/Progress.h"
#include "runtime/Exceptions.h"

namespace meshlo {

class TControl;
class TNativeVanticPlug;
class TObject;

/// Knows all live instances of the library and which of them show an editor. It leads what happens in the windows of
/// the library, hints, exceptions and progress, to the host of the instance concerned. Main thread only.
class TPlugHelper {
 public:
  std::int64_t HostWindow = 0;  // as the host last answered

  void Add(TNativeVanticPlug& plug);
  void Remove(TNativeVanticPlug& plug);
  /// From now on the instance gets its UITick.
  void EditorShown(TNativeVanticPlug& plug);
  void EditorHidden(TNativeVanticPlug& plug);

 private:
  void Hover();
  void HoverNothing();
  void ShowHint(TObject* sender);
  void HandleException(TObject* sender, const Exception& exception);
  void HandleNotice(TObject* sender);
  void GetHostWindow(std::int64_t& window) { window = HostWindow; }
  TNativeVanticPlug* FindOwner(const TControl* control) const;

  std::vector<TNativeVanticPlug*> instances_;  // in the order of creation
  TNativeVanticPlug* speaker_ = nullptr;       // for what concerns none in particular: the latest, later the first
  std::optional<ProgressScope> progress_;      // of work that no call of the host began, as a click in the editor
  std::vector<TNativeVanticPlug*> editors_;
  const TControl* hovered_ = nullptr;  // the last one; only to compare
};

TPlugHelper& PlugHelper();

}  // namespace meshlo
