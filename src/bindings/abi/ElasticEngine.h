#pragma once

#include <cstdint>

// The host's time-stretch engine. The font-cache library opens it for all plug-ins of the process.

namespace meshlo {

/// Changes the length and the pitch of a sound that passes through it in blocks. Used by one thread at a time.
class IElasticEngine {
 public:
  /// How long the result is for its source, 0.1 to 10, and the factor of its pitch, 0.25 to 4. At the start or after
  /// Reset.
  virtual void SetRatio(float length, float pitch) = 0;
  /// How many frames the next block takes.
  virtual std::int32_t FramesNeeded() = 0;
  /// Takes `frames` from the channels' buffers and leaves a block in their place, its size as given at the creation.
  virtual void Process(float* const* channels, std::int32_t frames) = 0;
  /// After the last input: puts the rest into the buffers, a block at a time. The number of frames, 0 at the end.
  virtual std::int32_t Flush(float* const* channels) = 0;
  virtual void Reset() = 0;
  virtual void Destroy() = 0;
};

/// What an engine is good at. Those of all versions understand each of these.
enum TElasticMode : std::int32_t {
  emDefault = -1,
  emGeneric = 0,
  emTransient = 2,  // attacks stay sharp
  emMonoV3 = 3,     // one voice or instrument, playing one note at a time
  emMono = 4,
  emSpeech = 5,
};

/// Made and defined by the engine's library.
class IElasticResampler;

/// What all engines of the process have in common.
class ISharedElastic {
 public:
  virtual void Prepare() = 0;
  virtual void SetCacheSize(std::int64_t bytes) = 0;
};

/// The font-cache library's entry "LoadSharedElasticDll": the engine's library, open, and the shared object. 0 when
/// there is no engine, or when it was handed out before.
using LoadSharedElasticFunction = std::int32_t(void** library, ISharedElastic** shared);

// The entries of the engine's library, as X(name, type). `mode`: TElasticMode; others are taken for emGeneric.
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
