#include <thread>

#include "raster/GraphicsObjects.h"
#include "runtime/MainQueue.h"
#include "support/WindowFixture.h"
#include "window/Action.h"
#include "window/Dialogs.h"
#include "window/Menu.h"
#include "window/MouseHelp.h"
#include "window/MouseOwner.h"
#include "window/ScrollingWinControl.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

/// Records the mouse events and sizes that it receives.
class TProbe : public TWinControl {
  MESHLO_CLASS(TProbe, TWinControl)
 public:
  std::vector<std::string> Log;
  std::vector<TMessage> Sizes;
  TShiftState Shift = 0;  // during the last press

  using Super::Create;
  void Dispatch(TMessage& message) override {
    if (message.Msg == WM_SIZE) Sizes.push_back(message);
    Super::Dispatch(message);
  }
  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override {
    Shift = shift;
    Note("down", button, shift, x, y);
    Super::MouseDown(button, shift, x, y);
  }
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override {
    Note("up", button, shift, x, y);
    Super::MouseUp(button, shift, x, y);
  }
  void Click() override { Log.push_back("click"); }
  void DblClick() override { Log.push_back("double"); }

 private:
  void Note(std::string what, int button, TShiftState shift, int x, int y) {
    Log.push_back(what + " " + std::to_string(button) + " at " + std::to_string(x) + "," + std::to_string(y) +
                  (shift & ssDouble ? " twice" : ""));
  }
};
MESHLO_DEFINE_CLASS(TProbe)

using Log = std::vector<std::string>;

class TFramedBox : public TScrollBox {
  MESHLO_CLASS(TFramedBox, TScrollBox)
 public:
  TCreateParams Params() {
    TCreateParams params;
    params.ClassStyle = CS_HREDRAW | CS_VREDRAW | 8;
    CreateParams(params);
    return params;
  }
};
MESHLO_DEFINE_CLASS(TFramedBox)

}  // namespace

class Controls : public WindowTest {
 protected:
  void SetUp() override {
    WindowTest::SetUp();
    form_ = ShowForm({100, 100, 300, 200});
    probe_ = New<TProbe>(form_);
    probe_->SetParent(form_);
    probe_->SetBounds(20, 10, 80, 40);
    probe_->Log.clear();
    probe_->Sizes.clear();
  }
  void TearDown() override {
    if (form_) form_->Free();
    WindowTest::TearDown();
  }

  TForm* form_ = nullptr;
  TProbe* probe_ = nullptr;
};

TEST_F(Controls, BoundsChangeImmediately) {
  ASSERT_TRUE(probe_->HandleAllocated());
  probe_->SetBounds(3, 4, 50, 60);
  EXPECT_EQ(probe_->BoundsRect(), (TRect{3, 4, 53, 64}));
  EXPECT_EQ(ObjectGetPropRect(probe_->Handle(), ViewProp::Frame), probe_->BoundsRect());
  ASSERT_EQ(probe_->Sizes.size(), 1u);
  EXPECT_EQ(probe_->Sizes[0].WParam, 0xFFFFFFFF);
  EXPECT_EQ(probe_->Sizes[0].LParam, 0x003C0032);
  probe_->SetLeft(9);
  EXPECT_EQ(probe_->Sizes.size(), 1u) << "moved, not resized";
}

TEST_F(Controls, ClicksReachTheControlUnderTheMouse) {
  Click(form_, 25, 15);
  EXPECT_EQ(probe_->Log, (Log{"down 0 at 5,5", "click", "up 0 at 5,5"}));
  probe_->Log.clear();
  Click(form_, 10, 5);
  EXPECT_TRUE(probe_->Log.empty());
  // The press captures the mouse, but a release outside the control is not a click.
  Mouse(form_, MouseAction::Down, 25, 15);
  EXPECT_TRUE(probe_->MouseCapture());
  Mouse(form_, MouseAction::Up, 5, 5);
  EXPECT_EQ(probe_->Log, (Log{"down 0 at 5,5", "up 0 at -15,-5"}));
  EXPECT_FALSE(probe_->MouseCapture());
}

TEST_F(Controls, DoubleClicksAreSecondPressesWithoutTheStyle) {
  Click(form_, 25, 15, 0, 0, 2);
  EXPECT_EQ(probe_->Log, (Log{"double", "down 0 at 5,5 twice", "up 0 at 5,5"}));
  probe_->Log.clear();
  probe_->ControlStyle &= ~csDoubleClicks;
  Click(form_, 25, 15, 0, 0, 2);
  EXPECT_EQ(probe_->Log, (Log{"down 0 at 5,5 twice", "click", "up 0 at 5,5"}));
}

TEST_F(Controls, ControlClickIsARightClickThatOpensTheMenuOnRelease) {
  struct Listener {
    TPoint At{-1, -1};
    void Popup(TObject*, TPoint at, bool& handled) {
      At = at;
      handled = true;
    }
  } listener;
  probe_->OnContextPopup = On<&Listener::Popup>(&listener);
  Click(form_, 25, 15, 0, MouseFlag::Control);
  EXPECT_EQ(probe_->Log, (Log{"down 1 at 5,5", "up 1 at 5,5"}));
  EXPECT_EQ(listener.At, (TPoint{5, 5}));
  probe_->Log.clear();
  Mouse(form_, MouseAction::Down, 25, 15, 0, MouseFlag::Control);
  Mouse(form_, MouseAction::Up, 25, 15);
  Mouse(form_, MouseAction::Down, 25, 15);
  Mouse(form_, MouseAction::Up, 25, 15, 0, MouseFlag::Control);
  EXPECT_EQ(probe_->Log, (Log{"down 1 at 5,5", "up 1 at 5,5", "down 0 at 5,5", "click", "up 0 at 5,5"}))
      << "the key counts when the button is pressed";
}

TEST_F(Controls, ReportTheExtraMouseButtons) {
  for (const int button : {3, 4}) {
    probe_->Log.clear();
    Click(form_, 25, 15, button);
    const std::string number = std::to_string(button);
    EXPECT_EQ(probe_->Log, (Log{"down " + number + " at 5,5", "up " + number + " at 5,5"}));
    EXPECT_FALSE(probe_->MouseCapture());
  }
}

TEST_F(Controls, PressesCanBePassedOnWithButtonAndKeys) {
  auto* other = New<TProbe>(form_);
  other->SetParent(form_);
  other->SetBounds(120, 10, 80, 40);
  for (const TMouseButton button : {mbLeft, mbRight, mbMiddle, mbX1, mbX2}) {
    probe_->Log.clear();
    other->Log.clear();
    SendMouseButtonMessage(probe_, other, button, ssShift | ssCtrl | ssAlt, 101, 6);
    const std::string number = std::to_string(button);
    EXPECT_EQ(probe_->Log, (Log{"up " + number + " at 101,6"}));
    EXPECT_EQ(other->Log, (Log{"down " + number + " at 1,6"}));
    EXPECT_EQ(other->Shift & (ssShift | ssCtrl | ssAlt), ssShift | ssCtrl | ssAlt);
  }
  SetCaptureControl(nullptr);
}

TEST_F(Controls, TheDragThresholdDependsOnTheScale) {
  SetDragStartPoint(10, 10);
  EXPECT_FALSE(IsDragThresholdExceeded(18, 2, -1));
  EXPECT_TRUE(IsDragThresholdExceeded(19, 10, -1));
  EXPECT_FALSE(IsDragThresholdExceeded(26, 10, -1, 2));
  EXPECT_TRUE(IsDragThresholdExceeded(10, 14, 3));
  EXPECT_FALSE(IsCaptureDragThresholdExceeded(probe_, 90, 90, -1));
  SetCaptureControl(probe_);
  EXPECT_TRUE(IsCaptureDragThresholdExceeded(probe_, 90, 90, -1));
  SetCaptureControl(nullptr);
  SetDragStartPoint(NoDragStart, 0);
}

TEST_F(Controls, DisabledAndHiddenControlsIgnoreTheMouse) {
  probe_->SetEnabled(false);
  EXPECT_EQ(form_->ControlAtPos({25, 15}, false), nullptr);
  EXPECT_EQ(form_->ControlAtPos({25, 15}, true), probe_);
  Click(form_, 25, 15);
  EXPECT_TRUE(probe_->Log.empty());
  probe_->SetVisible(false);
  EXPECT_EQ(form_->ControlAtPos({25, 15}, true), nullptr);
}

TEST_F(Controls, WheelStepsAddUp) {
  struct Listener {
    int Up = 0, Down = 0;
    void OnUp(TObject*, TShiftState, TPoint, bool& handled) { ++Up, handled = true; }
    void OnDown(TObject*, TShiftState, TPoint, bool& handled) { ++Down, handled = true; }
  } listener;
  probe_->OnMouseWheelUp = On<&Listener::OnUp>(&listener);
  probe_->OnMouseWheelDown = On<&Listener::OnDown>(&listener);
  const auto turn = [&](int delta) { probe_->DoMouseWheel(0, delta, {}); };
  turn(40);
  turn(40);
  EXPECT_EQ(listener.Up, 0);
  turn(40);
  EXPECT_EQ(listener.Up, 1);
  turn(-130);
  EXPECT_EQ(listener.Down, 1);
  turn(-110);
  EXPECT_EQ(listener.Down, 2) << "10 are left over from the step before";
}

TEST_F(Controls, HighResolutionWheelsAddUpToWholeNotches) {
  struct Listener {
    std::vector<int> Deltas;
    void Wheel(TObject*, TShiftState, int delta, TPoint, bool& handled) {
      Deltas.push_back(delta);
      handled = true;
    }
  } listener;
  form_->OnMouseWheel = On<&Listener::Wheel>(&listener);
  std::vector<int> deltas;
  for (int i = 0; i < 7; ++i) {
    BridgeInput wheel;
    wheel.Kind = MouseAction::Wheel;
    wheel.X = wheel.Y = 150;
    wheel.DeltaY = 36;  // 0.3 notches, as a touchpad reports them
    Cocoa.QNSendInput(form_->NativeWindow(), &wheel);
    deltas.push_back(listener.Deltas.empty() ? 0 : listener.Deltas.back());
    listener.Deltas.clear();
  }
  EXPECT_EQ(deltas, (std::vector{0, 0, 0, 120, 0, 0, 120}));
}

TEST_F(Controls, UnhandledWheelStepsReachTheParents) {
  struct Listener {
    TShiftState Shift = 0;
    void Wheel(TObject*, TShiftState shift, int, TPoint, bool& handled) {
      Shift = shift;
      handled = true;
    }
  } listener;
  form_->OnMouseWheel = On<&Listener::Wheel>(&listener);
  EXPECT_EQ(probe_->Perform(WM_MOUSEHWHEEL, 120u << 16, 0), 1);
  EXPECT_EQ(listener.Shift, ssDouble) << "sideways";
}

TEST_F(Controls, ReleasesSentByCodeNotifyTheWindowOnce) {
  static int posted;
  posted = 0;
  const auto real = Cocoa.QNWindowPostMouseEvent;
  Cocoa.QNWindowPostMouseEvent = [](BridgeHandle, const BridgeMouse*) { ++posted; };
  Click(form_, 25, 15);
  EXPECT_EQ(posted, 0);
  probe_->Perform(WM_LBUTTONUP, 0, 0);
  EXPECT_EQ(posted, 1);
  probe_->ControlStyle |= csNativeMouseUp;
  probe_->Perform(WM_LBUTTONUP, 0, 0);
  EXPECT_EQ(posted, 1);
  Cocoa.QNWindowPostMouseEvent = real;
}

TEST_F(Controls, ConstraintsAdjustEachOtherAndLimitTheSize) {
  TSizeConstraints& limits = probe_->Constraints;
  limits.SetMinWidth(80);
  limits.SetMaxWidth(50);
  EXPECT_EQ(limits.MinWidth(), 50);
  limits.SetMinWidth(200);
  EXPECT_EQ(limits.MaxWidth(), 200);
  limits.SetMaxWidth(0);
  limits.SetMinWidth(50);
  limits.SetMaxWidth(100);
  probe_->SetWidth(150);
  EXPECT_EQ(probe_->Width(), 100);
  probe_->SetWidth(20);
  EXPECT_EQ(probe_->Width(), 50);
}

TEST_F(Controls, ScalingKeepsNeighborsAdjacent) {
  auto* control = New<TControl>(form_);
  control->SetBounds(5, 0, 11, 9);
  control->ChangeScale(2, 1);
  EXPECT_EQ(control->BoundsRect(), (TRect{10, 0, 32, 18}));
  control->SetBounds(5, 0, 11, 9);
  control->Constraints.SetMinWidth(3);
  control->Constraints.SetMaxWidth(30);
  control->ChangeScale(1, 3);
  EXPECT_EQ(control->Left(), 1);
  EXPECT_EQ(control->Width(), 4);
  EXPECT_EQ(control->Constraints.MaxWidth(), 10);
}

TEST_F(Controls, ChildrenUseTheParentsColorUntilTheyHaveTheirOwn) {
  form_->SetColor(0x112233);
  EXPECT_EQ(probe_->Color(), 0x112233);
  EXPECT_TRUE(probe_->ParentColor());
  probe_->SetColor(0x445566);
  form_->SetColor(0x010203);
  EXPECT_EQ(probe_->Color(), 0x445566);

  FormReader reader(*form_);
  TProbe* defined = nullptr;
  reader.Read(*form_, [&](TComponent&) { defined = &reader.Add<TProbe>(u"Defined"); });
  reader.Finish();
  form_->SetColor(0x0A0B0C);
  EXPECT_EQ(defined->Color(), 0x0A0B0C) << "made by a form definition";

  form_->Font()->SetSize(20);
  EXPECT_EQ(probe_->Font()->Size(), 20);
  EXPECT_TRUE(probe_->ParentFont());
  EXPECT_THROW(probe_->SetParent(probe_), EInvalidOperation);
}

TEST_F(Controls, InvalidationFromAnotherThreadHappensOnTheMainThread) {
  static int direct;
  direct = 0;
  const auto real = Cocoa.QNControlInvalidate;
  form_->SetColor(0x223344);
  Cocoa.QNControlInvalidate = [](BridgeHandle, const BridgeRect* rect) {
    EXPECT_TRUE(MainQueue::OnMainThread());
    EXPECT_TRUE(!rect || rect->Width == 7);
    ++direct;
  };
  std::thread([&] {
    form_->Invalidate();
    form_->InvalidateViewRect({1, 2, 8, 9});
  }).join();
  EXPECT_EQ(direct, 0);
  EXPECT_TRUE(RunUntil([] { return direct == 2; }));
  Cocoa.QNControlInvalidate = real;
}

TEST_F(Controls, UpdatesReachTheViewEvery16Milliseconds) {
  static int updates;
  updates = 0;
  const auto real = Cocoa.QNControlUpdate;
  Cocoa.QNControlUpdate = [](BridgeHandle) { ++updates; };
  const auto start = std::chrono::steady_clock::now();
  probe_->Update();
  probe_->Update();
  // On a busy machine, the two calls can be further apart.
  const bool together = std::chrono::steady_clock::now() - start < std::chrono::milliseconds(15);
  EXPECT_TRUE(updates == 1 || !together) << updates;
  updates = 1;
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  probe_->Update();
  EXPECT_EQ(updates, 2);
  Cocoa.QNControlUpdate = real;
}

TEST_F(Controls, MayFreeThemselvesInOnClick) {
  struct Listener {
    TControl* Control;
    void Click(TObject*) { Control->Free(); }
  };
  auto* button = New<TControl>(form_);
  button->SetParent(form_);
  button->SetBounds(150, 60, 20, 20);
  Listener listener{button};
  button->OnClick = On<&Listener::Click>(&listener);
  Click(form_, 155, 65);
  EXPECT_TRUE(form_->ControlList().empty());
  EXPECT_EQ(GetCaptureControl(), nullptr);
}

TEST_F(Controls, MayBeFreedByKeyAndWheelHandlers) {
  struct Killer {
    TControl* Victim;
    void Free() { std::exchange(Victim, nullptr)->Free(); }
    void Key(TObject*, std::uint16_t&, TShiftState) { Free(); }
    void Wheel(TObject*, TShiftState, int, TPoint, bool&) { Free(); }
  };
  Killer key{probe_};
  probe_->OnKeyDown = On<&Killer::Key>(&key);
  probe_->SetFocus();
  PressKey(form_, MacKey::Return, '\r');
  EXPECT_EQ(form_->ControlCount(), 0);

  auto* control = New<TControl>(form_);
  control->SetParent(form_);
  control->SetBounds(0, 0, 50, 50);
  Killer wheel{control};
  control->OnMouseWheel = On<&Killer::Wheel>(&wheel);
  BridgeInput turn;
  turn.Kind = MouseAction::Wheel;
  turn.X = turn.Y = 5;
  turn.DeltaX = turn.DeltaY = 120;
  Cocoa.QNSendInput(form_->NativeWindow(), &turn);
  EXPECT_EQ(form_->ControlCount(), 0);
}

TEST_F(Controls, MayBeFreedBySizeAndGestureHandlers) {
  struct Killer {
    TControl* Victim = nullptr;
    void Free() {
      if (Victim) std::exchange(Victim, nullptr)->Free();
    }
    void Resize(TObject*) { Free(); }
    void CanResize(TObject*, int&, int&, bool&) { Free(); }
    void Constrain(TObject*, int&, int&, int&, int&) { Free(); }
    void Gesture(TObject*, const TGestureEventInfo&, bool&) { Free(); }
  } killer;
  const std::function<void(TControl&)> handlers[] = {
      [&](TControl& c) { c.OnResize = On<&Killer::Resize>(&killer); },
      [&](TControl& c) { c.OnCanResize = On<&Killer::CanResize>(&killer); },
      [&](TControl& c) { c.OnConstrainedResize = On<&Killer::Constrain>(&killer); },
      [&](TControl& c) { c.OnGesture = On<&Killer::Gesture>(&killer); },
  };
  const std::function<void(TControl&)> changes[] = {
      [](TControl& c) { c.SetWidth(33); },
      [](TControl& c) { c.SetAlign(alClient); },
      [&](TControl&) { form_->SetBounds(100, 100, 250, 150); },
      [](TControl& c) { c.ChangeScale(3, 2); },
      [](TControl& c) {
        TGestureEventInfo info;
        info.GestureID = GestureZoom;
        info.Flags = gfBegin;
        bool handled = false;
        c.HandleGestureEvent(handled, info);
      },
  };
  for (const auto& handle : handlers) {
    for (const auto& change : changes) {
      form_->SetBounds(100, 100, 200, 100);
      auto* control = New<TWinControl>(form_);
      control->SetBounds(0, 60, 50, 20);
      control->SetAnchors(akLeft | akTop | akRight | akBottom);
      control->Touch.InteractiveGestures = igZoom;
      control->SetParent(form_);
      handle(*control);
      const TWatch alive(control);
      killer.Victim = control;
      change(*control);
      killer.Victim = nullptr;
      if (alive) control->Free();
    }
  }
  EXPECT_EQ(form_->ControlCount(), 1);
  EXPECT_EQ(MouseOwner::Gesture(), nullptr);
}

TEST_F(Controls, MayBeFreedDuringAutoSizeAndActionUpdates) {
  struct Killer {
    TControl* Victim = nullptr;
    void Free(TObject*) { std::exchange(Victim, nullptr)->Free(); }
    void CanResize(TObject* sender, int&, int&, bool&) { Free(sender); }
  } killer;
  const auto add = [&](TWinControl* parent) {
    auto* control = New<TWinControl>(form_);
    control->SetBounds(10, 10, 50, 20);
    control->SetParent(parent);
    return control;
  };
  TWinControl* fitted = add(form_);
  add(fitted)->OnCanResize = On<&Killer::CanResize>(&killer);
  fitted->SetAutoSize(true);
  killer.Victim = fitted;
  fitted->AdjustSize();
  EXPECT_FALSE(killer.Victim);

  const Owned<TCustomAction> action(New<TCustomAction>(nullptr));
  TWinControl* client = add(form_);
  client->SetAction(action.get());
  action->OnUpdate = On<&Killer::Free>(&killer);
  killer.Victim = client;
  form_->UpdateActions();
  EXPECT_FALSE(killer.Victim);
}

TEST_F(Controls, MayBeFreedByFocusAndViewHandlers) {
  struct Killer {
    TControl* Victim = nullptr;
    void Free(TObject*) {
      if (Victim) std::exchange(Victim, nullptr)->Free();
    }
  } killer;
  TWinControl* parent = nullptr;
  const std::function<void(TControl*)> changes[] = {
      [](TControl* c) { c->Hide(); },
      [](TControl* c) { c->RecreateWnd(); },
      [&](TControl*) { parent->Hide(); },
      [&](TControl*) { parent->RecreateWnd(); },
      [&](TControl*) { parent->DestroyHandle(); },
      [&](TControl*) { form_->SetBorderStyle(form_->BorderStyle() == bsNone ? bsSizeable : bsNone); },
  };
  const auto listen = [&killer](TWinControl* control) {
    control->OnExit = control->OnHandleDestroy = control->OnResize = On<&Killer::Free>(&killer);
  };
  for (const auto& change : changes) {
    for (const bool killsParent : {false, true}) {
      parent = New<TWinControl>(form_);
      parent->SetParent(form_);
      parent->SetBounds(0, 60, 100, 50);
      auto* control = New<TWinControl>(form_);
      control->SetParent(parent);
      control->SetBounds(10, 10, 20, 20);
      control->SetTabStop(true);
      control->SetFocus();
      const TWatch alive(control), parentAlive(parent);
      listen(control);
      killer.Victim = killsParent ? parent : static_cast<TWinControl*>(control);
      change(control);
      EXPECT_FALSE(killer.Victim) << "change " << &change - changes;
      killer.Victim = nullptr;
      if (alive) control->Free();
      if (parentAlive) parent->Free();
    }
  }
  auto* late = New<TWinControl>(form_);
  late->SetVisible(false);
  late->SetParent(form_);
  listen(late);
  killer.Victim = late;
  late->Show();
  EXPECT_FALSE(killer.Victim) << "when its view receives a size";
}

TEST_F(Controls, ReceiveTheReleaseEvenIfOnClickThrows) {
  struct Listener {
    int Errors = 0, Releases = 0;
    void Fail(TObject*) { throw EInvalidOperation("no"); }
    void HandleException(TObject*, const Exception&) { ++Errors; }
    void Up(TObject*, TMouseButton, TShiftState, int, int) { ++Releases; }
  } listener;
  Application->OnException = On<&Listener::HandleException>(&listener);
  auto* button = New<TControl>(form_);
  button->SetParent(form_);
  button->SetBounds(150, 60, 20, 20);
  button->OnClick = On<&Listener::Fail>(&listener);
  button->OnMouseUp = On<&Listener::Up>(&listener);
  Click(form_, 155, 65);
  EXPECT_EQ(listener.Errors, 1);
  EXPECT_EQ(listener.Releases, 1);
  Application->OnException = nullptr;
}

TEST_F(Controls, ReceiveTheMouseAgainWhenTheEndOfAGestureIsLost) {
  MouseOwner::SetGesture(form_);
  Click(form_, 25, 15);
  EXPECT_EQ(probe_->Log, (Log{"down 0 at 5,5", "click", "up 0 at 5,5"}));
}

TEST_F(Controls, APressEndsWithoutAClickWhenItsReleaseIsLost) {
  Mouse(form_, MouseAction::Down, 25, 15);
  BridgeMouse move;  // no button is down any more
  TEventData event(form_->NativeWindow(), WindowEvent::Mouse, &move);
  form_->HandleWindowEvent(event);
  EXPECT_EQ(probe_->Log, (Log{"down 0 at 5,5", "up 0 at -1,-1"}));
  EXPECT_EQ(GetCaptureControl(), nullptr);
  Mouse(form_, MouseAction::Up, 25, 15);

  Mouse(form_, MouseAction::Down, 25, 15);
  probe_->SetEnabled(false);
  EXPECT_EQ(GetCaptureControl(), nullptr) << "no event reaches a disabled control";
  Mouse(form_, MouseAction::Up, 25, 15);
}

TEST_F(Controls, APressEndsWhenADialogOpens) {
  const std::function<void()> dialogs[] = {[this] { New<TOpenDialog>(form_)->Execute(); }, [] { ShowMessage(u"!"); }};
  for (const auto& open : dialogs) {
    probe_->Log.clear();
    Mouse(form_, MouseAction::Down, 25, 15);
    open();
    EXPECT_EQ(probe_->Log, (Log{"down 0 at 5,5", "up 0 at -1,-1"}));
    Mouse(form_, MouseAction::Up, 25, 15);
  }
}

TEST_F(Controls, APressEndsWhenItsHandlerDisablesTheControl) {
  struct Listener {
    void Down(TObject* sender, TMouseButton, TShiftState, int, int) {
      static_cast<TControl*>(sender)->SetEnabled(false);
      throw Exception("handler");
    }
    void HandleException(TObject*, const Exception&) {}
  } listener;
  Application->OnException = On<&Listener::HandleException>(&listener);
  probe_->OnMouseDown = On<&Listener::Down>(&listener);
  Mouse(form_, MouseAction::Down, 25, 15, 1);
  EXPECT_EQ(probe_->Log, (Log{"down 1 at 5,5", "up 1 at -1,-1"}));
  Mouse(form_, MouseAction::Up, 25, 15, 1);
  Application->OnException = nullptr;
}

TEST_F(Controls, CanReceiveKeysWithOptionBeforeTheMenus) {
  struct Listener {
    int Clicks = 0, Keys = 0;
    void Click(TObject*) { ++Clicks; }
    void Key(TObject*, std::uint16_t&, TShiftState) { ++Keys; }
  } listener;
  auto* menu = New<TPopupMenu>(form_);
  auto* item = New<TMenuItem>(menu);
  item->SetShortCut(ShortCut('S', ssAlt));
  item->OnClick = On<&Listener::Click>(&listener);
  menu->Items()->Add(item);
  form_->SetPopupMenu(menu);
  probe_->OnKeyDown = On<&Listener::Key>(&listener);
  probe_->SetFocus();
  PressKey(form_, MacKey::S, 's', MouseFlag::Option);
  EXPECT_EQ(std::pair(listener.Clicks, listener.Keys), std::pair(1, 0));
  probe_->ControlStyle |= csAltKeysToControl;
  PressKey(form_, MacKey::S, 's', MouseFlag::Option);
  EXPECT_EQ(std::pair(listener.Clicks, listener.Keys), std::pair(1, 1));
}

TEST_F(Controls, ShowTheCursorOfTheControlUnderTheMouse) {
  form_->SetWidth(300);
  auto* hand = New<TControl>(form_);
  hand->SetParent(form_);
  hand->SetBounds(150, 0, 50, 50);
  hand->SetCursor(crHandPoint);
  auto* plain = New<TControl>(form_);
  plain->SetParent(form_);
  plain->SetBounds(200, 0, 50, 50);
  probe_->SetCursor(crIBeam);
  const auto shows = [&](int x, TCursor cursor) {
    Mouse(form_, MouseAction::Move, x, 15);
    Application->DoMouseIdle();
    return GetCursor() == Screen->GetCursors(cursor);
  };
  EXPECT_TRUE(shows(25, crIBeam));
  EXPECT_TRUE(shows(160, crHandPoint));
  EXPECT_TRUE(shows(210, crDefault));
  form_->SetCursor(crSizeWE);
  EXPECT_TRUE(shows(260, crSizeWE));
  EXPECT_TRUE(shows(210, crDefault)) << "not that of the form";
  Screen->SetCursor(crHourGlass);
  EXPECT_TRUE(shows(160, crHourGlass)) << "while the program is busy";
  Screen->SetCursor(crDefault);
}

TEST_F(Controls, ControlsInAForeignViewOutliveTheView) {
  auto* box = New<TProbe>(form_);
  box->UsesControlView = true;
  box->SetParent(form_);
  auto* guest = New<TProbe>(box);
  guest->SetParentWindow(box->Handle());
  ASSERT_EQ(guest->Parent(), box);
  box->Free();
  EXPECT_EQ(guest->Parent(), nullptr);
  EXPECT_EQ(guest->Owner(), nullptr);
  guest->Free();
}

TEST_F(Controls, ScrollRangesIncludeAllChildren) {
  auto* area = New<TScrollBox>(form_);
  area->SetParent(form_);
  area->SetBounds(0, 0, 100, 100);
  const auto add = [&](TAlign align, int top, int height) {
    auto* child = New<TControl>(area);
    child->SetBounds(0, top, 10, height);
    child->SetParent(area);
    child->SetAlign(align);
  };
  add(alTop, 120, 50);
  add(alBottom, 0, 30);
  area->VertScrollBar.Margin = 5;
  area->SetAutoScroll(true);
  EXPECT_EQ(area->VertScrollBar.Range(), 205);
  TRect rect = area->GetClientRect();
  area->AdjustClientRect(rect);
  EXPECT_EQ(rect, (TRect{0, 0, 100, 205}));
  area->VertScrollBar.SetPosition(40);
  EXPECT_EQ(area->VertScrollBar.Position(), 0);
  area->VertScrollBar.SetRange(300);
  EXPECT_FALSE(area->AutoScroll());

  TControlScrollBar& bar = area->VertScrollBar;
  bar.SetColor(0x0000FF);
  EXPECT_FALSE(bar.ParentColor());
  bar.SetParentColor(true);
  EXPECT_EQ(bar.Color(), clBtnHighlight);
  area->HorzScrollBar.Assign(bar);
  EXPECT_EQ(area->HorzScrollBar.Range(), 300);
}

TEST_F(Controls, ScrollBoxesRequestAFrameForTheirBorderStyle) {
  auto* box = New<TFramedBox>(form_);
  const struct {
    bool Ctl3D;
    TBorderStyle Border;
    std::uint32_t Style, ExStyle;
  } cases[] = {{true, bsSingle, 0, WS_EX_CLIENTEDGE},
               {false, bsSingle, WS_BORDER, 0},
               {true, bsNone, 0, 0},
               {false, bsNone, 0, 0}};
  for (const auto& c : cases) {
    box->SetCtl3D(c.Ctl3D);
    box->SetBorderStyle(c.Border);
    const TCreateParams params = box->Params();
    EXPECT_EQ(params.Style, c.Style);
    EXPECT_EQ(params.ExStyle, c.ExStyle);
    EXPECT_EQ(params.ClassStyle, 8u);
  }
}

TEST_F(Controls, MessagesForAFreedControlAreDropped) {
  PostMessage(probe_->Handle(), CM_INVALIDATE);
  const BridgeHandle handle = probe_->Handle();
  probe_->Free();
  PostMessage(handle, CM_INVALIDATE);
  EXPECT_EQ(SendMessage(handle, CM_HITTEST), 0);
  RunFor(std::chrono::milliseconds(20));
}

TEST(Hints, HaveAShortAndALongPart) {
  EXPECT_EQ(GetShortHint(u"Save (Ctrl+S)|Writes the file"), u"Save (Ctrl+S)");
  EXPECT_EQ(GetLongHint(u"Save|Alt+S writes the file"), u"Alt+S writes the file");
  EXPECT_EQ(GetLongHint(u"Save"), u"Save");
}
