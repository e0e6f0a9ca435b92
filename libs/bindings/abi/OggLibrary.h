#pragma once

#include <cstddef>
#include <cstdint>

// The host's library for Ogg and FLAC files.

namespace meshlo {

#pragma pack(push, 1)
/// A loaded file. The caller sets all fields to zero before the call, and may set MaxSeconds. The library fills the
/// rest.
struct VorbixInfo {
  std::int32_t SampleRate;
  std::int32_t Channels;
  std::uint32_t Reserved;
  float** Samples;      // one array per channel
  const char* Title;    // null if the file has none
  const char* Comment;  // null if the file has none
  float MaxSeconds;     // 0 loads everything
  std::uint32_t Reserved2;
  std::int64_t Frames;
  void* Owner;  // for the library's own use
  std::uint8_t Reserved3[88];
};
#pragma pack(pop)
static_assert(offsetof(VorbixInfo, Samples) == 12 && offsetof(VorbixInfo, MaxSeconds) == 36);
static_assert(offsetof(VorbixInfo, Frames) == 44 && sizeof(VorbixInfo) == 148);

/// Called repeatedly during the loading, on the same thread.
using VorbixProgress = void(std::int32_t position, std::int32_t maximum);

/// The entry "VorbixLoadFile". `fileName` is a UTF-8 path. Returns 0 on success. Only then must `info` be freed.
using VorbixLoadFileFunction = std::int32_t(const char* fileName, VorbixInfo* info, VorbixProgress* progress);
using VorbixFreeInfoFunction = void(VorbixInfo* info);

/// Entries that must exist, although nothing calls them.
#define MESHLO_VORBIX_UNUSED_ENTRIES(X) X(VorbixLoadFileW) X(VorbixSaveInitW) X(VorbixSaveEncode) X(VorbixSaveFinish)

}  // namespace meshlo
