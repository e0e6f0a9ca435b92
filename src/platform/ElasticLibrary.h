#pragma once

#include "platform/abi/ElasticEngine.h"

namespace meshlo {

// Each answers null when the host has no time-stretch engine. The caller owns what it gets.

/// "ElPro_CreateInstance".
IElasticEngine* CreateElPro(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate);
/// "ElProV3_CreateInstance".
IElasticEngine* CreateElProV3(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate,
                              float detail);
/// "ElResampleSource_CreateInstance".
IElasticResampler* CreateResampleSource(void* source, std::int32_t a, std::int32_t b, std::int32_t c, std::int32_t d,
                                        float e, float f, float g);

}  // namespace meshlo
