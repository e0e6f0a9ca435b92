#include "vst/Vst3RunLoop.h"

#include <functional>

#include "runtime/Scope.h"

namespace meshlo {

using namespace vst3;

/// A handler, and the timer or socket watch that calls it. A running handler may unregister itself, or open a menu in
/// which the user removes the plug-in.
struct TVST3RunLoop::Source : std::enable_shared_from_this<Source> {
  HostRef<TVST3RunLoop> Loop;
  FUnknown* Handler;  // owns a reference
  BridgeHandle Object;
  std::function<void()> Fire;

  Source(TVST3RunLoop& loop, FUnknown* handler, BridgeHandle object, std::function<void()> fire)
      : Loop(&loop), Handler(handler), Object(object), Fire(std::move(fire)) {
    loop.addRef();
    TryGuardedCall([&] { Handler->addRef(); });
    ObjectSetEventHandler(Object, On<&Source::HandleEvent>(this));
  }
  ~Source() {
    Stop();
    if (Loop->MayCall()) {
      TryGuardedCall([&] { Handler->release(); });
    } else {
      KeepUntilExit(Handler);
    }
  }
  Source(const Source&) = delete;
  Source& operator=(const Source&) = delete;

  void HandleEvent(TEventData& event) {
    if (event.Kind != FiredEvent) return;
    const std::shared_ptr<Source> alive = shared_from_this();
    const During serving(Loop->serving_, true);
    // The plug-in may hold its locks forever after a crash, and a file descriptor that is never read triggers again and
    // again.
    if (!Loop->MayCall() || !TryGuardedCall(Fire)) Stop();
  }
  void Stop() {
    if (BridgeHandle object = std::exchange(Object, nullptr)) Cocoa.QNObjectDispose(object);
  }
};

void TVST3RunLoop::Close() {
  {
    const auto ended = std::exchange(sources_, {});  // releasing a handler may unregister others
  }
  plugin_ = nullptr;
}

tresult TVST3RunLoop::Add(FUnknown* handler, BridgeHandle object, std::function<void()> fire) {
  if (!object) return kResultFalse;
  sources_.push_back(std::make_shared<Source>(*this, handler, object, std::move(fire)));
  return kResultOk;
}

tresult TVST3RunLoop::Remove(FUnknown* handler) {
  const auto isSame = [handler](const auto& source) { return source->Handler == handler; };
  return std::erase_if(sources_, isSame) > 0 ? kResultOk : kResultFalse;
}

tresult TVST3RunLoop::registerEventHandler(IEventHandler* handler, int fd) {
  if (!handler || fd < 0 || !plugin_) return kInvalidArgument;
  return Add(handler, Cocoa.QNSocketWatchCreate(fd), [handler, fd] { handler->onFDIsSet(fd); });
}

tresult TVST3RunLoop::unregisterEventHandler(IEventHandler* handler) { return Remove(handler); }

tresult TVST3RunLoop::registerTimer(ITimerHandler* handler, std::uint64_t milliseconds) {
  if (!handler || milliseconds == 0 || !plugin_) return kInvalidArgument;
  return Add(handler, Cocoa.QNTimerCreate(static_cast<std::int64_t>(milliseconds)), [handler] { handler->onTimer(); });
}

tresult TVST3RunLoop::unregisterTimer(ITimerHandler* handler) { return Remove(handler); }

}  // namespace meshlo
