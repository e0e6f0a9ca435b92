#pragma once

#include <cstdint>

// The host's time-stretch engine. The font-cache library opens it for all plug-ins of the process.

namespace meshlo {

/// Changes the length and the pitch of a sound in blocks. Only one thread may use an engine at a time.
class IElasticEngine {
 public:
  /// Sets the factors for the length, 0.1 to 10, and for the pitch, 0.25 to 4. Allowed only at the start and after
  /// Reset.
  virtual void SetRatio(float length, float pitch) = 0;
  /// Returns how many frames of input the next block needs.
  virtual std::int32_t FramesNeeded() = 0;
  /// Reads `frames` frames from the buffers of the channels, and replaces them with a block of output. The size of the
  /// block was given at creation.
  virtual void Process(float* const* channels, std::int32_t frames) = 0;
  /// Call this after the last input, until it returns 0. Writes the next block of the remaining output into the
  /// buffers, and returns its number of frames.
  virtual std::int32_t Flush(float* const* channels) = 0;
  virtual void Reset() = 0;
  virtual void Destroy() = 0;
};

/// The kind of sound for which an engine is best. Each mode is valid for engines of all versions.
enum TElasticMode : std::int32_t {
  emDefault = -1,
  emGeneric = 0,
  emTransient = 2,  // attacks stay sharp
  emMonoV3 = 3,     // one voice or instrument, playing one note at a time
  emMono = 4,
  emSpeech = 5,
};

/// Created and defined by the engine's library.
class IElasticResampler;

/// The settings that all engines of the process share.
class ISharedElastic {
 public:
  virtual void Prepare() = 0;
  virtual void SetCacheSize(std::int64_t bytes) = 0;
};

/// The font-cache library's entry "LoadSharedElasticDll". It opens the engine's library, and returns its handle and the
/// shared object through the arguments. The result is 0 if there is no engine, or if `*library` is already set.
using LoadSharedElasticFunction = std::int32_t(void** library, ISharedElastic** shared);

// The entries of the engine's library, as X(name, type). `mode` is a TElasticMode. Other values have the effect of
// emGeneric.
#define MESHLO_ELASTIC_ENTRIES(X)                                                                                \
  X(ElPro_CreateInstance,                                                                                        \
    IElasticEngine*(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate))               \
  X(ElProDirect_CreateInstance, void*())                                                                         \
  X(ElProV3_CreateInstance,                                                                                      \
    IElasticEngine*(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate, float detail)) \
  X(ElProV3Direct_CreateInstance, void*())                                                                       \
  X(ElResampleSource_CreateInstance,                                                                             \
    IElasticResampler*(void* source, std::int32_t, std::int32_t, std::int32_t, std::int32_t, float, float, float))

}  // namespace meshlo
