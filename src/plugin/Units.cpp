#include "plugin/Units.h"

#include <chrono>

#include "bindings/OggLibrary.h"
#include "bindings/REXLibrary.h"
#include "bindings/SignalLibrary.h"
#include "bindings/TesselLibrary.h"
#include "bindings/VectorLibrary.h"
#include "controls/BaseVectorWheel.h"
#include "controls/NameEdit.h"
#include "dsp/WaveTables.h"
#include "editor/EditorResources.h"
#include "platform/Clock.h"
#include "platform/FloatingPoint.h"
#include "platform/GuardedCall.h"
#include "platform/Processor.h"
#include "plugindb/PluginScanner.h"
#include "runtime/UnitRunner.h"
#include "toolkit/buttons/QuickCombo.h"
#include "toolkit/look/Look.h"
#include "toolkit/menus/QuickMenuProp.h"
#include "window/Framework.h"

namespace meshlo {
namespace {

bool StartRandomNumbers() {
  SeedRandomNumbers(static_cast<std::uint32_t>(std::chrono::steady_clock::now().time_since_epoch().count()));
  return true;
}

// A unit may use the units above it. Its end function undoes what its start function did. Some units have only one of
// the two.
constexpr Unit Table[] = {
    // The bridge library, and the basic functions that all other units use.
    {"platform bridge", FindBridgeMemoryManager},
    {"processor facts", DetectProcessor},
    {"floating point", StartFloatingPoint},
    {"clock", StartClock},
    {"guarded calls", StartGuardedCalls, EndGuardedCalls},

    // The host's libraries.
    {"signal processing", StartSignalLibrary, EndSignalLibrary},
    {"vector renderer", BindVectorEngineFactory},
    {"sound files", nullptr, UnloadVorbixLibrary},
    {"REX loops", nullptr, UninitREX},

    // Windows with mouse, screen and application, then the controls that are drawn in them.
    {"window framework", StartWindowFramework, EndWindowFramework},
    {"look of controls", StartLook, EndLook},
    {"menus", [] { return InitQuickMenus(), true; }, DoneQuickMenus},
    {"random colors", StartRandomNumbers},
    {"dialogs of controls", [] { return (ShowNameDialog = EditNameDialog) != nullptr; }},

    // Audio kernels and tables.
    {"wave tables", [] { return InitWaveTables(), true; }},

    // Hosted plug-ins and their formats.
    {"plug-in database", nullptr, EndPluginScanner},

    // The editor.
    {"shared editor resources", nullptr, FreeEditorResources},
};

constinit UnitRunner runner{Table};

}  // namespace

bool StartUnits() { return runner.StartAll(); }
void EndUnits() { runner.EndAll(); }
bool UnitsRunning() { return runner.Running(); }

}  // namespace meshlo
