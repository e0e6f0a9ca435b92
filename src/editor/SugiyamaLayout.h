#pragma once

#include <vector>

namespace meshlo {

/// Arranges the nodes of a directed graph in columns, the layers, so that edges run from left to right, few of them
/// cross, and connected nodes are at similar heights. An edge is a single curve from the middle of one node to the
/// middle of the other, and horizontal at both ends. If possible, no node covers an edge of other nodes.
class TSugiyamaLayout {
 public:
  struct TNode {
    int Width = 0, Height = 0;
    int Level = 0;     // distance from the top of the node to the ends of its edges
    int X = 0, Y = 0;  // position of the top left corner
  };

  /// Returns the index of the new node.
  int AddNode(int width, int height, int level);
  /// Several edges between the same two nodes pull them together more strongly. The ports are the places where the edge
  /// leaves one node and enters the other, in pixels below the levels of these nodes.
  void AddEdge(int from, int to, int fromPort = 0, int toPort = 0);
  /// Computes the layout. Call it only once. Throws an Exception if the graph is empty, or has cycles that cannot be
  /// broken, such as an edge from a node to itself.
  void Execute();
  const TNode& Node(int index) const { return nodes_[static_cast<std::size_t>(index)]; }

 private:
  struct TEdge {
    int From, To;
    int FromPort = 0, ToPort = 0;
  };
  struct TLayoutNode : TNode {
    int Layer = 0;
    int Position = 0;  // orders the nodes of a layer: an index or, after AssignRows, a height
    float Barycentre = 0;
    std::vector<int> InEdges, OutEdges;
    // For a dummy node, the ends of its edge. A dummy node stands for a long edge in a layer that the edge passes.
    int Start = -1, End = -1;
    bool Isolated() const { return InEdges.empty() && OutEdges.empty(); }
    bool IsDummy() const { return Start >= 0; }
  };
  struct TCycleSearch;
  class TLevels;
  using TLayer = std::vector<int>;

  TLayoutNode& At(int node) { return nodes_[static_cast<std::size_t>(node)]; }
  TEdge& EdgeAt(int edge) { return edges_[static_cast<std::size_t>(edge)]; }
  /// Returns a number that orders the ends of edges in a layer by node, then by port.
  int PlaceOf(int node, int port) { return At(node).Position * 4096 + port; }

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
  std::vector<int> order_;  // in topological order, followed by the dummy nodes
  std::vector<TLayer> layers_;
};

}  // namespace meshlo
