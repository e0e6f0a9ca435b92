#pragma once

#include <cstdint>
#include <vector>

#include "raster/DIB.h"
#include "raster/Regions.h"
#include "toolkit/look/DispMetrics.h"
#include "window/ControlCanvas.h"

namespace meshlo {

/// A set of options for the painting and input of a self-drawn control.
using TQuickOptions = std::uint32_t;
constexpr TQuickOptions qoNoFlicker = 1;             // no effect: all controls are painted into an image first
constexpr TQuickOptions qoTransparent = 8;           // the controls behind it show through
constexpr TQuickOptions qoPaintHost = 0x10;          // paints all self-drawn controls in its window
constexpr TQuickOptions qoNoOwnPaint = 0x20;         // only its children are painted
constexpr TQuickOptions qoPaintOverChildren = 0x40;  // painted again after its children
constexpr TQuickOptions qoEraseBackground = 0x80;
constexpr TQuickOptions qoSolid = 0x200;        // receives the mouse
constexpr TQuickOptions qoTouchTarget = 0x400;  // receives touch input
// Receives the mouse only where something is drawn, not in its whole rectangle.
constexpr TQuickOptions qoPreciseHitTest = 0x800;
constexpr TQuickOptions qoNoScroll = 0x1000;    // stays in place when its parent scrolls
constexpr TQuickOptions qoHotMargins = 0x2000;  // receives the mouse in its margins, too

struct TQuickPaintItem {
  enum TKind : std::uint8_t { Plain, Window, Host, Overlay };

  TControl* Control = nullptr;  // nullptr after it was removed
  TPoint Offset;                // the control's position in the container
  TRect Bounds;                 // bounds of the visible part, in the container's coordinates
  TOwnedRegion Region;          // the visible part; nullptr if it fills Bounds
  TKind Kind = Plain;
};

/// The controls that a container paints, with their visible parts, from front to back.
struct TQuickPaintList {
  std::vector<TQuickPaintItem> Items;
  bool Valid = false;
  int LockCount = 0;  // above 0, the list is neither rebuilt nor queried

  /// Returns the item of a child, or nullptr if nothing of the child is visible.
  const TQuickPaintItem* Find(const TControl* child) const;
};

/// The canvas of a self-drawn control, with all data that painting needs.
class TQuickControlCanvasEx final : public TControlCanvas {
  MESHLO_CLASS(TQuickControlCanvasEx, TControlCanvas)
 public:
  /// The image into which the control draws while it is painted, otherwise nullptr. The origin is the control's top
  /// left corner.
  TDIB* DIB = nullptr;
  TQuickPaintList PaintList;
  std::size_t PaintIndex = 0;  // index in the parent's paint list; outdated if the control is not listed
  TQuickOptions QuickOptions = 0;
  TDispMetrics* DispMetrics = UnscaledDispMetrics;  // borrowed
  bool PaintsOverChildren = false;                  // in the second pass of qoPaintOverChildren
  int ContentTop = 0;                               // scrolling children are clipped above this line

  void Create(TControl* control);
  void Destroy() override;

  void BeginPaint(TDIB& dib);
  void EndPaint();

 protected:
  /// Makes the drawing functions of the window framework draw into DIB, too.
  void CreateHandle() override;

 private:
  TPaintContext context_;
  TOwnedRegion clip_;
};

/// Returns nullptr for controls that are not self-drawn.
TQuickControlCanvasEx* QuickCanvasOf(const TControl* control);

}  // namespace meshlo
