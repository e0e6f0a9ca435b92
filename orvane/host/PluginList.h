#pragma once

namespace meshlo::host {

/// Scans for plug-ins if that was never done. Without a scan, the database contains only their file names.
void ScanPluginsOnce();

/// Prints the plug-ins of the database, one per line. `scan`: scans first; `retry`: loads all plug-ins again, including
/// those that failed before.
void ListPlugins(bool scan, bool retry);

}  // namespace meshlo::host
