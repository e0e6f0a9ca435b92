#pragma once

#include <QBackingStore>
#include <QImage>
#include <QRegion>
#include <memory>
#include <vector>

#include "bundle/cocoa/Entries.h"

namespace meshlo::cocoa {

class View;
class Window;

/// The pixels of a window and what has to be painted in them. Every view paints straight into the memory that the
/// window system shows; nothing is copied on the way.
class Pixels {
 public:
  explicit Pixels(Window& window) : window_(window) {}

  /// `rect` in the window's pixels, of which the view shows what no view in front covers.
  void Invalidate(const View& view, const QRect& rect);
  /// Something that was there is gone or something new appeared: the background is filled, too.
  void Expose(const QRect& rect);
  void ExposeAll();
  /// Views moved, came or went.
  void Rearranged() { items_ = nullptr; }
  /// Moves what the view shows in `rect`.
  void Scroll(const View& view, const QRect& rect, const QPoint& distance, bool invalidateUncovered);
  void SetBackground(std::int64_t color);
  void MakeTranslucent() { translucent_ = true; }
  bool Translucent() const { return translucent_; }

  void PaintNow();
  /// The window system lost what it showed.
  void ShowAgain();
  /// Before the native window goes.
  void Release() { store_.reset(); }
  QImage Picture();

  /// Of the view while it handles its draw event, else empty.
  static TPaintContext* ContextOf(const View& view);
  static QRect DirtyRectOf(const View& view);

 private:
  /// One view that paints, with the part of it that no view in front covers.
  struct Item {
    BridgeHandle View;
    QRect Bounds;
    QRegion Visible;
    std::uint32_t Background;
    bool Content;  // of a window, also of one inside another: starts with the background
    bool Opaque;
  };

  std::uint32_t Background() const { return translucent_ ? 0 : background_; }
  void Arrange();
  void Collect(View& view, const QPoint& origin, const QRect& clip, QRegion& remaining);
  const Item* ItemOf(const View& view);
  /// False when the window was disposed of meanwhile.
  bool PaintItems(QImage& image, const QRegion& region, const QRegion& exposed);
  void Schedule();

  Window& window_;
  std::shared_ptr<QBackingStore> store_;
  std::shared_ptr<std::vector<Item>> items_;  // front to back; null until they are arranged
  QRegion dirty_;
  QRegion exposed_;  // part of dirty_
  QRegion moved_;    // painted, but not shown yet
  std::uint32_t background_ = 0xFFF0F0F0;
  bool translucent_ = false;
  bool painting_ = false;
};

}  // namespace meshlo::cocoa
