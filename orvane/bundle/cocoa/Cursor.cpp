#include "bundle/cocoa/Cursor.h"

#include <QGuiApplication>
#include <QPixmap>
#include <cmath>

#include "bundle/cocoa/Application.h"
#include "bundle/cocoa/NativeWindow.h"
#include "bundle/cocoa/Window.h"

namespace meshlo::cocoa {

namespace {

/// Indexed by the number of the cursor without its minus sign.
constexpr Qt::CursorShape StandardShapes[] = {
    Qt::ArrowCursor,         // default
    Qt::BlankCursor,         // none
    Qt::ArrowCursor,         // arrow
    Qt::CrossCursor,         // cross
    Qt::IBeamCursor,         // text
    Qt::SizeAllCursor,       // size
    Qt::SizeBDiagCursor,     // size NE SW
    Qt::SizeVerCursor,       // size NS
    Qt::SizeFDiagCursor,     // size NW SE
    Qt::SizeHorCursor,       // size WE
    Qt::UpArrowCursor,       // up arrow
    Qt::WaitCursor,          // hour glass
    Qt::ClosedHandCursor,    // drag
    Qt::ForbiddenCursor,     // no drop
    Qt::SplitHCursor,        // horizontal split
    Qt::SplitVCursor,        // vertical split
    Qt::DragMoveCursor,      // drag of several things
    Qt::WaitCursor,          // waiting for data
    Qt::ForbiddenCursor,     // no
    Qt::BusyCursor,          // program starts
    Qt::WhatsThisCursor,     // help
    Qt::PointingHandCursor,  // hand
    Qt::SizeAllCursor,       // size all
    Qt::DragCopyCursor,      // copy
    Qt::DragLinkCursor,      // link
    Qt::OpenHandCursor,      // open hand
};

BridgeHandle lastView = nullptr;

QCursor& Current() {
  static auto* current = new QCursor;
  return *current;
}

void Show(const QCursor& shape) {
  Current() = shape;
  for (Window* window : Window::All()) {
    if (window->Native().isVisible()) window->Native().setCursor(shape);
  }
}

}  // namespace

void FollowCursor(View* view) {
  const BridgeHandle handle = view ? view->Handle() : nullptr;
  if (handle == std::exchange(lastView, handle)) return;
  for (; view; view = view->Parent()) {
    if (const auto* cursor = FindAs<Cursor>(view->Cursor())) return Show(cursor->Shape);
  }
}

const QCursor& CurrentCursor() { return Current(); }

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

BridgeHandle QNCursorCreateStandard(std::int64_t kind) {
  if (!StartApplication()) return nullptr;
  const auto index = static_cast<std::size_t>(-kind);
  return (new Cursor(index < std::size(StandardShapes) ? StandardShapes[index] : Qt::ArrowCursor))->Handle();
}

/// Uses only the first image, which is made for the pixel density of the screen. Its bytes are red, green, blue and
/// straight alpha. The hot spot is given for a density of 1, and its rows are counted from 1.
BridgeHandle QNCursorCreateCustomFromPixelsEx(const void* pixels, const void*, const void*, const void*,
                                              std::int64_t width, std::int64_t height, double hotX, double hotY) {
  if (!StartApplication() || !pixels || width < 1 || height < 1) return nullptr;
  const QImage image(static_cast<const uchar*>(pixels), static_cast<int>(width), static_cast<int>(height),
                     QImage::Format_RGBA8888);
  // For Qt, a negative hot spot means the middle.
  const auto place = [density = PixelDensity()](double value) {
    return static_cast<int>(std::nearbyint(std::max(value, 0.0) * density));
  };
  return (new Cursor(QCursor(QPixmap::fromImage(image.copy()), place(hotX), place(hotY - 1))))->Handle();
}

void QNCursorActivate(BridgeHandle cursor) {
  const auto* found = FindAs<Cursor>(cursor);
  Show(found ? found->Shape : QCursor());
  // After a busy cursor, the next mouse move shows the cursor of the view under the mouse again.
  if (CurrentCursor().shape() == Qt::ArrowCursor) lastView = nullptr;
}

void QNCursorShow(std::int32_t show) {
  static bool hidden = false;
  if (std::exchange(hidden, show == 0) == (show == 0)) return;
  show ? QGuiApplication::restoreOverrideCursor() : QGuiApplication::setOverrideCursor(Qt::BlankCursor);
}

}  // namespace meshlo
