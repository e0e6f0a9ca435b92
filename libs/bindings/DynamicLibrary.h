#pragma once

#include <string_view>

#include "bindings/LibraryLocator.h"

namespace meshlo {

/// Opens a library. Its symbols are hidden from other libraries, because plug-ins may have classes with the same name.
/// Returns nullptr if the library cannot be loaded. This includes the system libraries of other platforms, such as
/// "user32".
LibraryHandle LoadLibrary(StringView name);
bool FreeLibrary(LibraryHandle library);
void* GetProcAddress(LibraryHandle library, const char* name);

/// Returns the system's message about this thread's last failure to open a library or to find an entry. Returns
/// `fallback` if the system has no message.
String LastLibraryError(StringView fallback);

/// Returns whether the library that contains the address uses a function of another library.
bool LibraryImports(const void* address, std::string_view function);

/// Returns an entry as a function pointer: `auto create = Entry<void*()>(library, "CreateThing")`.
template <class Function>
Function* Entry(LibraryHandle library, const char* name) {
  return reinterpret_cast<Function*>(GetProcAddress(library, name));
}

/// Returns the path of the file that contains this code, or an empty string if the system does not know the path.
String GetModuleFileName();

}  // namespace meshlo
