#pragma once

#include <QElapsedTimer>
#include <QTimer>
#include <QWindow>

namespace meshlo::cocoa {

class Window;

/// The native window of a Window. Passes its events on to the owner until Detach is called.
class NativeWindow : public QWindow {
 public:
  // `class` is necessary because Window is also an enumerator of QSurface.
  explicit NativeWindow(class Window& owner);
  /// Deletes the native window, either immediately or together with its last KeepAlive.
  void Detach();

  /// Keeps a native window in memory as long as this object exists. Needed while an event is handled: the handler may
  /// delete the window, even from the run loop of a dialog that it opens.
  class KeepAlive {
   public:
    explicit KeepAlive(NativeWindow& window) : window_(window) { ++window_.keepAlives_; }
    ~KeepAlive() {
      if (--window_.keepAlives_ == 0 && !window_.owner_) window_.deleteLater();
    }
    KeepAlive(const KeepAlive&) = delete;
    KeepAlive& operator=(const KeepAlive&) = delete;

   private:
    NativeWindow& window_;
  };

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
  int keepAlives_ = 0;
  bool exposed_ = false;
};

}  // namespace meshlo::cocoa
