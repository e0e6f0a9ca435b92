#pragma once

#include <cstdint>
#include <type_traits>

namespace meshlo {

struct WavpackContext;

/// The functions through which the library reads a file. Those that change the position return 0 on success.
struct WavpackStreamReader {
  std::int32_t (*ReadBytes)(void* stream, void* data, std::int32_t count);
  std::uint32_t (*GetPosition)(void* stream);
  int (*SetPosition)(void* stream, std::uint32_t position);
  int (*MovePosition)(void* stream, std::int32_t delta, int origin);  // `origin` as for fseek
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
  /* May write all channels of the file to the buffer, even if fewer were requested. */ \
  X(WavpackUnpackSamples, std::uint32_t(WavpackContext* file, std::int32_t* buffer, std::uint32_t frames)) \
  /* Returns the number of wrong checksums. Damaged parts are decoded as silence. */ \
  X(WavpackGetNumErrors, int(WavpackContext* file)) \
  X(WavpackSeekTrailingWrapper, void(WavpackContext* file)) \
  X(WavpackGetWrapperBytes, std::uint32_t(WavpackContext* file)) \
  X(WavpackGetWrapperData, const std::uint8_t*(WavpackContext* file))
// clang-format on

// Function pointers with the names of the entries. Call them only after LoadWavPackLibrary has returned true.
#define MESHLO_ENTRY(name, ...) extern std::add_pointer_t<__VA_ARGS__> name;
MESHLO_WAVPACK_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY

/// Binds the library of the system or, if there is none, the one of the host. Does nothing if a library is already
/// bound. Returns false if there is no library, or if an entry is missing. Any thread.
bool LoadWavPackLibrary();

}  // namespace meshlo
