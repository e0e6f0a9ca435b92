#pragma once

#include <cstddef>

// VST 3 modules are loaded by the host's font-cache library, once per process and file.

namespace meshlo {

struct Vst3Module;

/// The entries that are used here stand behind twenty-five others.
struct Vst3ModuleEntries {
  void* Reserved[25];
  /// The library leaves memory with its last user.
  void (*Release)(Vst3Module* module);
  /// The view of an edit controller, nullptr when it has none.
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

/// The library's entry "CreateVST3Instance". The path is zero-terminated. nullptr when the module cannot be loaded.
using CreateVst3InstanceFunction = Vst3Module*(const char16_t* path);

}  // namespace meshlo
