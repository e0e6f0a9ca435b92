#pragma once

#include "bindings/BridgeObjects.h"
#include "runtime/Component.h"

namespace meshlo {

/// Calls OnTimer periodically on the main thread. Every change of a property restarts the period.
class TTimer : public TComponent {
  MESHLO_CLASS(TTimer, TComponent)
 public:
  void Destroy() override;

  bool Enabled() const { return enabled_; }
  void SetEnabled(bool value);
  /// In milliseconds. The timer only runs if this is positive.
  int Interval() const { return interval_; }
  void SetInterval(int value);
  const TNotifyEvent& OnTimer() const { return onTimer_; }
  void SetOnTimer(TNotifyEvent value);

  void Timer() { onTimer_(this); }

 private:
  void UpdateTimer();
  void HandleEvent(TEventData& event);

  BridgeHandle timer_ = nullptr;
  TNotifyEvent onTimer_;
  int interval_ = 1000;
  bool enabled_ = true;
};

}  // namespace meshlo
