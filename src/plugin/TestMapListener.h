#pragma once

#include "graph/ModularMapListener.h"

namespace meshlo {

class TTestPlug;

/// Tells the host and the editor what they must know of changes in the graph.
class TTestMapListener final : public TModularMapListener {
 public:
  explicit TTestMapListener(TTestPlug& main) : main_(main) {}

  void ModuleAdded(TModularModule* module) override;
  void IONameChanged(TModularIO* port) override;
  void ModuleNameChanged(TModularModule* module) override;
  void ModuleRemoving(TModularModule* module) override;

 private:
  TTestPlug& main_;
};

class TModularMapCallback final : public TModularMapCallbackIf {
 public:
  explicit TModularMapCallback(TTestPlug& main) : main_(main) {}

  void OrderChanged() override;

 private:
  TTestPlug& main_;
};

}  // namespace meshlo
