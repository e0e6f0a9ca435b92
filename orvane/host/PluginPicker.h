#pragma once

#include <functional>
#include <string>
#include <vector>

#include "toolkit/menus/QuickPopupMenu.h"

namespace meshlo::host {

/// A menu at the mouse pointer with the plug-ins of the database. The editor uses it to let the user choose one.
class PluginPicker {
 public:
  std::function<void(const std::string& name)> OnPick;

  void Show(bool effects, bool generators);

 private:
  void MenuClosed(TObject*);

  Owned<TQuickPopupMenu> menu_;
  std::vector<std::string> names_;  // index: the tag of the menu item
};

}  // namespace meshlo::host
