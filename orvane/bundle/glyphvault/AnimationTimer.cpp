#include "bindings/abi/AnimationTimer.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <list>
#include <utility>

#include "bindings/abi/CocoaBridge.h"
#include "bundle/CocoaEntry.h"
#include "bundle/Export.h"

using namespace meshlo;

namespace {

using Clock = std::chrono::steady_clock;

/// The entries of the window library that the timer needs. A program that animates anything has loaded this library;
/// without it the timer cannot start.
struct BridgeTimers {
  BridgeHandle (*Create)(std::int64_t milliseconds) = nullptr;
  void (*SetHandler)(BridgeHandle object, BridgeCallback callback, void* data) = nullptr;
  void (*Dispose)(BridgeHandle object) = nullptr;
  void (*CallInMainThread)(void (*code)(void*), void* data, std::int32_t wait) = nullptr;

  bool Bind() {
    if (Create && SetHandler && Dispose && CallInMainThread) return true;
    Create = CocoaEntry<BridgeHandle(std::int64_t)>("QNTimerCreate");
    SetHandler = CocoaEntry<void(BridgeHandle, BridgeCallback, void*)>("QNObjectSetEventHandler");
    Dispose = CocoaEntry<void(BridgeHandle)>("QNObjectDispose");
    CallInMainThread = CocoaEntry<void(void (*)(void*), void*, std::int32_t)>("QNCallInMainThread");
    return Create && SetHandler && Dispose && CallInMainThread;
  }
  static BridgeTimers& Bridge() {
    static BridgeTimers timers;
    return timers;
  }
};

/// Runs only while callbacks are registered.
class AnimationTimer final : public IAnimationTimer {
 public:
  void Acquire() { ++clients_; }

  void Release() override {
    if (--clients_ > 0) return;
    RemoveIf([](const Animation&) { return true; });
  }

  AnimationStatus Register(AnimationCallback callback, void* data) override {
    if (!callback) return AnimationFailed;
    const bool known = std::ranges::any_of(animations_, [=](const Animation& animation) {
      return !animation.Removed && animation.Callback == callback && animation.Data == data;
    });
    if (known) return AnimationAlreadyRuns;
    if (!timer_ && !Start()) return AnimationFailed;
    animations_.push_back({callback, data, frame_});
    return AnimationStarted;
  }

  bool Unregister(AnimationCallback callback, void* data) override {
    return RemoveIf(
        [=](const Animation& animation) { return animation.Callback == callback && animation.Data == data; });
  }

  bool RemoveAll(void* data) override {
    return RemoveIf([=](const Animation& animation) { return animation.Data == data; });
  }

  void SetInterval(std::int32_t milliseconds) override {
    milliseconds = std::max(milliseconds, 1);
    if (interval_ == milliseconds) return;
    interval_ = milliseconds;
    frameTime_ = milliseconds;
    if (!timer_) return;
    Stop();
    Start();
  }

  std::int32_t ElapsedFrames() override {
    return std::max(1, static_cast<std::int32_t>(std::lround(frameTime_ / interval_)));
  }
  double FrameTime() override { return frameTime_; }
  void SetOption(std::int32_t) override {}

 private:
  struct Animation {
    AnimationCallback Callback;
    void* Data;
    std::uint64_t Since;   // the frame in which it was added
    bool Running = false;  // true during the callback, when the entry must stay in the list
    bool Removed = false;
  };

  template <class Matches>
  bool RemoveIf(Matches matches) {
    bool any = false;
    for (auto animation = animations_.begin(); animation != animations_.end();) {
      if (animation->Removed || !matches(*animation)) {
        ++animation;
        continue;
      }
      any = animation->Removed = true;
      animation = animation->Running ? std::next(animation) : animations_.erase(animation);
    }
    if (animations_.empty()) Stop();
    return any;
  }

  bool Start() {
    BridgeTimers& bridge = BridgeTimers::Bridge();
    timer_ = bridge.Bind() ? bridge.Create(interval_) : nullptr;
    if (!timer_) return false;
    frameTime_ = interval_;
    lastTick_ = Clock::now();
    bridge.SetHandler(
        timer_,
        [](BridgeHandle, void* self, std::int64_t kind, void*) -> std::int64_t {
          if (kind == FiredEvent) static_cast<AnimationTimer*>(self)->Post();
          return 0;
        },
        this);
    return true;
  }

  void Stop() {
    if (BridgeHandle timer = std::exchange(timer_, nullptr)) BridgeTimers::Bridge().Dispose(timer);
  }

  /// Posts the tick instead of running the callbacks in the timer's event. The timer does not fire again during that
  /// event, so a callback that runs a dialog would stop all animations.
  void Post() {
    if (std::exchange(posted_, true)) return;
    BridgeTimers::Bridge().CallInMainThread([](void* self) { static_cast<AnimationTimer*>(self)->Tick(); }, this, 0);
  }

  void Tick() {
    posted_ = false;
    // The time is limited, so that after a pause an animation continues where it was instead of jumping to its end.
    constexpr double maxFrames = 10;
    const Clock::time_point now = Clock::now();
    const std::chrono::duration<double, std::milli> elapsed = now - std::exchange(lastTick_, now);
    frameTime_ = std::clamp(elapsed.count(), interval_ * 0.5, interval_ * maxFrames);

    // Callbacks may add and remove animations. Those that they add start with the next frame. A callback that is still
    // running a dialog is skipped.
    const std::uint64_t frame = ++frame_;
    for (auto animation = animations_.begin(); animation != animations_.end();) {
      if (animation->Running || animation->Since >= frame) {
        ++animation;
        continue;
      }
      animation->Running = true;
      animation->Callback(animation->Data);
      animation->Running = false;
      animation = animation->Removed ? animations_.erase(animation) : std::next(animation);
    }
    if (animations_.empty()) Stop();
  }

  std::list<Animation> animations_;
  BridgeHandle timer_ = nullptr;
  Clock::time_point lastTick_;
  double frameTime_ = 16;
  std::int32_t interval_ = 16;
  int clients_ = 0;
  std::uint64_t frame_ = 0;
  bool posted_ = false;
};

}  // namespace

MESHLO_EXPORT IAnimationTimer* AcquireSharedAnimTimer() {
  static AnimationTimer* const timer = new AnimationTimer;
  timer->Acquire();
  return timer;
}
