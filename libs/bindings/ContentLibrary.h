#pragma once

#include "runtime/Text.h"

namespace meshlo {

/// Returns the address of a plug-in's page in the online content library of the host's maker. Without a name, returns
/// the support page, which leads to the library.
String ContentLibraryAddress(StringView name);
/// Opens that page in the user's browser. Main thread.
void OpenContentLibraryPage(StringView name);

}  // namespace meshlo
