#pragma once

#include "bindings/LibraryLocator.h"

namespace meshlo {

/// Opens a library whose symbols no other library sees: plug-ins may have classes of the same name. nullptr when it
/// cannot be loaded, and for the system libraries of another platform ("user32", "kernel32", "shell32", "ole32.dll").
LibraryHandle LoadLibrary(StringView name);
bool FreeLibrary(LibraryHandle library);
void* GetProcAddress(LibraryHandle library, const char* name);

/// Why the calling thread could not open a library or find its entry, in the system's words. `otherwise` when the
/// system does not know.
String LastLibraryError(StringView otherwise);

/// An entry as a function pointer: `auto create = Entry<void*()>(library, "CreateThing")`.
template <class Function>
Function* Entry(LibraryHandle library, const char* name) {
  return reinterpret_cast<Function*>(GetProcAddress(library, name));
}

/// The path of the file that holds this code; empty when the system does not know it.
String GetModuleFileName();

}  // namespace meshlo
