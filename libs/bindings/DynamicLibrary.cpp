/*
 * Wraps the system's dynamic loader: opens and closes libraries, finds entries and reports errors.
 * It also examines loaded modules, using dladdr1 to get from an address to the link map of the
 * module that contains it. That map leads to the module's string table in one case and to its path
 * in the other.
 */
#include "bindings/DynamicLibrary.h"

#include <dlfcn.h>
#include <link.h>

#include <filesystem>

#include "runtime/DiskName.h"

namespace meshlo {

LibraryHandle LoadLibrary(StringView name) {
  if (name.empty()) return nullptr;
  // The system searches for names without a folder.
  const std::string file = name.find(u'/') == StringView::npos ? ToUtf8(name) : DiskName(name);
  return ::dlopen(file.c_str(), RTLD_LAZY | RTLD_LOCAL);
}

bool FreeLibrary(LibraryHandle library) { return library && ::dlclose(library) == 0; }

void* GetProcAddress(LibraryHandle library, const char* name) { return library ? ::dlsym(library, name) : nullptr; }

// Reading the message also clears it, so a second call without a new failure returns `fallback`.
String LastLibraryError(StringView fallback) {
  const char* error = ::dlerror();
  return error ? ToUtf16(error) : String(fallback);
}

bool LibraryImports(const void* address, std::string_view function) {
  Dl_info info{};
  link_map* map = nullptr;
  if (!::dladdr1(address, &info, reinterpret_cast<void**>(&map), RTLD_DL_LINKMAP)) return false;
  ElfW(Addr) names = 0;
  std::size_t size = 0;
  // The dynamic section has no stored length; DT_NULL marks its end. The string table found here
  // holds the names of the symbols that the module uses, so a text search is enough.
  for (const ElfW(Dyn)* entry = map->l_ld; entry->d_tag != DT_NULL; ++entry) {
    if (entry->d_tag == DT_STRTAB) names = entry->d_un.d_ptr;
    if (entry->d_tag == DT_STRSZ) size = entry->d_un.d_val;
  }
  if (names < map->l_addr) names += map->l_addr;  // an offset, because the section is read-only
  return std::string_view(reinterpret_cast<const char*>(names), size).find(function) != std::string_view::npos;
}

String GetModuleFileName() {
  // Determined at the first call, while the current folder is still the one to which a relative path refers.
  static const String name = [] {
    Dl_info info{};
    link_map* map = nullptr;
    if (!::dladdr1(reinterpret_cast<void*>(&GetModuleFileName), &info, reinterpret_cast<void**>(&map), RTLD_DL_LINKMAP))
      return String();
    std::error_code error;
    // The loader gives the main program an empty name, so its path is read from the link in /proc
    // instead.
    const bool program = !map || !map->l_name || !*map->l_name;
    const auto path = program ? std::filesystem::read_symlink("/proc/self/exe", error)
                              : std::filesystem::absolute(map->l_name, error);
    return error ? String() : ReplaceAll(ToUtf16(path.native()), u"//", u"/");
  }();
  return name;
}

}  // namespace meshlo
