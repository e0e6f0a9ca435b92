/*
 * Looks up the renderer factory in the signal library, which has to be bound first; otherwise the
 * pointer becomes null.
 */
#include "platform/VectorLibrary.h"

#include <dlfcn.h>

#include "platform/SignalLibrary.h"

namespace meshlo {

VectorRenderer* (*VectorCreateInstance)(void* image) = nullptr;

bool BindVectorEngineFactory() {
  void* entry = GetIppLibraryHandle() ? dlsym(GetIppLibraryHandle(), "VectorCreateInstance") : nullptr;
  VectorCreateInstance = reinterpret_cast<VectorRenderer* (*)(void*)>(entry);
  return entry != nullptr;
}

}  // namespace meshlo
