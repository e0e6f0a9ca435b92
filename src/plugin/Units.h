#pragma once

namespace meshlo {

/// Runs the ordered table of unit starts. False when one failed: the library stays loaded but inert.
bool StartUnits();
/// Ends what was started, in reverse.
void EndUnits();
bool UnitsRunning();

}  // namespace meshlo
