#pragma once

namespace meshlo::host {

/// From now on all memory is new, and none is given back: the heap may be damaged, and locked for ever. For a program
/// that is about to end. Signal handlers may call it.
void LeaveHeap();

}  // namespace meshlo::host
