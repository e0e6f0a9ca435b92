#pragma once

#include <dlfcn.h>

#include <string>

/// An entry of the window library, for the bundle's other libraries: they stand beside its folder. Null unless the
/// program has loaded it.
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
