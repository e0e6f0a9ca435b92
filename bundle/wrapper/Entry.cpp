/*
 * Starts the wrapper library's units when it is loaded, ends them when it is unloaded, and makes a
 * module for the host on request. CreatePlugInstance asks the host for guard services and the
 * language first and builds the wrapper last, so that its constructor finds both in place.
 */
#include "bindings/CocoaBridge.h"
#include "bundle/Export.h"
#include "bundle/wrapper/Wrapper.h"
#include "platform/Clock.h"
#include "platform/FloatingPoint.h"
#include "platform/GuardedCall.h"
#include "platform/Processor.h"
#include "plugindb/PluginFormat.h"
#include "runtime/MainQueue.h"
#include "runtime/UnitRunner.h"
#include "settings/HostLanguage.h"

using namespace meshlo;

namespace {

constexpr Unit Units[] = {
    {"processor facts", DetectProcessor}, {"floating point", StartFloatingPoint},         {"clock", StartClock},
    {"window library", BindQuenloCocoa},  {"plug-in formats", nullptr, EndPluginFormats},
};
// Constant initialisation makes the runner ready before LoadLibrary uses it, which may run ahead
// of dynamic initialisers.
constinit UnitRunner runner{Units};

__attribute__((constructor)) void LoadLibrary() {
  MainQueue::SetMainThread();
  runner.StartAll();
}
__attribute__((destructor)) void UnloadLibrary() {
  UseGuardServices(nullptr);  // whoever gave them may be gone by now
  runner.EndAll();
}

}  // namespace

MESHLO_EXPORT void SetExternalAppHandle(void*) {}

MESHLO_EXPORT TVanticPlug* CreatePlugInstance(TVanticPlugHost* host, std::int64_t tag) {
  if (!host || !runner.Running()) return nullptr;
  const std::int64_t services = host->HandleMessage(tag, HostRequest::GuardServices, 0, 0);
  UseGuardServices(reinterpret_cast<const GuardServices*>(services));
  SetupLanguage([=](std::int64_t request) { return host->HandleMessage(tag, request, 0, 0); });
  return new TVanticWrapper(*host, tag);
}
