#pragma once

#include <string>

#include "runtime/Text.h"

namespace meshlo {

/// The name under which a path is found on disk, in UTF-8, for a system call. Users' projects come from systems that
/// ignore letter case: an exact name wins, else each element is matched without regard to the case of A to Z, nor to
/// accents being characters of their own. Elements that nothing matches stay as they are, so the answer also serves to
/// create a file.
std::string DiskName(StringView path);

}  // namespace meshlo
