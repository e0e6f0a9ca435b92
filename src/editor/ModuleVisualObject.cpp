/*
 * Keeps the box of one module in step with the module and lays it out, hit-tests it and paints it.
 * The constructor and RebuildPorts enter the box and its ports into the lookup tables of the
 * scene, and the destructor removes them. LayoutCaption builds the outline from the inside out:
 * body, ports, caption, and then the panel with latency and load above everything. The anchors
 * that LayoutPorts stores are used by HitTest here and by the scene, which paints ports and wires.
 * A change of image, ports or panel width leads to UpdateScreenPositions.
 */
#include "editor/ModuleVisualObject.h"

#include <algorithm>
#include <cmath>

#include "bindings/abi/GlyphFont.h"
#include "editor/WirePainter.h"
#include "graph/ModularMap.h"
#include "modules/ModularPlugin.h"
#include "platform/Numbers.h"
#include "settings/Translation.h"

namespace meshlo {

constexpr TPixel ProblemColor = 0xFFE04030;

// Fills columns of 8 rows and makes them longer only when more than 4 columns would be needed. 12
// ports give 8 rows in 2 columns. No ports give 0 rows in 1 column, so callers must not divide by
// Rows without checking the count.
TPortGrid ComputePortGrid(int ports) {
  constexpr int usualRows = 8, maxRows = 20, maxColumns = 4;
  if (ports <= 5) return {ports, 1};
  const auto divided = [ports](int by) { return (ports + by - 1) / by; };
  // Rows grow in steps of 3 up to 20: 40 ports need 5 columns of 8, so they get 4 columns of 11.
  // If 20 rows are still too few, the next step starts from the rows that 4 columns require: 81
  // ports give 21 + 3 = 24 rows, which ends the loop.
  int rows = usualRows;
  while (divided(rows) > maxColumns) rows = (rows < maxRows ? rows : divided(maxColumns)) + 3;
  // A single column is no longer than its ports: 6 ports give 6 rows, not 8.
  return {std::min(rows, ports), divided(rows)};
}

TModuleVisualObject::TModuleVisualObject(TModularScene& scene, TModularModule& module)
    : TSceneItem(scene), module_(module) {
  scene.boxes_[&module] = this;
  RebuildPorts();
  // Comes last because it can call OnModuleFailed for a module that already has a problem. The
  // handler then gets a box that is registered and has its ports.
  UpdateThumbnail();
}

TModuleVisualObject::~TModuleVisualObject() {
  TModularScene& scene = GraphScene();
  scene.boxes_.erase(&module_);
  // The scene keeps pointers to elements of ports_, which die with this box. They must be gone
  // before PortsChanged makes the scene react.
  for (const TPortScreenPos& port : ports_) scene.ports_.erase(port.IO);
  scene.PortsChanged();
}

String TModuleVisualObject::GetProblem() const {
  // Modules that are not plug-ins have no problem to report and yield an empty string.
  const auto* const plugin = dynamic_cast<const TModularPlugin*>(&module_);
  return plugin ? plugin->GetProblem() : String();
}

String TModuleVisualObject::GetHint() const {
  const String problem = GetProblem(), &name = module_.Caption;
  if (problem.empty()) return name;
  // The name is searched with its quotation marks, so that a short name does not match inside
  // another word. For a module named Echo, a problem that mentions "Echo" in quotes stands alone;
  // any other becomes "Echo: " and the problem.
  const bool namesIt = problem.find(u'"' + name + u'"') != String::npos;
  return namesIt ? problem : name + u": " + problem;
}

void TModuleVisualObject::UpdateThumbnail() {
  // The exchange stores the new state and returns the old one, and the right side then reads the
  // new one. `failed` is therefore true only when the module turns from working to silent, not on
  // each update while the problem lasts.
  const bool failed = !std::exchange(isSilent_, !GetProblem().empty()) && isSilent_;
  thumbnail_ = module_.GetImage();
  if (!thumbnail_) thumbnail_ = GraphScene().OnFindThumbnail(module_);
  // GetSize returns the size of the image, so the layout has to follow every change of it.
  UpdateScreenPositions();
  PaintBox()->Invalidate();
  if (failed) GraphScene().OnModuleFailed(*this);
}

void TModuleVisualObject::RebuildPorts() {
  TModularScene& scene = GraphScene();
  // The old entries are found through the ports in ports_, so they must be erased before the list
  // is cleared.
  for (const TPortScreenPos& port : ports_) scene.ports_.erase(port.IO);
  ports_.clear();
  // The scene stores the addresses of the elements. Reserving room for all of them keeps push_back
  // from moving the elements and leaving those pointers dangling.
  ports_.reserve(module_.ActiveInputs.size() + module_.ActiveOutputs.size());
  const auto list = [&](const auto& ports) {
    for (TModularIO* port : ports) {
      ports_.push_back({.IO = port, .Owner = this});
      scene.ports_[port] = &ports_.back();
    }
  };
  list(module_.ActiveInputs);
  // Taken between the two lists: the ports before this index are inputs, the rest are outputs.
  inputCount_ = ports_.size();
  list(module_.ActiveOutputs);
  scene.PortsChanged();
  UpdateScreenPositions();
}

// --- Layout

void TModuleVisualObject::Rescale() {
  // The image is renewed before the base class rescales, because its pixel size determines the
  // size of the box.
  UpdateThumbnail();
  TSceneItem::Rescale();
}

// The size of an image is used as it is, in pixels. Only the substitute square is scaled here.
TPointF TModuleVisualObject::GetSize() {
  constexpr int sizeWithoutPicture = 32;
  if (!thumbnail_) {
    const auto side = static_cast<float>(Scene().DispMetrics().ScaleFloor(sizeWithoutPicture));
    return {side, side};
  }
  return {static_cast<float>(thumbnail_->GetWidth()), static_cast<float>(thumbnail_->GetHeight())};
}

String TModuleVisualObject::GetCaption() {
  return module_.IsDebugMode() ? module_.Caption + u" " + FainterText + u"!DEBUG!" + NormalText : module_.Caption;
}

void TModuleVisualObject::LayoutCaption(int& left, int& top, TPointF& size) {
  TSceneItem::LayoutCaption(left, top, size);
  const TRect& body = ItemRect();
  // LayoutPorts needs the body, and the caption and panel below need the area of the ports, so
  // this order matters.
  const TRect ports = LayoutPorts();
  // A caption that is wider than the body is placed below the ports, if they extend below the body.
  if (captionRect_.Left < body.Left) captionRect_ = captionRect_.Moved(0, std::max(ports.Bottom - body.Bottom, 0));
  TRect area = Union(ports, body);
  // An empty caption must not extend the area to wherever its rectangle happens to be.
  if (captionRect_.Width() > 0) area = Union(area, captionRect_);
  UpdatePanelTexts();
  // The panel sits on top of the area gathered so far, so it has to be joined last.
  if (!panel_.empty()) area = Union(area, LayoutPanel(area.Top));
  // Uses the top that the ports would have without the margin limit. With the body at 100, the
  // area at 90 and portsTop_ at 70, the overhang is 30 rather than 10.
  overhang_ = body.Top - std::min(area.Top, portsTop_);
  left = area.Left;
  top = area.Top;
  size = {static_cast<float>(area.Width()), static_cast<float>(area.Height())};
}

/// The input node of the host has neither latency nor load, and its output node has no load.
void TModuleVisualObject::UpdatePanelTexts() {
  panel_.clear();
  const TModularScene& scene = GraphScene();
  const TModularMap& map = *module_.Map;
  if (&module_ == map.FromNode.get()) return;
  if (scene.ViewOptions() & voLatency) {
    const auto add = [this](StringView format, int frames) {
      // A latency of 0 gets no line, so the panel can stay empty although the option is on.
      if (frames > 0) panel_.push_back({TranslateWithNumber(format, frames), {}});
    };
    add(u"self: %d samples", module_.OwnLatency);
    add(u"total: %d samples", module_.TotalLatency);
  }
  // The load must remain the last line, because UpdateCpuText replaces the text at the back of
  // panel_.
  if (HasCpuText()) panel_.push_back({PercentFigure(u"cpu: %.1f%%", module_.CPUPercent), {}});
}

bool TModuleVisualObject::HasCpuText() const {
  return (GraphScene().ViewOptions() & voPerformance) && &module_ != module_.Map->FromNode.get() &&
         &module_ != module_.Map->ToNode.get();
}

void TModuleVisualObject::UpdateCpuText() {
  if (!HasCpuText() || panel_.empty()) return;
  String& shown = panel_.back().Text;
  const String text = PercentFigure(u"cpu: %.1f%%", module_.CPUPercent);
  // Texts of equal length are taken to be equally wide and keep their layout. Going from 9.9% to
  // 10.0% adds a character and so causes a new layout.
  const bool sameWidth = text.size() == shown.size();
  shown = text;
  if (!sameWidth) UpdateScreenPositions();
}

/// Places the panel with its lines above everything else.
TRect TModuleVisualObject::LayoutPanel(int bottom) {
  const TDispMetrics& metrics = Scene().DispMetrics();
  const int sideMargin = metrics.ScaleFloor(4), endMargin = metrics.ScaleFloor(2), gap = metrics.ScaleFloor(5);
  int width = 0, height = 2 * endMargin;
  for (TPanelLine& line : panel_) {
    double textWidth = 0, textHeight = 0;
    Scene().QuickFont()->TextExtentF(line.Text, textWidth, textHeight,
                                     TextNoAccelerator | TextReturnRect | TextReturnCovered);
    // Lines are first placed relative to the panel. `height` already includes both end margins, so
    // subtracting one leaves the top margin: with a margin of 2 the first line starts at 2.
    line.Rect = {0, height - endMargin, RoundUpToInt(textWidth) + metrics.ScaleFloor(1), 0};
    height += RoundUpToInt(textHeight) + metrics.ScaleFloor(1);
    line.Rect.Bottom = height - endMargin;
    width = std::max(width, line.Rect.Right);
  }
  width += 2 * sideMargin;
  const TRect& body = ItemRect();
  panelRect_.Left = body.Left + body.Width() / 2 - width / 2;
  panelRect_.Top = bottom - gap - height;
  panelRect_.Right = panelRect_.Left + width;
  panelRect_.Bottom = panelRect_.Top + height;
  // The position of the panel depends on its full width and height, so the lines can move to
  // client pixels only now.
  for (TPanelLine& line : panel_) line.Rect = line.Rect.Moved(panelRect_.Left + sideMargin, panelRect_.Top);
  return panelRect_;
}

/// Places inputs on the left and outputs on the right, in columns from top to bottom. Returns the area of ports and
/// body.
TRect TModuleVisualObject::LayoutPorts() {
  TModularScene& scene = GraphScene();
  const int size = scene.PortSize(), step = size + scene.PortGap(), line = scene.DispMetrics().ScaleFloor(1);
  // Half the space that a port takes up, including one line for its outline.
  const int half = size / 2 + line;
  const TRect& body = ItemRect();
  TRect area = body;
  portsTop_ = body.Top;
  const auto place = [&](std::size_t first, std::size_t count, int left) {
    const TPortGrid grid = ComputePortGrid(static_cast<int>(count));
    // Centers the rows on the anchor of the box: with 8 rows and a step of 12, the first port lies
    // 42 pixels above it, less one line.
    const int centered = RoundToInt(Anchor().Y) - step * (grid.Rows - 1) / 2 - line;
    // Recorded before the limit below is applied, for the overhang.
    portsTop_ = std::min(portsTop_, centered - half);
    // The user cannot scroll to anything above the margin.
    const int top = std::max(centered, body.Top - scene.MaxMarginY() + half);
    for (std::size_t i = 0; i < count; ++i) {
      const int at = static_cast<int>(i);
      // Fills one column after the other: with 8 rows, index 9 becomes column 1, row 1. Rows
      // cannot be 0 here, since the loop runs only if there are ports.
      const TPoint anchor{left + at / grid.Rows * step, top + at % grid.Rows * step};
      ports_[first + i].Anchor = anchor;
      area = Union(area, {anchor.X - half, anchor.Y - half, anchor.X + half, anchor.Y + half});
    }
  };
  const int inputColumns = ComputePortGrid(static_cast<int>(inputCount_)).Columns;
  place(0, inputCount_, body.Left - step * inputColumns + size / 2 - line);
  place(inputCount_, ports_.size() - inputCount_, body.Right + size / 2 + scene.PortGap());
  return area;
}

// --- Mouse and painting

/// Ports take precedence over names, and names over wires, even if those are nearer to the mouse.
TSceneHit TModuleVisualObject::HitTest(TShiftState shift, float x, float y) {
  if (const TSceneHit body = TSceneItem::HitTest(shift, x, y)) return body;
  // These offsets rank the hits, since the smallest distance wins. A port hit on its dot keeps its
  // plain distance, a name counts as 1000, and wires and ports that are merely close start at
  // 2000.
  constexpr float nameDistance = 1e3f, otherDistance = 2e3f;
  TModularScene& scene = GraphScene();
  const bool wiring = scene.DragMode() == dmWire;
  TSceneHit best;
  if (!wiring && captionRect_.Contains({RoundToInt(x), RoundToInt(y)}))
    best = {ItemPart, static_cast<TSceneItem*>(this), nameDistance};
  const auto reach = static_cast<float>(scene.PortReach()), dot = static_cast<float>(scene.PortSize()) * 0.75f;
  // The type behind `object` depends on `part`: a TModularIO for ports, a TModularConnection for
  // wires.
  const auto consider = [&](int part, void* object, float atX, float atY, float tieBreak = 0) {
    float distance = std::hypot(x - atX, y - atY);
    if (distance >= reach) return;
    distance += tieBreak;
    // With a port size of 8 the dot reaches 6 pixels. A port 5 pixels away scores 5 and beats a
    // name, while one 7 pixels away scores 2007 and loses to it.
    if (part != PortPart || distance >= dot) distance += otherDistance;
    if (!best || distance < best.Distance) best = {part, object, distance};
  };
  for (const TPortScreenPos& port : ports_) {
    if ((wiring && !port.Candidate) || !scene.Shows(port.IO->IOType)) continue;
    const auto atX = static_cast<float>(port.Anchor.X), atY = static_cast<float>(port.Anchor.Y);
    consider(PortPart, port.IO, atX, atY);
    // Wires are offered by the box of their output alone and are no targets while a wire is
    // dragged.
    if (wiring || port.IO->IsInput) continue;
    for (TModularConnection* connection : port.IO->Connections) {
      const TPortScreenPos* input = scene.FindPort(connection->Input);
      if (!input) continue;
      // The middles of two wires can coincide. The wire that is nearer to the mouse then wins.
      const auto tieBreak = static_cast<float>(DistanceFromWire(input->Anchor, port.Anchor, {x, y})) / 1000;
      consider(WirePart, connection, (atX + static_cast<float>(input->Anchor.X)) / 2,
               (atY + static_cast<float>(input->Anchor.Y)) / 2, tieBreak);
    }
  }
  return best;
}

void TModuleVisualObject::Paint(TDIB& image) {
  const TRect body = LocalItemRect();
  if (isSilent_) image.FillRoundRect(body, Scene().DispMetrics().ScaleFloor(4), ProblemColor, 256);
  if (thumbnail_) {
    thumbnail_->DrawDIBAlpha(image, body.Left, body.Top, thumbnail_->BoundsRect(), 256);
  } else {
    image.FillRectAlpha(body, 0xFFA0A0A0);
  }
  if (!panel_.empty()) {
    // The panel is stored in client pixels, but the image begins at the corner of this control.
    const int dx = -ControlRect().Left, dy = -ControlRect().Top;
    image.FramedFillRect(panelRect_.Moved(dx, dy), 0xFFB0B0B0, 0xFF808080, 92, 1);
    for (const TPanelLine& line : panel_) {
      TRect rect = line.Rect.Moved(dx, dy);
      image.DrawTextRect(*Scene().QuickFont(), line.Text, rect, TextNoAccelerator, 0xFFFFFFFF);
    }
  }
  TSceneItem::Paint(image);
}

}  // namespace meshlo
