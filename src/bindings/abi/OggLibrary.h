#pragma once

#include <cstddef>
#include <cstdint>

// The host's library for Ogg and FLAC files.

namespace meshlo {

#pragma pack(push, 1)
/// A loaded file. The caller zeroes it before the call and may set MostSeconds; the library fills the rest.
struct VorbixInfo {
  std::int32_t SampleRate;
  std::int32_t Channels;
  std::uint32_t Reserved;
  float** Samples;      // an array for each channel
  const char* Title;    // null when the file has none
  const char* Comment;  // likewise
  float MostSeconds;    // 0 loads all
  std::uint32_t Reserved2;
  std::int64_t Frames;
  void* Owner;  // the library's own
  std::uint8_t Reserved3[88];
};
#pragma pack(pop)
static_assert(offsetof(VorbixInfo, Samples) == 12 && offsetof(VorbixInfo, MostSeconds) == 36);
static_assert(offsetof(VorbixInfo, Frames) == 44 && sizeof(VorbixInfo) == 148);

/// Called now and then, on the thread that loads.
using VorbixProgress = void(std::int32_t position, std::int32_t maximum);

/// The entry "VorbixLoadFile": the file by its UTF-8 path. 0 means success; only then is there something to free.
using VorbixLoadFileFunction = std::int32_t(const char* fileName, VorbixInfo* info, VorbixProgress* progress);
using VorbixFreeInfoFunction = void(VorbixInfo* info);

/// Entries that a binding insists on and that nothing calls.
#define MESHLO_VORBIX_UNUSED_ENTRIES(X) X(VorbixLoadFileW) X(VorbixSaveInitW) X(VorbixSaveEncode) X(VorbixSaveFinish)

}  // namespace meshlo
