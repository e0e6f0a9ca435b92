/*
 * Opens, places, limits and closes the editor of the hosted plug-in, and passes keys and wheel
 * turns to it. ShowEditor picks between OpenEditor and CloseEditor, which work with the module's
 * own window in editorForm_ or with an editor inside a parent view. The position of the window
 * goes into editorPosition_ before the window is destroyed, and PlaceEditor reads it back for the
 * next one. If the plug-in has no editor, ShowEditor does nothing.
 */
#include <algorithm>

#include "modules/ModularPlugin.h"
#include "modules/ModularPluginFormCallback.h"
#include "runtime/Scope.h"
#include "window/WindowApi.h"

// The editor of a hosted module, in a window of its own or inside a sheet of the graph editor.

namespace meshlo {

// Hook that makes the windows for editors. While it is null, OpenEditor can show an editor only
// inside a parent view or in a window that already exists.
std::unique_ptr<TPluginWindow> (*CreatePluginWindow)() = nullptr;

namespace KeyFlag {

constexpr TShiftState CommandKey = 0x100;
// One table serves both directions, so a modifier added here is converted both ways. Down has no
// entry, because it is not part of the shift state: FromShiftState adds it from its argument, and
// ToShiftState drops it.
constexpr std::pair<int, TShiftState> States[] = {
    {Shift, ssShift}, {Ctrl, ssCtrl}, {Alt, ssAlt}, {Command, CommandKey}};

// A pressed key with ssShift and ssCtrl set gives Down | Shift | Ctrl.
int FromShiftState(bool down, TShiftState shift) {
  int flags = down ? Down : 0;
  for (const auto& [flag, state] : States) flags |= shift & state ? flag : 0;
  return flags;
}

TShiftState ToShiftState(int flags) {
  TShiftState shift = 0;
  for (const auto& [flag, state] : States) shift |= flags & flag ? state : 0;
  return shift;
}

}  // namespace KeyFlag

TPluginFormCallbackIntf& TModularPlugin::FormCallback() const { return *formCallback_; }

TBaseAudioPluginEditor* TModularPlugin::FirstEditor() const { return plugin_ ? plugin_->GetEditor(0) : nullptr; }

/// A window that is rolled up has closed the editor, and some plug-ins have none.
bool TModularPlugin::IsEditorShown(const TBaseAudioPluginEditor& editor) const {
  return editorForm_ ? editorForm_->IsVisible() : editor.IsOpen;
}

void TModularPlugin::ShowEditor(EditorMode mode, TViewHandle parent, const TEditorOpenRequest& request) {
  TBaseAudioPluginEditor* const editor = FirstEditor();
  if (!editor) return;
  if (mode == EditorMode::Show || (mode == EditorMode::Toggle && !IsEditorShown(*editor))) {
    OpenEditor(*editor, parent, request);
  } else {
    CloseEditor(*editor, request);
  }
  // Read back instead of derived from the mode, because OpenEditor returns early if no window
  // could be made.
  editorOpen_ = IsEditorShown(*editor);
}

void TModularPlugin::OpenEditor(TBaseAudioPluginEditor& editor, TViewHandle parent, const TEditorOpenRequest& request) {
  if (!editorForm_ && !parent) {
    if (CreatePluginWindow) editorForm_ = CreatePluginWindow();
    if (!editorForm_) return;
  }
  // Taken before the window is changed, so that the steps below know whether it already showed
  // this plug-in when the call began.
  const bool showsIt = editorForm_ && editorForm_->IsVisible() && editorForm_->AttachedPlugin() == plugin_.get();
  if (editorForm_ && !(request.KeepOpen && editor.IsOpen && showsIt)) {
    editorForm_->AttachPlugin(*plugin_, *formCallback_);
    editorForm_->SetCaption(Caption);
    editorForm_->SetPresetName(GetPresetName(currentPreset_));
    editorForm_->OnFilesDropped = [this](const std::vector<String>& files) {
      if (!files.empty() && plugin_->InfoFlags() & PlugFlag::TakesSamples) LoadSampleFile(files.front());
    };
  }
  // With KeepOpen, an editor that is open is just made visible again. Without a parent, it is the
  // window that opens the editor, further down.
  if (request.KeepOpen && editor.IsOpen) {
    editor.SetVisible(true);
  } else if (parent) {
    editor.Open(0, parent, request.X, request.Y);
  }
  if (editorForm_) {
    if (showsIt) {
      editorForm_->BringToFront();
    } else {
      editorForm_->OpenEditor();
      // -1 stands for no chosen page; the window then keeps the page that it opens with.
      if (editorSheet_ != -1) editorForm_->SetActiveSheet(editorSheet_);
      PlaceEditor(request);
      editorForm_->Show();
    }
  }
  UpdateEditorLimits();
  Callback.EditorOpened(*this);
}

// The coordinates 0, 0 stand for no position. The requested position wins over the last one, and
// the anchor is used if both are missing. The size is kept: a window from x 100 to 500 that is
// sent to x 300 then reaches from 300 to 700.
void TModularPlugin::PlaceEditor(const TEditorOpenRequest& request) {
  const std::pair nowhere{0, 0}, asked{request.X, request.Y};
  const std::pair place = asked == nowhere ? editorPosition_ : asked;
  if (place != nowhere) {
    const TPluginWindow::Bounds bounds = editorForm_->GetBounds();
    editorForm_->SetBounds({place.first, place.second, place.first + bounds.Right - bounds.Left,
                            place.second + bounds.Bottom - bounds.Top});
  } else if (request.Anchor) {
    editorForm_->PlaceNextTo(request.Anchor);
  }
}

void TModularPlugin::CloseEditor(TBaseAudioPluginEditor& editor, const TEditorOpenRequest& request) {
  if (!editorForm_ && !editor.IsOpen) return;
  if (editorForm_) editorForm_->Hide();
  if (request.KeepOpen && !editorForm_) {  // no editor outlives the window that it is in
    editor.SetVisible(false);
  } else if (editor.IsOpen) {
    editor.Close();
  }
  if (!editorForm_) return;
  // The position must be read before reset destroys the window.
  KeepEditorPosition();
  Callback.EditorClosed(*this);
  editorForm_.reset();
}

String TModularPlugin::GetFocusName() {
  const String name = plugin_ ? plugin_->GetDescription() : String();
  return name.empty() && IsEditorFocused() ? LibraryBaseName : name;
}

void TModularPlugin::KeepEditorPosition() {
  if (editorForm_) editorPosition_ = GetEditorPosition();
}

// Unlike CloseEditor, this keeps the window object, so the next OpenEditor uses it again.
void TModularPlugin::RememberEditorPosition() {
  if (!editorForm_) return;
  KeepEditorPosition();
  editorForm_->Hide();
}

std::pair<int, int> TModularPlugin::GetEditorPosition() const {
  if (!editorForm_) return editorPosition_;
  const TPluginWindow::Bounds bounds = editorForm_->GetBounds();
  return {bounds.Left, bounds.Top};
}

void TModularPlugin::SetEditorSheet(int sheet) {
  if (editorForm_) {
    editorForm_->SetActiveSheet(sheet);
  } else {
    editorSheet_ = sheet;
  }
}

std::pair<int, int> TModularPlugin::GetEditorSize() const {
  const TBaseAudioPluginEditor* editor = FirstEditor();
  return editor ? std::pair{editor->Width, editor->Height} : std::pair{0, 0};
}

void TModularPlugin::UpdateEditorLimits() {
  editorSizeLimits_ = {};
  editorSizeStep_ = {1, 1};
  if (TBaseAudioPluginEditor* editor = FirstEditor()) {
    // The limits start at the current size. If the editor leaves them alone, minimum and maximum
    // are equal and the editor counts as fixed in size.
    editorSizeLimits_ = {editor->Width, editor->Height, editor->Width, editor->Height};
    TEditorSizeLimits& limits = editorSizeLimits_;
    editor->GetSizeLimits(limits, editorSizeStep_);
    // A fixed side gets the step 1, and a step of 0 or less is raised to 1, so the step can be
    // used as a divisor.
    editorSizeStep_.X = limits.MinWidth == limits.MaxWidth ? 1 : std::max(editorSizeStep_.X, 1);
    editorSizeStep_.Y = limits.MinHeight == limits.MaxHeight ? 1 : std::max(editorSizeStep_.Y, 1);
  }
  if (editorForm_) editorForm_->FitToEditor();
}

void TModularPlugin::SetEditorBounds(int x, int y, int width, int height) {
  if (TBaseAudioPluginEditor* editor = FirstEditor()) editor->SetBounds(x, y, width, height);
}

void TModularPlugin::FitEditorToArea(std::int64_t topLeft, std::int64_t bottomRight) {
  if (editorForm_ && editorForm_->IsVisible()) {
    const TPluginWindow::Bounds before = editorForm_->GetBounds();
    TPluginWindow::Bounds bounds = before;
    // Pushes the window back from the far edge, then forward from the near edge, so the near edge
    // wins if the window is too large. In an area from 0 to 1200, a window from 900 to 1300 moves
    // to 800 to 1200, while one from 100 to 1500 is cut to 0 to 1200.
    const auto fit = [](int& near, int& far, std::int64_t areaNear, std::int64_t areaFar) {
      const int back = std::max(far - static_cast<std::int32_t>(areaFar), 0);
      near -= back;
      far -= back;
      const int forward = std::max(static_cast<std::int32_t>(areaNear) - near, 0);
      near += forward;
      far = std::min(far + forward, static_cast<std::int32_t>(areaFar));
    };
    fit(bounds.Left, bounds.Right, topLeft, bottomRight);
    // The shift brings y into the lower half. The casts in fit then drop the upper half, which is
    // how x is taken from the unshifted values.
    fit(bounds.Top, bounds.Bottom, topLeft >> 32, bottomRight >> 32);
    if (bounds != before) editorForm_->SetBounds(bounds);
  }
  if (plugin_) plugin_->NotifyPosition(topLeft, bottomRight);
}

void TModularPlugin::SetSettingsVisible(bool visible) {
  settingsVisible_ = visible;
  if (plugin_) plugin_->SetSettingsVisible(visible);
}

bool TModularPlugin::ForwardKeyEvent(bool down, int key, TShiftState shift) {
  // The plug-in may pass an event back while it handles it. The flag, shared with
  // ForwardMouseWheel, ends that loop by reporting the event as not used.
  if (!plugin_ || inInputEvent_) return false;
  const During forwarding(inInputEvent_, true);
  const TPluginKeyEvent event{static_cast<std::uint16_t>(key), shift, static_cast<char16_t>(GlobalState().KeyCode)};
  return down ? plugin_->KeyDown(event) : plugin_->KeyUp(event);
}

bool TModularPlugin::ForwardMouseWheel(int x, int y, int delta, std::uint32_t shift) {
  if (!plugin_ || inInputEvent_) return false;
  const During forwarding(inInputEvent_, true);
  return plugin_->ForwardMouseWheel(x, y, delta, shift);
}

}  // namespace meshlo
