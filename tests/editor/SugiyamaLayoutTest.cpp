#include "editor/SugiyamaLayout.h"

#include <gtest/gtest.h>

#include <random>

#include "runtime/Exceptions.h"

using namespace meshlo;

namespace {

struct Edge {
  int From, To;
};

/// Arranges nodes that are 40 high, and 50 wide unless `widths` contains another width.
TSugiyamaLayout Arranged(int nodes, const std::vector<Edge>& edges, std::vector<int> widths = {}) {
  TSugiyamaLayout layout;
  widths.resize(static_cast<std::size_t>(nodes), 50);
  for (const int width : widths) layout.AddNode(width, 40, 20);
  for (const auto [from, to] : edges) layout.AddEdge(from, to);
  layout.Execute();
  return layout;
}

}  // namespace

TEST(SugiyamaLayout, PutsAChainIntoOneLine) {
  const TSugiyamaLayout layout = Arranged(3, {{2, 0}, {0, 1}}, {60, 50, 30});
  EXPECT_EQ(layout.Node(2).X, 12);
  EXPECT_EQ(layout.Node(0).X, 12 + 30 + 100);
  EXPECT_EQ(layout.Node(1).X, 12 + 30 + 100 + 60 + 100);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(layout.Node(i).Y, 12);
}

TEST(SugiyamaLayout, UntanglesWires) {
  const TSugiyamaLayout layout = Arranged(6, {{0, 1}, {0, 2}, {1, 4}, {2, 3}, {3, 5}, {4, 5}});
  const auto above = [&](int a, int b) { return layout.Node(a).Y < layout.Node(b).Y; };
  EXPECT_EQ(above(1, 2), above(4, 3));
}

TEST(SugiyamaLayout, LeavesRoomForEdgesThatPassAColumn) {
  const TSugiyamaLayout layout = Arranged(3, {{0, 1}, {1, 2}, {0, 2}});
  EXPECT_EQ(layout.Node(1).X, 162);
  EXPECT_EQ(layout.Node(2).X, 312);
  const int direct = (layout.Node(0).Y + layout.Node(2).Y) / 2 + 20, middle = layout.Node(1).Y + 20;
  EXPECT_GT(std::abs(direct - middle), 20) << "the direct edge does not run through the node";
}

TEST(SugiyamaLayout, DoesNotCoverPassingEdges) {
  // A chain whose first node also feeds all others, and strips of different length that end at one node.
  std::vector<Edge> chain{{0, 1}}, strips;
  for (int i = 1; i < 25; ++i) chain.insert(chain.end(), {{0, i}, {i, i + 1}});
  int count = 1;
  for (int strip = 0; strip < 8; ++strip) {
    for (int i = 0; i < strip % 4; ++i, ++count) strips.push_back({count, count + 1});
    strips.push_back({count++, 0});
  }
  for (const auto& [nodes, edges] : {std::pair(26, chain), std::pair(count, strips)}) {
    const TSugiyamaLayout layout = Arranged(nodes, edges);
    for (const auto [from, to] : edges) {
      const auto &a = layout.Node(from), &b = layout.Node(to);
      const double start = a.X + a.Width, length = b.X - start, rise = b.Y - a.Y;
      for (double t = 0; t <= 1; t += 0.002) {
        const double x = start + length * t * (1.2 + t * (0.4 * t - 0.6)), y = a.Y + 20 + rise * t * t * (3 - 2 * t);
        for (int i = 0; i < nodes; ++i) {
          const auto& node = layout.Node(i);
          const bool covered = x > node.X && x < node.X + node.Width && y > node.Y && y < node.Y + node.Height;
          ASSERT_TRUE(!covered || i == from || i == to) << from << " to " << to << " behind " << i;
        }
      }
    }
  }
}

TEST(SugiyamaLayout, PutsSingleNodesIntoTheShortestColumns) {
  const TSugiyamaLayout layout = Arranged(20, {});
  int first = 0;
  for (int i = 0; i < 20; ++i) first += layout.Node(i).X == 12;
  EXPECT_EQ(first, 16);
  const TSugiyamaLayout joined = Arranged(5, {{0, 2}, {1, 2}, {2, 3}});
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
  EXPECT_THROW(Arranged(2, {{0, 1}, {1, 1}}), Exception);
}

TEST(SugiyamaLayout, NodesNeverOverlap) {
  std::mt19937 random(7);
  for (int round = 0; round < 50; ++round) {
    const int count = 2 + static_cast<int>(random() % 40);
    std::vector<Edge> edges;
    for (int i = 0; i < count * 2; ++i) {
      const int a = static_cast<int>(random()) % count, b = static_cast<int>(random()) % count;
      if (a != b) edges.push_back({std::min(std::abs(a), std::abs(b)), std::max(std::abs(a), std::abs(b))});
    }
    std::erase_if(edges, [](const Edge& edge) { return edge.From == edge.To; });
    const TSugiyamaLayout layout = Arranged(count, edges);
    for (const auto [from, to] : edges) EXPECT_LT(layout.Node(from).X, layout.Node(to).X);
    for (int a = 0; a < count; ++a) {
      EXPECT_GE(layout.Node(a).Y, 12);
      for (int b = 0; b < a; ++b) {
        if (layout.Node(a).X != layout.Node(b).X) continue;
        EXPECT_GE(std::abs(layout.Node(a).Y - layout.Node(b).Y), 40 + 12) << "round " << round;
      }
    }
  }
}
