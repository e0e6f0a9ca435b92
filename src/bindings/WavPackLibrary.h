#pragma once

#include <cstdint>
#include <type_traits>

namespace meshlo {

struct WavpackContext;

/// How the library reads a file. A result of 0 means success for those that move the position.
struct WavpackStreamReader {
  std::int32_t (*ReadBytes)(void* stream, void* data, std::int32_t count);
  std::uint32_t (*GetPosition)(void* stream);
  int (*SetPosition)(void* stream, std::uint32_t position);
  int (*MovePosition)(void* stream, std::int32_t delta, int origin);  // as fseek knows them
  int (*PushBackByte)(void* stream, int byte);
  std::uint32_t (*GetLength)(void* stream);
  int (*CanSeek)(void* stream);
  std::int32_t (*WriteBytes)(void* stream, void* data, std::int32_t count);
};

enum WavpackOpenFlag : int { WavpackKeepWrapper = 4, WavpackTwoChannels = 8 };
constexpr int WavpackFloatMode = 8;

// The entries of the WavPack library, as X(name, type).
// clang-format off
#define MESHLO_WAVPACK_ENTRIES(X) \
  X(WavpackOpenFileInputEx, WavpackContext*(WavpackStreamReader* reader, void* stream, void* correction, \
                                            char* error, int flags, int normalization)) \
  X(WavpackCloseFile, WavpackContext*(WavpackContext* file)) \
  X(WavpackGetMode, int(WavpackContext* file)) \
  X(WavpackGetNumChannels, int(WavpackContext* file)) \
  X(WavpackGetReducedChannels, int(WavpackContext* file)) \
  X(WavpackGetSampleRate, std::uint32_t(WavpackContext* file)) \
  X(WavpackGetBytesPerSample, int(WavpackContext* file)) \
  /* May write to the buffer as if it were to hold all channels of the file, not only those asked for. */ \
  X(WavpackUnpackSamples, std::uint32_t(WavpackContext* file, std::int32_t* buffer, std::uint32_t frames)) \
  /* Of checksums. What is damaged comes as silence. */ \
  X(WavpackGetNumErrors, int(WavpackContext* file)) \
  X(WavpackSeekTrailingWrapper, void(WavpackContext* file)) \
  X(WavpackGetWrapperBytes, std::uint32_t(WavpackContext* file)) \
  X(WavpackGetWrapperData, const std::uint8_t*(WavpackContext* file))
// clang-format on

// Pointers of their own names. Call them only after LoadWavPackLibrary answered true.
#define MESHLO_ENTRY(name, ...) extern std::add_pointer_t<__VA_ARGS__> name;
MESHLO_WAVPACK_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY

/// Binds the system's library, or one that the host ships, by the first call that finds it. False when it or one of its
/// entries is missing. Any thread.
bool LoadWavPackLibrary();

}  // namespace meshlo
