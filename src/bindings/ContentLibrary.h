#pragma once

#include "runtime/Text.h"

namespace meshlo {

/// The page of the maker's online content library for a plug-in, or the support page that leads there without a name.
String ContentLibraryAddress(StringView name);
/// Opens it in the user's browser. Main thread.
void OpenContentLibraryPage(StringView name);

}  // namespace meshlo
