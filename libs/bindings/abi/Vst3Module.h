#pragma once

#include <cstddef>

// VST 3 modules are loaded by the host's font-cache library, once per process and file.

namespace meshlo {

struct Vst3Module;

/// The functions that are used here follow twenty-five others.
struct Vst3ModuleEntries {
  void* Reserved[25];
  /// Calls the library's ModuleExit when its last module is released. The code of the library stays in memory.
  void (*Release)(Vst3Module* module);
  /// Returns the view of an edit controller, or nullptr if it has none.
  void* (*CreateView)(Vst3Module* module, void* editController);
};
static_assert(offsetof(Vst3ModuleEntries, Release) == 25 * sizeof(void*));

struct Vst3Module {
  const Vst3ModuleEntries* Entries;
  void* Factory;   // IPluginFactory
  void* Factory2;  // IPluginFactory2, or nullptr

  void Release() { Entries->Release(this); }
  void* CreateView(void* editController) { return Entries->CreateView(this, editController); }
};

/// The library's entry "CreateVST3Instance". The path is zero-terminated. Returns nullptr if the module cannot be
/// loaded.
using CreateVst3InstanceFunction = Vst3Module*(const char16_t* path);

}  // namespace meshlo
