#pragma once

#include "bindings/abi/VectorRenderer.h"

namespace meshlo {

/// Makes a vector renderer for an image; nullptr while the signal-processing library is not bound or lacks it.
extern VectorRenderer* (*VectorCreateInstance)(void* image);

/// Main thread, after StartSignalLibrary. False when the library has no vector renderer.
bool BindVectorEngineFactory();

}  // namespace meshlo
