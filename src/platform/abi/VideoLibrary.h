#pragma once

#include <cstddef>
#include <cstdint>

// Image decoding in the host's video library.

namespace meshlo {

/// Gets the decoded image: 32 bits per pixel (blue, green, red, alpha; not premultiplied), rows from the top without
/// padding, valid during the call.
using CVVideoBitmapCallback = void(void* userData, std::int32_t width, std::int32_t height, std::int32_t reserved,
                                   std::int32_t bitDepth, const void* pixels);

/// The entry "CVVideo_LoadBitmap": a WEBP file by its UTF-8 path. 0 means success.
using CVVideoLoadBitmapFunction = std::int32_t(const char* fileName, void* userData, CVVideoBitmapCallback* callback);

/// The entry "CVVideo_DecodeJpeg". `components` is how many the file's colour space has: 1 is grey. 0 means success.
using CVVideoDecodeJpegFunction = std::int32_t(const void* data, std::size_t size, std::int32_t* components,
                                               void* userData, CVVideoBitmapCallback* callback);

}  // namespace meshlo
