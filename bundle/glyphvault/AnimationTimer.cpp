/*
 * Calls registered callbacks at a steady interval through one shared timer of the bridge. Register
 * starts that timer when none runs; each tick then measures the time since the last one and calls
 * the callbacks in the order they were added. Removal only sets an entry's callback to null: Tidy
 * erases such entries and stops the timer once none are left, but waits while a tick is under way.
 * Clients get the one object from the exported function, which counts them, and give it back with
 * Release.
 */
#include "bindings/abi/AnimationTimer.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>
#include <vector>

#include "bindings/abi/CocoaBridge.h"
#include "bundle/CocoaEntry.h"
#include "bundle/Export.h"

using namespace meshlo;

namespace {

using Clock = std::chrono::steady_clock;

/// The bridge's timers. Whoever animates anything has loaded the bridge: without it there is no timer.
struct BridgeTimers {
  BridgeHandle (*Create)(std::int64_t milliseconds) = nullptr;
  void (*SetHandler)(BridgeHandle object, BridgeCallback callback, void* data) = nullptr;
  void (*Dispose)(BridgeHandle object) = nullptr;

  // Succeeds only with all three entries. After a failure the next Start looks them up again.
  bool Bind() {
    if (Create && SetHandler && Dispose) return true;
    Create = CocoaEntry<BridgeHandle(std::int64_t)>("QNTimerCreate");
    SetHandler = CocoaEntry<void(BridgeHandle, BridgeCallback, void*)>("QNObjectSetEventHandler");
    Dispose = CocoaEntry<void(BridgeHandle)>("QNObjectDispose");
    return Create && SetHandler && Dispose;
  }
  static BridgeTimers& Bridge() {
    static BridgeTimers timers;
    return timers;
  }
};

/// Ticks only while something is registered.
class AnimationTimer final : public IAnimationTimer {
 public:
  void Acquire() { ++clients_; }

  void Release() override {
    // The last client takes all animations with it, and Tidy then stops the timer. The object
    // itself stays for later clients.
    if (--clients_ > 0) return;
    for (Animation& animation : animations_) animation.Callback = nullptr;
    Tidy();
  }

  AnimationStatus Register(AnimationCallback callback, void* data) override {
    if (!callback) return AnimationFailed;
    if (Find(callback, data) != animations_.end()) return AnimationAlreadyRuns;
    // The timer starts before the entry is added, so a failure leaves no animation in the list.
    if (!timer_ && !Start()) return AnimationFailed;
    animations_.push_back({callback, data});
    return AnimationStarted;
  }

  bool Unregister(AnimationCallback callback, void* data) override {
    const auto found = Find(callback, data);
    if (found == animations_.end()) return false;
    found->Callback = nullptr;
    Tidy();
    return true;
  }

  bool RemoveAll(void* data) override {
    bool any = false;
    for (Animation& animation : animations_) {
      if (animation.Callback && animation.Data == data) {
        animation.Callback = nullptr;
        any = true;
      }
    }
    Tidy();
    return any;
  }

  void SetInterval(std::int32_t milliseconds) override {
    milliseconds = std::max(milliseconds, 1);
    if (interval_ == milliseconds) return;
    interval_ = milliseconds;
    frameTime_ = milliseconds;
    // A running bridge timer is replaced, since it gets its interval when it is created.
    if (!timer_) return;
    Stop();
    Start();
  }

  std::int32_t ElapsedFrames() override {
    // At an interval of 16 ms, a frame time of 40 ms is 2.5 frames and gives 3, as lround takes
    // halves away from zero.
    return std::max(1, static_cast<std::int32_t>(std::lround(frameTime_ / interval_)));
  }
  double FrameTime() override { return frameTime_; }
  void SetOption(std::int32_t) override {}

 private:
  struct Animation {
    AnimationCallback Callback;  // null once it was removed
    void* Data;
  };

  std::vector<Animation>::iterator Find(AnimationCallback callback, void* data) {
    return std::find_if(animations_.begin(), animations_.end(), [=](const Animation& animation) {
      return animation.Callback == callback && animation.Data == data;
    });
  }

  bool Start() {
    BridgeTimers& bridge = BridgeTimers::Bridge();
    timer_ = bridge.Bind() ? bridge.Create(interval_) : nullptr;
    if (!timer_) return false;
    // Until the first tick, one interval counts as the frame time.
    frameTime_ = interval_;
    lastTick_ = Clock::now();
    bridge.SetHandler(
        timer_,
        [](BridgeHandle, void* self, std::int64_t kind, void*) -> std::int64_t {
          if (kind == FiredEvent) static_cast<AnimationTimer*>(self)->Tick();
          return 0;
        },
        this);
    return true;
  }

  void Stop() {
    if (BridgeHandle timer = std::exchange(timer_, nullptr)) BridgeTimers::Bridge().Dispose(timer);
  }

  void Tick() {
    // After a pause an animation goes on where it was instead of jumping to its end.
    constexpr double mostFrames = 10;
    const Clock::time_point now = Clock::now();
    const std::chrono::duration<double, std::milli> elapsed = now - std::exchange(lastTick_, now);
    // At an interval of 16 ms this stays within 8 and 160 ms, so a pause of 500 ms counts as 160.
    frameTime_ = std::clamp(elapsed.count(), interval_ * 0.5, interval_ * mostFrames);

    // By index: callbacks add and remove animations. What is added now starts with the next frame. The timer does not
    // tick inside of its own tick, also when a callback runs a dialog.
    ticking_ = true;
    for (std::size_t i = 0, count = animations_.size(); i < count; ++i) {
      // A copy, because a callback may register another animation and the vector may then move its
      // entries.
      const Animation animation = animations_[i];
      if (animation.Callback) animation.Callback(animation.Data);
    }
    ticking_ = false;
    Tidy();
  }

  void Tidy() {
    // Erasing during a tick would shift entries under the loop's index. Tick comes back here at
    // its end.
    if (ticking_) return;
    std::erase_if(animations_, [](const Animation& animation) { return !animation.Callback; });
    if (animations_.empty()) Stop();
  }

  std::vector<Animation> animations_;
  BridgeHandle timer_ = nullptr;
  Clock::time_point lastTick_;
  double frameTime_ = 16;
  std::int32_t interval_ = 16;
  int clients_ = 0;
  bool ticking_ = false;
};

}  // namespace

MESHLO_EXPORT IAnimationTimer* AcquireSharedAnimTimer() {
  static AnimationTimer* const timer = new AnimationTimer;
  timer->Acquire();
  return timer;
}
