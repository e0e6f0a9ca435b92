/*
 * Fills a menu with commands that open the host's own plug-in lists and with one item per state
 * file found in the host's database folder, and adds the chosen plug-in. Build keeps the request
 * and the second port, because the click handlers run later and read them from the object. The tag
 * of an item depends on its sort: commands carry the plug-in kind, file items an index into
 * files_. A chosen file is loaded here, while for the commands the request is left in main_ before
 * the host is asked.
 */
#include "editor/PluginMenu.h"

#include "hosting/StateFile.h"
#include "platform/Files.h"
#include "platform/StringList.h"
#include "settings/Translation.h"
#include "vantic/HostText.h"
#include "vantic/MakerPlugins.h"
#include "window/WindowApi.h"

namespace meshlo {
namespace {

constexpr StringView RemovedEntry = u"(delete)";

// Valid only for the command items that AddKind makes, since the tag of a file item is an index.
TPluginKindMask KindOf(TObject* item) { return static_cast<TPluginKindMask>(static_cast<TMenuItem*>(item)->Tag); }

}  // namespace

void TPluginMenu::Build(TMenuItem& menu, const TModuleRequest& request, TPluginKindMask kinds, TModularIO* secondPort) {
  menu.Clear();
  // The tags of the old items index this list, so both are emptied together. When both kinds are
  // added, the indices of the second kind continue after those of the first.
  files_.clear();
  request_ = request;
  secondPort_ = secondPort;
  if (kinds & pkGenerators) AddKind(menu, true);
  if (kinds & pkEffects) AddKind(menu, false);
}

void TPluginMenu::AddKind(TMenuItem& menu, bool generators) {
  const auto add = [&](StringView caption, const TNotifyEvent& click) -> TQuickMenuItem& {
    TQuickMenuItem& item = *InsertQuickMenuItem(&menu, -1, TranslateText(caption), click);
    item.Tag = generators ? pkGenerators : pkEffects;
    return item;
  };
  // Must be read before the title is added. The second kind then starts a new column.
  const bool isFirst = menu.Count() == 0;
  TMenuItem& title = add(generators ? u"-Generators" : u"-Effects", {});
  if (!isFirst) title.SetBreak(mbBreak);
  add(u"Open plugin picker", On<&TPluginMenu::PickerClicked>(this));
  add(u"Browse plugin database", On<&TPluginMenu::BrowseClicked>(this));
  add(u"More...", On<&TPluginMenu::MoreClicked>(this));
  InsertQuickMenuItem(&menu, -1, u"-", {});

  const auto layout = static_cast<PluginMenuLayout>(main_.AskHost(HostRequest::PluginMenuLayout));
  String folder = TextAt(main_.AskHost(HostRequest::GetFolder, HostFolder::User, generators));
  // Without a folder the menu still offers the commands above.
  if (folder.empty()) return;
  IncludeTrailingSlash(folder);
  const String extensions[] = {UpperCase(StateFileExtension)};
  TStringList found;
  ScanFolderFiles(folder, extensions, found, ScanRelativeNames | ScanSubfolders);

  TStringList names;
  // In the flat layout the subfolder is dropped from the name, so equal names from different
  // folders would otherwise appear repeatedly.
  names.Duplicates = layout == PluginMenuLayout::Flat ? dupIgnore : dupAccept;
  names.SetSorted(true);
  for (const auto& [file, object] : found) {
    const String plugin = ExtractFileNameNoExt(file);
    if (plugin == RemovedEntry || SameText(plugin, WrapperPluginName)) continue;  // the wrapper does nothing by itself
    const String name = layout == PluginMenuLayout::Flat ? plugin : WideChangeFileExt(file, {});
    // Sorting moves the names, so each carries its index in files_, which becomes the tag of its
    // item.
    names.AddObject(name, reinterpret_cast<void*>(files_.size()));
    files_.push_back(folder + file);
  }
  AddQuickMenuItemsFromStrings(&menu, names,
                               layout == PluginMenuLayout::SubMenus ? TMenuPathStyle::SubMenus : TMenuPathStyle::Titles,
                               0, On<&TPluginMenu::FileClicked>(this), {}, msTagFromObject);
}

void TPluginMenu::FileClicked(TObject* item) {
  const auto index = static_cast<std::size_t>(static_cast<TMenuItem*>(item)->Tag);
  if (index >= files_.size()) return;
  TPluginLoadParams params;
  params.FileName = files_[index];
  params.Place = request_.Place;
  params.ConnectPort = request_.ConnectPort;
  params.SecondPort = secondPort_;
  // Holding Alt while clicking keeps the new module unconnected.
  params.NoAutoConnect = IsKeyDown(VK_MENU);
  main_.AddModuleWithParams(params);
}

// --- The host's lists

void TPluginMenu::PrepareRequest(TModuleRequest request, TPluginKindMask kinds) {
  // A mask with both kinds matches neither comparison and gives AsNamed. The request is a copy, so
  // request_ keeps its own Kinds.
  request.Kinds = kinds == pkEffects      ? RequestedKinds::Effects
                  : kinds == pkGenerators ? RequestedKinds::Generators
                                          : RequestedKinds::AsNamed;
  main_.ModuleRequest = request;
}

void TPluginMenu::ShowPicker(const TModuleRequest& request, TPluginKindMask kinds) {
  constexpr std::int64_t generators = 0, effects = 1, both = -2;
  PrepareRequest(request, kinds);
  main_.AskHost(HostRequest::ShowPluginPicker, 0,
                kinds == pkEffects      ? effects
                : kinds == pkGenerators ? generators
                                        : both);
}

void TPluginMenu::BrowseDatabase(TPluginKindMask kinds, bool more) {
  constexpr std::int64_t moreCode = 4;
  PrepareRequest(request_, kinds);
  // Kind and command travel in one number: "More..." adds 4 to the mask.
  main_.AskHost(HostRequest::BrowsePlugins, kinds + (more ? moreCode : 0));
}

void TPluginMenu::PickerClicked(TObject* item) { ShowPicker(request_, KindOf(item)); }
void TPluginMenu::BrowseClicked(TObject* item) { BrowseDatabase(KindOf(item), false); }
void TPluginMenu::MoreClicked(TObject* item) { BrowseDatabase(KindOf(item), true); }

}  // namespace meshlo
