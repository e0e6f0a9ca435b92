#include "core/shell/Units.h"

#include "controls/NameEdit.h"
#include "dsp/WaveTables.h"
#include "editor/SynthResModule.h"
#include "platform/Clock.h"
#include "platform/FloatingPoint.h"
#include "platform/GuardedCall.h"
#include "platform/OggLibrary.h"
#include "platform/Processor.h"
#include "platform/REXLibrary.h"
#include "platform/SignalLibrary.h"
#include "platform/TesselLibrary.h"
#include "platform/VectorLibrary.h"
#include "plugindb/PluginScanner.h"
#include "raster/Raster.h"
#include "runtime/Units.h"
#include "toolkit/QuickCombo.h"
#include "toolkit/QuickMenuProp.h"
#include "window/Framework.h"

namespace meshlo {
namespace {

// A unit may rely on those above it. Each end undoes what its start did; some units have only one of the two.
constexpr Unit Table[] = {
    // The heap, and what every other unit computes and measures with.
    {"shared heap", InstallBridgeMemoryManager, RestoreMemoryManager},
    {"processor facts", DetectProcessor},
    {"floating point", StartFloatingPoint},
    {"clock", StartClock},
    {"guarded calls", StartGuardedCalls, EndGuardedCalls},

    // The host's libraries.
    {"signal processing", StartSignalLibrary, EndSignalLibrary},
    {"vector renderer", BindVectorEngineFactory},
    {"sound files", nullptr, UnloadVorbixLibrary},
    {"REX loops", nullptr, UninitREX},

    // Windows: mouse, screen, application; then what draws into them.
    {"window framework", StartWindowFramework, EndWindowFramework},
    {"raster graphics", StartRaster, EndRaster},
    {"menus", [] { return InitQuickMenus(), true; }, DoneQuickMenus},
    {"dialogs of controls", [] { return (ShowNameDialog = EditNameDialog) != nullptr; }},

    // Audio kernels and tables.
    {"wave tables", [] { return InitWaveTables(), true; }},

    // Hosted plug-ins and their formats.
    {"plug-in database", nullptr, EndPluginScanner},

    // The editor.
    {"shared editor resources", nullptr, FreeSynthResModule},
};

constinit UnitRunner runner{Table};

}  // namespace

bool StartUnits() { return runner.StartAll(); }
void EndUnits() { runner.EndAll(); }
bool UnitsRunning() { return runner.Running(); }

}  // namespace meshlo
