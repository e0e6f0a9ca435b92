#include "bindings/VideoLibrary.h"

#include <mutex>

#include "bindings/DynamicLibrary.h"

namespace meshlo {

#define MESHLO_ENTRY(name, ...) std::add_pointer_t<__VA_ARGS__> name = nullptr;
MESHLO_VIDEO_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
CVVideoDecodeJpegFunction* CVVideo_DecodeJpeg = nullptr;

bool LoadCVVideoLibrary() {
  static std::mutex binding;
  static LibraryHandle library = nullptr;
  static bool complete = true;
  const std::scoped_lock lock(binding);
  if (library) return complete;
  library = LoadCVLibrary(u"ffmpeg/osx64/libCVVideo_x64.dylib", false);
  if (!library) return false;
#define MESHLO_ENTRY(name, ...)              \
  name = Entry<__VA_ARGS__>(library, #name); \
  complete &= name != nullptr;
  MESHLO_VIDEO_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
#define MESHLO_ENTRY(name) complete &= GetProcAddress(library, #name) != nullptr;
  MESHLO_VIDEO_UNUSED_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
  CVVideo_DecodeJpeg = Entry<CVVideoDecodeJpegFunction>(library, "CVVideo_DecodeJpeg");
  return complete;
}

}  // namespace meshlo
