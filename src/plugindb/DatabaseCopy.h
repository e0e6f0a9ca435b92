#pragma once

#include "plugindb/InstalledPluginList.h"

namespace meshlo {

/// Brings the plug-in database that the host ships into the user's: as a whole where the user has none, and plug-ins
/// that are new in the host once each, even if the user deletes them later.
struct TDatabaseCopy {
  ScanLog OnLog;
  String Source, Destination;
  String NewPlugins;  // of the host
  String Archive;     // has the info file of each plug-in that was brought

  /// True when something is or, with `onlyCheck`, would be copied.
  bool Run(bool onlyCheck = false) const;

 private:
  bool ImportNewPlugins(const String& subtree, bool subtreeCopied, bool onlyCheck) const;
};

}  // namespace meshlo
