#pragma once

#include "bindings/LibraryLocator.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

/// Returns the library that the plug-ins in this folder share. If there is none, returns the plug-in's own 64-bit
/// library.
String SdkLibraryName(StringView path);

/// Loads a native plug-in's library, unless `library` is already set, and creates an instance. Returns nullptr if the
/// path is not absolute, or if the file is missing, cannot be loaded or creates no instance. The caller must then free
/// `library`.
TVanticPlug* LoadNativePlugLibrary(StringView path, std::int64_t tag, TVanticPlugHost& host, LibraryHandle& library,
                                   bool useSdkLibrary, bool forceAdapters = false);

/// The first application object that the host passed, or nullptr. Native plug-ins receive it, too.
void SetHostApplication(void* application);
void* HostApplication();

}  // namespace meshlo
