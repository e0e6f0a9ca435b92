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

/// The pixels of a window, and the areas that must be painted. On usual screens, views paint directly into the memory
/// that the window system shows, so nothing is copied.
class Pixels {
 public:
  explicit Pixels(Window& window) : window_(window) {}

  /// Marks the visible part of a view for painting, as far as it is inside `rect`. `rect` is in the window's pixels.
  void Invalidate(const View& view, const QRect& rect);
  /// Marks `rect` for painting, including the background. Needed where something has appeared or disappeared.
  void Expose(const QRect& rect);
  void ExposeAll();
  /// Call it after views were moved, added or removed.
  void Rearranged() { items_ = nullptr; }
  /// Moves the view's pixels inside `rect`.
  void Scroll(const View& view, const QRect& rect, const QPoint& distance, bool invalidateUncovered);
  void SetBackground(std::int64_t color);
  void MakeTranslucent() { translucent_ = true; }
  bool Translucent() const { return translucent_; }

  void PaintNow();
  /// Shows the pixels again after the window system has lost them.
  void ShowAgain();
  /// Does the same in one area, without painting what has changed since.
  void ShowStored(const QRect& area);
  /// Frees the pixels. Call it before the native window is destroyed.
  void Release() {
    store_.reset();
    unconverted_ = {};
  }
  QImage Picture();

  /// Return the view's paint context and dirty area while it handles its draw event, and otherwise null and an empty
  /// rectangle.
  static TPaintContext* ContextOf(const View& view);
  static QRect DirtyRectOf(const View& view);

 private:
  /// A view that paints, with the part of it that no opaque view in front covers.
  struct Item {
    BridgeHandle View;
    QRect Bounds;
    QRegion Visible;
    std::uint32_t Background;
    bool Content;  // whether this is the root view of a window, also of an embedded one: its background is filled first
    bool Opaque;
  };

  std::uint32_t Background() const { return translucent_ ? 0 : background_; }
  void Arrange();
  void Collect(View& view, const QPoint& origin, const QRect& clip, QRegion& remaining);
  const Item* ItemOf(const View& view);
  /// Returns the image into which the views paint, with 8 bits per color. It may share the memory of `store_`, so it is
  /// valid only as long as the store exists.
  QImage Image();
  /// Returns false if the window was deleted while its views painted.
  bool PaintItems(const QImage& image, const QRegion& region, const QRegion& exposed);
  void Schedule();

  Window& window_;
  std::shared_ptr<QBackingStore> store_;
  QImage unconverted_;  // what the views have painted if the screen needs another format, otherwise null
  std::shared_ptr<std::vector<Item>> items_;  // from front to back; null until Arrange is called
  QRegion dirty_;
  QRegion exposed_;  // part of dirty_
  QRegion moved_;    // painted, but not shown yet
  std::uint32_t background_ = 0xFFF0F0F0;
  bool translucent_ = false;
  bool painting_ = false;
};

}  // namespace meshlo::cocoa
