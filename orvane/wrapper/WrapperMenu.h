#pragma once

#include <vector>

#include "bindings/BridgeObjects.h"
#include "hosting/ParamMenu.h"

namespace meshlo {

class TVanticWrapper;

/// The popup menu that the hosted plug-in opens in its editor. Main thread only.
class WrapperMenu {
 public:
  explicit WrapperMenu(TVanticWrapper& wrapper) : wrapper_(wrapper) {}
  ~WrapperMenu() { Close(); }
  WrapperMenu(const WrapperMenu&) = delete;
  WrapperMenu& operator=(const WrapperMenu&) = delete;

  /// Opens the menu at the mouse pointer. Returns when the menu has closed and the chosen item has run. The plug-in
  /// still owns `items`.
  void Popup(TMenuItemList& items);
  /// Must be called before the hosted plug-in is deleted, because the items are deleted with it.
  void Close();

 private:
  BridgeHandle AddEntry(StringView caption);
  void HandleChoice(TEventData& event);

  TVanticWrapper& wrapper_;
  TMenuItemList* items_ = nullptr;
  BridgeHandle menu_ = nullptr;
  std::vector<BridgeHandle> entries_;     // one per item
  std::vector<BridgeHandle> separators_;  // separators between groups
};

}  // namespace meshlo
