/*
 * Arranges the boxes of a scene with a layered graph layout: boxes become nodes in whole pixels,
 * connections become edges, and the result moves the boxes.
 */
#include "editor/LayoutWrapper.h"

#include <cmath>

#include "editor/ModuleVisualObject.h"
#include "editor/SugiyamaLayout.h"
#include "graph/ModularConnection.h"
#include "graph/ModularModule.h"

namespace meshlo {

void LayoutScene(TModularScene& scene) {
  TSugiyamaLayout layout;
  std::unordered_map<TModuleVisualObject*, int> nodes;
  std::vector<TModuleVisualObject*> boxes;
  for (const auto& item : scene.Items()) {
    auto* const box = dynamic_cast<TModuleVisualObject*>(item.get());
    if (!box) continue;
    const auto pixels = [](float value) { return static_cast<int>(std::nearbyint(value)); };
    const TRectF& extent = box->Extent();
    nodes[box] = layout.AddNode(pixels(extent.Right - extent.Left), pixels(extent.Bottom - extent.Top));
    boxes.push_back(box);
  }
  // The edges need a second pass, after all boxes have nodes: looking up a box without one would
  // silently yield node 0.
  for (TModuleVisualObject* box : boxes) {
    for (const TModularIO* port : box->Module().ActiveOutputs) {
      for (const TModularConnection* wire : port->Connections) {
        // Connections to a port that the scene does not show add no edge.
        if (const TPortScreenPos* end = scene.FindPort(wire->Input)) layout.AddEdge(nodes[box], nodes[end->Owner]);
      }
    }
  }
  layout.Execute();
  for (TModuleVisualObject* box : boxes) {
    const TSugiyamaLayout::TNode& node = layout.Node(nodes[box]);
    // A node at X 100 with a width of 80 moves its box to 140.
    box->MoveTo(static_cast<float>(node.X + node.Width / 2), static_cast<float>(node.Y + node.Height / 2));
  }
}

}  // namespace meshlo
