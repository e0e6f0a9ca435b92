#include "bindings/VectorLibrary.h"

#include "bindings/DynamicLibrary.h"
#include "bindings/SignalLibrary.h"

namespace meshlo {

VectorRenderer* (*VectorCreateInstance)(void* image) = nullptr;

bool BindVectorEngineFactory() {
  const LibraryHandle library = GetIppLibraryHandle();
  VectorCreateInstance = library ? Entry<VectorRenderer*(void*)>(library, "VectorCreateInstance") : nullptr;
  return VectorCreateInstance != nullptr;
}

}  // namespace meshlo
