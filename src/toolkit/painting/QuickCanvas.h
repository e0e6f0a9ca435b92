#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "raster/DIB.h"
#include "raster/Regions.h"
#include "toolkit/look/DispMetrics.h"
#include "window/ControlCanvas.h"

namespace meshlo {

/// How a self-drawn control paints and takes the mouse. A set.
using TQuickOptions = std::uint32_t;
constexpr TQuickOptions qoNoFlicker = 1;             // painted into an image first, as all are
constexpr TQuickOptions qoTransparent = 8;           // what lies beneath shows through
constexpr TQuickOptions qoPaintHost = 0x10;          // paints all self-drawn controls in its window
constexpr TQuickOptions qoNoOwnPaint = 0x20;         // only its children are painted
constexpr TQuickOptions qoPaintOverChildren = 0x40;  // paints once more after them
constexpr TQuickOptions qoEraseBackground = 0x80;
constexpr TQuickOptions qoSolid = 0x200;           // takes the mouse
constexpr TQuickOptions qoTouchTarget = 0x400;     // takes fingers
constexpr TQuickOptions qoPreciseHitTest = 0x800;  // is hit where something is drawn, not in its whole rectangle
constexpr TQuickOptions qoNoScroll = 0x1000;       // stays when the content around it is scrolled
constexpr TQuickOptions qoHotMargins = 0x2000;     // takes the mouse in its margins, too

struct TQuickPaintItem {
  enum TKind : std::uint8_t { Plain, Window, Host, Overlay };

  TControl* Control = nullptr;  // nullptr when it left since
  TPoint Offset;                // of the control in its host
  TRect Bounds;                 // of what is visible of it, in the host's coordinates
  TOwnedRegion Region;          // the visible part; nullptr when it fills its bounds
  TKind Kind = Plain;
};

/// What a container paints and how much of it can be seen, from the front to the back.
struct TQuickPaintList {
  std::vector<TQuickPaintItem> Items;
  bool Valid = false;
  int LockCount = 0;  // above 0 the list is neither built nor asked

  /// Of a child; nullptr when nothing of it can be seen.
  const TQuickPaintItem* Find(const TControl* child) const;
};

/// The canvas of every self-drawn control, and what the painting has to know of it.
class TQuickControlCanvasEx final : public TControlCanvas {
  MESHLO_CLASS(TQuickControlCanvasEx, TControlCanvas)
 public:
  /// What the control draws into while it is painted; its top left corner is the drawing origin. nullptr otherwise.
  TDIB* DIB = nullptr;
  TQuickPaintList PaintList;
  std::size_t PaintPlace = 0;  // in the list of the parent, if it is there
  TQuickOptions QuickOptions = 0;
  TDispMetrics* DispMetrics = UnscaledDispMetrics;  // borrowed
  bool PaintsOverChildren = false;                  // during the second pass
  int ContentTop = 0;                               // children that scroll do not show above it

  void Create(TControl* control);
  void Destroy() override;

  void BeginPaint(TDIB& dib);
  void EndPaint();

 protected:
  /// Lines and graphics of the window framework go into the image, too.
  void CreateHandle() override;

 private:
  TPaintContext context_;
  TOwnedRegion clip_;
};

/// nullptr for controls that are not self-drawn.
TQuickControlCanvasEx* QuickCanvasOf(const TControl* control);

}  // namespace meshlo
