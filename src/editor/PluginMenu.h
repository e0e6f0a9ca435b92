#pragma once

#include "editor/EditorOwner.h"
#include "editor/ModularScene.h"

namespace meshlo {

/// The menu from which plug-ins are added: the state files of the host's plug-in database, and the host's own lists.
class TPluginMenu {
 public:
  explicit TPluginMenu(TEditorOwner& main) : main_(main) {}

  /// Fills the item anew. What is chosen becomes a module as `request` says. From a state file it can be joined to
  /// another port, too.
  void Build(TMenuItem& menu, const TModuleRequest& request, TPluginKindMask kinds, TModularIO* secondPort = nullptr);
  /// The host's list of plug-ins. It hands the chosen one over.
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
  TModularIO* secondPort_ = nullptr;  // may be gone
  std::vector<String> files_;         // by the tags of their items
};

}  // namespace meshlo
