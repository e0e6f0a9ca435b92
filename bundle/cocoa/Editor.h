#pragma once

#include <QKeyEvent>
#include <QRect>
#include <QWindow>

#include "bundle/cocoa/Entries.h"

namespace meshlo::cocoa {

class View;

/// A native window in which a hosted plug-in opens its editor. It lies over a view, moves and hides with it, and is
/// known by its X11 id.
class Editor {
 public:
  Editor(View& view, const QSize& size);
  ~Editor();

  static Editor* Find(VstWindow window);
  /// Any lies over a view of this window.
  static bool AnyIn(class Window& surface);

  VstWindow Id() const { return reinterpret_cast<VstWindow>(native_->winId()); }
  /// One that is shown in this window hears of keys from the window system.
  static bool ListensToKeys(class Window& surface);
  /// A key for that one. False when there is none.
  static bool SendKey(class Window& surface, const QKeyEvent& event);

  /// A window that a plug-in opened for its editor belongs to the window around that one: the window manager knows no
  /// other owner, and would let it hide a dialog for which the plug-in waits.
  static void Adopt(std::uintptr_t window);

  /// The foreign window at that point of the screen that takes dropped files; 0 for none.
  static std::uintptr_t FindDropTarget(class Window& surface, const QPoint& point);

  /// In screen coordinates.
  void SetBounds(const QRect& bounds);
  void SetSize(const QSize& size);
  QSize Size() const { return place_.size(); }
  void Raise() { native_->raise(); }
  /// The view moved, was hidden, or hangs in another window.
  void FollowView();
  /// Takes all out of a native window that is made anew; FollowView puts them back.
  static void LeaveNative(const QWindow& window);
  void ViewGone();

 private:
  bool ShownIn(const class Window& surface) const;

  View* view_;
  QWindow* native_;
  QRect place_;  // in the view
};

}  // namespace meshlo::cocoa
