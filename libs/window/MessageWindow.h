#pragma once

#include "bindings/abi/CocoaBridge.h"
#include "runtime/Event.h"
#include "runtime/Object.h"

namespace meshlo {

/// Creates a handle that is not a window. Messages posted to it are passed to `method`. Main thread only.
BridgeHandle AllocateHWnd(Event<void(TMessage&)> method);
/// Deletes the handle and drops its pending messages.
void DeallocateHWnd(BridgeHandle handle);

}  // namespace meshlo
