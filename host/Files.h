#pragma once

#include <string>

#include "host/Options.h"

// The files that a command line names.

namespace meshlo::host {

/// Raises an Exception when one cannot be written, or would take the place of a file that is to be kept. To be asked
/// before there is work to lose.
void CheckFiles(const Options& options);
/// Raises an Exception for a file that is not there, perhaps in other letter case, and for a pipe: it does not tell its
/// size, and can be read only once.
void CheckCanRead(const std::string& path);

/// A file on a disk that is not empty.
bool HoldsData(const std::string& file);
/// Whichever way their names are written.
bool IsSameFile(const std::string& a, const std::string& b);

}  // namespace meshlo::host
