#pragma once

#include "bindings/abi/WaveformColouring.h"

namespace meshlo {

/// Null when the host has no such library. The caller releases it.
IWaveformColouring* CreateWaveformColouring();

}  // namespace meshlo
