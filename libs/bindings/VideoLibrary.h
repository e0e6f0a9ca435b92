#pragma once

#include <type_traits>

#include "bindings/abi/VideoLibrary.h"

namespace meshlo {

// The entries of the host's video library, as function pointers with the same names. Call them only after
// LoadCVVideoLibrary has returned true.
#define MESHLO_ENTRY(name, ...) extern std::add_pointer_t<__VA_ARGS__> name;
MESHLO_VIDEO_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
/// Null if the library leaves JPEG files to the system.
extern CVVideoDecodeJpegFunction* CVVideo_DecodeJpeg;

/// Binds the library, unless it is already bound. Returns false if the library or one of its entries is missing. Any
/// thread.
bool LoadCVVideoLibrary();

}  // namespace meshlo
