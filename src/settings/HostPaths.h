#pragma once

#include "settings/PathManager.h"

namespace meshlo {

/// The folders of the host: the user's own data, what came with the installation, and downloaded content.
class TCVPathManager : public TPathManager {
 public:
  const String InstallFolder;
  const String UserDataRoot;

  /// What is empty is looked up.
  explicit TCVPathManager(StringView installFolder = {}, StringView hostVersion = {});
};

using TOVPathManager = TCVPathManager;

}  // namespace meshlo
