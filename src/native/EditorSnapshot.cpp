#include "native/EditorSnapshot.h"

#include <algorithm>

#include "raster/Regions.h"
#include "raster/ScratchImages.h"
#include "raster/SystemColors.h"
#include "runtime/Scope.h"
#include "vantic/VanticPlug.h"
#include "window/Form.h"

namespace meshlo {
namespace {

/// Paints a control and its children. `bounds` and `visible` are areas of the image. `bounds` may extend beyond the
/// image, but only pixels inside `visible` are written.
void PaintControlTo(TWinControl& control, TDIB& image, const TRect& bounds, const TRect& visible) {
  if (visible.Empty()) return;
  const TControlWatch painted(&control);
  {
    const HRGN update = CreateRectRgnIndirect(visible.Moved(-bounds.Left, -bounds.Top));
    const AtExit free([update] { DeleteRgn(update); });
    TPaintContext context;
    context.Pixels = image.PixelAddress(bounds.Left, bounds.Top);
    context.Width = bounds.Width();
    context.Height = bounds.Height();
    context.Stride = static_cast<std::int32_t>(image.Stride());
    context.UpdateRegion = update;
    control.Perform(WM_PAINT, reinterpret_cast<std::uint64_t>(&context));
  }
  for (std::size_t i = 0; painted && i < control.WinControlList().size(); ++i) {
    TWinControl& child = *control.WinControlList()[i];
    if (!child.Visible()) continue;
    const TRect place = child.BoundsRect().Moved(bounds.Left, bounds.Top);
    PaintControlTo(child, image, place, Intersection(place, visible));
  }
}

}  // namespace

void SnapshotEditor(TWinControl& editor, TSnapshotRequest& request) {
  const TRect whole{0, 0, editor.Width(), editor.Height()};
  const TRect taken{0, 0, std::min(whole.Right, request.MaxWidth), std::min(whole.Bottom, request.MaxHeight)};
  if (taken.Empty() || !request.Pixels) return;
  TDIB* const image = AcquireScratchDIB(taken.Width(), taken.Height());
  const AtExit release([image] { ReleaseScratchDIB(image); });
  const TCustomForm* const form = GetParentForm(&editor);
  image->FillRectAlpha(taken, PixelOf(form ? form->Color() : clBtnFace));
  PaintControlTo(editor, *image, whole, taken);

  const std::int64_t rowBytes = 3 * std::int64_t{taken.Width()};
  std::uint8_t* const topRow = request.Pixels + rowBytes * (taken.Height() - 1);
  const Owned<TDIB> pixels = TDIB::CreateOnBits(topRow, taken.Width(), taken.Height(), -rowBytes, 24);
  image->DrawDIB(*pixels, 0, 0, taken);
  request.Width = taken.Width();
  request.Height = taken.Height();
}

}  // namespace meshlo
