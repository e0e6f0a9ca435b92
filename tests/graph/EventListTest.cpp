/*
 * Checks how events wait in a list, travel between connected modules and drive the activity
 * meters. The graph tests give modules a Work function that writes events or samples, then process
 * blocks and look at what arrived at the other end.
 */
#include <gtest/gtest.h>

#include "support/GraphModules.h"

using namespace meshlo;

TEST(EventList, ShowsOutputEventsAfterSwap) {
  TModularEventList list;
  list.AddParamValue(1000, 0x10000003, 1, 0.5f);
  ASSERT_EQ(list.Events().size(), 1u) << "single-buffered";
  // Swapping has no effect on a list with a single buffer, so callers need not know the mode.
  list.Swap();
  EXPECT_EQ(list.Events().size(), 1u);
  list.Clear();

  list.SetDoubleBuffered(true);
  for (std::uint8_t key = 0; key < 9; ++key) list.AddMIDIMessage(2, 0x90, key, 100);
  EXPECT_TRUE(list.Events().empty());
  // Shows the events written since the last swap, in their order. The next swap finds nothing new
  // and must not bring the old ones back.
  list.Swap();
  ASSERT_EQ(list.Events().size(), 9u);
  for (std::uint8_t key = 0; key < 9; ++key) EXPECT_EQ(list.Events()[key].Midi.Data1, key);
  list.Swap();
  EXPECT_TRUE(list.Events().empty());
}

TEST(EventList, SharesFieldsBetweenVoiceEvents) {
  TModularEventList list;
  // The three calls take different arguments, yet tag, channel and key must arrive in the same
  // fields, so a reader can match them without knowing the kind of event.
  list.AddNoteOn(1, -60, 100, 3, 0xABCDEF, 5, 1, 60.5f, 61);
  list.AddNoteOff(1, -60, 64, 3, 1, 60.5f);
  list.AddNoteKill(1, -60, 3, 60.5f);
  const auto& events = list.Events();
  ASSERT_EQ(events.size(), 3u);
  EXPECT_EQ(events[0].Voice.Source, 0xABCDEFu);
  EXPECT_EQ(events[1].Voice.Velocity, 64);
  for (const TModularEvent& event : events) {
    EXPECT_EQ(event.Voice.VoiceTag, -60);
    EXPECT_EQ(event.Voice.Channel, 3);
    EXPECT_EQ(event.Voice.Key, 60.5f);
  }
}

TEST(EventList, ReachesConnectedModulesInTheSameBlock) {
  TestGraph graph;
  TestModule& source = graph.Add(u"Source", 0, 0);
  TestModule& target = graph.Add(u"Target", 0, 0);
  source.AddIO(CreateModularEventIO(&source, u"Out", false));
  target.AddIO(CreateModularEventIO(&target, u"In", true));
  TModularConnection* connection = source.Out().ConnectTo(&target.In());
  source.Work = [](TestModule& module, std::uint32_t) { module.Out().Events.AddMIDIMessage(0, 0x90, 60, 1); };
  std::size_t received = 0;
  target.Work = [&](TestModule& module, std::uint32_t) { received = module.In().Events.Events().size(); };

  // Several blocks show that events do not pile up: each block delivers one, and the output is
  // empty afterwards.
  for (int block = 0; block < 3; ++block) {
    graph.Map.Process(64);
    EXPECT_EQ(received, 1u);
    EXPECT_TRUE(source.Out().Events.Events().empty());
  }
  // The target still runs and overwrites the count, so the 0 below is measured and not left over.
  connection->Muted = true;
  graph.Map.Process(64);
  EXPECT_EQ(received, 0u);
}

TEST(Meters, FallInAQuarterSecond) {
  TestGraph graph(441);
  TestModule& module = graph.Add(u"Module", 0, 0);
  module.AddIO(CreateModularEventIO(&module, u"Out", false));
  int block = 0;
  module.Work = [&](TestModule& self, std::uint32_t) {
    if (block == 1) self.Out().Events.AddMIDIMessage(0, 0x90, 60, 1);
  };
  // Counts up before processing, so the event is sent in block 1 only. The meter then loses 0.04
  // per block: 1 - 5 * 0.04 = 0.8. 25 blocks of 441 frames are a quarter second at 44100 Hz, and
  // after that it must rest at exactly 0.
  const auto after = [&](int last) {
    while (block < last) ++block, graph.Map.Process(441);
    return float(module.Out().Activity);
  };
  EXPECT_NEAR(after(1), 0.96, 1e-5);
  EXPECT_NEAR(after(5), 0.8, 1e-5);
  EXPECT_EQ(after(26), 0);
}

TEST(Meters, FollowPeaksAndOutputGain) {
  TestGraph graph;
  TestModule& module = graph.Add(u"Module", 0, 1);
  module.Work = [](TestModule& self, std::uint32_t frames) {
    std::fill_n(self.Out().Buffer(), 2 * frames, 0.0f);
    // Samples are interleaved, so 6 and 7 are left and right of the fourth frame. The negative
    // peak counts by its size.
    self.Out().Buffer()[6] = -1;
    self.Out().Buffer()[7] = 0.25f;
    self.Out().FramesWritten = frames;
  };
  module.Out().ConnectTo(&graph.HostOut());
  module.OutputGain = 0.5f;
  graph.Map.Process(32);
  EXPECT_EQ(module.PeakLeft, 0.5f);
  EXPECT_EQ(module.PeakRight, 0.125f);
  EXPECT_EQ(module.Out().Activity, 0.875f);
  // The gain is applied to the signal that is passed on, not just to the meters.
  EXPECT_EQ(graph.HostOut().Buffer()[6], -0.5f);
}
