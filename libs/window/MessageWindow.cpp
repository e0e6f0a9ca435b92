/*
 * Gives code without a window a handle that can receive posted messages. A map owns one receiver
 * for each handle, and its event handler turns posted events into calls of the method.
 */
#include "window/MessageWindow.h"

#include <map>
#include <memory>

#include "window/WindowApi.h"

namespace meshlo {
namespace {

struct Receiver {
  Event<void(TMessage&)> Method;

  void HandleEvent(TEventData& event) {
    if (event.Kind != ObjectEvent::Posted) return;
    TMessage message = TakePostedMessage(event);
    const auto method = Method;  // a copy, because the call may delete this receiver
    method(message);
  }
};

std::map<BridgeHandle, std::unique_ptr<Receiver>>& Receivers() {
  static std::map<BridgeHandle, std::unique_ptr<Receiver>> receivers;
  return receivers;
}

}  // namespace

BridgeHandle AllocateHWnd(Event<void(TMessage&)> method) {
  const BridgeHandle handle = Cocoa.QNObjectCreate();
  auto& receiver = Receivers()[handle] = std::make_unique<Receiver>(Receiver{method});
  ObjectSetEventHandler(handle, On<&Receiver::HandleEvent>(receiver.get()));
  return handle;
}

void DeallocateHWnd(BridgeHandle handle) {
  if (!handle) return;
  // The handle goes before its receiver, because its event handler holds a plain pointer to it.
  Cocoa.QNObjectDispose(handle);
  Receivers().erase(handle);
}

}  // namespace meshlo
