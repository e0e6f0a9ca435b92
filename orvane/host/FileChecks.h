#pragma once

#include <string>

#include "host/Options.h"

// Checks of the files that a command line names.

namespace meshlo::host {

/// Throws an Exception if a file cannot be written, or if writing it would destroy a file that the user needs. Must be
/// called before there is work to lose.
void CheckFiles(const Options& options);
/// Throws an Exception if the file does not exist with exactly this name, or is a pipe. A pipe has no size and can be
/// read only once.
void CheckCanRead(const std::string& path);

/// Returns whether the path is a regular file that is not empty.
bool HoldsData(const std::string& file);
/// Returns whether two paths lead to the same file.
bool IsSameFile(const std::string& a, const std::string& b);

}  // namespace meshlo::host
