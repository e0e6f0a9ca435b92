#pragma once

namespace meshlo {

/// Starts all units in order. If one fails, returns false. The library then stays loaded, but creates no instances.
bool StartUnits();
/// Ends the started units in reverse order.
void EndUnits();
bool UnitsRunning();

}  // namespace meshlo
