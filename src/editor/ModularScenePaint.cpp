/*
 * Paints the wires, ports and figures of a modular scene, and splits the picture in two while
 * boxes are dragged. PaintBackground then paints what stays in place into unmovedImage_ once,
 * copies it on later paints and paints what moves over it. paintedPart_ holds which of the two
 * parts is due, while IsMoved and TouchesMoved sort boxes, ports and wires into them.
 * InvalidateDrag repaints the old and new area of the drag and keeps the stored image; Invalidate
 * drops it.
 */
#include <algorithm>
#include <cmath>

#include "bindings/abi/GlyphFont.h"
#include "editor/ModuleVisualObject.h"
#include "editor/WirePainter.h"
#include "graph/ModularConnection.h"
#include "graph/ModularMap.h"
#include "platform/Numbers.h"
#include "runtime/Scope.h"

namespace meshlo {
namespace {

constexpr float WireWidth = 1.4f;
constexpr float Faded = 0.15f;  // opacity of everything that the current drag does not affect

// Replaces the top byte, which holds the alpha, and keeps the color below it. The opacity must lie
// between 0 and 1, as a larger value would not fit into the byte: 0.5 gives 127.5, which rounds to
// 128.
TPixel WithOpacity(TPixel color, float opacity) {
  return (color & 0xFFFFFF) | static_cast<TPixel>(std::lround(255 * opacity)) << 24;
}

}  // namespace

/// Gives the nodes of the host their own color on the minimap.
void TModularScene::MarkHostNodes(TSceneItem& item, TMinimap::TLook& look) {
  // The cast is unchecked, so every item of this scene has to be a TModuleVisualObject.
  const TModularModule& module = static_cast<TModuleVisualObject&>(item).Module();
  if (&module == map_->FromNode.get() || &module == map_->ToNode.get()) look.Color = 0xFFB5943A;
}

void TModularScene::Invalidate() {
  // The stored image may show outdated content after any general change, so the next paint during
  // a drag builds it again.
  unmovedImage_.reset();
  Super::Invalidate();
}

/// Returns the area that the dragged boxes and their wires cover.
TRect TModularScene::MovedArea() const {
  const int reach = DispMetrics().ScaleFloor(20);  // how far wires and ports extend beyond their ends
  TRect area;
  // The first rectangle replaces the empty area instead of being joined with it, so the result
  // does not stretch to the default position.
  const auto add = [&](const TRect& rect) { area = area.Empty() ? rect : Union(area, rect); };
  for (const auto& item : Items()) {
    auto& box = static_cast<TModuleVisualObject&>(*item);
    if (!IsMoved(box)) continue;
    add(Grown(box.ControlRect(), reach));
    for (const TPortScreenPos& port : box.Ports()) {
      for (const TModularConnection* wire : port.IO->Connections) {
        // The other end often belongs to a box that stays in place. Its surroundings must be
        // included, because the wire between the two changes over its whole length.
        if (const TPortScreenPos* end = FindPort(wire->OtherEnd(port.IO)))
          add(Grown({end->Anchor.X, end->Anchor.Y, end->Anchor.X + 1, end->Anchor.Y + 1}, reach));
      }
    }
  }
  return area;
}

void TModularScene::InvalidateDrag() {
  if (!moving_ || !unmovedImage_) return Invalidate();
  // MovedArea is evaluated before the exchange stores it, so `before` is the area of the previous
  // step. Both areas are repainted: the old one to remove the boxes there, the new one to show
  // them.
  const TRect before = std::exchange(movedArea_, MovedArea());
  InvalidateRect(Union(before, movedArea_));
}

void TModularScene::PaintBackground() {
  // Painting into unmovedImage_ below enters this method again. paintedPart_ is then no longer
  // All, so the nested call takes this way out instead of recursing.
  if (!moving_ || paintedPart_ != TPart::All) return Super::PaintBackground();
  TDIB& image = *QuickCanvas().DIB;
  if (!unmovedImage_) {
    unmovedImage_ = TDIB::CreateDIB(Width(), Height());
    // Gives the first InvalidateDrag a previous area to clear.
    movedArea_ = MovedArea();
    const During part(paintedPart_, TPart::Unmoved);
    PaintQuickControlToDIB(this, *unmovedImage_, 0, 0);
    QuickCanvas().BeginPaint(image);  // again: painting the other image has used the canvas
  }
  // Copies just the part that is being repainted, limited to the size of the stored image.
  const TRect clip = Intersection(image.ClipRect(), unmovedImage_->BoundsRect());
  unmovedImage_->DrawDIB(image, clip.Left, clip.Top, clip);
  const During part(paintedPart_, TPart::Moved);
  Super::PaintBackground();
}

void TModularScene::PaintContent(TDIB& image) {
  if ((viewOptions_ & voPerformance) && Paints(false)) PaintPerformancePanel(image);
  PaintWires(image);
  if (dragMode_ == dmWire) PaintDragWire(image);
  // Goes from the last item to the first, so ports of earlier items end up on top.
  for (auto place = Items().rbegin(); place != Items().rend(); ++place) {
    TSceneItem& item = **place;
    // The layout reserves about half a port size around each anchor, but a hot port grows to 0.9
    // port sizes while wiring. The margin keeps such a port from being skipped at the edge of the
    // clip.
    const bool isSeen = !Intersection(Grown(item.ControlRect(), PortSize()), image.ClipRect()).Empty();
    if (isSeen) PaintPorts(image, static_cast<TModuleVisualObject&>(item));
  }
}

void TModularScene::PaintPorts(TDIB& image, TModuleVisualObject& box) {
  const float scale = DispMetrics().Scale;
  const bool wiring = dragMode_ == dmWire;
  for (const TPortScreenPos& port : box.Ports()) {
    const TModularIO& io = *port.IO;
    const bool moves = moving_ && TouchesMoved(port);
    if (!Shows(io.IOType) || !Paints(moves)) continue;
    const TIOTypeColors& colors = IOTypeColors(io.IOType);
    const bool hot = Hover().Part == PortPart && Hover().Object == &io;
    // With a port size of 10 the radius is 5, or 8 under the mouse and 9 while wiring. An active
    // port without wires pulses below that: phase 0.1 gives 0.65 of the radius, and phases from a
    // third on give all of it.
    float radius = static_cast<float>(PortSize()) / 2;
    if (hot) radius *= wiring ? 1.8f : 1.6f;
    // If the port has a wire, the arrows on the wire show the activity.
    if ((viewOptions_ & voActivity) && io.Connections.empty() && port.Phase > 0)
      radius *= (1 + std::min(3 * port.Phase, 1.f)) / 2;
    // While wiring, the ports where the wire can end and the one where it began stay opaque. While
    // boxes move, the ports that the move affects do.
    const float opacity = (wiring && !port.Candidate && &io != wireDrag_.From) || (moving_ && !moves) ? Faded : 1;
    const auto disc = [&](TPixel color, float grow) {
      image.FillCircleAA(color, static_cast<float>(port.Anchor.X), static_cast<float>(port.Anchor.Y), 0, radius + grow,
                         opacity);
    };
    // The discs are stacked from large to small, so each one leaves a ring of the one before: the
    // mark of the active port, a black outline, then the color, which is darker without wires.
    if (&io == activeIO_) disc(colors.Light, 2 * scale);
    disc(0xFF000000, 0.8f * scale);
    disc(hot ? colors.Light : io.Connections.empty() ? colors.Dark : colors.Base, -0.2f * scale);
  }
}

// The dragged box counts even if it is not selected.
bool TModularScene::IsMoved(const TModuleVisualObject& box) const { return &box == dragItem_ || box.Selected(); }

/// Returns whether the port, or the other end of one of its wires, moves with the drag.
bool TModularScene::TouchesMoved(const TPortScreenPos& port) const {
  // Puts the port at the fixed end of a moving wire into the moved part too. Otherwise it would be
  // in the stored image, and the wire would be painted over it.
  return IsMoved(*port.Owner) || std::ranges::any_of(port.IO->Connections, [&](const TModularConnection* connection) {
           const TPortScreenPos* other = FindPort(connection->OtherEnd(port.IO));
           return other && IsMoved(*other->Owner);
         });
}

void TModularScene::PaintWires(TDIB& image) {
  for (const auto& item : Items()) {
    for (const TPortScreenPos& port : static_cast<TModuleVisualObject&>(*item).Ports()) {
      // Starting from outputs alone paints each wire once, although both of its ends list it.
      if (!port.IO->IsInput && Shows(port.IO->IOType)) PaintWires(image, port);
    }
  }
}

void TModularScene::PaintWires(TDIB& image, const TPortScreenPos& output) {
  const TIOTypeColors& colors = IOTypeColors(output.IO->IOType);
  for (const TModularConnection* wire : output.IO->Connections) {
    const TPortScreenPos* input = FindPort(wire->Input);
    // A wire that has been picked up is left out, since PaintDragWire shows the wire of the drag.
    if (!input || wire == wireDrag_.PickedUp) continue;
    const bool moves = moving_ && (IsMoved(*input->Owner) || IsMoved(*output.Owner));
    if (!Paints(moves)) continue;
    // The wire whose gain is being dragged stays highlighted even when the mouse leaves it.
    const bool hot = wire == gainDrag_.Connection || (Hover().Part == WirePart && Hover().Object == wire);
    const bool silent = wire->Muted || input->Owner->IsSilent() || output.Owner->IsSilent();
    float opacity = silent ? 0.5f : 1;
    // The factors multiply: a silent wire that the drag does not affect has an opacity of 0.5 *
    // 0.15 = 0.075.
    if (dragMode_ == dmWire || (moving_ && !moves)) opacity *= Faded;
    const TPixel color = ColorAddBrightness(hot ? colors.Light : colors.Base, 16);
    DrawWire(image, DispMetrics(), input->Anchor, output.Anchor,
             {.Color = WithOpacity(color, opacity),
              .Width = hot ? WireWidth * 1.5f : WireWidth,
              .Phase = (viewOptions_ & voActivity) ? output.Phase : 0,
              .Gauge = hot && output.IO->IOType == PortType::Audio ? wire->Gain / TGainDrag::MaxGain : -1});
  }
}

void TModularScene::PaintDragWire(TDIB& image) {
  const TPortScreenPos* from = FindPort(wireDrag_.From);
  if (!from) return;
  const TPoint at{RoundToInt(DragPoint().X), RoundToInt(DragPoint().Y)};
  if (at == from->Anchor) return;
  const bool isInput = from->IO->IsInput;
  // DrawWire takes the input end first, as in PaintWires, so the mouse position stands in for
  // whichever end is still open.
  DrawWire(image, DispMetrics(), isInput ? from->Anchor : at, isInput ? at : from->Anchor,
           {.Color = IOTypeColors(from->IO->IOType).Base, .Width = WireWidth});
}

void TModularScene::PaintPerformancePanel(TDIB& image) {
  const TDispMetrics& metrics = DispMetrics();
  double width = 0, height = 0;
  // The width comes from a sample with the value 100 and not from the lines themselves, so it
  // stays the same while the figures change. No line in figures_ should be wider than this sample.
  QuickFont()->TextExtentF(PercentFigure(u"modules: %.1f%%", 100), width, height,
                           TextNoAccelerator | TextReturnRect | TextReturnCovered);
  const int line = RoundUpToInt(height) + metrics.ScaleFloor(2), margin = metrics.ScaleFloor(3);
  const int bottom = ClientHeight() - ScrollerSize(HorizontalAxis);  // the scroll bar would cover the last line
  const TRect panel{0, bottom - static_cast<int>(figures_.size()) * line - 2 * margin, RoundUpToInt(width) + 2 * margin,
                    bottom};
  image.FramedFillRect(panel, 0xFFB0B0B0, 0xFF808080, 92, 1);
  TRect text{panel.Left + margin, panel.Top + margin, panel.Right, panel.Top + margin + line};
  for (const String& figure : figures_) {
    // Each line is drawn with a copy, so `text` keeps the position from which the next line is
    // derived.
    TRect rect = text;
    image.DrawTextRect(*QuickFont(), figure, rect, TextNoAccelerator, 0xFFFFFFFF);
    text = text.Moved(0, line);
  }
}

}  // namespace meshlo
