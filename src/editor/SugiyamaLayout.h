#pragma once

#include <vector>

namespace meshlo {

/// Places the nodes of a directed graph in columns, the layers, so that edges run from left to right, few of them
/// cross, and each node is about as high as its neighbours. An edge is one curve that leaves both ends sideways; where
/// there is a way, no node covers one that is not its own.
class TSugiyamaLayout {
 public:
  struct TNode {
    int Width = 0, Height = 0;
    int Level = 0;     // where its edges end, from the top
    int X = 0, Y = 0;  // of the top left corner
  };

  /// Returns its index.
  int AddNode(int width, int height, int level);
  /// Several edges between the same two nodes pull more strongly.
  void AddEdge(int from, int to);
  /// Once. Raises an Exception for an empty graph, and where cycles are left: nodes that lead to themselves.
  void Execute();
  const TNode& Node(int index) const { return nodes_[static_cast<std::size_t>(index)]; }

 private:
  struct TEdge {
    int From, To;
  };
  struct TLayoutNode : TNode {
    int Layer = 0;
    int Position = 0;  // in its layer
    float Barycentre = 0;
    std::vector<int> InEdges, OutEdges;
    int Start = -1, End = -1;  // of the long edge that passes its layer here, for which such a node stands
    bool Isolated() const { return InEdges.empty() && OutEdges.empty(); }
    bool IsDummy() const { return Start >= 0; }
  };
  struct TCycleSearch;
  class TLevels;
  using TLayer = std::vector<int>;

  TLayoutNode& At(int node) { return nodes_[static_cast<std::size_t>(node)]; }
  TEdge& EdgeAt(int edge) { return edges_[static_cast<std::size_t>(edge)]; }

  void BreakCycles();
  void ReverseEdge(int edge);
  void SortTopologically();
  void AssignLayers();
  void InsertDummyNodes();
  void FillLayers();

  void OrderLayers();
  void SortLayer(TLayer& layer, bool byInEdges);
  long CountCrossings();

  void AssignColumns();
  void AssignRows();

  std::vector<TLayoutNode> nodes_;
  std::vector<TEdge> edges_;
  std::vector<int> order_;  // of the nodes: those that an edge leaves come before those that it reaches
  std::vector<TLayer> layers_;
};

}  // namespace meshlo
