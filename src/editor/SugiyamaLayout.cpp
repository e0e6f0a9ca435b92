#include "editor/SugiyamaLayout.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <utility>

#include "runtime/Exceptions.h"

namespace meshlo {

namespace {

constexpr int ColumnGap = 100, NodeGap = 12, EdgeGap = 8, Margin = 12;
constexpr std::size_t MaxIsolatedInLayer = 16;
constexpr int MaxCyclePasses = 30, MaxOrderPasses = 21;

}  // namespace

int TSugiyamaLayout::AddNode(int width, int height, int level) {
  nodes_.emplace_back();
  nodes_.back().Width = width;
  nodes_.back().Height = height;
  nodes_.back().Level = level;
  return static_cast<int>(nodes_.size()) - 1;
}

void TSugiyamaLayout::AddEdge(int from, int to, int fromPort, int toPort) {
  const int edge = static_cast<int>(edges_.size());
  edges_.push_back({from, to, fromPort, toPort});
  At(from).OutEdges.push_back(edge);
  At(to).InEdges.push_back(edge);
}

void TSugiyamaLayout::Execute() {
  BreakCycles();
  AssignLayers();
  InsertDummyNodes();
  FillLayers();
  OrderLayers();
  AssignColumns();
  AssignRows();
}

// --- Layers

/// Finds the strongly connected components and reverses an edge in each that has more than one node.
struct TSugiyamaLayout::TCycleSearch {
  struct State {
    int Number = -1, Low = 0;
    bool Done = false;
  };
  TSugiyamaLayout& Layout;
  std::vector<State> States;
  std::vector<int> Stack;
  int Counter = 0, Cycles = 0;

  explicit TCycleSearch(TSugiyamaLayout& layout) : Layout(layout), States(layout.nodes_.size()) {
    for (std::size_t i = 0; i < States.size(); ++i) {
      if (States[i].Number < 0) Visit(static_cast<int>(i));
    }
  }

  State& At(int node) { return States[static_cast<std::size_t>(node)]; }

  void Visit(int node) {
    Stack.push_back(node);
    At(node).Number = At(node).Low = Counter++;
    for (const int edge : Layout.At(node).OutEdges) {
      const int next = Layout.EdgeAt(edge).To;
      if (At(next).Done) continue;
      const bool isNew = At(next).Number < 0;
      if (isNew) Visit(next);
      At(node).Low = std::min(At(node).Low, isNew ? At(next).Low : At(next).Number);
    }
    if (At(node).Low != At(node).Number) return;
    std::vector<int> component;
    do {
      component.push_back(Stack.back());
      Stack.pop_back();
      At(component.back()).Done = true;
    } while (component.back() != node);
    if (component.size() < 2) return;
    ++Cycles;
    Layout.ReverseEdge(BestToReverse(component));
  }

  /// Returns the edge whose reversal is most likely to break the cycle.
  int BestToReverse(const std::vector<int>& component) {
    int best = -1, bestScore = std::numeric_limits<int>::min();
    for (const int node : component) {
      const TLayoutNode& from = Layout.At(node);
      for (const int edge : from.OutEdges) {
        const int to = Layout.EdgeAt(edge).To;
        if (std::ranges::find(component, to) == component.end()) continue;
        const int score = static_cast<int>(from.InEdges.size() + Layout.At(to).InEdges.size()) -
                          static_cast<int>(from.OutEdges.size()) + (from.OutEdges.size() == 1 ? 50 : 0);
        if (score > bestScore) best = edge, bestScore = score;
      }
    }
    return best;
  }
};

void TSugiyamaLayout::BreakCycles() {
  for (int pass = 1; TCycleSearch(*this).Cycles > 0; ++pass) {
    if (pass >= MaxCyclePasses) throw Exception("Layout failed.");
  }
}

void TSugiyamaLayout::ReverseEdge(int edge) {
  const auto [from, to, fromPort, toPort] = EdgeAt(edge);
  std::erase(At(from).OutEdges, edge);
  std::erase(At(to).InEdges, edge);
  EdgeAt(edge) = {to, from, toPort, fromPort};
  At(to).OutEdges.push_back(edge);
  At(from).InEdges.push_back(edge);
}

void TSugiyamaLayout::SortTopologically() {
  std::vector<std::size_t> waitingFor;  // number of edges from nodes that are not sorted yet
  std::vector<int> ready;
  for (std::size_t i = 0; i < nodes_.size(); ++i) {
    waitingFor.push_back(nodes_[i].InEdges.size());
    if (waitingFor[i] == 0) ready.push_back(static_cast<int>(i));
  }
  if (ready.empty()) throw Exception("empty layout or connection-cycles");
  while (!ready.empty()) {
    const int node = ready.back();
    ready.pop_back();
    order_.push_back(node);
    for (const int edge : At(node).OutEdges) {
      const int next = EdgeAt(edge).To;
      if (--waitingFor[static_cast<std::size_t>(next)] == 0) ready.push_back(next);
    }
  }
  if (order_.size() < nodes_.size()) throw Exception("connection-cycles");
}

void TSugiyamaLayout::AssignLayers() {
  SortTopologically();
  for (const int node : order_) {
    for (const int edge : At(node).InEdges) At(node).Layer = std::max(At(node).Layer, At(EdgeAt(edge).From).Layer + 1);
  }
}

/// Gives long edges a dummy node in each layer that they pass, so that every edge connects neighboring layers.
void TSugiyamaLayout::InsertDummyNodes() {
  const std::size_t count = order_.size();
  for (std::size_t i = 0; i < count; ++i) {
    for (std::size_t k = 0; k < At(order_[i]).OutEdges.size(); ++k) {
      const int edge = At(order_[i]).OutEdges[k], end = EdgeAt(edge).To;
      int last = edge;
      for (int layer = At(order_[i]).Layer + 1; layer < At(end).Layer; ++layer) {
        const int dummy = AddNode(0, 0, 0);
        At(dummy).Start = order_[i];
        At(dummy).End = end;
        order_.push_back(dummy);
        At(dummy).Layer = layer;
        At(dummy).InEdges.push_back(last);
        EdgeAt(last).To = dummy;
        last = static_cast<int>(edges_.size());
        edges_.push_back({dummy, end, EdgeAt(edge).FromPort, EdgeAt(edge).ToPort});
        At(dummy).OutEdges.push_back(last);
      }
      std::ranges::replace(At(end).InEdges, edge, last);
    }
  }
}

void TSugiyamaLayout::FillLayers() {
  for (const int node : order_) {
    if (At(node).Isolated()) continue;
    const auto layer = static_cast<std::size_t>(At(node).Layer);
    if (layer >= layers_.size()) layers_.resize(layer + 1);
    layers_[layer].push_back(node);
  }
  // Begin with the longest edges. Chains of different lengths that lead to the same node then do not cross. If one node
  // is connected to every node of a chain, the chain forms a straight line that descends or ascends.
  const auto edgeLength = [this](int node) {
    return At(node).IsDummy() ? At(At(node).End).Layer - At(At(node).Start).Layer : 1;
  };
  for (TLayer& layer : layers_) {
    std::ranges::reverse(layer);
    std::ranges::stable_sort(layer, std::ranges::greater(), edgeLength);
  }
  for (const int node : order_) {
    if (!At(node).Isolated()) continue;
    auto layer = std::ranges::min_element(layers_, {}, &TLayer::size);
    if (layer == layers_.end() || layer->size() >= MaxIsolatedInLayer) layer = layers_.insert(layers_.end(), TLayer());
    layer->push_back(node);
  }
}

// --- The order in each layer

void TSugiyamaLayout::OrderLayers() {
  const auto number = [this](const TLayer& layer) {
    for (std::size_t i = 0; i < layer.size(); ++i) At(layer[i]).Position = static_cast<int>(i);
  };
  for (const TLayer& layer : layers_) number(layer);

  long fewest = std::numeric_limits<long>::max();
  std::vector<TLayer> best;
  int pass = 0;
  const auto sweep = [&](auto begin, auto end, bool byInEdges) {
    for (auto layer = begin; layer != end; ++layer) {
      // Sorting keeps the order of nodes with equal barycentres, so later passes try other orders.
      std::ranges::rotate(*layer, layer->begin() + pass / 2 % std::ssize(*layer));
      SortLayer(*layer, byInEdges);
      number(*layer);
    }
    const long crossings = CountCrossings();
    if (crossings < fewest) best = layers_, fewest = crossings;
  };
  for (; pass < MaxOrderPasses && fewest > 0; ++pass) {
    sweep(layers_.rbegin() + 1, layers_.rend(), false);
    if (fewest > 0) sweep(layers_.begin() + 1, layers_.end(), true);
  }
  layers_ = std::move(best);
}

/// Sorts the nodes of a layer by the mean position of their neighbors on one side.
void TSugiyamaLayout::SortLayer(TLayer& layer, bool byInEdges) {
  for (const int index : layer) {
    TLayoutNode& node = At(index);
    const std::vector<int>& edges = byInEdges ? node.InEdges : node.OutEdges;
    long sum = 0;
    for (const int index : edges) {
      const TEdge& edge = EdgeAt(index);
      sum += byInEdges ? PlaceOf(edge.From, edge.FromPort) : PlaceOf(edge.To, edge.ToPort);
    }
    node.Barycentre =
        edges.empty() ? 0 : static_cast<float>(static_cast<double>(sum) / static_cast<double>(edges.size()));
  }
  std::ranges::stable_sort(layer, {}, [this](int node) { return At(node).Barycentre; });
}

long TSugiyamaLayout::CountCrossings() {
  long crossings = 0;
  std::vector<std::pair<int, int>> edges;  // the places of both ends
  std::vector<int> ends;                   // of the edges that start above, in order
  for (const TLayer& layer : layers_) {
    edges.clear();
    ends.clear();
    for (const int node : layer) {
      for (const int index : At(node).OutEdges) {
        const TEdge& edge = EdgeAt(index);
        edges.emplace_back(PlaceOf(node, edge.FromPort), PlaceOf(edge.To, edge.ToPort));
      }
    }
    std::ranges::sort(edges);
    for (const auto& [start, end] : edges) {
      const auto below = std::ranges::upper_bound(ends, end);
      crossings += ends.end() - below;
      ends.insert(below, end);
    }
  }
  return crossings;
}

// --- Coordinates

void TSugiyamaLayout::AssignColumns() {
  int x = Margin;
  for (const TLayer& layer : layers_) {
    int width = 0;
    for (const int node : layer) width = std::max(width, At(node).Width);
    for (const int node : layer) At(node).X = x + width / 2 - At(node).Width / 2;
    x += width + ColumnGap;
  }
}

/// Finds the heights at which the edges of each node end. In turns, nodes are pulled towards their neighbors, and
/// pushed away from each other and from the edges that pass them, until nothing touches.
class TSugiyamaLayout::TLevels {
 public:
  /// The nodes begin in the order of their layers.
  explicit TLevels(TSugiyamaLayout& layout) : layout_(layout), levels_(layout.nodes_.size()) {
    constexpr double distance = 60;
    for (const TLayer& layer : layout.layers_) {
      double level = -distance / 2 * static_cast<double>(layer.size() - 1);
      for (const int index : layer) Of(index) = std::exchange(level, level + distance);
      ListPairs(layer);
    }
  }

  /// The higher `impatience` is, the sooner nodes give up the order of their layer.
  void Solve(double impatience) {
    constexpr int pulls = 40, pushesForEach = 5;
    constexpr std::size_t maxSteps = 20'000'000;  // about a sixth of a second
    constexpr double enough = 0.5;
    for (int pass = 0; pass < pulls; ++pass) {
      Pull(0.5 * (pulls - pass) / pulls);
      for (int i = 0; i < pushesForEach; ++i) Push(impatience);
    }
    for (std::size_t steps = 0; steps < maxSteps && Push(impatience) >= enough; steps += pairs_.size()) {
    }
  }

  /// Returns the height at which the edges of a node end. A dummy node is on the curve of its edge.
  double EdgeHeight(int index) {
    const TLayoutNode& node = layout_.At(index);
    if (!node.IsDummy()) return Of(index);
    const TEdge& edge = layout_.EdgeAt(node.OutEdges.front());
    const double start = Of(node.Start) + edge.FromPort, end = Of(node.End) + edge.ToPort;
    return start + (end - start) * RiseAt(node, node.X);
  }

 private:
  /// Two adjacent nodes of a layer, or a node and an edge that passes it.
  struct TPair {
    int Node, Start, End;                  // the ends of the edge; for two nodes, both are the upper one
    double RoomBelow, RoomAbove = 0;       // least distance below and above the edge, or below the upper node
    int StartPort = 0, EndPort = 0;        // the ports of the edge
    double RiseBefore = 0, RiseAfter = 0;  // RiseAt of the edge at both sides of the node
    double Detour = 0;                     // the detour that the node accepts to be below the edge; above if negative
    bool IsEdge() const { return Start != End; }
  };

  double& Of(int node) { return levels_[static_cast<std::size_t>(node)]; }

  /// Returns how far the curve of a dummy node's edge has risen or fallen at a horizontal position, from 0 to 1. Exact
  /// to 0.2 %.
  double RiseAt(const TLayoutNode& dummy, double x) {
    const TLayoutNode &start = layout_.At(dummy.Start), &end = layout_.At(dummy.End);
    const double from = start.X + start.Width / 2.0, way = (x - from) / (end.X + end.Width / 2.0 - from);
    const double t = way * (0.8 + way * (0.6 - 0.4 * way));
    return t * t * (3 - 2 * t);
  }

  void ListPairs(const TLayer& layer) {
    int above = -1, under = 0;  // the previous node, and its height below its level
    for (const int index : layer) {
      const TLayoutNode& node = layout_.At(index);
      if (node.IsDummy()) continue;
      if (above >= 0) pairs_.push_back({index, above, above, double(under + NodeGap + node.Level)});
      above = index;
      under = node.Height - node.Level;
      double detour = 4 * node.Height;
      for (const int other : layer) {
        if (other == index) detour = -detour;
        const TLayoutNode& passing = layout_.At(other);
        if (!passing.IsDummy()) continue;
        const TEdge& edge = layout_.EdgeAt(passing.OutEdges.front());
        pairs_.push_back({index, passing.Start, passing.End, double(node.Level + EdgeGap), double(under + EdgeGap),
                          edge.FromPort, edge.ToPort, RiseAt(passing, node.X), RiseAt(passing, node.X + node.Width),
                          detour});
      }
    }
  }

  /// Moves each node towards the mean of its neighbors, by a part of the distance.
  void Pull(double part) {
    for (const TLayer& layer : layout_.layers_) {
      for (const int index : layer) {
        const TLayoutNode& node = layout_.At(index);
        if (node.IsDummy() || node.Isolated()) continue;
        double sum = 0;
        for (const int edge : node.InEdges) {
          const int from = layout_.EdgeAt(edge).From;
          sum += Of(layout_.At(from).IsDummy() ? layout_.At(from).Start : from);
        }
        for (const int edge : node.OutEdges) {
          const int to = layout_.EdgeAt(edge).To;
          sum += Of(layout_.At(to).IsDummy() ? layout_.At(to).End : to);
        }
        Of(index) += part * (sum / static_cast<double>(node.InEdges.size() + node.OutEdges.size()) - Of(index));
      }
    }
  }

  /// Pushes apart everything that is too close. An edge moves with its ends, and a node leaves the edge on the nearer
  /// side, unless the other one keeps the order of the layer. Each push makes the node more willing to leave the edge
  /// on the other side. Returns the largest distance that was missing.
  double Push(double impatience) {
    double max = 0;
    for (TPair& pair : pairs_) {
      const double start = Of(pair.Start) + pair.StartPort, end = Of(pair.End) + pair.EndPort, level = Of(pair.Node);
      const double before = start + (end - start) * pair.RiseBefore, after = start + (end - start) * pair.RiseAfter;
      const double down = std::max(before, after) + pair.RoomBelow - level;
      const double up = level + pair.RoomAbove - std::min(before, after);
      const bool below = !pair.IsEdge() || down < up + pair.Detour;
      const double missing = below ? down : up;
      if (missing <= 0) continue;
      max = std::max(max, missing);
      const double distance = below ? missing : -missing;
      pair.Detour -= impatience * distance;
      const double rise = (before > after) == below ? pair.RiseBefore : pair.RiseAfter, stay = 1 - rise;
      const double step = distance / (1 + stay * stay + rise * rise);
      Of(pair.Node) += step;
      Of(pair.Start) -= step * stay;
      Of(pair.End) -= step * rise;
    }
    return max;
  }

  TSugiyamaLayout& layout_;
  std::vector<double> levels_;
  std::vector<TPair> pairs_;
};

/// Keeping the order of the layers avoids crossings, but can need so much room that single nodes are far away. This
/// function therefore tries several compromises and takes the cheapest. The cost is the height, plus 80 % of the
/// smallest node's height for each crossing. All numbers were chosen by measuring thousands of graphs.
void TSugiyamaLayout::AssignRows() {
  std::vector<TLayoutNode> best;
  double least = std::numeric_limits<double>::max();
  for (const double impatience : {0.05, 0.1, 0.2, 0.4}) {
    TLevels levels(*this);
    levels.Solve(impatience);
    int top = std::numeric_limits<int>::max(), bottom = -top, smallest = top;
    for (const TLayer& layer : layers_) {
      int free = std::numeric_limits<int>::min();  // below the last node, to which the next may be slightly too close
      for (const int index : layer) {
        TLayoutNode& node = At(index);
        node.Position = static_cast<int>(std::lround(levels.EdgeHeight(index)));  // for CountCrossings
        if (node.IsDummy()) continue;
        node.Y = std::max(node.Position - node.Level, free);
        free = node.Y + node.Height + NodeGap;
        top = std::min(top, node.Y);
        bottom = std::max(bottom, free);
        smallest = std::min(smallest, node.Height);
      }
    }
    for (TLayoutNode& node : nodes_) node.Y += Margin - top;
    const double cost = bottom - top + 0.8 * smallest * static_cast<double>(CountCrossings());
    if (cost < least) best = nodes_, least = cost;
  }
  nodes_ = std::move(best);
}

}  // namespace meshlo
