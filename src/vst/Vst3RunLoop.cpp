/*
 * Runs the timer and socket handlers of a VST 3 module on the main thread, whichever thread
 * registers them. Add wraps a handler in a shared Source, puts it in a locked list and has its
 * bridge object created on the main thread; each event then passes through HandleEvent, which
 * calls the handler. Remove and RemoveAll take sources out under the lock but destroy them after
 * it is released. An EForeignCode error from a handler ends in ReportCrash, after which IsWorking
 * returns false and no more handlers are called.
 */
#include "vst/Vst3RunLoop.h"

#include <algorithm>
#include <atomic>

#include "bindings/BridgeObjects.h"
#include "platform/FileNames.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"

namespace meshlo {

using namespace vst3;

namespace {

// On the main thread the work is finished when this returns. From another thread it is only
// queued, so Remove may overtake a Start that is still waiting.
void RunOnMainThread(MainQueue::Work work) { MainQueue::OnMainThread() ? work() : MainQueue::Queue(std::move(work)); }

}  // namespace

/// A handler, and the timer or socket watch that calls it. A running handler may unregister itself, or open a menu in
/// which the user removes the plug-in. Started and deleted on the main thread.
struct TVST3RunLoop::Source : std::enable_shared_from_this<Source> {
  TVST3RunLoop& Loop;
  FUnknown* const Handler;  // owns a reference
  const std::function<BridgeHandle()> Create;
  const std::function<void()> Fire;
  BridgeHandle Object = nullptr;
  // Atomic, because Remove clears it on the caller's thread while Start and HandleEvent read it on
  // the main thread.
  std::atomic<bool> IsRegistered{true};

  Source(TVST3RunLoop& loop, FUnknown* handler, std::function<BridgeHandle()> create, std::function<void()> fire)
      : Loop(loop), Handler(handler), Create(std::move(create)), Fire(std::move(fire)) {
    TryGuardedCall([&] { Handler->addRef(); });
  }
  ~Source() {
    Stop();
    // Releasing runs the module's code, which is allowed only while the module works. Otherwise
    // the reference is handed to KeepUntilExit.
    if (Loop.IsWorking()) {
      TryGuardedCall([&] { Handler->release(); });
    } else {
      KeepUntilExit(Handler);
    }
  }
  Source(const Source&) = delete;
  Source& operator=(const Source&) = delete;

  void Start() {
    if (!IsRegistered) return;
    Object = Create();
    ObjectSetEventHandler(Object, On<&Source::HandleEvent>(this));
  }
  void Stop() {
    // The exchange makes a second call harmless, such as the destructor's after HandleEvent has
    // already stopped the source.
    if (BridgeHandle object = std::exchange(Object, nullptr)) Cocoa.QNObjectDispose(object);
  }
  void HandleEvent(TEventData& event) {
    if (event.Kind != FiredEvent || !IsRegistered) return;
    // If the handler unregisters itself, the list drops its reference. This one keeps Fire and the
    // members alive until the call returns.
    const std::shared_ptr<Source> alive = shared_from_this();
    if (!Loop.IsWorking()) return Stop();
    try {
      const During serving(Loop.serving_, true);
      GuardedCall(Fire);
    } catch (const EForeignCode& error) {
      Stop();  // a file descriptor that is never read triggers again and again
      Loop.ReportCrash(error.Message());
    }
  }
};

void TVST3RunLoop::AddPlugin(TBaseAudioPlugin& plugin) {
  const std::scoped_lock lock(lock_);
  plugins_.push_back(&plugin);
}

void TVST3RunLoop::RemovePlugin(const TBaseAudioPlugin& plugin) {
  // Also true for an empty list. The lock ends with the lambda, because RemoveAll takes the same
  // non-recursive mutex.
  const auto isLast = [&] {
    const std::scoped_lock lock(lock_);
    return std::ranges::all_of(plugins_, [&](const TBaseAudioPlugin* other) { return other == &plugin; });
  };
  if (isLast()) RemoveAll();  // while the plug-in can still be called
  const std::scoped_lock lock(lock_);
  std::erase(plugins_, &plugin);
}

void TVST3RunLoop::RemoveWindow() {
  if (--windows_ == 0) RemoveAll();
}

void TVST3RunLoop::AddPermanentWindow() {
  AddWindow();
  hasPermanentWindow_ = true;
}

void TVST3RunLoop::RemoveAll() {
  // Declared outside the locked block, so the sources die after it. Their destructor calls
  // IsWorking, which may lock the same mutex.
  Sources removed;
  {
    const std::scoped_lock lock(lock_);
    removed.swap(sources_);
  }
  for (const auto& source : removed) source->IsRegistered = false;
}

bool TVST3RunLoop::IsWorking() {
  if (HasCrashed()) return false;
  TVST3RunLoop& module = module_ ? *module_ : *this;
  const std::scoped_lock lock(module.lock_);
  // One failed plug-in out of two still gives true, two out of two give false. With an empty list,
  // the permanent window of this run loop decides, not that of the module's.
  return module.plugins_.empty() ? hasPermanentWindow_.load()
                                 : !std::ranges::all_of(module.plugins_, &TBaseAudioPlugin::HasFailed);
}

tresult TVST3RunLoop::Add(FUnknown* handler, std::function<BridgeHandle()> create, std::function<void()> fire) {
  if (!IsWorking()) return kResultFalse;
  const auto source = std::make_shared<Source>(*this, handler, std::move(create), std::move(fire));
  {
    const std::scoped_lock lock(lock_);
    sources_.push_back(source);
  }
  RunOnMainThread([source] { source->Start(); });
  return kResultOk;
}

tresult TVST3RunLoop::Remove(FUnknown* handler) {
  Sources removed;
  {
    const std::scoped_lock lock(lock_);
    // One call removes each registration of the handler: from A, B, A, Remove(A) keeps B and takes
    // out both A.
    const auto others = std::stable_partition(sources_.begin(), sources_.end(),
                                              [handler](const auto& source) { return source->Handler != handler; });
    removed.assign(others, sources_.end());
    sources_.erase(others, sources_.end());
  }
  if (removed.empty()) return kResultFalse;
  // Takes effect at once, even if the destruction below has to wait for the main thread.
  for (const auto& source : removed) source->IsRegistered = false;
  RunOnMainThread([removed = std::move(removed)]() mutable { removed.clear(); });
  return kResultOk;
}

void TVST3RunLoop::ReportCrash(StringView reason) {
  if (module_) return module_->ReportCrash(reason);
  // Only the first crash is reported, since later calls find the flag already set.
  if (crashed_.exchange(true)) return;
  // The caller may be opening or closing a window. The user could delete the plug-in while a message box is shown.
  MainQueue::Queue([this, reason = String(reason)] {
    if (plugins_.empty()) return;  // the list changes only on this thread
    const TBaseAudioPlugin& plugin = *plugins_.front();
    plugin.Host().Log(u"EXCEPTION in a window: " + reason);
    plugin.Host().MessageBox(
        FormatText(TranslateText(u"Error|The plugin \"%s\" crashed, and its windows no longer work. "
                                 u"Save your project, restart the program, and open the project again."),
                   {ExtractFileNameNoExt(GetRecordText(plugin.Record.Path))}),
        MessageStyle::Warning);
  });
}

tresult TVST3RunLoop::registerEventHandler(IEventHandler* handler, int fd) {
  if (!handler || fd < 0) return kInvalidArgument;
  // The lambdas hold a plain pointer, which stays valid because the Source owns a reference to the
  // handler.
  return Add(
      handler, [fd] { return Cocoa.QNSocketWatchCreate(fd); }, [handler, fd] { handler->onFDIsSet(fd); });
}

tresult TVST3RunLoop::registerTimer(ITimerHandler* handler, std::uint64_t milliseconds) {
  if (!handler || milliseconds == 0) return kInvalidArgument;
  return Add(
      handler, [milliseconds] { return Cocoa.QNTimerCreate(static_cast<std::int64_t>(milliseconds)); },
      [handler] { handler->onTimer(); });
}

}  // namespace meshlo
