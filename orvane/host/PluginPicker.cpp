#include "host/PluginPicker.h"

#include "hosting/PluginKinds.h"
#include "plugindb/PluginScanner.h"
#include "vantic/MakerPlugins.h"
#include "window/WindowApi.h"

namespace meshlo::host {

void PluginPicker::Show(bool effects, bool generators) {
  // A closed menu stays active until the keys that were typed ahead have been handled. They may open the next picker.
  if (IsQuickMenuActive() && !ActiveQuickMenu->Windows().empty()) return;
  TInstalledPluginList& database = PluginScanner()->Installed;
  if (!database.IsCurrent()) {
    database.Clear();
    database.LoadExisting();
  }
  TStringList lines;
  lines.SetSorted(true);
  for (const auto& plugin : database.Plugins()) {
    if (SameText(plugin->Name, WrapperPluginName)) continue;  // only useful with a plug-in inside
    for (const auto& [slot, file] : plugin->Files()) {
      const bool wanted = IsEffectKind(file->Kind) ? effects : generators;
      if (wanted && !(file->ScanFlags & ScanFlag::Failed))
        lines.Add(UpperCase(plugin->Name.substr(0, 1)) + u"/" + plugin->Name);
    }
  }
  names_.clear();
  for (const auto& [line, object] : lines) names_.push_back(ToUtf8(line.substr(line.find(u'/') + 1)));
  menu_.reset(New<TQuickPopupMenu>(nullptr));
  AddQuickMenuItemsFromStrings(menu_->Items(), lines, TMenuPathStyle::SubMenus, 0, {});
  menu_->OnCloseMenu = On<&PluginPicker::MenuClosed>(this);
  const TPoint at = GetCursorPos();
  menu_->Popup(at.X, at.Y);
}

/// Reports the choice. A click handler of the item would be called too late: after keys that were typed ahead, such as
/// Ctrl+S.
void PluginPicker::MenuClosed(TObject*) {
  const TMenuItem* const item = menu_->ChosenItem();
  if (!item) return;
  // A copy, because a plug-in may handle keys while it loads, and these may open the next picker.
  const std::string name = names_[static_cast<std::size_t>(item->Tag)];
  OnPick(name);
}

}  // namespace meshlo::host
