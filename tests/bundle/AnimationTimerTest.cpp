/*
 * Registers callbacks with the shared animation timer and counts their calls, while callbacks
 * remove and add others or run an event loop of their own. Animation connects the timer to a test:
 * Step counts a frame and then calls Then, where the test acts in the middle of a frame. The
 * callback and its data together identify a registration, and RemoveAll needs only the data.
 */
#include "bindings/abi/AnimationTimer.h"

#include "bindings/FontCacheLibrary.h"
#include "bundle/CocoaFixture.h"

using namespace meshlo;

namespace {

class AnimationTimer : public meshlo::testing::CocoaTest {
 protected:
  void SetUp() override {
    CocoaTest::SetUp();
    const auto acquire = FontCacheEntry<AcquireSharedAnimTimerFunction>("AcquireSharedAnimTimer");
    ASSERT_TRUE(acquire);
    timer_ = acquire();
    timer_->SetInterval(2);
  }
  void TearDown() override {
    timer_->Release();
    CocoaTest::TearDown();
  }

  struct Animation {
    IAnimationTimer* Timer;
    int Frames = 0;
    std::function<void()> Then = nullptr;

    static void Step(void* data) {
      auto* self = static_cast<Animation*>(data);
      ++self->Frames;
      if (self->Then) self->Then();
    }
    AnimationStatus Start() { return Timer->Register(Step, this); }
  };

  IAnimationTimer* timer_ = nullptr;
};

}  // namespace

TEST_F(AnimationTimer, CallsEachCallbackOncePerFrame) {
  Animation first{timer_}, second{timer_};
  // Nothing is registered yet, so there is nothing to remove.
  EXPECT_FALSE(timer_->Unregister(Animation::Step, &first));
  EXPECT_EQ(first.Start(), AnimationStarted);
  EXPECT_EQ(first.Start(), AnimationAlreadyRuns);
  EXPECT_EQ(second.Start(), AnimationStarted);
  // During a frame, the first animation removes itself and the second, and starts a third.
  Animation third{timer_};
  first.Then = [&] {
    if (first.Frames < 3) return;
    EXPECT_GE(timer_->ElapsedFrames(), 1);
    EXPECT_GT(timer_->FrameTime(), 0);
    EXPECT_TRUE(timer_->RemoveAll(&first));
    EXPECT_TRUE(timer_->Unregister(Animation::Step, &second));
    third.Start();
  };
  ASSERT_TRUE(RunUntil([&] { return third.Frames == 2; }));
  EXPECT_EQ(first.Frames, 3);
  // Callbacks run in the order of their registration. The first removes the second in frame 3,
  // before its turn, so the second has had only two calls.
  EXPECT_EQ(second.Frames, 2);
  EXPECT_TRUE(timer_->RemoveAll(&third));
}

TEST_F(AnimationTimer, ContinuesWhileACallbackRunsADialog) {
  Animation first{timer_}, asking{timer_}, last{timer_};
  asking.Then = [&] {
    // This loop runs inside the callback. The others must go on meanwhile, including the last,
    // whose turn in the current frame is still to come, but the waiting callback must not be
    // entered again.
    const int before = first.Frames;
    EXPECT_TRUE(RunUntil([&] { return first.Frames > before + 2 && last.Frames > 2; }));
    EXPECT_EQ(asking.Frames, 1);
    EXPECT_TRUE(timer_->RemoveAll(&asking));
    EXPECT_TRUE(timer_->RemoveAll(&first));
  };
  for (Animation* animation : {&first, &asking, &last}) animation->Start();
  ASSERT_TRUE(RunUntil([&] { return asking.Frames == 1; }));
  // Waits for another frame after the inner loop has ended, to show that the timer still serves
  // the callback that remains.
  const int frames = last.Frames;
  ASSERT_TRUE(RunUntil([&] { return last.Frames > frames; }));
  EXPECT_EQ(asking.Frames, 1);
}
