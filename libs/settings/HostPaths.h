#pragma once

#include "settings/PathManager.h"

namespace meshlo {

/// The folders of the host: the user's own data, what came with the installation, and downloaded content.
class TCVPathManager : public TPathManager {
 public:
  const String InstallFolder;
  const String UserDataRoot;

  /// Empty arguments are determined automatically. `pluginFolders`: whether native plug-ins are in the host's folders
  /// for plug-ins, or directly in the installation folder.
  explicit TCVPathManager(StringView installFolder = {}, StringView hostVersion = {}, bool pluginFolders = true);
};

using TOVPathManager = TCVPathManager;

}  // namespace meshlo
