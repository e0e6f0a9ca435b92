#include "core/interface/NativePlugLibrary.h"
#include "core/shell/TestPlug.h"
#include "core/shell/Units.h"
#include "settings/HostLanguage.h"
#include "window/Application.h"

#define MESHLO_EXPORT extern "C" __attribute__((visibility("default")))

namespace {

__attribute__((constructor)) void LoadLibrary() { meshlo::StartUnits(); }
__attribute__((destructor)) void UnloadLibrary() { meshlo::EndUnits(); }

}  // namespace

/// The host's first call, once: its native application object.
MESHLO_EXPORT void SetExternalAppHandle(void* application) {
  meshlo::SetHostApplication(application);
  if (meshlo::Application) meshlo::Application->AdoptExternalHandle(static_cast<meshlo::BridgeHandle>(application));
}

/// A new instance, nullptr when the library could not start.
MESHLO_EXPORT meshlo::TVanticPlug* CreatePlugInstance(meshlo::TVanticPlugHost* host, std::int64_t tag) {
  if (!host || !meshlo::UnitsRunning()) return nullptr;
  meshlo::SetupHostLanguage([=](std::int64_t request) { return host->HandleMessage(tag, request, 0, 0); });
  return new meshlo::TTestPlug(*host, tag);
}
