/*
 * Rebuilds the preset menu from the plug-in each time it opens. Programs and files share one
 * numbering, which is stored in the item tags: a click passes the tag to the plug-in, and
 * MarkCurrent compares it with the preset that was current at opening. The handlers ask for the
 * plug-in again, because it may be gone by the time an item is clicked.
 */
#include "editor/PresetMenu.h"

#include <algorithm>
#include <span>

#include "hosting/ForeignPlugin.h"
#include "modules/PluginWindow.h"
#include "settings/Translation.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TPresetMenu)

void TPresetMenu::DoPopup(TObject* sender) {
  Super::DoPopup(sender);
  TMenuItem& items = *Items();
  items.Clear();
  TPluginFormCallbackIntf* const plugin = Plugin();
  if (!plugin) return;
  const auto add = [&](StringView caption, const TNotifyEvent& click = {}) -> TQuickMenuItem& {
    // A lone "-" is a separator and must not be translated. Longer captions that begin with it are
    // titles.
    return *InsertQuickMenuItem(&items, -1, caption.size() > 1 ? TranslateText(caption) : String(caption), click);
  };
  add(u"Save preset as...", On<&TPresetMenu::SaveClicked>(this)).Flags = qmfDraggable;
  std::vector<String> programs, files;
  plugin->GetPresetInfo(programs, files);
  // Read before the presets are added, because MarkCurrent compares their tags with it.
  current_ = plugin->GetCurrentPreset();
  if (!programs.empty() || !files.empty()) add(u"-");
  const bool asTree = plugin->GetMenuAsTree();
  const auto addPresets = [&](std::span<const String> names, std::size_t first, StringView separator) {
    TStringList lines;
    for (const String& name : names) lines.Add(name);
    AddQuickMenuItemsFromStrings(&items, lines, asTree ? TMenuPathStyle::SubMenus : TMenuPathStyle::Titles,
                                 static_cast<std::int64_t>(first), On<&TPresetMenu::PresetClicked>(this),
                                 On<&TPresetMenu::MarkCurrent>(this), 0, separator);
  };
  if (!programs.empty()) {
    add(u"-Internal");
    const auto isFile = [](const String& name) { return name.starts_with(PresetFolderPrefix); };
    // Index of the first program with the folder prefix, or the number of programs if there is
    // none. With 10 programs of which the last 3 have the prefix, the plain names start at 0, the
    // prefixed ones at 7 and the external files at 10.
    const auto own = static_cast<std::size_t>(std::ranges::find_if(programs, isFile) - programs.begin());
    addPresets(std::span(programs).first(own), 0, {});  // without submenus: "Pad/Bass" is a name
    addPresets(std::span(programs).subspan(own), own, u"/");
  }
  if (!files.empty()) {
    add(u"-External");
    addPresets(files, programs.size(), u"/");
  }
  add(u"-");
  TQuickMenuItem& tree = add(u"Tree display", On<&TPresetMenu::TreeClicked>(this));
  tree.AutoCheck = true;
  tree.SetChecked(asTree);
}

void TPresetMenu::MarkCurrent(TQuickMenuItem* item, const String& name) {
  // An empty program is hidden rather than left out, so the numbers of those after it stay right.
  item->SetVisible(!name.empty());  // banks can have a hundred empty programs
  item->SetChecked(item->Tag == current_);
}

void TPresetMenu::PresetClicked(TObject* item) {
  if (TPluginFormCallbackIntf* plugin = Plugin())
    plugin->SelectPreset(static_cast<int>(static_cast<TMenuItem*>(item)->Tag));
}

void TPresetMenu::SaveClicked(TObject*) {
  if (TPluginFormCallbackIntf* plugin = Plugin()) plugin->SavePresetAs(Dragging ? this : nullptr);
}

void TPresetMenu::TreeClicked(TObject* item) {
  // AutoCheck has already switched the mark, so this is the new state. It takes effect when the
  // menu is next opened.
  if (TPluginFormCallbackIntf* plugin = Plugin()) plugin->SetMenuAsTree(static_cast<TMenuItem*>(item)->Checked());
}

}  // namespace meshlo
