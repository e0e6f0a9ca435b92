#pragma once

#include "bindings/LibraryLocator.h"
#include "bindings/abi/ElasticEngine.h"

namespace meshlo {

/// Asks the font-cache library for the time-stretch engine; the functions below do so first. nullptr when there is none
/// or when one of its entries is missing.
LibraryHandle BindElastic();

// Each answers null when the host has no time-stretch engine. The caller destroys what it gets.

IElasticEngine* CreateElPro(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate);
IElasticEngine* CreateElProV3(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate,
                              float detail);
IElasticResampler* CreateResampleSource(void* source, std::int32_t a, std::int32_t b, std::int32_t c, std::int32_t d,
                                        float e, float f, float g);

}  // namespace meshlo
