#pragma once

#include "toolkit/painting/QuickCanvas.h"
#include "window/WinControl.h"

// How self-drawn controls share a window. One container, the paint host, owns the native view; it keeps a list of what
// can be seen of the controls inside it and paints them from the back to the front into one image, which lies on the
// view's own pixels. Containers inside it have lists of their own. Main thread only.

namespace meshlo {

struct TPaintHost {
  TControl* Control = nullptr;  // the control itself when nothing above it is a host
  TPoint Offset;                // where the control lies in it
};
TPaintHost FindPaintHost(TControl* control);
TPaintHost FindParentPaintHost(TControl* control);
/// Whether a container is painted by a host above it.
bool UsesQuickPaintList(const TControl* control);
/// Before the control gets a view.
void SetPaintHost(TWinControl* control, bool value);

// The lists follow what happens to their controls.
void InvalidateHostPaintList(TControl* control);
void InvalidateParentPaintList(TControl* control);
/// A control leaves for good.
void ForgetPaintItem(TWinControl* parent, const TControl* control);

/// For many changes in a row: nothing is aligned or listed before the last one.
class TPaintListLock {
 public:
  explicit TPaintListLock(TControl* control);

 private:
  struct End {
    TPaintListLock& Lock;
    void operator()() const { Lock.Unlock(); }
  };
  void Unlock();

  TWinControl* const host_;  // nullptr when there is none to lock
  const TControlWatch watch_;
  const AtExit<End> end_{End{*this}};
};

/// Has the control's rectangle painted anew by its host.
void InvalidateThroughHost(TControl* control);
/// The part of `rect`, in the coordinates of `parent`, in which the item can be seen.
void InvalidatePaintItem(TWinControl* parent, const TControl* item, const TRect& rect);

/// After the content of a rectangle of the control moved: moves its pixels and paints what they uncover, or paints all
/// of it anew, as with `onlyInvalidate` or while something in front hides a part.
void ScrollQuickControl(TWinControl* control, const TRect& rect, int dx, int dy, bool onlyInvalidate = false);

/// WM_PAINT of a container.
void PaintQuickView(TWinControl* host, const TPaintContext* context);
/// A container and everything in it, inside the image's clip rectangle; its origin is the container's top left corner.
void PaintQuickHost(TWinControl* host, TDIB& image);

/// The control alone, with its top left corner at (x, y) of the image.
void PaintQuickControlToDIB(TControl* control, TDIB& image, std::int32_t x, std::int32_t y);
/// What its host shows of the control's rectangle, other controls included.
void PaintHostToDIB(TControl* control, TDIB& image, std::int32_t x, std::int32_t y);

}  // namespace meshlo
