/*
 * Lays out small directed graphs and checks the node positions, and for edges also the curves
 * drawn between them. Arranged builds a layout from a node count and an edge list and runs it.
 * HeightAt then recomputes the curve of an edge from the node positions, and Cross compares two
 * such curves. The larger tests shuffle or generate edges with fixed seeds, so a failing round can
 * be repeated.
 */
#include "editor/SugiyamaLayout.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "runtime/Exceptions.h"

using namespace meshlo;

namespace {

// Ports are vertical offsets from the middle of a node. With a height of 40, a port of 18 is 2
// pixels from the corner.
struct Edge {
  int From, To;
  int FromPort = 0, ToPort = 0;
};

/// Arranges nodes that are 40 high, and 50 wide unless `widths` contains another width.
TSugiyamaLayout Arranged(int nodes, const std::vector<Edge>& edges, std::vector<int> widths = {}) {
  TSugiyamaLayout layout;
  // Fills up the widths that were not given, so a test lists only those up to the last one that
  // differs.
  widths.resize(static_cast<std::size_t>(nodes), 50);
  for (const int width : widths) layout.AddNode(width, 40, 20);
  for (const auto [from, to, fromPort, toPort] : edges) layout.AddEdge(from, to, fromPort, toPort);
  layout.Execute();
  return layout;
}

/// Returns the height of an edge's curve at a horizontal position.
double HeightAt(const TSugiyamaLayout& layout, const Edge& edge, double x) {
  const auto &a = layout.Node(edge.From), &b = layout.Node(edge.To);
  const double start = a.X + a.Width / 2.0, length = b.X + b.Width / 2.0 - start;
  double t = 0;
  // Finds the curve parameter for x by bisection. The horizontal polynomial is that of a Bézier
  // curve with control points at 0.4 and 0.6 of the length; it rises steadily from 0 to 1, so
  // there is one solution. The 13 halvings leave an error of about 0.0001.
  for (double step = 0.5; step > 0.0001; step /= 2) {
    const double next = t + step;
    if (start + length * next * (1.2 + next * (0.4 * next - 0.6)) <= x) t = next;
  }
  const double first = a.Y + 20 + edge.FromPort, last = b.Y + 20 + edge.ToPort;
  // The control points are level with the ends, which reduces the vertical part to 3t² - 2t³. At t
  // = 0.5 the curve is halfway between both ports.
  return first + (last - first) * t * t * (3 - 2 * t);
}

// Two edges cross if their vertical order changes between the right end of the later source and
// the left end of the nearer target. Without such a common range the result is false.
bool Cross(const TSugiyamaLayout& layout, const Edge& one, const Edge& other) {
  const auto left = [&](const Edge& edge) { return layout.Node(edge.From).X + layout.Node(edge.From).Width; };
  const int end = std::min(layout.Node(one.To).X, layout.Node(other.To).X);
  double last = 0;
  for (int x = std::max(left(one), left(other)); x <= end; x += 5) {
    const double distance = HeightAt(layout, one, x) - HeightAt(layout, other, x);
    // Skips places where the curves practically touch, as at a shared port, and keeps the last
    // clear distance. For 3, 0.4, -2 the product is 3 * -2, so the crossing is still found.
    if (std::abs(distance) < 1) continue;
    if (distance * last < 0) return true;
    last = distance;
  }
  return false;
}

}  // namespace

TEST(SugiyamaLayout, PutsAChainIntoOneLine) {
  // The widths belong to nodes 0, 1 and 2, but the columns follow the edges 2, 0, 1. Each column
  // begins 100 after the end of the one before.
  const TSugiyamaLayout layout = Arranged(3, {{2, 0}, {0, 1}}, {60, 50, 30});
  EXPECT_EQ(layout.Node(2).X, 12);
  EXPECT_EQ(layout.Node(0).X, 12 + 30 + 100);
  EXPECT_EQ(layout.Node(1).X, 12 + 30 + 100 + 60 + 100);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(layout.Node(i).Y, 12);
}

TEST(SugiyamaLayout, UntanglesWires) {
  const TSugiyamaLayout layout = Arranged(6, {{0, 1}, {0, 2}, {1, 4}, {2, 3}, {3, 5}, {4, 5}});
  const auto above = [&](int a, int b) { return layout.Node(a).Y < layout.Node(b).Y; };
  // The paths 0, 1, 4, 5 and 0, 2, 3, 5 stay apart if both columns have the same order. Which path
  // is on top is left open.
  EXPECT_EQ(above(1, 2), above(4, 3));
}

TEST(SugiyamaLayout, AvoidsCrossingsForAnyOrderOfEdges) {
  // Keys with three effects, and a compressor for the bass that also receives the drums. The drums have a port of their
  // own at both ends.
  const std::vector<Edge> band{{0, 1, -5},   {0, 2, -5}, {0, 3, 5}, {1, 4}, {1, 5}, {1, 6}, {2, 7, 0, -5},
                               {3, 7, 0, 5}, {3, 8},     {4, 8},    {5, 8}, {6, 8}, {7, 8}};
  // Four synthesizers that share a reverb. Two of them have a compressor.
  const std::vector<Edge> synths{{0, 1}, {0, 2}, {0, 3}, {0, 4}, {1, 5}, {2, 6},
                                 {3, 7}, {4, 7}, {5, 7}, {6, 7}, {7, 8}};
  // Three synthesizers with three, one and no effects.
  const std::vector<Edge> strips{{0, 1}, {0, 2}, {0, 3}, {1, 4}, {4, 5}, {5, 6}, {2, 7}, {6, 8}, {7, 8}, {3, 8}};
  std::mt19937 random(1);
  // Copies each list, because the shuffle changes it.
  for (std::vector<Edge> edges : {band, synths, strips}) {
    for (int round = 0; round < 20; ++round) {
      std::ranges::shuffle(edges, random);
      const TSugiyamaLayout layout = Arranged(9, edges);
      for (const Edge& one : edges) {
        // Also compares each edge with itself, which is harmless: the distance is 0 everywhere, so
        // no crossing is reported.
        for (const Edge& other : edges) {
          ASSERT_FALSE(Cross(layout, one, other)) << edges.size() << " edges, round " << round;
        }
      }
    }
  }
}

TEST(SugiyamaLayout, AcceptsCrossingsToKeepNodesTogether) {
  // Four synthesizers. The first one has three effects, which it shares with one of the others each.
  std::vector<Edge> edges;
  for (int synth = 0; synth < 4; ++synth) edges.insert(edges.end(), {{7, synth}, {synth, 8}});
  // Effects 4, 5 and 6 are fed by synthesizer 0 and by 1, 2 and 3 respectively.
  for (int effect = 4; effect < 7; ++effect)
    edges.insert(edges.end(), {{0, effect}, {effect - 3, effect}, {effect, 8}});
  std::mt19937 random(1);
  for (int round = 0; round < 20; ++round) {
    std::ranges::shuffle(edges, random);
    const TSugiyamaLayout layout = Arranged(9, edges);
    for (int i = 0; i < 9; ++i) EXPECT_LT(layout.Node(i).Y, 400) << "round " << round;
  }
}

TEST(SugiyamaLayout, LeavesRoomForEdgesThatPassAColumn) {
  const TSugiyamaLayout layout = Arranged(3, {{0, 1}, {1, 2}, {0, 2}});
  EXPECT_EQ(layout.Node(1).X, 162);
  EXPECT_EQ(layout.Node(2).X, 312);
  // The curve is symmetric, so halfway it runs at the mean height of its ends. More than 20 from
  // the middle of node 1, half its height, means that it passes outside.
  const int direct = (layout.Node(0).Y + layout.Node(2).Y) / 2 + 20, middle = layout.Node(1).Y + 20;
  EXPECT_GT(std::abs(direct - middle), 20) << "the direct edge does not run through the node";
}

TEST(SugiyamaLayout, DoesNotCoverPassingEdges) {
  // A chain whose first node also feeds all others, and strips of different length that end at one node. The ports of
  // long edges are near the corners of the nodes.
  std::vector<Edge> chain{{0, 1}}, strips;
  for (int i = 1; i < 25; ++i) chain.insert(chain.end(), {{0, i, 18, -18}, {i, i + 1}});
  int count = 1;
  for (int strip = 0; strip < 8; ++strip) {
    // The strips have 1 to 4 nodes, and the last node of each one feeds node 0. The count ends at
    // 21, including node 0.
    for (int i = 0; i < strip % 4; ++i, ++count) strips.push_back({count, count + 1});
    strips.push_back({count++, 0, 18, -18});
  }
  for (const auto& [nodes, edges] : {std::pair(26, chain), std::pair(count, strips)}) {
    const TSugiyamaLayout layout = Arranged(nodes, edges);
    for (const Edge& edge : edges) {
      // Checks each pixel column between the nodes, starting at the right edge of the source,
      // which is 50 wide here.
      for (int x = layout.Node(edge.From).X + 50; x <= layout.Node(edge.To).X; ++x) {
        const double y = HeightAt(layout, edge, x);
        for (int i = 0; i < nodes; ++i) {
          const auto& node = layout.Node(i);
          const bool covered = x > node.X && x < node.X + node.Width && y > node.Y && y < node.Y + node.Height;
          ASSERT_TRUE(!covered || i == edge.From || i == edge.To) << edge.From << " to " << edge.To << " behind " << i;
        }
      }
    }
  }
}

TEST(SugiyamaLayout, PutsSingleNodesIntoTheShortestColumns) {
  const TSugiyamaLayout layout = Arranged(20, {});
  int first = 0;
  for (int i = 0; i < 20; ++i) first += layout.Node(i).X == 12;
  // The first column takes 16 of the 20 nodes, and the others go into further columns.
  EXPECT_EQ(first, 16);
  const TSugiyamaLayout joined = Arranged(5, {{0, 2}, {1, 2}, {2, 3}});
  // Nodes 0 and 1 share the first column, and nodes 2 and 3 are alone in theirs. The single node
  // joins the first of the two short columns.
  EXPECT_EQ(joined.Node(4).X, joined.Node(2).X);
}

TEST(SugiyamaLayout, BreaksCyclesOrRaisesAnException) {
  const TSugiyamaLayout pair = Arranged(2, {{0, 1}, {1, 0}});
  EXPECT_LT(pair.Node(0).X, pair.Node(1).X);
  // The only edges that can be reversed leave nodes with many other edges.
  std::vector<Edge> fans{{0, 1}, {1, 0}};
  for (int i = 2; i < 12; ++i) fans.insert(fans.end(), {{0, i}, {1, i}});
  const TSugiyamaLayout fan = Arranged(12, fans);
  EXPECT_NE(fan.Node(0).X, fan.Node(1).X);
  EXPECT_THROW(Arranged(0, {}), Exception);
  // An edge from a node to itself can't be resolved by reversing it, unlike the cycles above.
  EXPECT_THROW(Arranged(2, {{0, 1}, {1, 1}}), Exception);
}

TEST(SugiyamaLayout, NodesNeverOverlap) {
  std::mt19937 random(7);
  for (int round = 0; round < 50; ++round) {
    const int count = 2 + static_cast<int>(random() % 40);
    std::vector<Edge> edges;
    for (int i = 0; i < count * 2; ++i) {
      // The cast can give negative numbers, and the remainder keeps the sign: -7 % 5 is -2. The
      // absolute values below bring them back into range.
      const int a = static_cast<int>(random()) % count, b = static_cast<int>(random()) % count;
      if (a != b) edges.push_back({std::min(std::abs(a), std::abs(b)), std::max(std::abs(a), std::abs(b))});
    }
    // Values such as -2 and 2 differ but become the same node, and an edge from a node to itself
    // would raise an exception.
    std::erase_if(edges, [](const Edge& edge) { return edge.From == edge.To; });
    const TSugiyamaLayout layout = Arranged(count, edges);
    // Edges run from the lower to the higher number, so there are no cycles and none has to be
    // reversed.
    for (const Edge& edge : edges) EXPECT_LT(layout.Node(edge.From).X, layout.Node(edge.To).X);
    for (int a = 0; a < count; ++a) {
      EXPECT_GE(layout.Node(a).Y, 12);
      for (int b = 0; b < a; ++b) {
        if (layout.Node(a).X != layout.Node(b).X) continue;
        EXPECT_GE(std::abs(layout.Node(a).Y - layout.Node(b).Y), 40 + 12) << "round " << round;
      }
    }
  }
}
