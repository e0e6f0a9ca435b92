#include <dlfcn.h>

#include <string>

#include "bindings/abi/ElasticEngine.h"
#include "bundle/Export.h"

/// The engine's library stands beside this one. It has nothing to share.
MESHLO_EXPORT std::int32_t LoadSharedElasticDll(void** library, meshlo::ISharedElastic**) {
  if (*library) return 0;
  Dl_info info{};
  if (!dladdr(reinterpret_cast<void*>(&LoadSharedElasticDll), &info) || !info.dli_fname) return 0;
  const std::string file = info.dli_fname;
  *library = dlopen((file.substr(0, file.rfind('/') + 1) + "libElastic_x64.dylib").c_str(), RTLD_LAZY | RTLD_LOCAL);
  return *library != nullptr;
}
