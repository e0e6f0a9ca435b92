#pragma once

#include "bindings/LibraryLocator.h"
#include "bindings/abi/ElasticEngine.h"

namespace meshlo {

/// Binds the time-stretch engine, which the font-cache library loads. The functions below do this first. Returns
/// nullptr if there is no engine, or if one of its entries is missing.
LibraryHandle BindElastic();

// These return nullptr if the host has no time-stretch engine. The caller must destroy the result.

IElasticEngine* CreateElPro(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate);
IElasticEngine* CreateElProV3(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate,
                              float detail);
IElasticResampler* CreateResampleSource(void* source, std::int32_t a, std::int32_t b, std::int32_t c, std::int32_t d,
                                        float e, float f, float g);

}  // namespace meshlo
