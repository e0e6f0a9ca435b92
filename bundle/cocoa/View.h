#pragma once

#include <QRect>
#include <QRegion>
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

/// A rectangle in a window's tree of views. It has no window or pixels of its own: what paints, paints into those of
/// the window that the top of the tree belongs to.
class View : public Object {
 public:
  /// A view that paints gets draw events and covers what lies behind it; a plain one only holds others.
  View(const QRect& frame, bool paints) : frame_(frame), paints_(paints) {}
  ~View() override;

  const QRect& Frame() const { return frame_; }
  /// Delivers the event of the change before it returns.
  void SetFrame(const QRect& frame);
  /// Without an event.
  void Resize(const QSize& size);

  View* Parent() const { return parent_; }
  /// Back to front.
  const std::vector<View*>& Children() const { return children_; }
  /// In front of all siblings, or just behind the given one. No parent detaches the view.
  void SetParent(View* parent, View* nextSibling);
  void SetZOrder(bool front);
  bool Contains(const View* view) const;

  bool Paints() const { return paints_; }
  bool Opaque() const { return paints_ && !transparent_; }
  void MakeTransparent();
  bool Shown() const { return shown_; }
  /// It and all above it are shown, in a window that is.
  bool Visible() const;

  /// The window whose content this is, if it is one's.
  Window* RootOf() const { return rootOf_; }
  void SetRootOf(Window* window) { rootOf_ = window; }
  /// The window whose events this view's input belongs to: that of the nearest root above it.
  Window* EventWindow();
  /// The window whose pixels it paints into; null while it hangs in none.
  Window* Surface();
  /// Its top left corner in the pixels of Surface.
  QPoint Origin() const;
  QPoint ScreenOrigin();

  void Invalidate(const QRect& rect);
  void InvalidateAll() { Invalidate(QRect(QPoint(), frame_.size())); }
  void Scroll(const BridgeScroll& scroll);
  /// Call before and after a change that uncovers or covers something.
  void Exposed();
  /// The tree's shape changed: what is visible where has to be worked out anew.
  void Rearranged();

  void GetProperty(int id, const PropertyBuffer& buffer) override;
  void SetProperty(int id, const PropertyBuffer& buffer) override;

  BridgeHandle Cursor() const { return cursor_; }
  const QString& ToolTip() const { return toolTip_; }

  /// Where the painter of its surface keeps it, if it does.
  std::size_t PaintIndex = 0;
  /// Native windows that lie over this view and go where it goes.
  std::vector<Editor*> Editors;

 private:
  QRect frame_;
  View* parent_ = nullptr;
  std::vector<View*> children_;  // borrowed: each is disposed by its own handle
  Window* rootOf_ = nullptr;
  BridgeHandle cursor_ = nullptr;
  QString toolTip_;
  QString text_;
  bool paints_;
  bool transparent_ = false;
  bool shown_ = true;
};

}  // namespace meshlo::cocoa
