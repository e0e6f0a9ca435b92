#include "vst/Vst3RunLoop.h"

#include <functional>

namespace meshlo {

using namespace vst3;

/// One handler, with the bridge's object that fires it. Handlers may take themselves back while they run.
struct TVST3RunLoop::Source : std::enable_shared_from_this<Source> {
  FUnknown* Handler;  // with a reference
  BridgeHandle Object;
  std::function<void()> Fire;

  Source(FUnknown* handler, BridgeHandle object, std::function<void()> fire)
      : Handler(handler), Object(object), Fire(std::move(fire)) {
    TryGuardedCall([&] { Handler->addRef(); });
    ObjectSetEventHandler(Object, On<&Source::HandleEvent>(this));
  }
  ~Source() {
    Cocoa.QNObjectDispose(Object);
    TryGuardedCall([&] { Handler->release(); });
  }
  Source(const Source&) = delete;
  Source& operator=(const Source&) = delete;

  void HandleEvent(TEventData& event) {
    if (event.Kind != FiredEvent) return;
    const std::shared_ptr<Source> running = shared_from_this();
    if (!TryGuardedCall(Fire)) Fire = [] {};
  }
};

tresult TVST3RunLoop::Add(FUnknown* handler, BridgeHandle object, std::function<void()> fire) {
  if (!object) return kResultFalse;
  sources_.push_back(std::make_shared<Source>(handler, object, std::move(fire)));
  return kResultOk;
}

tresult TVST3RunLoop::Remove(FUnknown* handler) {
  const auto isIts = [handler](const auto& source) { return source->Handler == handler; };
  return std::erase_if(sources_, isIts) > 0 ? kResultOk : kResultFalse;
}

tresult TVST3RunLoop::registerEventHandler(IEventHandler* handler, int fd) {
  if (!handler || fd < 0) return kInvalidArgument;
  return Add(handler, Cocoa.QNSocketWatchCreate(fd), [handler, fd] { handler->onFDIsSet(fd); });
}

tresult TVST3RunLoop::unregisterEventHandler(IEventHandler* handler) { return Remove(handler); }

tresult TVST3RunLoop::registerTimer(ITimerHandler* handler, std::uint64_t milliseconds) {
  if (!handler || milliseconds == 0) return kInvalidArgument;
  return Add(handler, Cocoa.QNTimerCreate(static_cast<std::int64_t>(milliseconds)), [handler] { handler->onTimer(); });
}

tresult TVST3RunLoop::unregisterTimer(ITimerHandler* handler) { return Remove(handler); }

}  // namespace meshlo
