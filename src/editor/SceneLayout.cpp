#include "editor/SceneLayout.h"

#include "editor/ModuleVisualObject.h"
#include "editor/SugiyamaLayout.h"
#include "graph/ModularConnection.h"
#include "graph/ModularMap.h"
#include "platform/Numbers.h"

namespace meshlo {

void LayoutScene(TModularScene& scene) {
  TSugiyamaLayout layout;
  std::unordered_map<TModuleVisualObject*, int> nodes;
  std::vector<TModuleVisualObject*> boxes;
  for (const auto& item : scene.Items()) {
    auto* const box = dynamic_cast<TModuleVisualObject*>(item.get());
    if (!box) continue;
    const TRectF& extent = box->Extent();
    nodes[box] = layout.AddNode(RoundToInt(extent.Right - extent.Left), RoundToInt(extent.Bottom - extent.Top),
                                RoundToInt(box->Position().Y - extent.Top));
    boxes.push_back(box);
  }
  // The ports of a box are arranged around a point that is one line above its anchor. A single port is at height 0.
  const auto heightOf = [line = scene.DispMetrics().ScaleFloor(1)](const TPortScreenPos& port) {
    return port.Anchor.Y + line - RoundToInt(port.Owner->Anchor().Y);
  };
  for (TModuleVisualObject* box : boxes) {
    for (const TPortScreenPos& port : box->Ports()) {
      if (port.IO->IsInput) continue;
      for (const TModularConnection* wire : port.IO->Connections) {
        const TPortScreenPos* end = scene.FindPort(wire->Input);
        if (end) layout.AddEdge(nodes[box], nodes[end->Owner], heightOf(port), heightOf(*end));
      }
    }
  }
  // This edge keeps the nodes of the host at both sides, even if one of them has no wire.
  const TModularModule &from = *scene.Map()->FromNode, &to = *scene.Map()->ToNode;
  if (!from.HasConnections() || !to.HasConnections())
    layout.AddEdge(nodes[scene.FindBox(&from)], nodes[scene.FindBox(&to)]);
  layout.Execute();
  for (TModuleVisualObject* box : boxes) {
    const TSugiyamaLayout::TNode& node = layout.Node(nodes[box]);
    box->MoveTo(static_cast<float>(node.X + node.Width / 2), static_cast<float>(node.Y + node.Level));
  }
}

}  // namespace meshlo
