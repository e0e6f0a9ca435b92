#include "editor/SugiyamaLayout.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <numeric>

#include "runtime/Exceptions.h"

namespace meshlo {

namespace {

constexpr int ColumnGap = 100, NodeGap = 12, Margin = 12;
constexpr int DummyHeight = 100;
constexpr std::size_t MostIsolatedInLayer = 16;
constexpr int MostCyclePasses = 30, MostOrderPasses = 21, MostRelaxPasses = 20;

/// Not stable, and the same everywhere: which of two equal nodes comes first shapes the picture.
template <class Item, class Key>
void QuickSort(std::vector<Item>& items, Key key, std::ptrdiff_t left, std::ptrdiff_t right) {
  const auto at = [&](std::ptrdiff_t i) -> Item& { return items[static_cast<std::size_t>(i)]; };
  while (left < right) {
    const auto pivot = key(at((left + right) / 2));
    std::ptrdiff_t i = left, j = right;
    do {
      while (key(at(i)) < pivot) ++i;
      while (pivot < key(at(j))) --j;
      if (i <= j) std::swap(at(i++), at(j--));
    } while (i <= j);
    if (j - left >= right - i) {
      QuickSort(items, key, i, right);
      right = j;
    } else {
      QuickSort(items, key, left, j);
      left = i;
    }
  }
}

}  // namespace

int TSugiyamaLayout::AddNode(int width, int height) {
  nodes_.emplace_back();
  nodes_.back().Width = width;
  nodes_.back().Height = height;
  return static_cast<int>(nodes_.size()) - 1;
}

void TSugiyamaLayout::AddEdge(int from, int to) {
  const int edge = static_cast<int>(edges_.size());
  edges_.push_back({from, to});
  At(from).OutEdges.push_back(edge);
  At(to).InEdges.push_back(edge);
}

void TSugiyamaLayout::Execute() {
  BreakCycles();
  AssignLayers();
  InsertDummyNodes();
  FillLayers();
  OrderLayers();
  AssignCoordinates();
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

  /// The one whose reversal takes most from the cycle.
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
    if (pass >= MostCyclePasses) throw Exception("Layout failed.");
  }
}

void TSugiyamaLayout::ReverseEdge(int edge) {
  const auto [from, to] = EdgeAt(edge);
  std::erase(At(from).OutEdges, edge);
  std::erase(At(to).InEdges, edge);
  EdgeAt(edge) = {to, from};
  At(to).OutEdges.push_back(edge);
  At(from).InEdges.push_back(edge);
}

void TSugiyamaLayout::SortTopologically() {
  std::vector<std::size_t> waitingFor;  // edges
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

/// Gives long edges a node in each layer that they pass, so that all edges join neighbours.
void TSugiyamaLayout::InsertDummyNodes() {
  const std::size_t count = order_.size();
  for (std::size_t i = 0; i < count; ++i) {
    for (std::size_t k = 0; k < At(order_[i]).OutEdges.size(); ++k) {
      const int edge = At(order_[i]).OutEdges[k], end = EdgeAt(edge).To;
      int last = edge;
      for (int layer = At(order_[i]).Layer + 1; layer < At(end).Layer; ++layer) {
        const int dummy = AddNode(0, DummyHeight);
        order_.push_back(dummy);
        At(dummy).Layer = layer;
        At(dummy).InEdges.push_back(last);
        EdgeAt(last).To = dummy;
        last = static_cast<int>(edges_.size());
        edges_.push_back({dummy, end});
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
  for (const int node : order_) {
    if (!At(node).Isolated()) continue;
    auto layer = std::ranges::min_element(layers_, {}, &TLayer::size);
    if (layer == layers_.end() || layer->size() >= MostIsolatedInLayer) layer = layers_.insert(layers_.end(), TLayer());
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
  const auto sweep = [&](auto begin, auto end, bool byInEdges) {
    for (auto layer = begin; layer != end; ++layer) {
      SortLayer(*layer, byInEdges);
      number(*layer);
    }
    const long crossings = CountCrossings();
    if (crossings < fewest) best = layers_, fewest = crossings;
  };
  for (int pass = 0; pass < MostOrderPasses && fewest > 0; ++pass) {
    sweep(layers_.begin() + 1, layers_.end(), true);
    if (fewest > 0) sweep(layers_.rbegin() + 1, layers_.rend(), false);
  }
  layers_ = std::move(best);
}

/// By the mean place of the neighbours on one side.
void TSugiyamaLayout::SortLayer(TLayer& layer, bool byInEdges) {
  for (const int index : layer) {
    TLayoutNode& node = At(index);
    const std::vector<int>& edges = byInEdges ? node.InEdges : node.OutEdges;
    long sum = 0;
    for (const int edge : edges) sum += At(byInEdges ? EdgeAt(edge).From : EdgeAt(edge).To).Position;
    node.Barycentre =
        edges.empty() ? 0 : static_cast<float>(static_cast<double>(sum) / static_cast<double>(edges.size()));
  }
  QuickSort(
      layer, [this](int node) { return At(node).Barycentre; }, 0, static_cast<std::ptrdiff_t>(layer.size()) - 1);
}

long TSugiyamaLayout::CountCrossings() {
  long crossings = 0;
  std::vector<long> ends;  // a binary indexed tree: how many edges so far end at each place
  for (std::size_t i = 0; i + 1 < layers_.size(); ++i) {
    ends.assign(layers_[i + 1].size() + 1, 0);
    long edges = 0;
    for (const int node : layers_[i]) {
      for (const int edge : At(node).OutEdges) {
        long before = 0;  // end at the same place or above it
        const int end = At(EdgeAt(edge).To).Position;
        for (int k = end + 1; k > 0; k -= k & -k) before += ends[static_cast<std::size_t>(k)];
        crossings += edges - before;
      }
      for (const int edge : At(node).OutEdges) {
        const auto place = static_cast<std::size_t>(At(EdgeAt(edge).To).Position);
        for (std::size_t k = place + 1; k < ends.size(); k += k & (~k + 1)) ++ends[k];
      }
      edges += static_cast<long>(At(node).OutEdges.size());
    }
  }
  return crossings;
}

// --- Coordinates

void TSugiyamaLayout::AssignCoordinates() {
  int x = Margin;
  for (const TLayer& layer : layers_) {
    int y = Margin, width = 0;
    for (const int index : layer) {
      TLayoutNode& node = At(index);
      node.X = x;
      node.Y = y;
      y += node.Height + NodeGap;
      width = std::max(width, node.Width);
    }
    x += width + ColumnGap;
  }

  long before = std::numeric_limits<long>::max();
  std::vector<float> forces;
  for (int pass = 0; pass < MostRelaxPasses; ++pass) {
    long total = 0;  // how far all nodes are from their neighbours
    for (const TLayer& layer : layers_) {
      forces.clear();
      for (const int index : layer) {
        const TLayoutNode& node = At(index);
        long pull = 0;
        for (const int edge : node.InEdges) pull += At(EdgeAt(edge).From).Centre() - node.Centre();
        for (const int edge : node.OutEdges) pull += At(EdgeAt(edge).To).Centre() - node.Centre();
        total += std::abs(pull);
        const std::size_t edges = node.InEdges.size() + node.OutEdges.size();
        forces.push_back(edges ? static_cast<float>(pull) * (1 / static_cast<float>(edges)) : 0);
      }
      RelaxLayer(layer, forces);
    }
    if (total >= before || total == 0) return;
    before = total;
  }
}

/// Moves nodes as far as they are pulled and have room. Those that touch and press against each other move as one.
void TSugiyamaLayout::RelaxLayer(const TLayer& layer, const std::vector<float>& forces) {
  const auto bottom = [&](std::size_t i) { return At(layer[i]).Y + At(layer[i]).Height; };
  for (std::size_t first = 0, next; first < layer.size(); first = next) {
    float sum = forces[first];
    for (next = first + 1; next < layer.size(); ++next) {
      if (forces[next] > forces[next - 1] || At(layer[next]).Y - bottom(next - 1) > NodeGap) break;
      sum += forces[next];
    }
    const float mean = sum * (1 / static_cast<float>(next - first));
    int move = static_cast<int>(std::nearbyint(mean));
    if (mean > 0 && next < layer.size()) move = std::min(move, At(layer[next]).Y - bottom(next - 1) - NodeGap);
    if (mean < 0) {
      const int highest = first == 0 ? Margin : bottom(first - 1) + NodeGap;
      move = std::max(move, highest - At(layer[first]).Y);
    }
    for (std::size_t i = first; i < next; ++i) At(layer[i]).Y += move;
  }
}

}  // namespace meshlo
