#include "core/shell/Units.h"

#include "runtime/Units.h"

namespace meshlo {
namespace {

// In the order in which they need each other.
constexpr Unit table[] = {
    {.Name = "main thread"},
};

constinit UnitRunner runner{table};

}  // namespace

bool StartUnits() { return runner.StartAll(); }
void EndUnits() { runner.EndAll(); }
bool UnitsRunning() { return runner.Running(); }

}  // namespace meshlo
