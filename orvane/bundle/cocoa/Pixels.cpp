/*
 * Keeps a window's stored pixels up to date with its views. Requests to paint, expose or scroll
 * only add areas to `dirty_`, `exposed_` and `moved_` and ask the native window for an update;
 * `PaintNow` then takes these areas, lets the views draw and flushes the result. Which view owns
 * which pixels comes from `items_`, a front-to-back list that is built on demand from the view
 * tree and dropped by `Rearranged`. Draw handlers may invalidate views, rearrange them or delete
 * the window, so painting works on local copies and looks objects up by handle.
 */
#include "bundle/cocoa/Pixels.h"

#include <QBitmap>
#include <QPainter>
#include <utility>

#include "bindings/abi/PaintContext.h"
#include "bundle/cocoa/Application.h"
#include "bundle/cocoa/NativeWindow.h"
#include "bundle/cocoa/Region.h"
#include "bundle/cocoa/Window.h"
#include "bundle/cocoa/X11.h"

namespace meshlo::cocoa {

namespace {

struct CurrentDraw {
  const View* Painting = nullptr;
  TPaintContext Context;
  QRect Dirty;  // in the view's coordinates
};
// Points to a local of `PaintItems` and is set only while a draw event is being sent.
CurrentDraw* currentDraw = nullptr;

void Fill(const QImage& image, const QRegion& region, std::uint32_t pixel) {
  for (const QRect& rect : region) {
    for (int y = rect.top(); y <= rect.bottom(); ++y) {
      // `constScanLine` is used although the pixels are written: `scanLine` would detach an image
      // that shares its memory, and the fill would go to a copy.
      auto* row = reinterpret_cast<std::uint32_t*>(const_cast<uchar*>(image.constScanLine(y)));
      std::fill_n(row + rect.left(), rect.width(), pixel);
    }
  }
}

/// Returns the area that is at least half opaque.
QRegion ShapeOf(const QImage& image) {
  const QRegion shape(QBitmap::fromImage(image.createAlphaMask(Qt::ThresholdDither)));
  return shape.isEmpty() ? QRegion(-1, -1, 1, 1) : shape;  // an empty mask would mean the whole window
}

/// Ends `beginPaint`. Converts the painted region if `image` is not that of the store.
void EndPaint(QBackingStore& store, const QImage& image, const QRegion& region) {
  auto& stored = *static_cast<QImage*>(store.paintDevice());
  if (stored.constBits() != image.constBits()) {
    QPainter painter(&stored);
    // Replaces the stored pixels including their alpha; the default mode would blend with the
    // previous content.
    painter.setCompositionMode(QPainter::CompositionMode_Source);
    for (const QRect& rect : region) painter.drawImage(rect, image, rect);
  }
  store.endPaint();
}

}  // namespace

TPaintContext* Pixels::ContextOf(const View& view) {
  return currentDraw && currentDraw->Painting == &view ? &currentDraw->Context : nullptr;
}

QRect Pixels::DirtyRectOf(const View& view) {
  return currentDraw && currentDraw->Painting == &view ? currentDraw->Dirty : QRect();
}

void Pixels::Invalidate(const View& view, const QRect& rect) {
  if (!view.Paints()) return;
  if (items_) {
    const Item* item = ItemOf(view);
    // Without an item the view is hidden, outside the window or fully covered, so there is nothing
    // to paint.
    if (!item) return;
    dirty_ += item->Visible & rect;
  } else {
    // While views are being rearranged, computing the visible areas each time costs more than painting too much.
    dirty_ += rect;
  }
  Schedule();
}

void Pixels::Expose(const QRect& rect) {
  dirty_ += rect;
  exposed_ += rect;
  Schedule();
}

void Pixels::ExposeAll() { Expose(QRect(QPoint(), window_.Frame().size())); }

void Pixels::SetBackground(std::int64_t color) {
  const auto red = color & 0xFF, green = color >> 8 & 0xFF, blue = color >> 16 & 0xFF;
  // The lowest byte of `color` is red, but here it is blue: 0x112233 becomes 0xFF332211.
  background_ = static_cast<std::uint32_t>(0xFF000000 | red << 16 | green << 8 | blue);
  // The content may be embedded in another window.
  window_.Root().Rearranged();
  window_.Root().Exposed();
}

void Pixels::Schedule() {
  // During painting the request is left out; `PaintNow` schedules again at its end if something
  // became dirty.
  if (!painting_) window_.Native().requestUpdate();
}

void Pixels::Arrange() {
  if (items_) return;
  // A new vector each time, because `PaintItems` may still be walking the previous one.
  items_ = std::make_shared<std::vector<Item>>();
  const QRect content(QPoint(), window_.Frame().size());
  QRegion remaining(content);
  Collect(window_.Root(), QPoint(), content, remaining);
}

// Visits the last child first and children before their parent, which gives the front-to-back
// order. `origin` and `clip` are in the window's pixels, and `remaining` is what no opaque view
// has claimed yet. An opaque child of 20 x 20 inside its parent thus leaves a hole of that size in
// the parent's region.
void Pixels::Collect(View& view, const QPoint& origin, const QRect& clip, QRegion& remaining) {
  if (!view.Shown() || (view.RootOf() && !view.RootOf()->Shown())) return;
  const QRect bounds(origin, view.Frame().size());
  const QRect visible = bounds & clip;
  if (visible.isEmpty()) return;
  const auto& children = view.Children();
  for (auto child = children.rbegin(); child != children.rend(); ++child) {
    Collect(**child, origin + (*child)->Frame().topLeft(), visible, remaining);
  }
  if (!view.Paints()) return;
  QRegion own = remaining & visible;
  if (own.isEmpty()) return;
  if (view.Opaque()) remaining -= visible;
  // Lets `ItemOf` find the entry without a search. The item also copies the background color, so a
  // color change takes effect only in a newly built list.
  view.PaintIndex = items_->size();
  const bool content = view.RootOf() && (view.Opaque() || view.RootOf() == &window_);
  items_->push_back(
      {view.Handle(), bounds, std::move(own), view.EventWindow()->Content().Background(), content, view.Opaque()});
}

const Pixels::Item* Pixels::ItemOf(const View& view) {
  Arrange();
  // `PaintIndex` may stem from an earlier list, as `Collect` does not reset it for views it skips.
  // The handle shows whether the entry really belongs to this view.
  const bool known = view.PaintIndex < items_->size() && (*items_)[view.PaintIndex].View == view.Handle();
  return known ? &(*items_)[view.PaintIndex] : nullptr;
}

void Pixels::PaintNow() {
  NativeWindow& native = window_.Native();
  const QSize size = window_.Frame().size();
  // Returning here keeps the collected areas for a later call. `painting_` stops a draw handler
  // from starting a second pass.
  if (painting_ || size.isEmpty() || !native.isVisible() || !native.handle()) return;
  if (!store_) store_ = std::make_shared<QBackingStore>(&native);
  if (store_->size() != size) {
    store_->resize(size);
    dirty_ = exposed_ = QRect(QPoint(), size);
  }
  const QRect content(QPoint(), size);
  const QRegion region = dirty_ & content;
  const QRegion exposed = exposed_ & content;
  const QRegion shown = std::exchange(moved_, {}) + region;
  // Cleared before the views draw, so that whatever they invalidate meanwhile is kept for the next
  // pass.
  dirty_ = exposed_ = QRegion();
  if (shown.isEmpty()) return;

  // These outlive the window, which may be deleted while it paints.
  const NativeWindow::KeepAlive keepAlive(native);
  const auto store = store_;
  if (!region.isEmpty()) {
    painting_ = true;
    store->beginPaint(region);
    const QImage image = Image();
    const bool alive = PaintItems(image, region, exposed);
    EndPaint(*store, image, region);
    // `EndPaint` has used only locals up to here. With the window gone, members such as
    // `painting_` must not be touched any more.
    if (!alive) return;
    painting_ = false;
    if (translucent_ && HasX11()) native.setMask(X11Composites() ? QRegion() : ShapeOf(image));
  }
  store->flush(shown);
  if (!dirty_.isEmpty()) Schedule();
}

QImage Pixels::Image() {
  const auto& stored = *static_cast<QImage*>(store_->paintDevice());
  const QImage::Format format = stored.format();
  if (format == QImage::Format_RGB32 || format == QImage::Format_ARGB32_Premultiplied) return stored;
  if (unconverted_.size() != stored.size()) {
    unconverted_ = QImage(stored.size(), translucent_ ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
  }
  // Kept between passes, because each pass paints only the dirty part and `Picture` reads the
  // whole image.
  return unconverted_;
}

bool Pixels::PaintItems(const QImage& image, const QRegion& region, const QRegion& exposed) {
  Arrange();
  // Copied now, since `window_` cannot be asked after a handler has deleted it.
  const BridgeHandle window = window_.Handle();
  // The current list is kept, because a view may rearrange others while it paints. Views that have moved are painted
  // again afterwards.
  const auto items = items_;
  RegionObject update;
  const bool oneRect = region.rectCount() == 1;
  // From back to front, so that transparent views draw over what lies behind them.
  for (auto item = items->rbegin(); item != items->rend(); ++item) {
    const QPoint origin = item->Bounds.topLeft();
    const bool plain = oneRect && item->Visible.rectCount() == 1 && !item->Content && exposed.isEmpty();
    if (plain) {
      // The usual case. Plain rectangles need no memory allocation, unlike regions.
      const QRect part = item->Visible.boundingRect() & region.boundingRect();
      if (part.isEmpty()) continue;
      update.Area = part.translated(-origin);
    } else {
      const QRegion part = item->Visible & region;
      if (part.isEmpty()) continue;
      if (item->Content) {
        Fill(image, part, item->Background);
      } else if (item->Opaque && !exposed.isEmpty()) {
        Fill(image, part & exposed, item->Background);
      }
      update.Area = part.translated(-origin);
    }
    // The handler of a view painted earlier may have deleted this one.
    View* view = FindAs<View>(item->View);
    if (!view) continue;
    CurrentDraw draw;
    draw.Painting = view;
    draw.Dirty = update.Area.boundingRect();
    // The view's corner may be outside the image. Views write only to their visible part.
    const auto corner = reinterpret_cast<std::intptr_t>(image.constBits()) +
                        std::intptr_t{origin.y()} * image.bytesPerLine() + std::intptr_t{origin.x()} * 4;
    // With the view at (10, 5) and 400 bytes per line, the corner is 5 * 400 + 10 * 4 = 2040 bytes
    // into the image. The sum uses integers because a pointer must not leave its array.
    draw.Context.Pixels = reinterpret_cast<void*>(corner);
    draw.Context.Width = item->Bounds.width();
    draw.Context.Height = item->Bounds.height();
    draw.Context.Stride = static_cast<std::int32_t>(image.bytesPerLine());
    draw.Context.UpdateRegion = &update;
    CurrentDraw* const outer = std::exchange(currentDraw, &draw);
    view->Send(ViewEvent::Draw);
    currentDraw = outer;
    if (!Find(window)) return false;
  }
  return true;
}

void Pixels::ShowAgain() {
  // Marks everything as painted but not shown, so `PaintNow` flushes the whole window even if
  // nothing is dirty.
  if (store_ && store_->size() == window_.Frame().size()) moved_ = QRect(QPoint(), store_->size());
  PaintNow();
}

void Pixels::ShowStored(const QRect& area) {
  if (store_ && window_.Native().isVisible()) store_->flush(area & QRect(QPoint(), store_->size()));
}

void Pixels::Scroll(const View& view, const QRect& rect, const QPoint& distance, bool invalidateUncovered) {
  if (distance.isNull()) return;
  const Item* item = ItemOf(view);
  const QRect content(QPoint(), window_.Frame().size());
  // Transparent views in front have painted into the same pixels, so these cannot be moved.
  const auto liesOver = [&](const Item& front) { return front.Visible.intersects(rect); };
  // Entries before `item` are the views in front of it. Areas in `exposed_` rule out moving,
  // because only `dirty_` is shifted below.
  const bool movable = item && item->Opaque && std::none_of<const Item*>(items_->data(), item, liesOver) &&
                       !translucent_ && !painting_ && store_ && store_->size() == content.size() &&
                       content.contains(rect) && (QRegion(rect) - item->Visible).isEmpty() &&
                       !exposed_.intersects(rect);
  // The part of `rect` that receives moved pixels. For a `rect` of 100 x 80 at (0, 0) and a
  // distance of (0, -10), these are rows 0 to 69, and rows 70 to 79 are uncovered.
  const QRect target = rect.translated(distance) & rect;
  if (!movable || target.isEmpty()) return Invalidate(view, rect);

  store_->beginPaint(target);
  const QImage image = Image();
  const int rows = target.height();
  for (int i = 0; i < rows; ++i) {
    // Moving down starts at the bottom row, otherwise rows would be overwritten before they are
    // read. Overlap within a row is left to `memmove`.
    const int y = distance.y() > 0 ? target.bottom() - i : target.top() + i;
    auto* to = const_cast<uchar*>(image.constScanLine(y)) + target.left() * 4;
    const auto* from = image.constScanLine(y - distance.y()) + (target.left() - distance.x()) * 4;
    std::memmove(to, from, static_cast<std::size_t>(target.width()) * 4);
  }
  EndPaint(*store_, image, target);

  // Pixels that were due for painting have moved too, so their dirty marks must follow them.
  const QRegion stale = (dirty_ & rect).translated(distance) & rect;
  dirty_ = dirty_ - rect + stale;
  if (invalidateUncovered) dirty_ += QRegion(rect) - target;
  moved_ += target;
  Schedule();
}

QImage Pixels::Picture() {
  PaintNow();
  if (!store_) return {};
  // `copy` gives the result its own memory, as `Image` may share that of the store.
  return Image()
      .copy(QRect(QPoint(), window_.Frame().size()))
      .convertToFormat(translucent_ ? QImage::Format_ARGB32 : QImage::Format_RGB32);
}

}  // namespace meshlo::cocoa
