/*
 * Loads the Cocoa bridge library and fills the shared table through which the other bindings call
 * it. The entries are collected in a local table and copied only when all are found, so a failure
 * leaves the shared table unbound. After that, text composition is routed through the bridge as
 * well.
 */
#include "bindings/CocoaBridge.h"

#include <dlfcn.h>

#include <cstdio>
#include <string>

#include "bindings/BridgeObjects.h"
#include "bindings/LibraryLocator.h"

namespace meshlo {

TCocoaBridge Cocoa;

namespace {

constexpr const char* FrameworkFile = "QuenloCocoa_x64.framework/QuenloCocoa_x64";

void ReportMissing(const std::string& what) { std::printf("Could not locate: %s\n", what.c_str()); }

template <class Function>
bool BindEntry(void* library, const char* name, Function& entry) {
  entry = reinterpret_cast<Function>(dlsym(library, name));
  if (!entry) ReportMissing(name);
  return entry != nullptr;
}

}  // namespace

bool BindQuenloCocoa() {
  // One entry is enough as a test, because all entries are set together.
  if (Cocoa.QNObjectDispose) return true;
  const std::string path = ToUtf8(GetSharedLibrariesFolder()) + FrameworkFile;
  void* library = dlopen(path.c_str(), RTLD_LAZY | RTLD_LOCAL);
  if (!library) {
    ReportMissing(path);
    return false;
  }
  TCocoaBridge entries;
#define MESHLO_ENTRY(name, ...) \
  if (!BindEntry(library, #name, entries.name)) return false;
  MESHLO_COCOA_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
  Cocoa = entries;
  SetTextComposer([](StringView text) {
    const TBridgeText composed(Cocoa.QNStringCompose(StringToCFString(text).get()));
    return CFStringToString(composed.get());
  });
  return true;
}

}  // namespace meshlo
