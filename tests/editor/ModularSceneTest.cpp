/*
 * Checks how the scene shows and edits a module graph: boxes that follow modules and ports, free
 * places for new modules, automatic arrangement, scrolling, and editing while another thread
 * processes audio. The tests change the graph or the scene and then compare positions, mostly
 * through `At`, which gives a point in the view for a module, port or wire. Such points depend on
 * scroll position and zoom, so tests that compare them before and after a change keep the view as
 * it is or change it on purpose. The last test covers the calculation of port rows and columns
 * without a scene.
 */
#include "support/AudioThread.h"
#include "support/GraphSceneFixture.h"

using namespace meshlo;
using namespace meshlo::testing;

TEST_F(GraphScene, FollowsTheGraph) {
  EXPECT_EQ(scene_->Items().size(), 2u) << "the host's nodes";
  EXPECT_LE(scene_->HMax(), scene_->ClientWidth()) << "both are in view";
  EXPECT_GT(At(*graph_->Map.ToNode).X, 500);
  TestModule& organ = AddModule(u"Organ", 200, 100);
  TModuleVisualObject* box = scene_->FindBox(&organ);
  ASSERT_TRUE(box);
  EXPECT_EQ(box->Ports().size(), 2u);
  // The scene refers to the port as hovered and as active when it is deleted. Both references must
  // be cleared, or they would point to a deleted object.
  scene_->SetHover({PortPart, &organ.Out()});
  scene_->SetActiveIO(&organ.Out());
  organ.DeleteIO(&organ.Out());
  EXPECT_EQ(box->Ports().size(), 1u);
  EXPECT_FALSE(scene_->Hover());
  EXPECT_FALSE(scene_->ActiveIO());
  graph_->Map.RemoveModule(&organ);
  EXPECT_EQ(scene_->Items().size(), 2u);
  AddModule(u"Organ", 200, 100);
  // Here the graph goes before the scene that shows it. The scene must drop its boxes, and the
  // work that `Settle` runs afterwards must not touch the deleted map.
  graph_.reset();
  EXPECT_TRUE(scene_->Items().empty());
  Settle();
}

TEST_F(GraphScene, ScrollsToEachOfManyPorts) {
  TestModule& mixer = AddModule(u"Mixer", 0, 0, 250);
  // Without this spread, all ports might be in view anyway and scrolling would prove nothing.
  ASSERT_GT(At(mixer.In(249)).Y - At(mixer.In(0)).Y, scene_->ClientHeight() / 2);
  scene_->ScrollToXY(0, 0);
  EXPECT_GE(At(mixer.In(0)).Y, scene_->PortSize() / 2);
  // The scene has to limit this to its last scroll position, where even the lowest port is in
  // view.
  scene_->ScrollToXY(0, MaxInt);
  for (const auto& port : mixer.AllInputs) EXPECT_LT(At(*port).Y, scene_->ClientHeight());
}

TEST_F(GraphScene, LongNamesDoNotMoveModules) {
  TestModule &organ = AddModule(u"Organ", 100, 100), &echo = AddModule(u"Echo", 0, 200);
  const TPoint before[] = {At(organ), At(echo)};
  // The boxes grow with their captions, but the points that `At` gives must stay. The box of
  // `echo` is at the left edge, so it has to extend inward for its name to be readable.
  for (TestModule* module : {&organ, &echo}) module->SetCaption(String(40, u'M'));
  scene_->UpdateHint();
  EXPECT_EQ(At(organ), before[0]);
  EXPECT_EQ(At(echo), before[1]);
  EXPECT_GT(scene_->FindBox(&echo)->ControlRect().Width(), 200) << "the whole name is visible, even at the left edge";
}

TEST_F(GraphScene, MarksPluginsInDebugMode) {
  struct DebugModule : TestModule {
    using TestModule::TestModule;
    bool IsDebugMode() const override { return true; }
  };
  const auto width = [this](TModularModule* module) { return scene_->FindBox(module)->ControlRect().Width(); };
  // The normal module has the mark typed into its name, while the other one is named only Organ
  // and reports debug mode. Equal widths mean that the scene adds the same text to the name
  // itself.
  TestModule& normal = AddModule(u"Organ !DEBUG!", 200, 100);
  EXPECT_EQ(width(graph_->Map.AddModule(std::make_unique<DebugModule>(&graph_->Map, u"Organ"))), width(&normal));
}

TEST_F(GraphScene, NewModulesDoNotOverlap) {
  std::vector<TPoint> places;
  for (int i = 0; i < 8; ++i) {
    const TPoint at = At(graph_->Add());
    for (const TPoint& other : places) {
      // A distance of more than 60 along one axis is enough, so modules may share a row or a
      // column.
      EXPECT_TRUE(std::abs(at.X - other.X) > 60 || std::abs(at.Y - other.Y) > 60) << i;
    }
    places.push_back(at);
    EXPECT_LT(at.X, 640);
    EXPECT_LT(at.Y, 400);
  }
}

TEST_F(GraphScene, PlacesModulesInFreeSpace) {
  std::vector<TRect> taken;
  // The module is added and placed under one update lock, so its place is chosen before the scene
  // catches up. Positions are compared after the lock is released.
  const auto place = [&](TScenePoint at) {
    scene_->ChangeUpdateLock(true);  // as the main plug-in object does
    TestModule& module = graph_->Add(u"A rather long name");
    scene_->PlaceModule(module, at);
    scene_->ChangeUpdateLock(false);
    for (const auto& item : scene_->Items()) {
      if (item.get() == scene_->FindBox(&module)) continue;
      EXPECT_TRUE(Intersection(item->ControlRect(), scene_->FindBox(&module)->ControlRect()).Empty());
    }
    return At(module);
  };
  for (int i = 0; i < 4; ++i) place(AutomaticPlace);
  const TPoint wish{100, 300};
  // A free place is used exactly as wished. The next module asks for the same point, which is now
  // taken, and must land nearby.
  EXPECT_EQ(place(scene_->PlaceAt(wish)), wish);
  const TPoint beside = place(scene_->PlaceAt(wish));
  EXPECT_LT(std::hypot(beside.X - wish.X, beside.Y - wish.Y), 150) << "as near as possible";
}

TEST_F(GraphScene, NewModulesHideNeitherNamesNorArrows) {
  TestModule &organ = AddModule(u"Organ", 200, 150, 0), &hall = AddModule(u"Hall", 440, 250);
  TModularConnection& wire = *organ.Out().ConnectTo(&hall.In());  // its arrow is in the middle of the view
  for (int i = 0; i < 8; ++i) {
    scene_->ChangeUpdateLock(true);  // as the main plug-in object does
    // Narrow and wide names alternate, starting with the narrow one, so the search for a place has
    // to consider the real width of the box.
    TestModule& module = graph_->Add(i % 2 ? u"Multiband Compressor Stereo" : u"EQ");
    scene_->PlaceModule(module);
    scene_->ChangeUpdateLock(false);
    for (const auto& item : scene_->Items()) {
      for (const auto& other : scene_->Items()) {
        EXPECT_TRUE(item == other || Intersection(item->ControlRect(), other->ControlRect()).Empty()) << i;
      }
    }
    const TPoint arrow = At(wire);
    // The hit test returns the topmost object, so finding the wire at its arrow shows that no box
    // covers it.
    EXPECT_EQ(scene_->HitTest(0, static_cast<float>(arrow.X), static_cast<float>(arrow.Y)).Object, &wire) << i;
  }
}

TEST_F(GraphScene, InsertedModulesAreBetweenTheirNeighbors) {
  TestModule &organ = AddModule(u"Organ", 250, 150, 0), &hall = AddModule(u"Hall", 350, 150);
  organ.Out().ConnectTo(&hall.In());
  const int middle = (At(organ.Out()).X + At(hall.In()).X) / 2;
  // The point beside a port must be the same from either end of the wire: halfway between the two
  // ports. The second module finds the first one already near that point, so it has to avoid three
  // boxes.
  for (const TModularIO* port : {static_cast<TModularIO*>(&organ.Out()), static_cast<TModularIO*>(&hall.In())}) {
    const TPoint beside = scene_->PointBeside(*port);
    EXPECT_NEAR(beside.X, middle, 1);
    TestModule& echo = graph_->Add(u"Multiband Compressor Stereo");  // wider than the gap
    scene_->PlaceModule(echo, scene_->PlaceAt(beside));
    EXPECT_NEAR(At(echo).X, middle, 2);
    // The box does not fit between its neighbors, so it keeps the horizontal middle and moves up
    // or down instead.
    EXPECT_GT(std::abs(At(echo).Y - At(hall).Y), 40);
  }
}

TEST_F(GraphScene, WiresOfInsertedInstrumentsRunForward) {
  TModularInput& output = graph_->HostOut();
  for (int i = 0; i < 6; ++i) {
    // Six instruments ask for a place beside the same port. The later ones have to make way for
    // those before them, but must not pass to the right of the port, where their wires would run
    // backward.
    const TScenePoint beside = scene_->PlaceAt(scene_->PointBeside(output));
    TestModule& organ = graph_->Add(u"Organ", 0);
    organ.Out().ConnectTo(&output);
    scene_->PlaceModule(organ, beside);
    EXPECT_LT(At(organ.Out()).X, At(output).X) << i;
  }
}

TEST_F(GraphScene, ArrangesModulesAlongTheSignal) {
  // Both modules start at the same point, and the second in the signal path is added first, so the
  // expected order can come only from the wires.
  TestModule& echo = AddModule(u"Echo", 100, 100);
  TestModule& organ = AddModule(u"Organ", 100, 100, 0);
  organ.Out().ConnectTo(&echo.In());
  echo.Out().ConnectTo(&graph_->HostOut());
  scene_->AutoArrange();
  const TPoint first = At(organ), second = At(echo), last = At(*graph_->Map.ToNode);
  EXPECT_GT(second.X - first.X, 100);
  EXPECT_GT(last.X - second.X, 100);
  EXPECT_NEAR(first.Y, last.Y, 60);
  EXPECT_LT(At(*graph_->Map.FromNode).X, second.X) << "at the left, though it has no wire";
  // Arranging again must change nothing, or modules would wander with each use of the command.
  scene_->AutoArrange();
  EXPECT_EQ(At(organ), first);
  EXPECT_EQ(At(echo), second);
}

TEST_F(GraphScene, AlignsModulesWhoseNamesWereMovedInward) {
  // At the left edge, the long name is shifted inward to stay visible. The arrangement must align
  // the modules themselves, not the shifted boxes.
  TestModule &organ = AddModule(u"Organ", 0, 100, 0), &sampler = AddModule(u"Multiband Drum Sampler", 0, 200, 0);
  for (TestModule* module : {&organ, &sampler}) module->Out().ConnectTo(&graph_->HostOut());
  scene_->AutoArrange();
  EXPECT_EQ(At(organ).X, At(sampler).X);
}

TEST_F(GraphScene, PortsKeepTheirPlaceBesideTheBox) {
  TestModule& mixer = AddModule(u"Mixer", 100, 200, 2);
  TModuleVisualObject& box = *scene_->FindBox(&mixer);
  // At half the height, a position of 201 falls on 100.5 and one of 202 on 101. Box and port must
  // be rounded alike, or the port would jump by a pixel against the box.
  scene_->SetZoom(1, 0.5f);  // every other position is between two pixels
  const auto place = [&] { return At(mixer.In()).Y - box.ItemRect().Top; };
  const int before = place();
  for (const float y : {201, 202, 203}) {
    box.SetPosition(100, y);
    EXPECT_EQ(place(), before) << y;
  }
}

TEST_F(GraphScene, ArrangedModulesAreInView) {
  for (int i = 0; i < 3; ++i) AddModule(u"Organ", 150, 100).Out().ConnectTo(&graph_->HostOut());
  scene_->SetZoom(1, 9);  // as after zooming to a single line
  scene_->AutoArrange();
  for (const auto& module : graph_->Map.Modules()) EXPECT_LT(At(*module).Y, scene_->ClientHeight());
  // The zoom is neither left at 9 nor reset to 1: a few rows are spread over the height of the
  // view.
  EXPECT_GT(scene_->ZoomY(), 1);
  // A chain that is longer than the view is wide.
  TestModule* last = &AddModule(u"Organ", 150, 100);
  for (int i = 0; i < 3; ++i) {
    TestModule& next = AddModule(u"Echo", 150, 100);
    last->Out().ConnectTo(&next.In());
    last = &next;
  }
  scene_->AutoArrange();
  for (const auto& item : scene_->Items()) {
    EXPECT_LE(item->ControlRect().Right, scene_->ClientWidth());
    for (const auto& other : scene_->Items()) {
      EXPECT_TRUE(item == other || Intersection(item->ControlRect(), other->ControlRect()).Empty());
    }
  }
  // The 15 heights from 300 to 398 lead to different roundings, none of which may leave a pixel to
  // scroll.
  for (int height = 300; height < 400; height += 7) {
    scene_->SetBounds(0, 0, 640, height);
    scene_->ZoomToContent(false);
    EXPECT_LE(scene_->VMax(), height) << "nothing is left to scroll to";
  }
}

TEST_F(GraphScene, LongChainsStayLegibleAndScroll) {
  TModularModule* last = graph_->Map.FromNode.get();
  for (int i = 0; i < 24; ++i) {
    TestModule& next = AddModule(u"Dynamic Equaliser", 100, 100);
    last->ActiveOutputs[0]->ConnectTo(&next.In());
    last = &next;
  }
  scene_->AutoArrange();
  // The chain of four modules in the test above is squeezed into the view. This one is too long
  // for that without boxes covering each other, so the scene must become wider than the view.
  EXPECT_GT(scene_->HMax(), 4 * scene_->ClientWidth());
  for (const auto& item : scene_->Items()) {
    for (const auto& other : scene_->Items()) {
      EXPECT_TRUE(item == other || Intersection(item->ControlRect(), other->ControlRect()).Empty());
    }
  }
}

TEST_F(GraphScene, PlacesNewModulesInView) {
  // The distant module makes the scene large enough to scroll, so a new module must be placed
  // relative to the visible part. The view is 640 by 400, hence the expected middle at 320, 200.
  AddModule(u"Far", 3000, 2000);
  scene_->ScrollToXY(1000, 500);
  TestModule& organ = graph_->Add(u"Organ");
  EXPECT_NEAR(At(organ).X, 320, 1);
  EXPECT_NEAR(At(organ).Y, 200, 1);
  // A pending place replaces the automatic one for a single call of `PlaceModule`.
  scene_->SetPendingPlacement(scene_->PlaceAt({100, 70}));
  scene_->PlaceModule(organ, AutomaticPlace, true);
  const TPoint there = At(organ);
  EXPECT_EQ(there, (TPoint{100, 70}));
  scene_->PlaceModule(organ, AutomaticPlace, true);
  EXPECT_NE(At(organ), there) << "the place was used up by the first module";
}

TEST_F(GraphScene, CanBeEditedWhileBlocksAreProcessed) {
  TestModule& organ = AddModule(u"Organ", 150, 100, 0);
  // This runs on the audio thread. The buffer holds two channels, hence twice as many samples as
  // frames.
  organ.Work = [](TestModule& module, std::uint32_t frames) {
    std::fill_n(module.Out().Buffer(), 2 * frames, 0.5f);
    module.Out().FramesWritten = frames;
  };
  std::atomic<float> heard = 0;
  // The callback uses `heard` and the graph. The thread is declared after `heard` and so is
  // destroyed before it.
  AudioThread audio([&] { heard = graph_->Process(std::vector<float>(32)).back(); });
  scene_->SetViewActive(true);
  scene_->SetViewOptions(voAudio | voActivity | voLatency | voPerformance, false);
  graph_->Map.SetMeasuring(true);
  const auto tick = [&] {
    for (int i = 0; i < 16; ++i) scene_->UpdateHint();
    Settle();
  };
  Drag(At(organ.Out()), At(graph_->HostOut()));
  audio.Await(2);
  EXPECT_EQ(heard, 0.5f);
  tick();
  EXPECT_GT(scene_->FindPort(&organ.Out())->Phase, 0);

  const TPoint wire = At(*organ.Out().Connections.at(0));
  // Dragging a wire upward raises its gain. The 0.75 expected below is the module's 0.5 times a
  // gain of 1.5.
  Drag(wire, {wire.X, wire.Y - 100});
  audio.Await(20);  // gains change gradually
  EXPECT_NEAR(heard, 0.75f, 1e-4f);
  Click(Form, wire.X, wire.Y, 1);
  audio.Await(20);
  EXPECT_EQ(heard, 0);
  const TRect before = scene_->FindBox(&organ)->ControlRect();
  organ.SetOwnLatency(100);
  // The new latency is set while blocks are being processed and takes effect with this call. The
  // box then needs another line of text and grows.
  graph_->Map.ApplyChanges();
  tick();
  EXPECT_GT(scene_->FindBox(&organ)->ControlRect().Height(), before.Height()) << "the latency is shown";
  // The audio thread is still running when the module is deleted.
  graph_->Map.RemoveModule(&organ);
}

// The grid needs room for all ports, but may have spare places: 8 by 2 holds 16 for 9 ports, and
// 24 by 4 holds 96 for 81. More ports do not always mean more columns, as 30 ports take 4 columns
// of 8, and 33 take 3 columns of 11.
TEST(PortGrid, ArrangesManyPortsInColumns) {
  const auto grid = [](int ports) {
    const TPortGrid found = ComputePortGrid(ports);
    return std::pair(found.Rows, found.Columns);
  };
  EXPECT_EQ(grid(3), std::pair(3, 1));
  EXPECT_EQ(grid(6), std::pair(6, 1));
  EXPECT_EQ(grid(9), std::pair(8, 2));
  EXPECT_EQ(grid(30), std::pair(8, 4));
  EXPECT_EQ(grid(33), std::pair(11, 3));
  EXPECT_EQ(grid(81), std::pair(24, 4));
}
