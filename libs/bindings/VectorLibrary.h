#pragma once

#include "bindings/abi/VectorRenderer.h"

namespace meshlo {

/// Creates a vector renderer for an image. The pointer is null if the signal-processing library is not bound or has no
/// vector renderer.
extern VectorRenderer* (*VectorCreateInstance)(void* image);

/// Call this on the main thread, after StartSignalLibrary. Returns false if the library has no vector renderer.
bool BindVectorEngineFactory();

}  // namespace meshlo
