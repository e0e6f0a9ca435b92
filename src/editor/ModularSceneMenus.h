#pragma once

#include "editor/ModularScene.h"
#include "graph/PotentialIO.h"
#include "runtime/FunctionRef.h"

namespace meshlo {

struct TPortCategory;

/// The menus over modules and ports, and the one that offers the ports of a module on which a wire was dropped. What
/// they were opened for may be gone when an entry is chosen.
class TModularSceneMenus {
 public:
  explicit TModularSceneMenus(TModularScene& scene) : scene_(scene) {}

  void BuildModuleMenu(TQuickPopupMenu& menu, TModuleVisualObject& box);
  void BuildPortMenu(TQuickPopupMenu& menu, TModularIO& port);
  /// Returns when the menu has closed. None opens when no port of the module could be joined to this one. A wire that
  /// was pulled off another port stays there until an entry is chosen.
  void ShowPotentialIOMenu(TModularIO& port, TModularIO* pulledOff, TModularModule& module);

 private:
  template <void (TModularSceneMenus::*Handler)(TMenuItem&)>
  void Click(TObject* sender) {
    (this->*Handler)(*static_cast<TMenuItem*>(sender));
  }
  template <void (TModularSceneMenus::*Handler)(TMenuItem&)>
  TQuickMenuItem& Add(TMenuItem& parent, StringView caption);

  // For the module
  void ShowEditor(TMenuItem& item);
  void Rename(TMenuItem&);
  void SavePreset(TMenuItem&);
  void Disconnect(TMenuItem&);
  void Delete(TMenuItem&);
  void Align(TMenuItem& item);
  void AllowThreads(TMenuItem& item);
  void AddSide(TMenuItem& menu, bool isInput);
  void AddCategory(TMenuItem& side, bool isInput, const TPortCategory& category, bool canAddOne);

  // For the ports of a category. Each item's parent says which.
  void ActivateAll(TMenuItem& item);
  void DeactivateAll(TMenuItem& item);
  void DeactivateUnused(TMenuItem& item);
  void AddOne(TMenuItem& item);
  void SwitchPort(TMenuItem& item);
  void SwitchPorts(TMenuItem& item, FunctionRef<bool(const TModularPotentialIO&)> wanted);

  // For the port
  void DeactivatePort(TMenuItem&);
  void DisconnectPort(TMenuItem&);
  void SwitchWire(TMenuItem& item);
  void SwitchPotentialWire(TMenuItem& item);
  void AddTargets(TMenuItem& menu, TModularIO& port);
  void Tint(TObject*, TQuickPopupMenuWindow* window);

  /// nullptr when it is gone.
  TModularModule* Module() const { return scene_.FindBox(module_) ? module_ : nullptr; }
  TModularIO* Port() const { return scene_.FindPort(port_) ? port_ : nullptr; }

  TModularScene& scene_;
  TQuickPopupMenu* dropMenu_ = nullptr;  // owned by the scene
  TModularModule* module_ = nullptr;
  TModularIO* port_ = nullptr;
  TModularIO* pulledOff_ = nullptr;
};

}  // namespace meshlo
