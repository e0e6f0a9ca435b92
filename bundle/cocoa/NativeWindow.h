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
  /// Deletes it, now or after its last use.
  void Detach();

  /// Keeps a window in memory for as long as this lives on the stack: whoever handles its event may dispose of it, also
  /// from a dialog's run loop that the event waits for.
  class Use {
   public:
    explicit Use(NativeWindow& window) : window_(window) { ++window_.uses_; }
    ~Use() {
      if (--window_.uses_ == 0 && !window_.owner_) window_.deleteLater();
    }
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;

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
  int uses_ = 0;
  bool exposed_ = false;
};

}  // namespace meshlo::cocoa
