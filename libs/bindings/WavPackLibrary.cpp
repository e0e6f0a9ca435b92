#include "bindings/WavPackLibrary.h"

#include <mutex>

#include "bindings/DynamicLibrary.h"

namespace meshlo {

#define MESHLO_ENTRY(name, ...) std::add_pointer_t<__VA_ARGS__> name = nullptr;
MESHLO_WAVPACK_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY

bool LoadWavPackLibrary() {
  static std::mutex binding;
  static LibraryHandle library = nullptr;
  static bool complete = true;
  const std::scoped_lock lock(binding);
  if (library) return complete;
  library = LoadLibrary(u"libwavpack.so.1");
  if (!library) library = LoadCVLibrary(u"wavpack.dylib", false);
  if (!library) return false;
#define MESHLO_ENTRY(name, ...)              \
  name = Entry<__VA_ARGS__>(library, #name); \
  complete &= name != nullptr;
  MESHLO_WAVPACK_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
  return complete;
}

}  // namespace meshlo
