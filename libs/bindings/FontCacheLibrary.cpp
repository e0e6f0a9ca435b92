/*
 * Opens the library on the first call and keeps the result, even a failed one, for the life of the
 * process.
 */
#include "bindings/FontCacheLibrary.h"

namespace meshlo {

LibraryHandle FontCacheLibrary() {
  static const LibraryHandle library = LoadCVLibrary(u"libGlyphvaultv2.dylib");
  return library;
}

}  // namespace meshlo
