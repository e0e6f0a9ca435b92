/*
 * Plays mouse input into a graph scene and checks what it does to wires, levels, boxes, menus and
 * hints. Drag and Click perform a whole gesture, while Press, DragOn and a final Mouse call split
 * it, so that a test can look at the state or interfere halfway. Where a menu needs an answer, a
 * callback is put into the main queue before the click or drop that opens it. PluginScene adds
 * hosted plug-ins with fake editor windows for the tests at the end.
 */
#include "runtime/Scope.h"
#include "support/FakeWindow.h"
#include "support/Fuzz.h"
#include "support/GraphSceneFixture.h"
#include "support/ModuleOwner.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/painting/CursorDrag.h"
#include "window/MouseOwner.h"

using namespace meshlo;
using namespace meshlo::testing;

TEST_F(GraphScene, DragsWiresFromPortToPort) {
  TestModule& organ = AddModule(u"Organ", 150, 100);
  TestModule& echo = AddModule(u"Echo", 350, 100, 2);
  TModularIO& notes = AddPort(AddModule(u"Piano", 350, 250, 0), true, PortType::Event);
  Drag(At(organ.Out()), At(notes));
  EXPECT_TRUE(organ.Out().Connections.empty()) << "the ports have different types";
  Drag(At(organ.Out()), At(echo.In()));
  ASSERT_TRUE(organ.Out().IsConnectedTo(&echo.In()));
  EXPECT_EQ(scene_->DragMode(), dmNone);
  Drag(At(echo.Out()), At(organ.In()));
  EXPECT_TRUE(echo.Out().Connections.empty()) << "a loop";

  // Dragging from an input picks up its wire.
  organ.Out().Connections[0]->Gain = 0.25f;
  organ.Out().Connections[0]->Muted = true;
  Drag(At(echo.In()), At(echo.In()));
  EXPECT_TRUE(organ.Out().IsConnectedTo(&echo.In()));
  // Moving the end to another input must carry the level and the mute state along, rather than
  // start with a fresh wire.
  Drag(At(echo.In(0)), At(echo.In(1)));
  EXPECT_FALSE(organ.Out().IsConnectedTo(&echo.In(0)));
  ASSERT_TRUE(organ.Out().IsConnectedTo(&echo.In(1)));
  EXPECT_EQ(organ.Out().Connections[0]->Gain, 0.25f);
  EXPECT_TRUE(organ.Out().Connections[0]->Muted);
  // Only event wires are shown now, so the press on the input finds no audio wire to pick up. With
  // both kinds visible, the same drag below pulls the wire off and drops it in empty space, which
  // removes it.
  scene_->SetViewOptions(voEvents, false);
  Drag(At(echo.In(1)), {350, 330});
  EXPECT_EQ(organ.Out().Connections.size(), 1u) << "hidden wires cannot be dragged";
  scene_->SetViewOptions(voEvents | voAudio, false);
  Drag(At(echo.In(1)), {350, 330});
  EXPECT_TRUE(organ.Out().Connections.empty());
}

TEST_F(GraphScene, ClickOnAPortConnectsNothing) {
  TestModule& organ = AddModule(u"Organ", 150, 100);
  TestModule& echo = AddModule(u"Echo", 150, 100);
  const int gap = At(echo.In()).X - At(organ.Out()).X;
  // Both boxes start at the same place, so gap is the offset from the output to the input within a
  // box. The shift leaves the input exactly 20 to the right of the output: a gap of -80 would move
  // Echo by 100.
  scene_->FindBox(&echo)->MoveTo(scene_->FindBox(&organ)->Position().X + static_cast<float>(20 - gap),
                                 scene_->FindBox(&organ)->Position().Y);
  const TPoint port = At(organ.Out());
  ASSERT_EQ(At(echo.In()).X, port.X + 20) << "within reach of the mouse";
  Drag(port, {port.X + 1, port.Y});
  EXPECT_EQ(scene_->ActiveIO(), &organ.Out());
  EXPECT_TRUE(organ.Out().Connections.empty());
  Drag(port, At(echo.In()));
  EXPECT_TRUE(organ.Out().IsConnectedTo(&echo.In()));
  EXPECT_FALSE(scene_->ActiveIO()) << "otherwise the next module would be connected to it";
  // With both ports at one height, the middle of the wire lies at (10, 0) from the output. The
  // tested point (6, -13) is about 13.6 away from it and 14.3 from the port.
  const auto x = static_cast<float>(port.X + 6), y = static_cast<float>(port.Y - 13);
  EXPECT_EQ(scene_->HitTest(0, x, y).Part, WirePart) << "the middle of the wire is nearer than the port";
}

TEST_F(GraphScene, WireEndsWhereTheButtonIsReleased) {
  TestModule &organ = AddModule(u"Organ", 150, 100), &echo = AddModule(u"Echo", 350, 100);
  scene_->OnPress = On<&GraphScene::MovePointerAhead>(this);
  Drag(At(organ.Out()), At(echo.In()));
  EXPECT_TRUE(organ.Out().IsConnectedTo(&echo.In()));
  const TPoint wire = At(*organ.Out().Connections[0]);
  Drag(wire, {wire.X, wire.Y - 50});
  EXPECT_EQ(scene_->ScreenToClient(GetCursorPos()), wire) << "ready for the next drag";
  // No move is sent between press and release, so the drop position has to come from the release
  // itself.
  Press(At(echo.In()));
  Mouse(Form, MouseAction::Up, 300, 300);
  EXPECT_TRUE(organ.Out().Connections.empty()) << "a busy program may receive no movement in between";
}

TEST_F(GraphScene, NothingFollowsTheMouseAfterAllButtonsAreReleased) {
  const During calm(FancyAnimationsLevel, 0);
  TestModule &organ = AddModule(u"Organ", 150, 100), &echo = AddModule(u"Echo", 350, 100);
  ForSeeds(400, [&](unsigned seed) {
    // Earlier rounds may have removed the wire or moved the boxes and the view, so each seed
    // begins by restoring them.
    organ.Out().ConnectTo(&echo.In());
    scene_->FindBox(&organ)->SetPosition(150, 100);
    scene_->FindBox(&echo)->SetPosition(350, 100);
    scene_->SetZoom(1.5f, 1.5f);  // so that there is something to pan
    scene_->ScrollToXY(0, 0);
    std::minstd_rand random(seed);
    const auto below = [&](int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); };
    int held = 0;
    const auto pressOrRelease = [&](int button) {
      constexpr std::uint64_t keys[] = {0, 0, MouseFlag::Control, MouseFlag::Option, MouseFlag::Command};
      const TPoint places[] = {At(organ), At(echo.In()), {below(800) - 80, below(500) - 50}};
      const TPoint at = places[below(3)];
      // Bit n of held tells whether button n is down. Flipping it first lets the new value choose
      // the event: from 001, button 2 gives 101 and a press, button 0 gives 000 and a release.
      held ^= 1 << button;
      // Queued before the event, so that a menu it opens gets closed again and cannot hold up the
      // round.
      MainQueue::Queue([] { CloseActiveQuickMenu(); });
      Mouse(Form, held & 1 << button ? MouseAction::Down : MouseAction::Up, at.X, at.Y, button, keys[below(5)]);
    };
    for (int i = 0; i < 10; ++i) pressOrRelease(below(3));
    for (int button = 0; button < 3; ++button) {
      if (held & 1 << button) pressOrRelease(button);
    }
    Application->ProcessMessages();
    EXPECT_EQ(GetCaptureControl(), nullptr) << seed;
    EXPECT_EQ(CursorDragReturn(), nullptr) << seed;
    EXPECT_EQ(scene_->DragMode(), dmNone) << seed;
    const TPoint before = At(organ);
    Mouse(Form, MouseAction::Move, 300, 200);
    EXPECT_EQ(At(organ), before) << seed;
  });
}

/// While a plug-in loads, the user draws wires, sets levels, and goes on with something else.
TEST_F(GraphScene, LateDragsEndWhereTheButtonWasReleased) {
  TestModule &organ = AddModule(u"Organ", 150, 100), &echo = AddModule(u"Echo", 350, 100, 2);
  const TPoint now = scene_->ClientToScreen({600, 390});
  // Hands the scene old coordinates while the real pointer already rests elsewhere. Gestures have
  // to follow the coordinates of the events and leave the pointer alone.
  const auto dragLate = [&](TPoint from, TPoint to) {
    SetCursorPos(now.X, now.Y);
    scene_->MouseDown(mbLeft, 0, from.X, from.Y);
    scene_->MouseMove(ssLeft, to.X, to.Y);
    scene_->MouseUp(mbLeft, 0, to.X, to.Y);
    EXPECT_EQ(GetCursorPos(), now) << "the pointer does not jump";
  };
  dragLate(At(organ.Out()), At(echo.In(0)));
  dragLate(At(echo.In(0)), At(echo.In(1)));
  ASSERT_TRUE(organ.Out().IsConnectedTo(&echo.In(1)));
  const TModularConnection& wire = *organ.Out().Connections[0];
  dragLate(At(wire), {At(wire).X, At(wire).Y - 50});
  // A level rises by 1 for 200 pixels upwards, so 50 pixels give 1 + 50 / 200 = 1.25.
  EXPECT_FLOAT_EQ(wire.Gain, 1.25f);
}

TEST_F(GraphScene, WireReachesModulesAtTheEdgeOfTheView) {
  TestModule &organ = AddModule(u"Organ", 150, 100), &echo = AddModule(u"Echo", 600, 100);
  AddModule(u"Choir", 1200, 100);
  scene_->ScrollToXY(At(echo).X - scene_->ClientWidth() + 4, 0);
  const TPoint end = At(echo);
  ASSERT_EQ(end.X, scene_->ClientWidth() - 4);
  int opened = 0;
  MainQueue::Queue([&] {
    opened += IsQuickMenuActive();
    CloseActiveQuickMenu();
  });
  Press(At(organ.Out()));
  // Approaches the edge in steps of 4, from 12 before the target to the target itself. If Echo
  // were no longer under the release point afterwards, no menu would open.
  for (int left = 12; left >= 0; left -= 4) DragOn({end.X - left, end.Y});
  Mouse(Form, MouseAction::Up, end.X, end.Y);
  Settle();
  EXPECT_EQ(opened, 1);
}

TEST_F(GraphScene, DraggedWireCanBeDeleted) {
  TestModule& organ = AddModule(u"Organ", 150, 100);
  TestModule& echo = AddModule(u"Echo", 350, 100);
  organ.Out().ConnectTo(&echo.In());
  const TPoint end = At(echo.In());
  Press(end);
  DragOn({300, 300});
  EXPECT_EQ(scene_->DragMode(), dmWire);
  // The wire being dragged goes away together with Organ. The next move and the release must then
  // cope with a drag whose object is gone.
  graph_->Map.RemoveModule(&organ);
  DragOn({310, 300});
  Mouse(Form, MouseAction::Up, 310, 300);
  EXPECT_EQ(scene_->DragMode(), dmNone);
  Settle();
}

TEST_F(GraphScene, HintNamesTheModuleUnderTheMouse) {
  TestModule& organ = AddModule(u"Organ", 100, 150);
  const TPoint at = At(organ);
  Mouse(Form, MouseAction::Move, 300, 300);
  Application->DoMouseIdle();
  Mouse(Form, MouseAction::Move, at.X, at.Y);
  Application->DoMouseIdle();
  EXPECT_EQ(scene_->FindBox(&organ)->PaintBox()->Hint(), u"|^dOrgan") << "the box covers the scene";
  // The mouse rests, so the hint is refreshed by hand here. Removing the module below has to
  // refresh it without such a call.
  organ.SetCaption(u"Choir");
  scene_->UpdateHint();
  EXPECT_EQ(scene_->Hint(), u"|^dChoir");
  graph_->Map.RemoveModule(&organ);
  EXPECT_EQ(scene_->Hint(), u"|^dRight click: add a plug-in") << "the first step in an empty graph";
  AddModule(u"Echo", 100, 150);
  EXPECT_EQ(scene_->Hint(), u"|^d");
}

TEST_F(GraphScene, TheMouseSetsGainAndMute) {
  TestModule& organ = AddModule(u"Organ", 100, 150);
  TestModule& echo = AddModule(u"Echo", 400, 150);
  TModularConnection& wire = *organ.Out().ConnectTo(&echo.In());
  const TPoint at = At(wire);
  Drag(at, {at.X + 2, at.Y - 2});
  EXPECT_EQ(wire.Gain, 1) << "a click during which the mouse slipped";
  Press(at);
  DragOn({at.X, at.Y - 100});
  EXPECT_EQ(scene_->DragMode(), dmWireGain);
  EXPECT_FLOAT_EQ(wire.Gain, 1.5f);
  EXPECT_EQ(scene_->Hint(), u"150%");
  // The level is measured from the press, not from the previous move: 1 + 140 / 200 = 1.7.
  DragOn({at.X, at.Y - 140});
  Mouse(Form, MouseAction::Up, at.X, at.Y - 140);
  EXPECT_FLOAT_EQ(wire.Gain, 1.7f);
  Click(Form, at.X, at.Y, 0, MouseFlag::Option);
  EXPECT_EQ(wire.Gain, 1);
  wire.Gain = 0.5f;
  for (const std::uint64_t zooms : {MouseFlag::Option, MouseFlag::Command}) {
    Click(Form, at.X, at.Y, 2, zooms);
    EXPECT_EQ(wire.Gain, 0.5f) << zooms;
  }
  DragBy(2, at, {5, 0});
  EXPECT_EQ(wire.Gain, 0.5f) << "the view was moved";
  Click(Form, at.X, at.Y, 2);
  EXPECT_EQ(wire.Gain, 1);

  // Pressed 60 below the wire and released on it: the mute command needs both to happen on the
  // wire.
  DragBy(1, {at.X, at.Y + 60}, {0, -60});
  EXPECT_FALSE(wire.Muted) << "pressed somewhere else";
  Click(Form, at.X, at.Y, 1);
  EXPECT_TRUE(wire.Muted);
  EXPECT_EQ(scene_->Hint(), u"|^d(muted) Out > In");
  Click(Form, at.X, at.Y, 1);
  EXPECT_FALSE(wire.Muted);

  TModularIO &notes = AddPort(organ, false, PortType::Event), &keys = AddPort(echo, true, PortType::Event);
  organ.Out().DisconnectAll();
  const TModularConnection& eventWire = *notes.ConnectTo(&keys);
  Click(Form, At(eventWire).X, At(eventWire).Y, 1);
  EXPECT_FALSE(eventWire.Muted);
  Press(At(eventWire));
  EXPECT_EQ(scene_->DragMode(), dmRubberBand) << "wires for events have no commands";
  Mouse(Form, MouseAction::Up, 0, 0);
}

TEST_F(GraphScene, ShowsThePortThatTheMouseFinds) {
  TestModule& organ = AddModule(u"Organ", 150, 100);
  // Sits exactly on Organ, so two outputs share one point. The hit test and the painting have to
  // agree on the one with a wire, or the user would grab a port other than the one shown.
  AddModule(u"Echo", 150, 100);
  organ.Out().ConnectTo(&graph_->HostOut());
  const TPoint port = At(organ.Out());
  EXPECT_EQ(scene_->HitTest(0, static_cast<float>(port.X), static_cast<float>(port.Y)).Object, &organ.Out());
  EXPECT_EQ(PixelAt(port.X, port.Y), IOTypeColors(PortType::Audio).Base) << "it has a wire";
}

TEST_F(GraphScene, FindsEachOfTwoCrossingWires) {
  TestModule &organ = AddModule(u"Organ", 150, 100), &piano = AddModule(u"Piano", 150, 250);
  TestModule &echo = AddModule(u"Echo", 400, 100), &choir = AddModule(u"Choir", 400, 250);
  const TModularConnection& falling = *organ.Out().ConnectTo(&choir.In());
  const TModularConnection& rising = *piano.Out().ConnectTo(&echo.In());
  // The modules form a rectangle, so the two wires cross at their common middle. Probes 8 to
  // either side go up or down by as much: at -8 the falling wire is found 8 above the middle and
  // the rising one 8 below.
  const TPoint middle = At(falling);
  ASSERT_EQ(At(rising), middle);
  for (const int beside : {-8, 8}) {
    const auto x = static_cast<float>(middle.X + beside), y = static_cast<float>(middle.Y);
    const auto slope = static_cast<float>(beside);
    EXPECT_EQ(scene_->HitTest(0, x, y + slope).Object, &falling);
    EXPECT_EQ(scene_->HitTest(0, x, y - slope).Object, &rising);
  }
}

TEST_F(GraphScene, ModulesCanBeDraggedByTheirNames) {
  TestModule& organ = AddModule(u"Organ with a long name", 300, 100);
  TestModule &echo = AddModule(u"Echo", 150, 200), &choir = AddModule(u"Choir", 450, 200);
  TModularConnection& wire = *echo.Out().ConnectTo(&choir.In());
  TModuleVisualObject& box = *scene_->FindBox(&organ);
  const auto putNameOn = [&](TPoint at) {
    // The name is taken to be 8 above the bottom of the box. Moving the box by the difference
    // brings that point to the wanted place.
    const TPoint name{At(organ).X, box.ControlRect().Bottom - 8};
    box.MoveTo(box.Position().X + static_cast<float>(at.X - name.X),
               box.Position().Y + static_cast<float>(at.Y - name.Y));
  };
  putNameOn(At(wire));
  const TPoint before = At(organ), name = At(wire);
  Drag(name, {name.X + 20, name.Y + 30});
  EXPECT_EQ(At(organ), (TPoint{before.X + 20, before.Y + 30}));
  EXPECT_EQ(wire.Gain, 1) << "its arrow is behind the name";

  const TPoint dot = At(choir.In());
  putNameOn(dot);
  EXPECT_EQ(scene_->HitTest(0, static_cast<float>(dot.X + 4), static_cast<float>(dot.Y)).Object, &choir.In());
  EXPECT_EQ(scene_->HitTest(0, static_cast<float>(dot.X - 8), static_cast<float>(dot.Y)).Part, ItemPart);
  choir.In().DisconnectAll();
  // Released at the very point where the hit test above found the box. A wire being dragged
  // ignores boxes there and reaches the port.
  Drag(At(echo.Out()), {dot.X - 8, dot.Y});
  EXPECT_TRUE(echo.Out().IsConnectedTo(&choir.In())) << "a dragged wire finds only ports";
}

TEST_F(GraphScene, EscapeUndoesADrag) {
  TestModule &organ = AddModule(u"Organ", 150, 100), &echo = AddModule(u"Echo", 350, 100);
  TModularConnection& wire = *organ.Out().ConnectTo(&echo.In(), {.Gain = 0.5f});
  const TPoint module = At(echo);
  // One starting point for each kind of drag. They are computed before the first round and stay
  // valid only because Escape puts everything back.
  for (const auto& [from, mode] :
       {std::pair(At(echo.In()), int{dmWire}), std::pair(At(wire), int{dmWireGain}),
        std::pair(module, int{dmMoveItems}), std::pair(TPoint{250, 300}, int{dmRubberBand})}) {
    Press(from);
    DragOn({from.X - 20, from.Y - 40});
    DragOn({from.X - 30, from.Y - 70});
    EXPECT_EQ(scene_->DragMode(), mode);
    PressEscape();
    EXPECT_EQ(scene_->DragMode(), dmNone);
    // The button is still down after Escape, so further movement and the release must not revive
    // the drag.
    DragOn({from.X - 30, from.Y - 90});
    Mouse(Form, MouseAction::Up, from.X - 30, from.Y - 90);
    ASSERT_TRUE(organ.Out().IsConnectedTo(&echo.In())) << mode;
    EXPECT_EQ(wire.Gain, 0.5f);
    EXPECT_EQ(At(echo), module);
    EXPECT_TRUE(scene_->Selection().empty());
  }
}

TEST_F(GraphScene, DialogDuringADragKeepsTheCurrentState) {
  TestModule &organ = AddModule(u"Organ", 150, 100), &echo = AddModule(u"Echo", 350, 100);
  TModularConnection& wire = *organ.Out().ConnectTo(&echo.In());
  // Organ has to come last: its move is kept, and the points for the wire were computed before the
  // first round.
  for (const TPoint from : {At(wire), At(echo.In()), At(organ)}) {
    Press(from);
    DragOn({from.X - 20, from.Y - 40});
    DragOn({from.X, from.Y - 20});
    const TPoint module = At(organ);
    // Unlike Escape, Cancel ends the drag with what has been reached. The last move left the
    // pointer 20 above the press, so the first round sets the level to 1 + 20 / 200 = 1.1, and the
    // others must not touch it.
    MouseOwner::Cancel();
    EXPECT_EQ(scene_->DragMode(), dmNone);
    EXPECT_FLOAT_EQ(wire.Gain, 1.1f);
    EXPECT_EQ(At(organ), module);
    ASSERT_TRUE(organ.Out().IsConnectedTo(&echo.In()));
  }
}

TEST_F(GraphScene, OpensNoMenuWhileABoxIsDragged) {
  TestModule& organ = AddModule(u"Organ", 150, 100);
  const TPoint from = At(organ), to{from.X + 60, from.Y + 90};
  Press(from);
  DragOn(to);
  bool opened = false;
  MainQueue::Queue([&] {
    opened = ActiveQuickMenu;
    CloseActiveQuickMenu();
  });
  // The left button stays down throughout, as the flags tell, so the box is still being dragged
  // while the right one is pressed and released.
  Mouse(Form, MouseAction::Down, to.X, to.Y, 1, MouseFlag::Left | MouseFlag::Right);
  Mouse(Form, MouseAction::Up, to.X, to.Y, 1, MouseFlag::Left);
  Settle();
  EXPECT_FALSE(opened);
  Mouse(Form, MouseAction::Up, to.X, to.Y);
  EXPECT_EQ(scene_->DragMode(), dmNone);
}

TEST_F(GraphScene, DragsBoxes) {
  TestModule& organ = AddModule(u"Organ", 150, 100);
  AddModule(u"Echo", 250, 120).In().ConnectTo(&organ.Out());
  Settle();
  const TPointF before = scene_->FindBox(&organ)->ScenePosition();
  const TPoint at = At(organ);
  Press(at);
  // Each step is relative to the press. The box must therefore end 60 to the right and 30 down,
  // not at the sum of the steps, (180, 110).
  for (const TPoint step : {TPoint{30, 60}, TPoint{90, 20}, TPoint{60, 30}}) {
    DragOn({at.X + step.X, at.Y + step.Y});
    Settle();
    EXPECT_TRUE(ShowsNothingStale());
  }
  Mouse(Form, MouseAction::Up, at.X + 60, at.Y + 30);
  Settle();
  EXPECT_TRUE(ShowsNothingStale());
  const TPointF after = scene_->FindBox(&organ)->ScenePosition();
  EXPECT_EQ(after, (TPointF{before.X + 60, before.Y + 30}));
}

TEST_F(GraphScene, WireDroppedOnABoxOffersHiddenPorts) {
  TestModule& organ = AddModule(u"Organ", 150, 100);
  TestModule& echo = AddModule(u"Echo", 350, 100, 2);
  TModularIO& hidden = echo.In(1);
  hidden.SetName(u"Side chain");
  hidden.SetEnabled(false);
  echo.UpdateIOActive(&hidden);
  ASSERT_FALSE(scene_->FindPort(&hidden));
  int opened = 0;
  MainQueue::Queue([&] {
    Settle();
    // A failed assertion returns from this callback alone. The count goes up only after it, so the
    // check of opened at the end also proves that a menu was there.
    ASSERT_TRUE(ActiveQuickMenu);
    ++opened;
    TMenuItem* item = Find(*ActiveQuickMenu->Items(), u"Side chain");
    ASSERT_TRUE(item);
    item->Click();
    EXPECT_TRUE(item->Checked());
    EXPECT_TRUE(organ.Out().IsConnectedTo(&hidden));
    CloseActiveQuickMenu();
  });
  Drag(At(organ.Out()), At(echo));
  EXPECT_EQ(opened, 1);
  EXPECT_TRUE(scene_->FindPort(&hidden));
  Drag(At(organ.Out()), At(organ));
  EXPECT_FALSE(IsQuickMenuActive()) << "its own inputs would close a loop";
}

TEST_F(GraphScene, WireDroppedOnABoxStaysConnectedUntilAPortIsChosen) {
  TestModule& organ = AddModule(u"Organ", 150, 100);
  TestModule& echo = AddModule(u"Echo", 350, 100, 2);
  echo.In(1).SetName(u"Side chain");
  organ.Out().ConnectTo(&echo.In(0), {.Gain = 0.25f});
  // Picks up the end of the wire at the first input, drops it on the box of Echo and answers the
  // menu. A choice that matches no item just closes the menu.
  const auto pull = [&](StringView choice) {
    MainQueue::Queue([&, choice] {
      Settle();
      if (TMenuItem* item = Find(*ActiveQuickMenu->Items(), choice)) item->Click();
      CloseActiveQuickMenu();
    });
    Drag(At(echo.In(0)), At(echo));
  };
  for (const StringView nothing : {u"", u"In"}) {
    pull(nothing);
    ASSERT_EQ(organ.Out().Connections.size(), 1u) << ToUtf8(nothing);
    EXPECT_TRUE(organ.Out().IsConnectedTo(&echo.In(0)));
  }
  // A real choice moves the wire instead of adding a second one, and its level goes along.
  pull(u"Side chain");
  ASSERT_EQ(organ.Out().Connections.size(), 1u);
  EXPECT_TRUE(organ.Out().IsConnectedTo(&echo.In(1)));
  EXPECT_EQ(organ.Out().Connections[0]->Gain, 0.25f);
}

TEST_F(GraphScene, MenusOfModulesAndPorts) {
  TestModule& organ = AddModule(u"Organ", 150, 100);
  TestModule& echo = AddModule(u"Echo", 350, 100, 2);
  organ.Out().ConnectTo(&echo.In());
  const std::vector<String> host = UseMenu(At(*graph_->Map.FromNode));
  EXPECT_EQ(std::ranges::count(host, u"Delete"), 0);
  EXPECT_EQ(std::ranges::count(host, u"Rename..."), 0);
  EXPECT_EQ(std::ranges::count(host, u"Outputs"), 1);

  UseMenu(At(echo), {u"Inputs", u"Audio", u"Deactivate unused"});
  EXPECT_TRUE(echo.In(0).Enabled);
  EXPECT_FALSE(echo.In(1).Enabled);
  UseMenu(At(echo), {u"Inputs", u"Audio", u"Activate all"});
  EXPECT_TRUE(echo.In(1).Enabled);
  UseMenu(At(echo), {u"Disconnect"});
  EXPECT_TRUE(organ.Out().Connections.empty());

  const std::vector<String> port = UseMenu(At(organ.Out()), {u"In"});
  EXPECT_EQ(std::ranges::count(port, u"-Echo"), 1) << "a title for its ports";
  // Both the host and Echo may offer an input of this name, so either is accepted and the steps
  // below work with the one that was connected.
  EXPECT_TRUE(organ.Out().IsConnectedTo(&graph_->HostOut()) || organ.Out().IsConnectedTo(&echo.In()));
  TModularConnection& wire = *organ.Out().Connections[0];
  TModularInput& end = *wire.Input;
  wire.Gain = 0.25f;
  // The first click on the checked item disconnects, the second connects again while the menu is
  // still open. The level of 0.25 has to survive although the wire was gone in between.
  MainQueue::Queue([&] {
    TMenuItem& items = *ActiveQuickMenu->Items();
    for (int i = 0; i < items.Count(); ++i) {
      if (!items[i]->Checked()) continue;
      items[i]->Click();
      EXPECT_FALSE(organ.Out().IsConnectedTo(&end));
      items[i]->Click();
    }
    CloseActiveQuickMenu();
  });
  Click(Form, At(organ.Out()).X, At(organ.Out()).Y, 1);
  ASSERT_TRUE(organ.Out().IsConnectedTo(&end));
  EXPECT_EQ(organ.Out().FindConnection(&end)->Gain, 0.25f) << "a menu that stays open restores the level";
  UseMenu(At(organ.Out()), {u"Disconnect all"});
  EXPECT_TRUE(organ.Out().Connections.empty());
  UseMenu(At(organ.Out()), {u"Deactivate"});
  EXPECT_FALSE(scene_->FindPort(&organ.Out()));
}

TEST_F(GraphScene, FindsPortsForDroppedFiles) {
  TestModule& organ = AddModule(u"Organ", 150, 100);
  TestModule& echo = AddModule(u"Echo", 350, 100);
  TModularConnection& wire = *organ.Out().ConnectTo(&echo.In());
  // The drop point goes in through place, which comes back adjusted: 75 to the right of an output,
  // or 75 to the left of an input.
  const auto find = [&](TPoint at, TPoint& place) {
    place = at;
    return scene_->FindDropIO(place, voAudio | voEvents, true, true);
  };
  TPoint place;
  EXPECT_EQ(find(At(echo.Out()), place).Port, &echo.Out());
  EXPECT_EQ(place, (TPoint{At(echo.Out()).X + 75, At(echo.Out()).Y}));
  const auto target = find(At(wire), place);
  EXPECT_EQ(target.Port, &organ.Out());
  EXPECT_EQ(target.SecondPort, &echo.In());
  EXPECT_FALSE(find(At(echo), place).Port) << "no port is the main one";
  echo.In().IsMain = true;
  EXPECT_EQ(find(At(echo), place).Port, &echo.In());
  EXPECT_EQ(place.X, At(echo.In()).X - 75);
  EXPECT_FALSE(find({350, 350}, place).Port);
}

/// A scene with plug-ins whose editors open in windows.
class PluginScene : public GraphScene {
 protected:
  void SetUp() override {
    GraphScene::SetUp();
    CreatePluginWindow = []() -> std::unique_ptr<TPluginWindow> { return std::make_unique<FakeWindow>(); };
    scene_->OnOpenModule = On<&PluginScene::Open>(this);
    scene_->OnCloseModuleEditor = On<&PluginScene::Close>(this);
    scene_->OnDeleteModule = On<&PluginScene::Delete>(this);
    first_ = AddPlugin(150);
    second_ = AddPlugin(350);
  }
  void TearDown() override {
    // The graph has to go first: members of this class are destroyed before those of the base, so
    // owner_ would otherwise vanish while the graph still holds its plug-ins.
    graph_.reset();
    CreatePluginWindow = nullptr;
    GraphScene::TearDown();
  }
  TModularPlugin* AddPlugin(float x) {
    TModularPlugin* plugin = AddHostedModule(graph_->Map, owner_, {.Info = TestPluginRecord("Gain")});
    scene_->FindBox(plugin)->SetPosition(x, 150);
    return plugin;
  }
  void DoubleClick(const TModularModule& module, std::uint64_t flags = 0) {
    Click(Form, At(module).X, At(module).Y, 0, flags, 2);
  }

 public:
  void Open(TModularPlugin& module) { module.ShowEditor(EditorMode::Show); }
  // With keepWindow the window is merely hidden; without it the editor itself is told to hide.
  void Close(TModularPlugin& module, bool keepWindow) {
    if (keepWindow) {
      module.FormCallback().HideWindow();
    } else {
      module.ShowEditor(EditorMode::Hide);
    }
  }
  void Delete(TModularModule& module) { graph_->Map.RemoveModule(&module); }

 protected:
  ModuleOwner owner_;
  TModularPlugin *first_ = nullptr, *second_ = nullptr;
};

TEST_F(PluginScene, DoubleClickShowsOneEditor) {
  DoubleClick(*first_);
  EXPECT_TRUE(first_->FormCallback().IsOpen());
  // A plain double click replaces the open editor, one with Option adds a second. The single
  // Option click at the end closes just the editor of its own module.
  DoubleClick(*second_);
  EXPECT_TRUE(second_->FormCallback().IsOpen());
  EXPECT_FALSE(first_->FormCallback().IsOpen());
  DoubleClick(*first_, MouseFlag::Option);
  EXPECT_TRUE(first_->FormCallback().IsOpen() && second_->FormCallback().IsOpen());
  Click(Form, At(*first_).X, At(*first_).Y, 0, MouseFlag::Option);
  EXPECT_FALSE(first_->FormCallback().IsOpen());
  EXPECT_TRUE(second_->FormCallback().IsOpen());
}

TEST_F(PluginScene, MenusShowParametersAndDelete) {
  const TModularPlugin& plugin = *first_;
  const std::size_t ports = plugin.ActiveInputs.size();
  // Brings the list searched in the next line up to date. The result is used without a check, so
  // the plug-in must offer at least one parameter.
  first_->RefreshPotentialIOs();
  const String param = std::ranges::find(first_->PotentialInputs, PortType::Param, &TModularPotentialIO::IOType)->Name;
  UseMenu(At(plugin), {u"Inputs", u"Parameters", param});
  EXPECT_EQ(plugin.ActiveInputs.size(), ports + 1);
  UseMenu(At(plugin), {u"Inputs", u"Parameters", param});
  EXPECT_EQ(plugin.ActiveInputs.size(), ports);
  // Gives the submenu an entry for parameter 0 at its top, besides the one in the list. Clicking
  // the upper item must also check the lower one, as both stand for the same input.
  first_->LastTweakedParam = 0;
  MainQueue::Queue([&] {
    TMenuItem& params = *Find(*Find(*ActiveQuickMenu->Items(), u"Inputs"), u"Parameters");
    params[0]->Click();
    EXPECT_TRUE(Find(params, param)->Checked()) << "the same parameter in the list";
    CloseActiveQuickMenu();
  });
  Click(Form, At(plugin).X, At(plugin).Y, 1);
  EXPECT_EQ(plugin.ActiveInputs.size(), ports + 1);
  UseMenu(At(plugin), {u"Allow threaded processing"});
  EXPECT_FALSE(plugin.Threaded());
  UseMenu(At(plugin), {u"Delete"});
  // Only second_ is left. Neither plugin nor first_ may be used from here on, as both refer to the
  // deleted module.
  EXPECT_EQ(graph_->Map.Modules().size(), 1u);
}
