#pragma once

#include <vector>

#include "bindings/BridgeObjects.h"
#include "hosting/ParamMenu.h"

namespace meshlo {

class TVanticWrapper;

/// The popup menu that the hosted plug-in asks for in its editor. Main thread.
class WrapperMenu {
 public:
  explicit WrapperMenu(TVanticWrapper& wrapper) : wrapper_(wrapper) {}
  ~WrapperMenu() { Close(); }
  WrapperMenu(const WrapperMenu&) = delete;
  WrapperMenu& operator=(const WrapperMenu&) = delete;

  /// At the mouse. Returns when the menu has closed; the chosen item has run by then. `items` stay the plug-in's.
  void Popup(TMenuItemList& items);
  /// The plug-in goes away, and its items with it.
  void Close();

 private:
  BridgeHandle AddEntry(StringView caption);
  void HandleChoice(TEventData& event);

  TVanticWrapper& wrapper_;
  TMenuItemList* items_ = nullptr;
  BridgeHandle menu_ = nullptr;
  std::vector<BridgeHandle> entries_;  // each item's
  std::vector<BridgeHandle> lines_;    // between groups
};

}  // namespace meshlo
