#pragma once

#include <cstddef>
#include <cstdint>

// The host's video library, which decodes images and the audio of media files.

namespace meshlo {

/// Receives the decoded image, which is valid during the call. It has 32 bits per pixel (blue, green, red, alpha; not
/// premultiplied). The rows begin at the top and have no padding.
using CVVideoBitmapCallback = void(void* userData, std::int32_t width, std::int32_t height, std::int32_t reserved,
                                   std::int32_t bitDepth, const void* pixels);

/// Receives stereo frames, on the decoder's own thread.
using CVVideoAudioCallback = void(void* userData, const float* frames, std::int32_t count);

struct CVVideoDecoder;

/// Tells a decoder which file to open. The values of Reserved4 to Reserved6 are always the same.
struct CVVideoRequest {
  const char* FileName = nullptr;  // UTF-8
  std::uint64_t Reserved = 0;
  void* UserData = nullptr;
  std::uint64_t Reserved2 = 0;
  CVVideoAudioCallback* Audio = nullptr;
  std::uint64_t Reserved3 = 0;
  std::int32_t Reserved4 = 0;
  std::int32_t Reserved5 = 3;
  std::int64_t Reserved6 = 3;
  std::uint64_t Reserved7 = 0;
};
static_assert(sizeof(CVVideoRequest) == 72 && offsetof(CVVideoRequest, UserData) == 16);
static_assert(offsetof(CVVideoRequest, Audio) == 32 && offsetof(CVVideoRequest, Reserved6) == 56);

/// The information that CVVideo_openFile returns. The library may fill more fields than those that have a name here.
struct CVVideoInfo {
  std::uint64_t Reserved;
  float Duration;  // in seconds, like the playback position
  std::uint32_t Reserved2;
  std::int32_t SampleRate;
  std::uint8_t Reserved3[108];
};
static_assert(offsetof(CVVideoInfo, Duration) == 8 && offsetof(CVVideoInfo, SampleRate) == 16);

// The entries, as X(name, type). Status codes are 0 on success.
// clang-format off
#define MESHLO_VIDEO_ENTRIES(X) \
  /* Reads a WEBP file. `fileName` is a UTF-8 path. */ \
  X(CVVideo_LoadBitmap, std::int32_t(const char* fileName, void* userData, CVVideoBitmapCallback* callback)) \
  X(CVVideo_createDecoder, CVVideoDecoder*()) \
  X(CVVideo_destroyDecoder, void(CVVideoDecoder* decoder)) \
  X(CVVideo_openFile, std::int32_t(CVVideoDecoder* decoder, CVVideoInfo* info, CVVideoRequest request)) \
  X(CVVideo_closeFile, void(CVVideoDecoder* decoder)) \
  /* Decodes the whole file on a thread of the library. */ \
  X(CVVideo_startDecoder, void(CVVideoDecoder* decoder)) \
  X(CVVideo_getPlaybackPosition, double(CVVideoDecoder* decoder)) \
  X(CVVideo_isDecoderRunning, std::int32_t(CVVideoDecoder* decoder))

/// Entries that must exist, although nothing calls them.
#define MESHLO_VIDEO_UNUSED_ENTRIES(X) \
  X(CVVideo_stopDecoder) X(CVVideo_setPlaybackPosition) X(CVVideo_getDLLVersion) X(CVVideo_getSMPTETimecode) \
  X(CVVideo_isSeeking) X(CVVideo_SetOptimalResolution) X(CVVideo_hasReachedEnd) X(CVVideo_createEncoder) \
  X(CVVideo_destroyEncoder) X(CVVideo_encoderOpenFile) X(CVVideo_encoderCloseFile) X(CVVideo_SaveBitmap) \
  X(CVVIdeo_GetCameraNames)
// clang-format on

/// The entry "CVVideo_DecodeJpeg". `components` receives the number of color components in the file: 1 is gray. The
/// result is 0 on success.
using CVVideoDecodeJpegFunction = std::int32_t(const void* data, std::size_t size, std::int32_t* components,
                                               void* userData, CVVideoBitmapCallback* callback);

}  // namespace meshlo
