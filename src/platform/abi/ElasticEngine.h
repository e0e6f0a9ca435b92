#pragma once

#include <cstdint>

// The host's time-stretch engine. The font-cache library opens it for all plug-ins of the process.

namespace meshlo {

/// Made and defined by the engine's library.
class IElasticEngine;
class IElasticResampler;

/// What all engines of the process have in common.
class ISharedElastic {
 public:
  virtual void Prepare() = 0;
  virtual void SetCacheSize(std::int64_t bytes) = 0;
};

/// The font-cache library's entry "LoadSharedElasticDll": the engine's library, open, and the shared object. 0 when
/// there is no engine.
using LoadSharedElasticFunction = std::int32_t(void** library, ISharedElastic** shared);

// Entries of the engine's library.
using ElProCreateFunction = IElasticEngine*(std::int32_t blockSize, std::int32_t channels, std::int32_t mode,
                                            float rate);
using ElProV3CreateFunction = IElasticEngine*(std::int32_t blockSize, std::int32_t channels, std::int32_t mode,
                                              float rate, float detail);
using ElResampleSourceCreateFunction = IElasticResampler*(void* source, std::int32_t, std::int32_t, std::int32_t,
                                                          std::int32_t, float, float, float);

}  // namespace meshlo
