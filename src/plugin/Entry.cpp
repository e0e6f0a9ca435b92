#include <cstdlib>

#include "plugin/MeshloPlug.h"
#include "plugin/Units.h"
#include "settings/HostLanguage.h"
#include "vantic/NativePlugLibrary.h"
#include "window/Application.h"

#define MESHLO_EXPORT extern "C" __attribute__((visibility("default")))

namespace {

bool processExiting = false;

__attribute__((constructor)) void LoadLibrary() {
  std::atexit([] { processExiting = true; });
  meshlo::StartUnits();
}
/// Ends the units if the library is unloaded before the process exits. During the exit, it is too late: the static
/// objects that the units use, and those of other libraries, have already been destroyed.
__attribute__((destructor)) void UnloadLibrary() {
  if (!processExiting) meshlo::EndUnits();
}

}  // namespace

/// Receives the host's native application object. The host calls this function once, before all others.
MESHLO_EXPORT void SetExternalAppHandle(void* application) {
  meshlo::SetHostApplication(application);
  if (meshlo::Application) meshlo::Application->AdoptExternalHandle(static_cast<meshlo::BridgeHandle>(application));
}

/// Creates an instance. Returns nullptr if the library could not start.
MESHLO_EXPORT meshlo::TVanticPlug* CreatePlugInstance(meshlo::TVanticPlugHost* host, std::int64_t tag) {
  if (!host || !meshlo::UnitsRunning()) return nullptr;
  meshlo::SetupLanguage([=](std::int64_t request) { return host->HandleMessage(tag, request, 0, 0); });
  return new meshlo::TMeshloPlug(*host, tag);
}
