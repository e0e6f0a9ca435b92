#pragma once

#include "toolkit/painting/QuickCanvas.h"
#include "window/WinControl.h"

// How self-drawn controls share a window. One container, the paint host, owns the native view. It keeps a list of the
// visible parts of the controls inside it, and paints the controls from back to front into an image that uses the
// view's own pixels. Containers inside the host have their own lists. Main thread only.

namespace meshlo {

struct TPaintHost {
  TControl* Control = nullptr;  // the nearest paint host, or the control itself if there is none
  TPoint Offset;                // the control's position in the host
};
TPaintHost FindPaintHost(TControl* control);
TPaintHost FindParentPaintHost(TControl* control);
/// Returns whether a container is painted by a host that contains it.
bool UsesQuickPaintList(const TControl* control);
/// Must be called before the control gets a view.
void SetPaintHost(TWinControl* control, bool value);

// These mark the paint lists as outdated: those of the control's host, or of its parent's host.
void InvalidateHostPaintList(TControl* control);
void InvalidateParentPaintList(TControl* control);
/// Must be called when a control leaves its parent.
void ForgetPaintItem(TWinControl* parent, const TControl* control);

/// Delays alignment and the update of the paint lists until a series of changes is complete.
class TPaintListLock {
 public:
  explicit TPaintListLock(TControl* control);

 private:
  struct End {
    TPaintListLock& Lock;
    void operator()() const { Lock.Unlock(); }
  };
  void Unlock();

  TWinControl* const host_;  // nullptr if there is none
  const TControlWatch watch_;
  const AtExit<End> end_{End{*this}};
};

/// Invalidates the control's whole rectangle in its host.
void InvalidateThroughHost(TControl* control);
/// Invalidates the part of `rect` in which the item is visible. `rect` is in the coordinates of `parent`.
void InvalidatePaintItem(TWinControl* parent, const TControl* item, const TRect& rect);

/// Updates the screen after the content of a rectangle of the control has moved. Moves the pixels and repaints only
/// what they uncover. If `onlyInvalidate` is set, the control is faded, or something in front hides a part, everything
/// is repainted.
void ScrollQuickControl(TWinControl* control, const TRect& rect, int dx, int dy, bool onlyInvalidate = false);

/// Handles WM_PAINT for a container.
void PaintQuickView(TWinControl* host, const TPaintContext* context);
/// Paints a container and everything in it, inside the image's clip rectangle. The image's origin is the container's
/// top left corner.
void PaintQuickHost(TWinControl* host, TDIB& image);

/// Paints the control alone, with its top left corner at (x, y) of the image.
void PaintQuickControlToDIB(TControl* control, TDIB& image, std::int32_t x, std::int32_t y);
/// Paints everything that the control's host shows, with the control's top left corner at (x, y) of the image.
void PaintHostToDIB(TControl* control, TDIB& image, std::int32_t x, std::int32_t y);

}  // namespace meshlo
