#pragma once

#include "bindings/LibraryLocator.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

/// The family's shared library in the folder of the plug-in, else the plug-in's own library in its 64-bit form.
String SdkLibraryName(StringView path);

/// Loads a native plug-in's library, unless `library` is set already, and creates an instance. nullptr when the file is
/// missing, has no whole path, does not load or gives no instance; the caller frees the library then.
TVanticPlug* LoadNativePlugLibrary(StringView path, std::int64_t tag, TVanticPlugHost& host, LibraryHandle& library,
                                   bool useSdkLibrary, bool forceAdapters = false);

/// The application object that the host handed over first, nullptr when it has not. Native plug-ins get it as well.
void SetHostApplication(void* application);
void* HostApplication();

}  // namespace meshlo
