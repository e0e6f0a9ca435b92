/*
 * Declares two observers of the graph that hold a reference to the main plug-in object, which must
 * therefore outlive them.
 */
#pragma once

#include "graph/ModularMapListener.h"

namespace meshlo {

class TMeshloPlug;

/// Reports changes in the graph to the host and the editor.
class TPlugMapListener final : public TModularMapListener {
 public:
  explicit TPlugMapListener(TMeshloPlug& main) : main_(main) {}

  void ModuleAdded(TModularModule* module) override;
  void IONameChanged(TModularIO* port) override;
  void ModuleNameChanged(TModularModule* module) override;
  void ModuleRemoving(TModularModule* module) override;

 private:
  TMeshloPlug& main_;
};

// Receives changes of the module order, which arrive through an interface separate from that of
// the other graph events.
class TModularMapCallback final : public TModularMapCallbackIf {
 public:
  explicit TModularMapCallback(TMeshloPlug& main) : main_(main) {}

  void OrderChanged() override;

 private:
  TMeshloPlug& main_;
};

}  // namespace meshlo
