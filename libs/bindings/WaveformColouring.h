#pragma once

#include "bindings/abi/WaveformColouring.h"

namespace meshlo {

/// Returns nullptr if the host has no such library. The caller releases the object.
IWaveformColouring* CreateWaveformColouring();

}  // namespace meshlo
