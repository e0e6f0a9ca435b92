#include "bundle/cocoa/NativeWindow.h"

#include <QEvent>
#include <QInputMethodQueryEvent>
#include <utility>

#include "bundle/cocoa/Drag.h"
#include "bundle/cocoa/Input.h"
#include "bundle/cocoa/KeyWindow.h"
#include "bundle/cocoa/Window.h"

namespace meshlo::cocoa {

namespace {

/// After a window was moved, reports of earlier positions can still arrive for this long.
constexpr int SettleMilliseconds = 250;

}  // namespace

NativeWindow::NativeWindow(class Window& owner) : owner_(&owner) {
  setSurfaceType(QSurface::RasterSurface);
  settle_.setSingleShot(true);
  QObject::connect(&settle_, &QTimer::timeout, this, [this] { GeometryChanged(); });
}

void NativeWindow::Detach() {
  owner_ = nullptr;
  settle_.stop();
  hide();
  if (keepAlives_ == 0) delete this;
}

void NativeWindow::Place(const QRect& geometry) {
  if (geometry == this->geometry()) return;
  placed_.start();
  setGeometry(geometry);
}

void NativeWindow::GeometryChanged() {
  if (!owner_ || geometry() == owner_->Frame() || !isVisible()) return;
  if (placed_.isValid() && !placed_.hasExpired(SettleMilliseconds)) return settle_.start(SettleMilliseconds);
  const KeepAlive keepAlive(*this);
  owner_->NativeMoved(geometry());
}

bool NativeWindow::event(QEvent* event) {
  if (!owner_) return QWindow::event(event);
  const KeepAlive keepAlive(*this);
  switch (event->type()) {
    case QEvent::Expose:
      if (!std::exchange(exposed_, isExposed()) && exposed_) {
        // Sets the owners of tools again: the window manager may not have known the main window the first time.
        owner_->KeepToolsInFront();
        // Only a window that is on the screen can have the keyboard focus.
        if (KeyWindow() && &KeyWindow()->Surface() == owner_) ReclaimKeyboard();
      }
      if (isExposed()) owner_->Content().ShowAgain();
      break;
    case QEvent::UpdateRequest:
      owner_->Content().PaintNow();
      break;
    case QEvent::Move:
    case QEvent::Resize:
      GeometryChanged();
      break;
    case QEvent::WindowStateChange:
      owner_->NativeStateChanged(windowStates());
      break;
    case QEvent::Close:
      event->ignore();
      owner_->CloseRequested();
      break;
    case QEvent::InputMethodQuery: {
      auto* query = static_cast<QInputMethodQueryEvent*>(event);
      query->setValue(Qt::ImEnabled, ComposesCharacters(*owner_));
      query->setValue(Qt::ImCursorRectangle, owner_->TextCursor);
      query->accept();
      break;
    }
    default:
      return HandleInput(*owner_, *event) || HandleDrag(*owner_, *event) || QWindow::event(event);
  }
  return true;
}

}  // namespace meshlo::cocoa
