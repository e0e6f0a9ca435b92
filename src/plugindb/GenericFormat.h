#pragma once

#include <cstdint>
#include <vector>

#include "runtime/Text.h"

namespace meshlo {

/// The libraries that serve further plug-in formats, as the host's installation lists them; only those that are there.
std::vector<String> ListFormatLibraries(StringView hostFolder);

/// The first of them that serves plug-ins of this kind; empty when none does.
String FindFormatLibrary(StringView hostFolder, std::int32_t kind);

}  // namespace meshlo
