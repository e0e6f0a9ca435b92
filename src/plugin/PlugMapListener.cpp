/*
 * Passes changes in the graph on to the main plug-in object, its editor and the host. ModuleAdded
 * and ModuleRemoving keep the list of control plug-ins in step with the graph, and
 * ModuleNameChanged looks modules up in it. OrderChanged works on the hosted plug-ins directly and
 * restarts a running measurement.
 */
#include "plugin/PlugMapListener.h"

#include <algorithm>

#include "plugin/MeshloPlug.h"

namespace meshlo {

void TPlugMapListener::ModuleAdded(TModularModule* module) {
  auto* const plugin = dynamic_cast<TModularPlugin*>(module);
  if (main_.destroying_ || !plugin || !plugin->IsControlPlugin()) return;
  main_.controlModules_.push_back(plugin);
  main_.Editor->UpdateDashboardSheet(*plugin, DashboardAction::Added);
}

void TPlugMapListener::IONameChanged(TModularIO*) { main_.Request(HostRequest::PluginChanged); }

void TPlugMapListener::ModuleNameChanged(TModularModule* module) {
  if (main_.destroying_) return;
  const auto found = std::ranges::find(main_.controlModules_, module);
  if (found != main_.controlModules_.end()) main_.Editor->UpdateDashboardSheet(**found, DashboardAction::Renamed);
  main_.Request(HostRequest::PluginChanged);
}

void TPlugMapListener::ModuleRemoving(TModularModule* module) {
  // These pointers would dangle once the module is gone, so they are dropped before the check for
  // control plug-ins can return.
  if (main_.ModuleRequest.Module == module) main_.ModuleRequest = {};
  if (main_.answerReceiver_ == module) main_.answerReceiver_ = nullptr;
  const auto found = std::ranges::find(main_.controlModules_, module);
  if (found == main_.controlModules_.end()) return;
  // The sheet is updated first, because erase invalidates the iterator.
  main_.Editor->UpdateDashboardSheet(**found, DashboardAction::Removed);
  main_.controlModules_.erase(found);
}

void TModularMapCallback::OrderChanged() {
  if (!main_.Map) return;
  for (const auto& module : main_.Map->Modules()) {
    if (auto* const plugin = dynamic_cast<TModularPlugin*>(module.get())) plugin->PrepareFirstBlock();
  }
  if (!main_.Map->Measuring()) return;
  main_.processItem_.Reset();
  main_.processItem_.Start();
}

}  // namespace meshlo
