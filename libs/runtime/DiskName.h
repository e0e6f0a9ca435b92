#pragma once

#include <string>

#include "runtime/Text.h"

namespace meshlo {

/// Returns the name of a path on disk, in UTF-8 for system calls. Projects may come from systems that ignore letter
/// case. If the exact path does not exist, each of its elements is matched without regard to the case of A to Z, and to
/// whether letters and their accents are separate characters. Elements without a match stay as they are, so the result
/// can also be used to create a file.
std::string DiskName(StringView path);

}  // namespace meshlo
