/*
 * Passes the changes of a graph on to the scene that shows it. ModuleAdded creates a box, and
 * later events about a module's plug-in, ports, removal or renaming look that box up and do
 * nothing if there is none.
 */
#pragma once

#include "graph/ModularMapListener.h"

namespace meshlo {

class TModularScene;

/// Keeps a scene in step with its graph.
class TMapListener final : public TModularMapListener {
 public:
  explicit TMapListener(TModularScene& scene) : scene_(scene) {}

  void MapDestroying() override;
  void MapLatencyChanged() override;
  void ModuleAdded(TModularModule* module) override;
  void ModulePluginChanged(TModularModule* module) override;
  void ModuleIOsChanged(TModularModule* module) override;
  void ModuleNameChanged(TModularModule* module) override;
  void ModuleLatencyChanged(TModularModule* module) override;
  void ModuleRemoving(TModularModule* module) override;
  void Connected(TModularConnection* connection) override;
  void Disconnecting(TModularConnection* connection) override;
  void ModuleRenameRequested(TModularModule* module) override;

 private:
  // Not owned; the scene must outlive the listener.
  TModularScene& scene_;
};

}  // namespace meshlo
