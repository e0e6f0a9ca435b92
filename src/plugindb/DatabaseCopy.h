#pragma once

#include "plugindb/InstalledPluginList.h"

namespace meshlo {

/// Copies the host's plug-in database to the user's data. Folders that the user lacks are copied as a whole. Plug-ins
/// that are new in the host are copied once, and not again if the user deletes them.
struct TDatabaseCopy {
  ScanLog OnLog;
  String Source, Destination;
  String NewPlugins;  // folder with the host's new plug-ins
  String Archive;     // folder with the info files of new plug-ins that have already been copied

  /// Returns whether there was anything to copy. With `onlyCheck`, nothing is copied.
  bool Run(bool onlyCheck = false) const;

 private:
  bool ImportNewPlugins(const String& subtree, bool subtreeCopied, bool onlyCheck) const;
};

}  // namespace meshlo
