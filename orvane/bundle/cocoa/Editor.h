#pragma once

#include <QKeyEvent>
#include <QRect>
#include <QWindow>

#include "bundle/cocoa/Entries.h"

namespace meshlo::cocoa {

class View;

/// A native window in which a hosted plug-in opens its editor. It covers a view, and moves and hides with that view.
/// Callers identify it by its X11 id.
class Editor {
 public:
  Editor(View& view, const QSize& size);
  ~Editor();

  static Editor* Find(VstWindow window);
  /// Returns whether any editor covers a view of this window.
  static bool ExistsIn(class Window& surface);

  VstWindow Id() const { return reinterpret_cast<VstWindow>(native_->winId()); }
  /// Returns whether an editor that is visible in this window listens to the window system's key events.
  static bool ListensToKeys(class Window& surface);
  /// Sends a key to such an editor. Returns false if there is none.
  static bool SendKey(class Window& surface, const QKeyEvent& event);
  /// Returns whether the plug-in of an editor in this window shows a menu.
  static bool ShowsMenu(class Window& surface);

  /// If a plug-in has opened `window` for its editor, makes the window around the editor the owner of `window`. The
  /// plug-in itself names the editor as the owner. The window manager ignores that, because the editor is not a
  /// top-level window, and our window could then cover a dialog that the plug-in waits for.
  static void Adopt(std::uintptr_t window);

  /// Returns the foreign window that accepts dropped files at this point of the screen, or 0.
  static std::uintptr_t FindDropTarget(class Window& surface, const QPoint& point);

  /// `bounds` is in screen coordinates.
  void SetBounds(const QRect& bounds);
  void SetSize(const QSize& size);
  QSize Size() const { return place_.size(); }
  void Raise() { native_->raise(); }
  /// Called when the view was moved, shown or hidden, or now belongs to another window.
  void FollowView();
  /// Detaches all editors from a native window that is about to be recreated. FollowView attaches them again.
  static void DetachFrom(const QWindow& window);
  void ViewDeleted();

 private:
  bool ShownIn(const class Window& surface) const;

  View* view_;
  QWindow* native_;
  QRect place_;                    // relative to the view
  bool sameSizeReported_ = false;  // an X11 event has reported a size that was set again
};

}  // namespace meshlo::cocoa
