#pragma once

#include <functional>
#include <string>
#include <vector>

#include "toolkit/menus/QuickPopupMenu.h"

namespace meshlo::host {

/// The host's list of plug-ins, from which the editor asks the user to choose: a menu at the pointer.
class PluginPicker {
 public:
  std::function<void(const std::string& name)> OnPick;

  void Show(bool effects, bool generators);

 private:
  void Picked(TObject* item);

  Owned<TQuickPopupMenu> menu_;
  std::vector<std::string> names_;  // by the tags of the items
};

}  // namespace meshlo::host
