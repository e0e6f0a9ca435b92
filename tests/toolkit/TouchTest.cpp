/*
 * Drives the touch engine through a fake platform and checks which control gets which touch
 * points. Send stores the inputs in message and hands only their count to the engine, which
 * fetches them through the first callback of TouchPlatform and passes them to the pads. Each pad
 * writes a line to its Log, which the tests compare. The fake also counts registrations and closed
 * messages.
 */
#include "bindings/SignalLibrary.h"
#include "support/WindowFixture.h"
#include "toolkit/look/Look.h"
#include "toolkit/look/TouchTools.h"

namespace meshlo {
namespace {

constexpr std::uint32_t Down = TTouchInput::Down, Move = TTouchInput::Move, Up = TTouchInput::Up;

std::vector<TTouchInput> message;  // what the platform reports
int registered, closed;

/// Records the touch points that it receives.
class TPad : public TWinControl {
  MESHLO_CLASS(TPad, TWinControl)
 public:
  std::vector<std::string> Log;

  using Super::Create;
  // Makes one line for each call, with the points separated by spaces: number, m for a point that
  // acts as the mouse, position in the control, and distance from where the finger came down.
  // Finger 3 that went from 30 to 135 gives 3(135,40)+(105,0).
  void DoTouch() override {
    std::string line;
    for (int i = 0; i < TouchEngine->GroupCount(); ++i) {
      TTouchPointRec& point = TouchEngine->GetTouchPoint(i);
      TouchPointStart(point);
      float dx = 0, dy = 0;
      TouchPointDelta(point, dx, dy);
      char text[64];
      std::snprintf(text, sizeof text, "%s%u%s(%g,%g)+(%g,%g)", i ? " " : "", point.Id,
                    TouchPointIsMouse(point) ? "m" : "", point.X, point.Y, dx, dy);
      line += text;
    }
    Log.push_back(line);
  }
};
MESHLO_DEFINE_CLASS(TPad)

}  // namespace

/// Simulates a platform with a touch screen.
class Touch : public testing::WindowTest {
 protected:
  void SetUp() override {
    ASSERT_TRUE(StartSignalLibrary());
    WindowTest::SetUp();
    StartLook();
    EXPECT_FALSE(TouchAvailable());
    TouchLevel = 2;
    TouchPlatform = {[](std::int64_t, std::uint32_t count, TTouchInput* inputs, std::int32_t) {
                       std::copy_n(message.begin(), count, inputs);
                       return 1;
                     },
                     [](std::int64_t) { return ++closed; }, [](BridgeHandle, std::uint32_t) { return ++registered; },
                     [](BridgeHandle) { return --registered; }, [](BridgeHandle, std::uint32_t*) { return 0; }};
    registered = closed = 0;
    form_ = ShowForm({100, 100, 300, 200});
    left_ = Pad(0);
    right_ = Pad(100);
    // Comes after the pads exist and the counters are cleared, so that the form and its children
    // are registered with the fake and counted.
    TouchEngine->EnableTouch(form_, TTouchEngine::Enable | TTouchEngine::Children);
  }
  void TearDown() override {
    // The form goes first, while the fake platform can still take calls for its windows.
    FreeAndNil(form_);
    TouchPlatform = {};
    EndLook();
    WindowTest::TearDown();
  }

  TPad* Pad(int x) {
    auto* pad = New<TPad>(form_);
    pad->SetParent(form_);
    pad->SetBounds(x, 0, 100, 100);
    pad->HandleNeeded();
    return pad;
  }
  /// `x` and `y` are client coordinates of the form.
  static TTouchInput Finger(std::uint32_t id, std::uint32_t flags, float x, float y) {
    TTouchInput input;
    input.Id = id;
    input.Flags = flags;
    // Inputs are in hundredths of a pixel on the screen, and the form starts at 100, 100. An x of
    // 130.5 becomes 23050.
    input.X = static_cast<std::int32_t>((100 + x) * 100);
    input.Y = static_cast<std::int32_t>((100 + y) * 100);
    return input;
  }
  void Send(std::vector<TTouchInput> inputs) {
    message = std::move(inputs);
    TouchEngine->HandleTouchMessage(form_, {.WParam = message.size()});
  }

  using Log = std::vector<std::string>;
  TForm* form_ = nullptr;
  TPad *left_ = nullptr, *right_ = nullptr;
};

TEST_F(Touch, ControlsReceiveAllTheirPointsTogether) {
  // The form and its two pads.
  EXPECT_EQ(registered, 3);
  Send({Finger(1, Down, 10, 20), Finger(2, Down, 130.5f, 20), Finger(3, Down, 30, 40)});
  EXPECT_EQ(left_->Log, (Log{"1m(10,20)+(0,0) 3(30,40)+(0,0)"}));
  EXPECT_EQ(right_->Log, (Log{"2m(30.5,20)+(0,0)"}));

  Send({Finger(3, Move, 35, 40), Finger(1, Up, 10, 20)});  // a finger stays with its control, even beyond the edge
  Send({Finger(3, Move, 135, 40)});
  EXPECT_EQ(left_->Log.back(), "3(135,40)+(105,0)");
  // One for each Send, whatever the number of points.
  EXPECT_EQ(closed, 3);
}

TEST_F(Touch, TwoEventsOfOneFingerAreBothDelivered) {
  Send({Finger(1, Down, 10, 20), Finger(1, Up, 12, 20)});
  EXPECT_EQ(left_->Log, (Log{"1m(10,20)+(0,0)", "1m(12,20)+(2,0)"}));
  // The finger was lifted, so the same number starts anew and its distance is back at 0.
  Send({Finger(1, Down, 10, 20)});
  EXPECT_EQ(left_->Log.back(), "1m(10,20)+(0,0)");
}

TEST_F(Touch, FreedAndDisabledControlsReceiveNothing) {
  Send({Finger(1, Down, 10, 20), Finger(2, Down, 110, 20)});
  FreeAndNil(left_);
  TouchEngine->EnableTouch(right_, 0);
  EXPECT_EQ(registered, 2);
  right_->Log.clear();
  // Finger 1 belonged to the freed pad, and finger 4 comes down at 150, over the disabled one.
  Send({Finger(1, Move, 15, 20), Finger(4, Down, 150, 50)});
  Send({Finger(1, Up, 15, 20)});
  EXPECT_TRUE(right_->Log.empty());
}

}  // namespace meshlo
