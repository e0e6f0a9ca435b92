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
/// If its root view is moved into a view of another window, the native window disappears. The content is then embedded
/// in the other window and keeps its events and properties.
class Window : public Object {
 public:
  Window(std::int64_t style, const QRect& frame);
  ~Window() override;

  /// Returns all windows from front to back. The bridge keeps the order itself, because some platforms do not report
  /// it.
  static const std::vector<Window*>& All();

  View& Root();
  void RootDeleted();
  /// Called after the root view was moved into another window or taken out of it.
  void RootMoved();
  bool Embedded() const { return root_ && root_->Parent(); }
  /// Called when the view around the embedded content is deleted. The content stays hidden until it is shown or
  /// embedded again, instead of appearing in a window of its own.
  void HostDeleted();
  /// Returns the window that shows the content. That is this window itself if it is not embedded, or is embedded in a
  /// view that belongs to no window.
  Window& Surface();
  Pixels& Content() { return pixels_; }
  NativeWindow& Native() { return *native_; }
  std::int64_t Number() const { return number_; }

  /// Returns the rectangle of the content on the screen, without the frame that a window manager draws.
  QRect Frame() const;
  /// Sends the FrameChanged event before it returns. For an embedded window only the size of `frame` matters.
  void SetFrame(const QRect& frame);
  bool Shown() const { return shown_ && !hostDeleted_; }
  void SetShown(bool shown);
  bool Visible() { return Root().Visible(); }
  void SetZOrder(bool front);
  /// Keeps tool windows in front of the program's main window, but not in front of dialogs that plug-ins open
  /// themselves.
  void KeepToolsInFront();
  void SetState(int state);
  void ToggleFullScreen();
  void Close();
  /// Shows the window and returns once it is closed.
  void RunModal();
  /// Returns the modal window that appeared after this one and blocks its input, or nullptr.
  Window* BlockedBy();
  bool Blocked() { return BlockedBy() != nullptr; }
  void IgnoreMouse(bool ignore);
  bool TakesMouse() const { return !ignoresMouse_; }
  void MakeTranslucent();

  /// Rectangle of the text cursor in the window's pixels, for input methods.
  QRect TextCursor;

  void NativeMoved(const QRect& frame);
  void NativeStateChanged(Qt::WindowStates states);
  void CloseRequested();

  void GetProperty(int id, const PropertyBuffer& buffer) override;
  void SetProperty(int id, const PropertyBuffer& buffer) override;

 private:
  /// Returns whether the window stays in front of ordinary ones, as tools, menus and modal windows do.
  bool Floats() const { return level_ >= 0 || modalLoop_; }
  /// Updates the native window's flags after a change of style, level, modality or mouse handling.
  void ApplyFlags();
  void UpdateNative();
  /// Grabs the mouse for an open menu, so that a press outside the program's windows closes the menu, too.
  static void GrabForMenu();

  NativeWindow* native_;
  Pixels pixels_{*this};
  View* root_ = nullptr;  // created on first use; deleted through its own handle or with the window
  QRect frame_;
  QRect normalFrame_;  // restored when the window leaves full screen
  QSize minimum_{0, 0};
  QSize maximum_{10000, 10000};
  QString title_;
  QString storedText_;
  BridgeHandle focusedView_ = nullptr;
  QEventLoop* modalLoop_ = nullptr;
  std::int64_t style_;
  std::int64_t number_;
  std::int64_t shownAt_ = 0;  // serial number of the call that last showed the window
  int level_ = -3;
  int state_ = WindowState::Normal;
  bool shown_ = false;
  bool hostDeleted_ = false;
  bool becomesKey_ = true;
  bool ignoresMouse_ = false;
  bool fullScreen_ = false;
  bool closing_ = false;
};

}  // namespace meshlo::cocoa
