#pragma once

namespace meshlo::host {

/// Before the first scan the database knows plug-ins by their files alone, not what they are.
void ScanPluginsOnce();

/// Writes the plug-ins of the database to standard output, one in a line, after a scan when asked.
/// `retry`: the scan loads all again, also those that did not load before.
void ListPlugins(bool scan, bool retry);

}  // namespace meshlo::host
