/*
 * Loads the library once and returns that same handle afterwards.
 */
#include "platform/VideoLibrary.h"

namespace meshlo {

LibraryHandle CVVideoLibrary() {
  static const LibraryHandle library = LoadCVLibrary(u"ffmpeg/osx64/libCVVideo_x64.dylib", false);
  return library;
}

}  // namespace meshlo
