/*
 * Finds the host's Cocoa framework near this module and binds its entry points into one shared
 * table, Cocoa. BindQuenloCocoa asks FrameworkPath for the file, opens it and looks each entry up
 * by name. Until that has succeeded as a whole, Cocoa stays as it was.
 */
#include "platform/CocoaBridge.h"

#include <dlfcn.h>

#include <cstdio>
#include <filesystem>
#include <string>

namespace meshlo {

TCocoaBridge Cocoa;

namespace {

constexpr const char* FrameworkFile = "QuenloCocoa_x64.framework/QuenloCocoa_x64";

/// The host keeps its shared libraries below one of the folders that this code's own file lies in.
std::string FrameworkPath() {
  Dl_info info{};
  if (!dladdr(reinterpret_cast<void*>(&BindQuenloCocoa), &info) || !info.dli_fname) return FrameworkFile;
  std::error_code error;
  const auto module = std::filesystem::weakly_canonical(info.dli_fname, error);
  std::string first;
  for (auto folder = module.parent_path();; folder = folder.parent_path()) {
    for (const char* place : {"Shared", "Resources/OV/Shared", "Contents/Resources/OV/Shared"}) {
      const auto path = folder / place / FrameworkFile;
      if (std::filesystem::exists(path, error)) return path;
      // Kept for the case that no place has the file: the report of the failed dlopen then names
      // the candidate nearest to the module.
      if (first.empty()) first = path;
    }
    if (folder == folder.parent_path()) return first;
  }
}

void ReportMissing(const std::string& what) { std::printf("Could not locate: %s\n", what.c_str()); }

template <class Function>
bool BindEntry(void* library, const char* name, Function& entry) {
  entry = reinterpret_cast<Function>(dlsym(library, name));
  if (!entry) ReportMissing(name);
  return entry != nullptr;
}

}  // namespace

bool BindQuenloCocoa() {
  if (Cocoa.QNObjectDispose) return true;
  const std::string path = FrameworkPath();
  void* library = dlopen(path.c_str(), RTLD_LAZY | RTLD_LOCAL);
  if (!library) {
    ReportMissing(path);
    return false;
  }
  // Filled aside and copied only when every entry was found, so that the one pointer tested at the
  // top stands for the whole table.
  TCocoaBridge entries;
#define MESHLO_ENTRY(name, ...) \
  if (!BindEntry(library, #name, entries.name)) return false;
  MESHLO_COCOA_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
  Cocoa = entries;
  return true;
}

}  // namespace meshlo
