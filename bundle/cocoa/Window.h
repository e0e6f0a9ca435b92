#pragma once

#include <QEventLoop>
#include <QRect>
#include <QString>
#include <vector>

#include "bundle/cocoa/Pixels.h"
#include "bundle/cocoa/View.h"

namespace meshlo::cocoa {

class NativeWindow;

/// A window of the bridge with its tree of views.
///
/// When its root view is moved below a view of another window, the window itself disappears and its content goes on
/// living there, with its events and properties unchanged.
class Window : public Object {
 public:
  Window(std::int64_t style, const QRect& frame);
  ~Window() override;

  /// Front to back. The order is the bridge's own, since some platforms have none to ask for.
  static const std::vector<Window*>& All();

  View& Root();
  void RootGone();
  /// The root view was moved into another window, or back.
  void RootMoved();
  bool Embedded() const { return root_ && root_->Parent(); }
  /// The view that it lives in is being disposed of: it does not jump out as a window of its own, unless it is shown
  /// anew.
  void HostGone();
  /// The window that shows the content; itself while it lives in a view that hangs in none.
  Window& Surface();
  Pixels& Content() { return pixels_; }
  NativeWindow& Native() { return *native_; }
  std::int64_t Number() const { return number_; }

  /// The content in screen coordinates; what a window manager draws around it lies outside.
  QRect Frame() const;
  /// Delivers the event of the change before it returns. An embedded window only takes the size.
  void SetFrame(const QRect& frame);
  bool Shown() const { return shown_ && !hostGone_; }
  void SetShown(bool shown);
  bool Visible() { return Root().Visible(); }
  void SetZOrder(bool front);
  /// Tools lie over the program's main window, but not over dialogs that plug-ins open by themselves.
  void KeepToolsInFront();
  void SetState(int state);
  void ToggleFullScreen();
  void Close();
  /// Returns when the window was closed.
  void RunModal();
  /// The modal window that appeared after this one and keeps input away from it; nullptr for none.
  Window* BlockedBy();
  bool Blocked() { return BlockedBy() != nullptr; }
  void IgnoreMouse(bool ignore);
  bool TakesMouse() const { return !ignoresMouse_; }
  void MakeTranslucent();

  /// Where the next character appears, in the window's pixels.
  QRect TextCursor;

  void NativeMoved(const QRect& frame);
  void NativeStateChanged(Qt::WindowStates states);
  void CloseRequested();

  void GetProperty(int id, const PropertyBuffer& buffer) override;
  void SetProperty(int id, const PropertyBuffer& buffer) override;

 private:
  /// Over the windows of the normal level: tools, menus and what is modal.
  bool Floats() const { return level_ >= 0 || modalLoop_; }
  /// After a change of what the native window is told about itself.
  void ApplyFlags();
  void UpdateNative();
  /// A press outside of the program's windows closes menus, too, so one that is open has to hear of it.
  static void GrabForMenu();

  NativeWindow* native_;
  Pixels pixels_{*this};
  View* root_ = nullptr;  // made on first use; disposed by its own handle or with the window
  QRect frame_;
  QRect normalFrame_;  // to return to from full screen
  QSize minimum_{0, 0};
  QSize maximum_{10000, 10000};
  QString title_;
  QString storedText_;
  BridgeHandle focusedView_ = nullptr;
  QEventLoop* modalLoop_ = nullptr;
  std::int64_t style_;
  std::int64_t number_;
  std::int64_t shownAt_ = 0;  // counts shows and modal runs
  int level_ = -3;
  int state_ = WindowState::Normal;
  bool shown_ = false;
  bool hostGone_ = false;
  bool becomesKey_ = true;
  bool ignoresMouse_ = false;
  bool fullScreen_ = false;
  bool closing_ = false;
};

}  // namespace meshlo::cocoa
