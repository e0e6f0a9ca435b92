/*
 * Puts a plug-in's editor into a native window and keeps the two sizes in step. The constructor
 * makes the window, gives its root view to the plug-in as the editor's parent, and only then
 * listens for events. From there sizes travel both ways: a changed frame resizes the editor, and
 * an editor that chose another size resizes the frame.
 */
#include "host/EditorWindow.h"

namespace meshlo::host {
namespace {

constexpr TPoint WindowPlace{60, 60};

}  // namespace

EditorWindow::EditorWindow(BridgeHandle application, TVanticPlug& plug, int width, int height) : plug_(plug) {
  constexpr std::int64_t style =
      WindowStyle::Titled | WindowStyle::Closable | WindowStyle::Minimisable | WindowStyle::Resizable;
  TPoint size = EditorSize();
  // The height counts only together with a positive width; otherwise both come from the editor.
  if (width > 0) size = {width, height};
  window_ = Cocoa.QNWindowCreate(application, style, {0, 0, double(size.X), double(size.Y)});
  ObjectSetPropString(window_, WindowProp::Title, ToUtf16(plug.Info->LongName));
  ObjectSetPropRect(window_, WindowProp::Frame,
                    {WindowPlace.X, WindowPlace.Y, WindowPlace.X + size.X, WindowPlace.Y + size.Y});
  ObjectSetPropBool(window_, WindowProp::Shown, true);
  SetSize(size);
  const BridgeHandle view = Cocoa.QNControlCreateFromWindowRoot(application, window_);
  plug_.HandleMessage(PlugMessage::ShowEditor, 0, AddressOf(view));
  FitEditor();
  // Comes last, so that no event reaches the object during the set-up; this is why the editor is
  // fitted by hand just before.
  ObjectSetEventHandler(window_, On<&EditorWindow::HandleEvent>(this));
}

EditorWindow::~EditorWindow() {
  // The reverse of the constructor: first no more events reach this object, then the plug-in lets
  // go of its parent view, and only then the window goes.
  ObjectSetEventHandler(window_, {});
  plug_.HandleMessage(PlugMessage::ShowEditor, 0, 0);
  Cocoa.QNObjectDispose(window_);
}

TPoint EditorWindow::EditorSize() const {
  // Zeros at first, so a plug-in that fills in nothing yields a size of 0 by 0.
  std::int32_t sizes[4] = {};
  std::int32_t steps[2] = {};
  plug_.HandleMessage(PlugMessage::EditorSize, AddressOf(sizes), AddressOf(steps));
  return {sizes[0], sizes[1]};
}

/// The frame has a border around the content.
void EditorWindow::SetSize(TPoint size) {
  // Adds what the content lacks to the frame. If 800 by 600 is wanted and a frame from 60, 60 to
  // 860, 660 leaves a content of 790 by 570, the frame's new corner is 870, 690.
  const TRect frame = ObjectGetPropRect(window_, WindowProp::Frame);
  const TRect content = ObjectGetPropRect(window_, WindowProp::ContentRect);
  ObjectSetPropRect(
      window_, WindowProp::Frame,
      {frame.Left, frame.Top, frame.Right + size.X - content.Width(), frame.Bottom + size.Y - content.Height()});
}

void EditorWindow::FitEditor() {
  const TRect content = ObjectGetPropRect(window_, WindowProp::ContentRect);
  // Without an editor handle there is nothing to place.
  if (plug_.EditorHandle)
    ObjectSetPropRect(static_cast<BridgeHandle>(plug_.EditorHandle), ViewProp::Frame,
                      {0, 0, content.Width(), content.Height()});
}

void EditorWindow::BringToFront() {
  Cocoa.QNWindowSetZOrder(window_, -1);
  ObjectSetPropBool(window_, WindowProp::Key, true);
}

void EditorWindow::FollowEditor() { SetSize(EditorSize()); }

void EditorWindow::HandleEvent(TEventData& event) {
  if (event.Kind == WindowEvent::FrameChanged) FitEditor();
  if (event.Kind == WindowEvent::CloseButton && OnClose) OnClose();
}

bool EditorWindow::SavePicture(const std::string& pngFile) const {
  return Cocoa.QNMakeScreenshot(window_, StringToCFString(ToUtf16(pngFile)).get()) != 0;
}

}  // namespace meshlo::host
