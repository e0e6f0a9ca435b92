#pragma once

#include <map>

#include "editor/ModularScene.h"
#include "graph/PotentialIO.h"
#include "runtime/FunctionRef.h"

namespace meshlo {

struct TPortCategory;

/// The context menus of modules and ports, and the menu that offers the ports of a module on which a wire was dropped.
/// The module or port may have been deleted before the user chooses an entry.
class TModularSceneMenus {
 public:
  explicit TModularSceneMenus(TModularScene& scene) : scene_(scene) {}

  void BuildModuleMenu(TQuickPopupMenu& menu, TModuleVisualObject& box);
  void BuildPortMenu(TQuickPopupMenu& menu, TModularIO& port);
  /// Lets the user choose a port of `module` to connect to `port`, and returns when the menu has closed. No menu opens
  /// if no port fits. `pulledOff` is the port off which the wire was pulled, if any. The wire stays connected there
  /// until an entry is chosen.
  void ShowPotentialIOMenu(TModularIO& port, TModularIO* pulledOff, TModularModule& module);

 private:
  template <void (TModularSceneMenus::*Handler)(TMenuItem&)>
  void Click(TObject* sender) {
    (this->*Handler)(*static_cast<TMenuItem*>(sender));
  }
  template <void (TModularSceneMenus::*Handler)(TMenuItem&)>
  TQuickMenuItem& Add(TMenuItem& parent, StringView caption);

  // Commands for the module
  void ShowEditor(TMenuItem& item);
  void Rename(TMenuItem&);
  void SavePreset(TMenuItem&);
  void Disconnect(TMenuItem&);
  void Delete(TMenuItem&);
  void Align(TMenuItem& item);
  void AllowThreads(TMenuItem& item);
  void AddSide(TMenuItem& menu, bool isInput);
  void AddCategory(TMenuItem& side, bool isInput, const TPortCategory& category, bool canAddOne);

  // Commands for the ports of a category, which is in the Tag of the item's parent
  void ActivateAll(TMenuItem& item);
  void DeactivateAll(TMenuItem& item);
  void DeactivateUnused(TMenuItem& item);
  void AddOne(TMenuItem& item);
  void SwitchPort(TMenuItem& item);
  void SwitchPorts(TMenuItem& item, FunctionRef<bool(const TModularPotentialIO&)> wanted);

  // Commands for the port
  void DeactivatePort(TMenuItem&);
  void DisconnectPort(TMenuItem&);
  void SwitchWire(TMenuItem& item);
  void SwitchPotentialWire(TMenuItem& item);
  void ConnectAsTicked(TMenuItem& item, TModularIO& port, TModularIO* pulledOff, TModularIO& target);
  void AddTargets(TMenuItem& menu, TModularIO& port);
  void Tint(TObject*, TQuickPopupMenuWindow* window);

  // These return nullptr if the module or port has been deleted.
  TModularModule* Module() const { return scene_.FindBox(module_) ? module_ : nullptr; }
  TModularIO* Port() const { return scene_.FindPort(port_) ? port_ : nullptr; }

  TModularScene& scene_;
  TQuickPopupMenu* dropMenu_ = nullptr;  // owned by the scene
  TModularModule* module_ = nullptr;
  TModularIO* port_ = nullptr;
  TModularIO* pulledOff_ = nullptr;
  std::map<const TModularIO*, TConnectionLevel> removedLevels_;  // by the target of each wire that was unticked
};

}  // namespace meshlo
