#include <cstdlib>

#include "plugin/MeshloPlug.h"
#include "plugin/Units.h"
#include "settings/HostLanguage.h"
#include "vantic/NativePlugLibrary.h"
#include "window/Application.h"

#define MESHLO_EXPORT extern "C" __attribute__((visibility("default")))

namespace {

bool processEnds = false;

__attribute__((constructor)) void LoadLibrary() {
  std::atexit([] { processEnds = true; });
  meshlo::StartUnits();
}
/// With the process, the static objects that the units use have ended before, and those of other libraries as well.
/// What is left then goes with the process.
__attribute__((destructor)) void UnloadLibrary() {
  if (!processEnds) meshlo::EndUnits();
}

}  // namespace

/// The host's first call, once: its native application object.
MESHLO_EXPORT void SetExternalAppHandle(void* application) {
  meshlo::SetHostApplication(application);
  if (meshlo::Application) meshlo::Application->AdoptExternalHandle(static_cast<meshlo::BridgeHandle>(application));
}

/// A new instance, nullptr when the library could not start.
MESHLO_EXPORT meshlo::TVanticPlug* CreatePlugInstance(meshlo::TVanticPlugHost* host, std::int64_t tag) {
  if (!host || !meshlo::UnitsRunning()) return nullptr;
  meshlo::SetupLanguage([=](std::int64_t request) { return host->HandleMessage(tag, request, 0, 0); });
  return new meshlo::TMeshloPlug(*host, tag);
}
