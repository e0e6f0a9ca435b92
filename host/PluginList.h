#pragma once

namespace meshlo::host {

/// Writes the plug-ins of the database to standard output, one in a line, after a scan when asked.
void ListPlugins(bool scan);

}  // namespace meshlo::host
