#pragma once

#include <functional>

#include "toolkit/menus/QuickPopupMenu.h"

namespace meshlo {

class TPluginFormCallbackIntf;

/// The presets of a hosted plug-in: its own programs, then the files that the host's database has for it.
class TPresetMenu : public TQuickPopupMenu {
  MESHLO_CLASS(TPresetMenu, TQuickPopupMenu)
 public:
  /// Returns the plug-in, or nullptr if there is none. Called when the menu opens and when an item is clicked.
  std::function<TPluginFormCallbackIntf*()> Plugin;

  void DoPopup(TObject* sender) override;

 private:
  void MarkCurrent(TQuickMenuItem* item, const String&);
  void PresetClicked(TObject* item);
  void SaveClicked(TObject*);
  void TreeClicked(TObject* item);

  int current_ = -1;  // the plug-in's current preset when the menu was opened
};

}  // namespace meshlo
