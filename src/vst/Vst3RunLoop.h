#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "bindings/abi/CocoaBridge.h"
#include "hosting/BaseAudioPlugin.h"
#include "vst/Vst3Objects.h"

namespace meshlo {

/// Provides the plug-ins of a module with timers, and watches their file descriptors. All instances share it, because
/// most plug-ins serve all windows, and the messages of all instances, through the first run loop that they receive.
/// Never deleted, because a module may keep a pointer to it.
///
/// Each module has a second run loop for its windows, which views receive from their frames.
///
/// The module may register handlers on any thread. They run on the main thread, as long as one of the module's plug-ins
/// has not failed, and until a handler or view of the module crashes.
class TVST3RunLoop final : public Vst3Object<vst3::IRunLoop> {
 public:
  /// A run loop for windows needs the run loop of their module, which knows the plug-ins.
  explicit TVST3RunLoop(TVST3RunLoop* module = nullptr) : module_(module) {}

  vst3::tresult registerEventHandler(vst3::IEventHandler* handler, int fd) override;
  vst3::tresult unregisterEventHandler(vst3::IEventHandler* handler) override { return Remove(handler); }
  vst3::tresult registerTimer(vst3::ITimerHandler* handler, std::uint64_t milliseconds) override;
  vst3::tresult unregisterTimer(vst3::ITimerHandler* handler) override { return Remove(handler); }

  void AddPlugin(TBaseAudioPlugin& plugin);
  /// Also removes all remaining handlers if this was the last plug-in. Call it before the module is released.
  void RemovePlugin(const TBaseAudioPlugin& plugin);
  void AddWindow() { ++windows_; }
  /// Also removes all remaining handlers if this was the last window. Some plug-ins forget a timer, which would then
  /// use objects that were deleted with the window. Do not call it if the plug-in has failed, because its view still
  /// exists.
  void RemoveWindow();
  /// Adds a window that can stay open without a plug-in. From now on, handlers also run while the module has none.
  void AddPermanentWindow();
  bool HasPermanentWindow() const { return hasPermanentWindow_; }
  /// Returns whether a handler is running, so that the module's code is on the call stack.
  bool IsServing() const { return serving_; }
  /// Stops all calls of the module's handlers and views after one of them has crashed, because the module may hold its
  /// locks forever. Informs the user. The plug-ins continue to play.
  void ReportCrash(StringView reason);
  bool HasCrashed() const { return module_ ? module_->HasCrashed() : crashed_.load(); }

 private:
  struct Source;
  using Sources = std::vector<std::shared_ptr<Source>>;

  /// Returns whether handlers can be called.
  bool IsWorking();
  vst3::tresult Add(vst3::FUnknown* handler, std::function<BridgeHandle()> create, std::function<void()> fire);
  vst3::tresult Remove(vst3::FUnknown* handler);
  void RemoveAll();

  TVST3RunLoop* const module_;
  std::atomic<bool> crashed_{false};
  std::atomic<bool> hasPermanentWindow_{false};
  std::mutex lock_;  // protects both lists
  std::vector<TBaseAudioPlugin*> plugins_;
  Sources sources_;
  int windows_ = 0;       // main thread only
  bool serving_ = false;  // main thread only
};

}  // namespace meshlo
