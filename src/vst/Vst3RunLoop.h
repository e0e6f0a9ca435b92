#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "bindings/BridgeObjects.h"
#include "hosting/BaseAudioPlugin.h"
#include "vst/Vst3Objects.h"

namespace meshlo {

/// Provides plug-in editors with timers, and watches their file descriptors. Handlers run on the main thread until the
/// plug-in unregisters them.
class TVST3RunLoop final : public HostObject<vst3::IRunLoop> {
 public:
  explicit TVST3RunLoop(const TBaseAudioPlugin& plugin) : plugin_(&plugin) {}

  vst3::tresult registerEventHandler(vst3::IEventHandler* handler, int fd) override;
  vst3::tresult unregisterEventHandler(vst3::IEventHandler* handler) override;
  vst3::tresult registerTimer(vst3::ITimerHandler* handler, std::uint64_t milliseconds) override;
  vst3::tresult unregisterTimer(vst3::ITimerHandler* handler) override;
  /// Called when the plug-in is closed. Removes all remaining handlers, and accepts no new ones.
  void Close();
  /// Returns whether a handler is running, so that the plug-in's code is on the call stack.
  bool IsServing() const { return serving_; }

 private:
  struct Source;
  bool MayCall() const { return plugin_ && !plugin_->HasFailed(); }
  vst3::tresult Add(vst3::FUnknown* handler, BridgeHandle object, std::function<void()> fire);
  vst3::tresult Remove(vst3::FUnknown* handler);

  const TBaseAudioPlugin* plugin_;
  bool serving_ = false;
  std::vector<std::shared_ptr<Source>> sources_;
};

}  // namespace meshlo
