#pragma once

#include <dlfcn.h>

#include <string>

/// Returns the entry `name` of the window library, or null if the process has not loaded that library. The calling
/// library must be in the folder that contains QuenloCocoa_x64.framework.
template <class Function>
Function* CocoaEntry(const char* name) {
  static void* library = nullptr;
  Dl_info info{};
  if (!library && dladdr(reinterpret_cast<void*>(&CocoaEntry<Function>), &info) && info.dli_fname) {
    const std::string file = info.dli_fname;
    const std::string bridge = file.substr(0, file.rfind('/') + 1) + "QuenloCocoa_x64.framework/QuenloCocoa_x64";
    library = dlopen(bridge.c_str(), RTLD_LAZY | RTLD_NOLOAD);
  }
  return library ? reinterpret_cast<Function*>(dlsym(library, name)) : nullptr;
}
