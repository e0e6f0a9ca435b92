#pragma once

#include <QElapsedTimer>
#include <QTimer>
#include <QWindow>

namespace meshlo::cocoa {

class Window;

/// What the window system knows of a window. Passes on what happens to it; after Detach, nobody listens.
class NativeWindow : public QWindow {
 public:
  // Inside this class the bare name is an enumerator of QSurface.
  explicit NativeWindow(class Window& owner);
  /// Deletes it, now or once the event that is being handled is done.
  void Detach();

  class Window* Owner() const {
    return owner_;
  }
  void Place(const QRect& geometry);

 protected:
  bool event(QEvent* event) override;

 private:
  void GeometryChanged();

  class Window* owner_;
  QElapsedTimer placed_;
  QTimer settle_;
  int handling_ = 0;
};

}  // namespace meshlo::cocoa
