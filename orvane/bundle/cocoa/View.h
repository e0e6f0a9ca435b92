#pragma once

#include <QRect>
#include <QString>
#include <vector>

#include "bundle/cocoa/Object.h"

namespace meshlo::cocoa {

class Editor;
class Window;

inline QRect ToQRect(const BridgeRect& rect) {
  return {static_cast<int>(rect.X), static_cast<int>(rect.Y), static_cast<int>(rect.Width),
          static_cast<int>(rect.Height)};
}
inline BridgeRect ToBridge(const QRect& rect) {
  return {double(rect.x()), double(rect.y()), double(rect.width()), double(rect.height())};
}

/// A rectangle in a window's tree of views. It has no native window or pixels of its own: views paint into the pixels
/// of the window at the top of the tree.
class View : public Object {
 public:
  /// With `paints`, the view receives draw events and covers what is behind it. Otherwise it only contains other views.
  View(const QRect& frame, bool paints) : frame_(frame), paints_(paints) {}
  ~View() override;

  const QRect& Frame() const { return frame_; }
  /// Sends the FrameChanged event before it returns.
  void SetFrame(const QRect& frame);
  /// Sets the size without sending an event.
  void Resize(const QSize& size);

  View* Parent() const { return parent_; }
  /// Ordered from back to front.
  const std::vector<View*>& Children() const { return children_; }
  /// Inserts the view directly behind `nextSibling`, or in front of all siblings if that is null. A null parent
  /// detaches the view.
  void SetParent(View* parent, View* nextSibling);
  void SetZOrder(bool front);
  bool Contains(const View* view) const;

  bool Paints() const { return paints_; }
  bool Opaque() const { return paints_ && !transparent_; }
  void MakeTransparent();
  bool Shown() const { return shown_; }
  /// Returns whether the view and all its ancestors are shown, in a window that is shown.
  bool Visible() const;

  /// Returns the window whose root this view is, or null.
  Window* RootOf() const { return rootOf_; }
  void SetRootOf(Window* window) { rootOf_ = window; }
  /// Returns the window that receives the view's input events: that of the nearest root view, which may be embedded.
  Window* EventWindow();
  /// Returns the window whose pixels the view paints into, or null while the view belongs to no window.
  Window* Surface();
  /// Returns the view's top left corner in the pixels of Surface.
  QPoint Origin() const;
  QPoint ScreenOrigin();

  void Invalidate(const QRect& rect);
  void InvalidateAll() { Invalidate(QRect(QPoint(), frame_.size())); }
  void Scroll(const BridgeScroll& scroll);
  /// Marks the view's area for painting, including the background. Call it before and after a change that covers or
  /// uncovers something.
  void Exposed();
  /// Call it after a view was moved, shown, hidden or reordered: the visible areas of all views must be computed again.
  void Rearranged();

  void GetProperty(int id, const PropertyBuffer& buffer) override;
  void SetProperty(int id, const PropertyBuffer& buffer) override;

  BridgeHandle Cursor() const { return cursor_; }
  const QString& ToolTip() const { return toolTip_; }

  /// Index of the view's entry in the Pixels of its surface. Valid only if that entry has the view's handle.
  std::size_t PaintIndex = 0;
  /// Native windows that cover this view and move with it.
  std::vector<Editor*> Editors;

 private:
  QRect frame_;
  View* parent_ = nullptr;
  std::vector<View*> children_;  // borrowed: each view is deleted through its own handle
  Window* rootOf_ = nullptr;
  BridgeHandle cursor_ = nullptr;
  QString toolTip_;
  QString text_;
  bool paints_;
  bool transparent_ = false;
  bool shown_ = true;
};

}  // namespace meshlo::cocoa
