#pragma once

#include "bindings/CocoaBridge.h"
#include "runtime/Event.h"
#include "runtime/Object.h"

namespace meshlo {

/// A handle that is no window and passes the messages posted to it to a method. Main thread.
BridgeHandle AllocateHWnd(Event<void(TMessage&)> method);
/// Messages that are still on their way are dropped.
void DeallocateHWnd(BridgeHandle handle);

}  // namespace meshlo
