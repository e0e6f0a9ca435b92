/*
 * Creates a native window, shows the plug-in's editor in it with a hint bar below, and turns
 * window events into layout, save and close actions. The constructor makes the bar first, because
 * its height is part of the window's size, and attaches the event handler last, when everything
 * that the handler uses exists. From then on, a change of the frame leads to FitContent, so
 * methods that resize the window only set its frame. Saving and closing both pass through
 * CallAfterMenu.
 */
#include "host/EditorWindow.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <climits>

#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "runtime/Streams.h"
#include "toolkit/forms/WPControl.h"
#include "toolkit/text/QuickLabel.h"
#include "window/KeyCodes.h"
#include "window/Menu.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo::host {
namespace {

constexpr TPoint WindowPlace{60, 60};

}  // namespace

EditorWindow::EditorWindow(BridgeHandle application, TVanticPlug& plug, TPoint size, bool onScreen) : plug_(plug) {
  constexpr std::int64_t style =
      WindowStyle::Titled | WindowStyle::Closable | WindowStyle::Minimizable | WindowStyle::Resizable;
  MakeHintBar();
  // Only the width tells whether a size was given. An editor of 800 x 600 with a bar of 22 makes a
  // content of 800 x 622. The lower limit covers editors that report no size.
  if (size.X == 0) {
    constexpr int max = 8192;  // pixels, as wide as the largest screens; a project may contain any number
    const TPoint editor = EditorSize(plug);
    size = {std::clamp(editor.X, 1, max), std::clamp(editor.Y + hintBar_->Height(), 1, max)};
  }
  window_ = Cocoa.QNWindowCreate(application, style, {0, 0, double(size.X), double(size.Y)});
  SetTitle(plug.Info->LongName);
  ObjectSetPropRect(window_, WindowProp::Frame,
                    {WindowPlace.X, WindowPlace.Y, WindowPlace.X + size.X, WindowPlace.Y + size.Y});
  ObjectSetPropBool(window_, WindowProp::Shown, true);
  // The frame set above had this size including its border. This call enlarges it so that the
  // content has the size.
  SetSize(size);
  if (onScreen) MoveOntoScreen();
  const BridgeHandle view = Cocoa.QNControlCreateFromWindowRoot(application, window_);
  hintView_ = Cocoa.QNControlCreateEmptyNSView(application, {});
  Cocoa.QNControlSetParent(hintView_, view, nullptr);
  AttachAndShow(hintBar_.get(), hintView_);
  // Last, because the view that is shown last receives the keys
  plug_.HandleMessage(PlugMessage::ShowEditor, 0, AddressOf(view));
  // Needed here because no handler was attached when the frame changed above.
  FitContent();
  ObjectSetEventHandler(window_, On<&EditorWindow::HandleEvent>(this));
}

// Queued calls hold a pointer to this window, so they are removed first. The handler goes next, so
// that no event reaches FitContent while the parts disappear. The plug-in and the hint bar leave
// the window before the views they were shown in are disposed.
EditorWindow::~EditorWindow() {
  MainQueue::Remove(this);
  ObjectSetEventHandler(window_, {});
  plug_.HandleMessage(PlugMessage::ShowEditor, 0, 0);
  AttachAndShow(hintBar_.get(), nullptr);
  Cocoa.QNObjectDispose(hintView_);
  Cocoa.QNObjectDispose(window_);
}

void EditorWindow::MakeHintBar() {
  constexpr TColor barColor = 0x454037, textColor = 0xC6C0B7;
  constexpr int height = 22, indent = 6;
  hintBar_.reset(New<TWPControlForm>(nullptr));
  hintBar_->SetBounds(0, 0, 600, height);
  hintBar_->SetParentColor(false);
  hintBar_->SetColor(barColor);
  hint_ = New<TQuickLabel>(hintBar_.get());
  hint_->SetParent(hintBar_.get());
  hint_->SetOptions(loTransparent | loVCenter | loEndEllipsis);
  hint_->SetBounds(indent, 0, 600 - 2 * indent, height);
  // Anchored to all sides, the label keeps its indent when FitContent changes the provisional
  // width of 600.
  hint_->SetAnchors(akLeft | akTop | akRight | akBottom);
  hint_->SetParentFont(false);
  hint_->QuickFont()->SetHeight(13);
  hint_->QuickFont()->SetColor(textColor);
  UseDefaultDispMetrics(hintBar_.get());
}

// The plug-in writes its answer through the two addresses. The arrays start at zero, so a plug-in
// that does not answer yields 0 x 0. Only width and height are used.
TPoint EditorWindow::EditorSize(TVanticPlug& plug) {
  std::int32_t sizes[4] = {};
  std::int32_t steps[2] = {};
  plug.HandleMessage(PlugMessage::EditorSize, AddressOf(sizes), AddressOf(steps));
  return {sizes[0], sizes[1]};
}

/// Sets the size of the content. The window's frame is larger by its border.
void EditorWindow::SetSize(TPoint size) {
  const TRect frame = ObjectGetPropRect(window_, WindowProp::Frame);
  const TRect content = ObjectGetPropRect(window_, WindowProp::ContentRect);
  // The difference between frame and content is the border, which stays the same. With a frame 810
  // wide and a content of 800, a request for 1000 makes the frame 1010 wide.
  ObjectSetPropRect(
      window_, WindowProp::Frame,
      {frame.Left, frame.Top, frame.Right + size.X - content.Width(), frame.Bottom + size.Y - content.Height()});
}

/// Moves the window onto the main screen, and shrinks it if necessary. A project may come from a larger screen.
void EditorWindow::MoveOntoScreen() {
  constexpr int border = 30;  // for the title bar and the frame, which the window manager adds
  const TRect area = Screen->MainMonitor()->WorkAreaRect();
  TRect frame = ObjectGetPropRect(window_, WindowProp::Frame).Moved(area.Left, area.Top);
  // Shrinks before the final move, so that the frame and a border on both sides have room. A work
  // area 1920 wide allows 1860.
  frame.Right = std::min(frame.Right, frame.Left + area.Width() - 2 * border);
  frame.Bottom = std::min(frame.Bottom, frame.Top + area.Height() - 2 * border);
  ObjectSetPropRect(window_, WindowProp::Frame, Screen->FitIntoWorkArea(frame, border));
}

// In a content of 800 x 622 with a bar of 22, the editor gets the rows up to 600 and the hint view
// the rest. The bar itself is placed at 0, 0 because its position is relative to the hint view.
void EditorWindow::FitContent() {
  const TRect content = ObjectGetPropRect(window_, WindowProp::ContentRect);
  const TRect editor{0, 0, content.Width(), content.Height() - hintBar_->Height()};
  if (plug_.EditorHandle) {
    ObjectSetPropRect(static_cast<BridgeHandle>(plug_.EditorHandle), ViewProp::Frame, editor);
  }
  ObjectSetPropRect(hintView_, ViewProp::Frame, {0, editor.Bottom, content.Width(), content.Height()});
  hintBar_->SetBounds(0, 0, editor.Width(), hintBar_->Height());
}

void EditorWindow::SetTitle(const std::string& text) { ObjectSetPropString(window_, WindowProp::Title, ToUtf16(text)); }

void EditorWindow::BringToFront() {
  Cocoa.QNWindowSetZOrder(window_, -1);
  ObjectSetPropBool(window_, WindowProp::Key, true);
}

void EditorWindow::FollowEditor() {
  const TPoint size = EditorSize(plug_);
  // SetSize expects the size of the whole content, so the bar is added to that of the editor.
  SetSize({size.X, size.Y + hintBar_->Height()});
}

void EditorWindow::ShowHint(const std::string& text) {
  // Hints that arrive while a message is shown are dropped, not kept for later.
  if (std::chrono::steady_clock::now() < messageEnd_) return;
  hint_->SetCaption(ToUtf16(text));
  hint_->Update();
}

void EditorWindow::ShowMessage(const std::string& text) {
  constexpr std::chrono::seconds timeToRead{6};
  // A further message replaces this one at once and starts the time again. After that time, the
  // text stays until the next hint.
  messageEnd_ = std::chrono::steady_clock::now() + timeToRead;
  hint_->SetCaption(ToUtf16(text));
}

void EditorWindow::HandleEvent(TEventData& event) {
  switch (event.Kind) {
    case WindowEvent::FrameChanged:
      return FitContent();
    case WindowEvent::CloseButton:
      event.Result = 1;
      return PressCloseButton();
    case WindowEvent::KeyDown: {
      const auto& key = event.As<BridgeKey>();
      event.Result = PressKey(MacKeyCodeToVK(key.KeyCode, key.Character), KeysToShiftState(key.Modifiers));
      return;
    }
    default:
      return;
  }
}

bool EditorWindow::PressKey(int key, TShiftState shift) {
  // The modifiers must match exactly, so Ctrl+Shift+S is not used here. The key also counts as
  // unused if there is no OnSave.
  if (key != 'S' || shift != ssCtrl || !OnSave) return false;
  CallAfterMenu(OnSave);
  return true;
}

void EditorWindow::PressCloseButton() {
  // A press outside closes an open menu. Otherwise, the menu would cover the question whether to save the project.
  if (GetSharedPopupWindow()) SendMessage(GetCapture(), WM_LBUTTONDOWN, 0, PointToLParam({SHRT_MIN, SHRT_MIN}));
  CallAfterMenu(OnClose);
}

/// Calls the function now or, if a menu is just closing, after the chosen command. The menu posts that command only
/// when its loop ends, and keys and clicks that are already waiting come first.
void EditorWindow::CallAfterMenu(const std::function<void()>& function) {
  if (!function) return;
  // An open menu holds the mouse capture. If its window still exists without a capture, the menu
  // is closing.
  const bool isMenuClosing = GetSharedPopupWindow() && !GetCapture();
  if (!isMenuClosing) return function();
  // Checks again on each pass of the queue until the menu is gone. The function is copied because
  // the call outlives this one, and the entry is tagged with this window so that the destructor
  // can remove it.
  MainQueue::Queue([this, function] { CallAfterMenu(function); }, this);
}

// The screenshot function writes to a named file, so it gets the path of a file in memory, such as
// /proc/self/fd/7 for descriptor 7. The descriptor must stay open until the file has been read,
// because closing it discards the data.
std::vector<std::byte> EditorWindow::Picture() const {
  const int memory = ::memfd_create("picture", MFD_CLOEXEC);
  const AtExit close([memory] { ::close(memory); });
  const String file = u"/proc/self/fd/" + IntToText(memory);
  if (!Cocoa.QNMakeScreenshot(window_, StringToCFString(file).get()))
    throw Exception("The picture could not be taken.");
  return ReadFile(file);
}

}  // namespace meshlo::host
