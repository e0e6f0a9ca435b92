#pragma once

#include <type_traits>

#include "bindings/abi/VideoLibrary.h"

namespace meshlo {

// The entries of the host's video library, as pointers of their own names. Call them only after LoadCVVideoLibrary
// answered true.
#define MESHLO_ENTRY(name, ...) extern std::add_pointer_t<__VA_ARGS__> name;
MESHLO_VIDEO_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
/// Null in libraries that leave JPEG files to the system.
extern CVVideoDecodeJpegFunction* CVVideo_DecodeJpeg;

/// Binds the library by the first call that finds it. False when it or one of its entries is missing. Any thread.
bool LoadCVVideoLibrary();

}  // namespace meshlo
