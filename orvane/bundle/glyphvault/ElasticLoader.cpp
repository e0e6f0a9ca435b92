#include <dlfcn.h>

#include <string>

#include "bindings/abi/ElasticEngine.h"
#include "bundle/Export.h"

/// Opens the time-stretch library, which is in the same folder as this one. Its engines do not share anything, so the
/// second argument is not used.
MESHLO_EXPORT std::int32_t LoadSharedElasticDll(void** library, meshlo::ISharedElastic**) {
  if (*library) return 0;
  Dl_info info{};
  if (!dladdr(reinterpret_cast<void*>(&LoadSharedElasticDll), &info) || !info.dli_fname) return 0;
  const std::string file = info.dli_fname;
  *library = dlopen((file.substr(0, file.rfind('/') + 1) + "libElastic_x64.dylib").c_str(), RTLD_LAZY | RTLD_LOCAL);
  return *library != nullptr;
}
