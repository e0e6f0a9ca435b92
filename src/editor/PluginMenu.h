#pragma once

#include "editor/EditorOwner.h"
#include "editor/ModularScene.h"

namespace meshlo {

/// The menu for adding plug-ins: the state files of the host's plug-in database, and the host's own lists.
class TPluginMenu {
 public:
  explicit TPluginMenu(TEditorOwner& main) : main_(main) {}

  /// Replaces the items of `menu`. The plug-in that the user chooses is added as `request` describes. If it comes from
  /// a state file, it is also connected to `secondPort`.
  void Build(TMenuItem& menu, const TModuleRequest& request, TPluginKindMask kinds, TModularIO* secondPort = nullptr);
  /// Opens the host's list of plug-ins. The host supplies the plug-in that the user chooses.
  void ShowPicker(const TModuleRequest& request, TPluginKindMask kinds);

 private:
  void AddKind(TMenuItem& menu, bool generators);
  void PrepareRequest(TModuleRequest request, TPluginKindMask kinds);
  void BrowseDatabase(TPluginKindMask kinds, bool more);
  void PickerClicked(TObject* item);
  void BrowseClicked(TObject* item);
  void MoreClicked(TObject* item);
  void FileClicked(TObject* item);

  TEditorOwner& main_;
  TModuleRequest request_;
  TModularIO* secondPort_ = nullptr;  // may have been deleted
  std::vector<String> files_;         // by the tags of the menu items
};

}  // namespace meshlo
