/*
 * Checks which ports may be connected, how loops are found, and how a module orders, hides and
 * restores its ports. The tests build small graphs and compare both ends of each change, since a
 * connection is known to its two ports and to the map. Port order is written as a string of
 * one-letter names.
 */
#include <gmock/gmock.h>

#include "support/GraphModules.h"

using namespace meshlo;
using testing::ElementsAre;

namespace {

// Takes lists of owning or plain pointers, so the same check serves AllInputs and ActiveInputs.
std::u16string Names(const auto& ports) {
  std::u16string names;
  for (const auto& port : ports) names += port->Name;
  return names;
}

void AddInput(TModularModule& module, StringView name, PortType type, std::int32_t position = -1) {
  module.AddIO(std::make_unique<TModularInput>(&module, name, type, 2), position);
}

}  // namespace

TEST(ModularIO, ConnectsOnlyCompatiblePorts) {
  TestGraph graph;
  TestModule& a = graph.Add(u"A", 2, 2);
  TestModule& b = graph.Add(u"B");
  TestModule& c = graph.Add(u"C");
  auto event = CreateModularEventIO(&b, u"Event", true);

  EXPECT_EQ(a.Out().ConnectTo(nullptr), nullptr);
  EXPECT_EQ(a.Out().ConnectTo(&a.In()), nullptr) << "same module";
  EXPECT_EQ(a.In().ConnectTo(&b.In()), nullptr) << "two inputs";
  EXPECT_EQ(a.Out().ConnectTo(event.get()), nullptr) << "different types";
  b.In().SetEnabled(false);
  EXPECT_EQ(a.Out().ConnectTo(&b.In()), nullptr) << "disabled";
  b.In().SetEnabled(true);

  // Started from the input, and still the connection has its ends the right way round.
  TModularConnection* connection = b.In().ConnectTo(&a.Out());
  ASSERT_NE(connection, nullptr);
  EXPECT_EQ(connection->Input, &b.In());
  EXPECT_EQ(connection->OtherEnd(&b.In()), &a.Out());
  EXPECT_EQ(connection->OtherEnd(&c.In()), nullptr);
  EXPECT_EQ(a.Out().ConnectTo(&b.In()), nullptr) << "second connection";

  EXPECT_NE(b.Out().ConnectTo(&c.In()), nullptr);
  // A feeds B and B feeds C, so this would close a circle. The direct edge from A to C below only
  // adds a second path in the same direction.
  EXPECT_EQ(c.Out().ConnectTo(&a.In()), nullptr) << "loop";
  EXPECT_NE(a.Out(1).ConnectTo(&c.In()), nullptr) << "a shortcut is no loop";

  a.Out().Disconnect(&b.In());
  EXPECT_FALSE(a.Out().IsConnectedTo(&b.In()));
  EXPECT_TRUE(b.In().Connections.empty());
  // What remains is B to C and A to C.
  EXPECT_EQ(graph.Map.Connections().size(), 2u);
}

TEST(ModularIO, DisablingDisconnects) {
  TestGraph graph;
  TestModule& source = graph.Add();
  for (int i = 0; i < 3; ++i) source.Out().ConnectTo(&graph.Add().In());
  ASSERT_EQ(source.Out().Connections.size(), 3u);
  source.Out().SetEnabled(false);
  EXPECT_TRUE(source.Out().Connections.empty());
  EXPECT_TRUE(graph.Map.Connections().empty());
  // The connections must be gone at the other ends as well, or the targets would keep pointers to
  // deleted ones.
  for (const auto& module : graph.Map.Modules()) EXPECT_FALSE(module->HasConnections());
}

TEST(ModularIO, ListsConnectablePorts) {
  TestGraph graph;
  TestModule& a = graph.Add(u"A");
  TestModule& b = graph.Add(u"B");
  TestModule& c = graph.Add(u"C");
  a.Out().ConnectTo(&b.In());
  std::vector<TModularIO*> ports;
  // The result counts the output of A, which is connected already, but the list leaves it out: 3
  // against 2 entries.
  EXPECT_EQ(b.In().ListConnectableIOs(&ports, false), 3u);
  EXPECT_THAT(ports, ElementsAre(&graph.HostIn(), &c.Out()));
  EXPECT_EQ(a.In().ListConnectableIOs(&ports, true), 2u) << "B is fed by A";
  // The vector still held two ports from the call before, so it is replaced and not extended.
  EXPECT_THAT(ports, ElementsAre(&graph.HostIn(), &c.Out()));
  // Without a vector the ports are only counted.
  EXPECT_EQ(a.Out().ListConnectableIOs(nullptr, true), 3u);
}

TEST(ModularIO, FindsLoopsAcrossManyPaths) {
  // 60 diamonds in a row: 2^60 paths.
  TestGraph graph;
  TestModule* first = &graph.Add();
  TestModule* last = first;
  for (int i = 0; i < 60; ++i) {
    TestModule &left = graph.Add(), &right = graph.Add(), &next = graph.Add();
    for (TestModule* side : {&left, &right}) {
      last->Out().ConnectTo(&side->In());
      side->Out().ConnectTo(&next.In());
    }
    last = &next;
  }
  // True here means that the signal gets from the module of this port to the given one, so
  // connecting that one back would close a loop. The search must not visit a module once per path,
  // or it would not end in practical time.
  EXPECT_TRUE(first->In().IsReachableFrom(last));
  EXPECT_FALSE(last->In().IsReachableFrom(first));
  // The modules built here all lie behind the first one, so only the host input is left.
  EXPECT_EQ(first->In().ListConnectableIOs(nullptr, true), 1u);
}

TEST(ModularModule, GroupsPortsByType) {
  TestGraph graph;
  TestModule& module = graph.Add(u"Module", 0, 0);
  AddInput(module, u"A", PortType::Audio);
  AddInput(module, u"B", PortType::Audio);
  AddInput(module, u"P", PortType::Param);
  AddInput(module, u"E", PortType::Event);
  // The order is audio, event, param, so E goes before P although it was added later.
  EXPECT_EQ(Names(module.AllInputs), u"ABEP");
  AddInput(module, u"F", PortType::Event);
  // A position counts within the group of the same type: 0 puts D before E, not before A. The 5
  // given for Q is past the end of its group and appends it.
  AddInput(module, u"D", PortType::Event, 0);
  AddInput(module, u"O", PortType::Param, 0);
  AddInput(module, u"Q", PortType::Param, 5);
  EXPECT_EQ(Names(module.AllInputs), u"ABDEFOPQ");
  EXPECT_EQ(Names(module.ActiveInputs), u"ABDEFOPQ");
}

TEST(ModularModule, MovesTheLastPortIntoTheGap) {
  TestGraph graph;
  TestModule& module = graph.Add(u"Module", 0, 0);
  AddInput(module, u"A", PortType::Audio);
  AddInput(module, u"B", PortType::Audio);
  AddInput(module, u"E", PortType::Event);
  AddInput(module, u"P", PortType::Param);
  module.DeleteIO(module.AllInputs[0].get());
  // Only P moves, and the other ports keep their index. This breaks the grouping by type, which
  // later insertions have to cope with.
  EXPECT_EQ(Names(module.AllInputs), u"PBE");
  AddInput(module, u"N", PortType::Audio);
  // N goes to the front, before P, although another audio input still stands behind P.
  EXPECT_EQ(Names(module.AllInputs), u"NPBE");
}

TEST(ModularModule, ShowsAndHidesPotentialPorts) {
  TestGraph graph;
  TestModule& module = graph.Add(u"Module", 3, 0);
  module.In(1).Name = u"Second";
  module.RefreshPotentialIOs();
  ASSERT_EQ(module.PotentialInputs.size(), 3u);
  EXPECT_EQ(module.PotentialInputs[1].Name, u"Second");

  module.EnablePotentialIO(module.PotentialInputs[1], true, false);
  // Hiding a port keeps it in the list of all inputs and takes it out of the active ones only.
  EXPECT_EQ(module.AllInputs.size(), 3u);
  EXPECT_THAT(module.ActiveInputs, ElementsAre(&module.In(0), &module.In(2)));
  module.RefreshPotentialIOs();
  EXPECT_FALSE(module.PotentialInputs[1].Enabled);
  module.EnablePotentialIO(module.PotentialInputs[1], true, true);
  module.EnablePotentialIO(module.PotentialInputs[0], true, true);  // enabled already, so it stays in its place
  // A port that is shown again goes to the end and does not return to its former place.
  EXPECT_THAT(module.ActiveInputs, ElementsAre(&module.In(0), &module.In(2), &module.In(1)));

  TModularPotentialIO missing;
  // No port has this index, so the call reports that it found nothing.
  missing.IndexOrID = 7;
  EXPECT_EQ(module.ShowOrHideIO(missing, true, false), nullptr);
}

TEST(ModularModule, AppliesDefaultsAndLimits) {
  TestGraph graph;
  TestModule& module = graph.Add(u"Synth");
  module.SetCaption(u"Lead");
  EXPECT_EQ(module.Caption, u"Lead");
  module.SetCaption(u"");
  EXPECT_EQ(module.Caption, u"Synth");

  module.ThreadingAllowed = false;
  module.SetThreaded(true);
  EXPECT_FALSE(module.Threaded());

  // Latencies are limited to the range from 0 to the maximum of the map.
  module.SetOwnLatency(-1);
  EXPECT_EQ(module.OwnLatency, 0);
  module.SetOwnLatency(INT32_MAX);
  EXPECT_EQ(module.OwnLatency, TModularMap::MaxLatency);
}

TEST(IOIDList, FindsSavedPorts) {
  TIOIDList list;
  // Both entries have index 1, so the type has to decide. The second one names no type and is
  // found as audio.
  list.Inputs = {{.Type = PortType::Event, .Index = 1, .ID = 7, .Enabled = false}, {.Index = 1, .ID = 8}};
  EXPECT_EQ(list.Find(true, 1, PortType::Audio).ID, 8u);
  EXPECT_FALSE(list.Find(true, 1, PortType::Event).Enabled);
  // A port that was not saved gets ID 0 and counts as enabled, so ports unknown to an old list
  // stay visible.
  EXPECT_EQ(list.Find(false, 1, PortType::Audio).ID, 0u);
  EXPECT_TRUE(list.Find(false, 1, PortType::Audio).Enabled);
}
