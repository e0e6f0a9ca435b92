#include "editor/PluginMenu.h"

#include "core/interface/VanticPlug.h"
#include "platform/Files.h"
#include "platform/StringList.h"
#include "settings/Translation.h"
#include "window/WindowApi.h"

namespace meshlo {
namespace {

constexpr StringView RemovedEntry = u"(delete)";

bool IsGenerators(TObject* item) { return static_cast<TMenuItem*>(item)->Tag != 0; }

}  // namespace

void TPluginMenu::Build(TMenuItem& menu, const TModuleRequest& request, TPluginKindMask kinds) {
  menu.Clear();
  files_.clear();
  request_ = request;
  if (kinds & pkGenerators) AddKind(menu, true);
  if (kinds & pkEffects) AddKind(menu, false);
}

void TPluginMenu::AddKind(TMenuItem& menu, bool generators) {
  const auto add = [&](StringView caption, const TNotifyEvent& click) -> TQuickMenuItem& {
    TQuickMenuItem& item = *InsertQuickMenuItem(&menu, -1, TranslateText(caption), click);
    item.Tag = generators;
    return item;
  };
  const bool isFirst = menu.Count() == 0;
  TMenuItem& title = add(generators ? u"-Generators" : u"-Effects", {});
  if (!isFirst) title.SetBreak(mbBreak);
  add(u"Open plugin picker", On<&TPluginMenu::PickerClicked>(this));
  add(u"Browse plugin database", On<&TPluginMenu::BrowseClicked>(this));
  add(u"More...", On<&TPluginMenu::MoreClicked>(this));
  InsertQuickMenuItem(&menu, -1, u"-", {});

  const auto layout = static_cast<PluginMenuLayout>(main_.AskHost(HostRequest::PluginMenuLayout));
  const auto* folderText =
      reinterpret_cast<const char*>(main_.AskHost(HostRequest::GetFolder, HostFolder::User, generators));
  String folder = ToUtf16(folderText ? folderText : "");
  if (folder.empty()) return;
  IncludeTrailingSlash(folder);
  const String extensions[] = {u".OVS"};
  TStringList found;
  ScanFolderFiles(folder, extensions, found, ScanRelativeNames | ScanSubfolders);

  TStringList names;
  names.Duplicates = layout == PluginMenuLayout::Flat ? dupIgnore : dupAccept;
  names.SetSorted(true);
  for (const auto& [file, object] : found) {
    if (ExtractFileNameNoExt(file) == RemovedEntry) continue;
    const String name = layout == PluginMenuLayout::Flat ? ExtractFileNameNoExt(file) : WideChangeFileExt(file, {});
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
  params.ConnectPortA = request_.ConnectPort;
  params.NoAutoConnect = IsKeyDown(VK_MENU);
  main_.AddModuleWithParams(params);
}

// --- The host's lists

void TPluginMenu::PrepareRequest(RequestedKinds kinds) {
  main_.ModuleRequest = request_;
  main_.ModuleRequest.Kinds = kinds;
  main_.RequestingModule = nullptr;
}

void TPluginMenu::ShowPicker(TPluginKindMask kinds) {
  constexpr std::int64_t generators = 0, effects = 1, both = -2;
  const bool hasEffects = (kinds & pkEffects) != 0, hasGenerators = (kinds & pkGenerators) != 0;
  const bool hasBoth = hasEffects && hasGenerators;
  PrepareRequest(hasBoth ? RequestedKinds::AsNamed : hasEffects ? RequestedKinds::Effects : RequestedKinds::Generators);
  main_.AskHost(HostRequest::ShowPluginPicker, 0, hasBoth ? both : hasEffects ? effects : generators);
}

void TPluginMenu::BrowseDatabase(bool generators, bool more) {
  constexpr std::int64_t effectsCode = 1, generatorsCode = 2, moreCode = 4;
  PrepareRequest(generators ? RequestedKinds::Generators : RequestedKinds::Effects);
  main_.AskHost(HostRequest::BrowsePlugins, (generators ? generatorsCode : effectsCode) + (more ? moreCode : 0));
}

void TPluginMenu::PickerClicked(TObject* item) { ShowPicker(IsGenerators(item) ? pkGenerators : pkEffects); }
void TPluginMenu::BrowseClicked(TObject* item) { BrowseDatabase(IsGenerators(item), false); }
void TPluginMenu::MoreClicked(TObject* item) { BrowseDatabase(IsGenerators(item), true); }

}  // namespace meshlo
