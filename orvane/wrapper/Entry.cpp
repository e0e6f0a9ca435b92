/*
 * Starts the library's services when it is loaded, ends them when it is unloaded, and creates
 * wrappers for the host in between. CreatePlugInstance returns null if the services are not
 * running.
 */
#include "bindings/CocoaBridge.h"
#include "bundle/Export.h"
#include "platform/Clock.h"
#include "platform/FloatingPoint.h"
#include "platform/Processor.h"
#include "plugindb/PluginFormat.h"
#include "runtime/MainQueue.h"
#include "runtime/UnitRunner.h"
#include "settings/HostLanguage.h"
#include "wrapper/Wrapper.h"

using namespace meshlo;

namespace {

constexpr Unit Units[] = {
    {"processor facts", DetectProcessor}, {"floating point", StartFloatingPoint},         {"clock", StartClock},
    {"window library", BindQuenloCocoa},  {"plug-in formats", nullptr, EndPluginFormats},
};
// Initialized at compile time, so it is ready when LoadLibrary runs.
constinit UnitRunner runner{Units};

__attribute__((constructor)) void LoadLibrary() {
  // The thread that loads the library counts as the main thread.
  MainQueue::SetMainThread();
  runner.StartAll();
}
__attribute__((destructor)) void UnloadLibrary() { runner.EndAll(); }

}  // namespace

MESHLO_EXPORT void SetExternalAppHandle(void*) {}

MESHLO_EXPORT TVanticPlug* CreatePlugInstance(TVanticPlugHost* host, std::int64_t tag) {
  if (!host || !runner.Running()) return nullptr;
  SetupLanguage([=](std::int64_t request) { return host->HandleMessage(tag, request, 0, 0); });
  return new TVanticWrapper(*host, tag);
}
