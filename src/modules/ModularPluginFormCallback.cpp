/*
 * Shows, places and hides the editor of a hosted plug-in, and answers the calls that its window
 * makes. ShowEditor leads to OpenEditor or CloseEditor, which share window_, position_ and sheet_.
 * A window that was only hidden keeps its object and its place, while CloseEditor destroys it and
 * saves the position for the next one. The callbacks further down hand requests to the module, its
 * owner or the host.
 */
#include "modules/ModularPluginFormCallback.h"

#include <algorithm>

#include "modules/ModularPlugin.h"
#include "modules/OVPluginCallback.h"
#include "modules/VanticPluginEditor.h"
#include "runtime/Scope.h"
#include "window/WindowApi.h"

namespace meshlo {

// Gives callers an editor even if the plug-in or its editor is missing, so they need no null
// check. The reference is to be fetched again after the plug-in has changed.
TBaseAudioPluginEditor& TModularPluginFormCallback::Editor() {
  return module_.plugin_ && module_.plugin_->Editor ? *module_.plugin_->Editor : noEditor_;
}

bool TModularPluginFormCallback::HasInfoFlag(std::uint32_t flag) const {
  return module_.plugin_ && module_.plugin_->InfoFlags() & flag;
}

/// Returns whether the editor is shown. If there is a window, only its visibility counts: a window that is rolled up
/// has closed its editor, and some plug-ins have no editor.
bool TModularPluginFormCallback::IsEditorShown(const TBaseAudioPluginEditor& editor) const {
  return window_ ? window_->IsVisible() : editor.IsOpen;
}

void TModularPluginFormCallback::ShowEditor(EditorMode mode, TViewHandle parent, const TEditorOpenRequest& request) {
  TBaseAudioPluginEditor& editor = Editor();
  if (mode == EditorMode::Show || (mode == EditorMode::Toggle && !IsEditorShown(editor))) {
    OpenEditor(editor, parent, request);
  } else {
    CloseEditor(editor, request);
  }
  // Asks for the real state, because OpenEditor can return without a window and then nothing is
  // shown.
  isOpen_ = IsEditorShown(editor);
}

void TModularPluginFormCallback::OpenEditor(TBaseAudioPluginEditor& editor, TViewHandle parent,
                                            const TEditorOpenRequest& request) {
  // Must be read before the window is made. PlaceEditor uses position_ for a new window, but the
  // current bounds for one that was hidden.
  const bool isNew = !window_;
  if (!window_ && !parent) {
    if (CreatePluginWindow) window_ = CreatePluginWindow();
    if (!window_) return;
  }
  const bool showsIt = window_ && window_->IsVisible();
  // The window is attached again unless it is visible and the request keeps an open editor. A
  // hidden window therefore gets a fresh caption and preset name when it returns.
  if (window_ && !(request.KeepOpen && editor.IsOpen && showsIt)) {
    window_->Attach(editor, *this);
    window_->SetCaption(module_.Caption);
    module_.ShowPresetName();
  }
  // An open editor is just made visible again with KeepOpen. Without a parent, the window opens
  // the editor further down.
  if (request.KeepOpen && editor.IsOpen) {
    editor.SetVisible(true);
  } else if (parent) {
    editor.Open(parent, request.X, request.Y);
  }
  if (window_) {
    if (showsIt) {
      window_->BringToFront();
    } else {
      PlaceEditor(request, isNew);  // the window's screen limits the size of the editor
      window_->OpenEditor();
      // The page chosen while there was no window is used once. The exchange puts back -1, which
      // stands for no choice, so a later opening does not jump to that page again.
      if (sheet_ != -1) window_->SetActiveSheet(std::exchange(sheet_, -1));
      // Opening the editor can change the size of the window, and with it whether the window
      // covers another one, so the place is worked out again from the new bounds.
      PlaceEditor(request, isNew);
      request.Quiet ? window_->ShowNoActivate() : window_->Show();
    }
  }
  UpdateEditorLimits();
  module_.Callback.EditorOpened(module_);
}

/// Moves the window without changing its size. A window that was only hidden may still be rolled up.
void TModularPluginFormCallback::PlaceEditor(const TEditorOpenRequest& request, bool isNew) {
  const TRect bounds = window_->GetBounds();
  const std::pair nowhere{0, 0};
  std::pair place{request.X, request.Y};
  // The coordinates 0, 0 stand for no requested position. A new window then takes the saved
  // position, and an existing one stays where it is.
  if (place == nowhere) place = isNew ? position_ : std::pair{bounds.Left, bounds.Top};
  // For a new window, 0, 0 still means that no place is known. For an existing window it is a real
  // position and counts.
  const bool hasPlace = place != nowhere || !isNew;
  const TRect wanted = bounds.Moved(place.first - bounds.Left, place.second - bounds.Top);
  // The anchor decides if there is no place, or if the window would newly cover another one. If it
  // already covered one when it was hidden, it returns to its place. With neither a place nor an
  // anchor, the window is not moved.
  if (request.Anchor && (!hasPlace || (!hidAnother_ && window_->HidesAnother(wanted)))) {
    window_->PlaceNextTo(request.Anchor);
  } else if (hasPlace) {
    window_->SetBounds(wanted);
  }
}

void TModularPluginFormCallback::CloseEditor(TBaseAudioPluginEditor& editor, const TEditorOpenRequest& request) {
  if (!window_ && !editor.IsOpen) return;
  if (window_) window_->Hide();
  if (request.KeepOpen && !window_) {  // an editor in a window of its own must close with the window
    editor.SetVisible(false);
  } else if (editor.IsOpen) {
    editor.Close();
  }
  if (!window_) return;
  // The position is saved and the owner is told while the window still exists; reset comes last.
  // An editor without a window of its own returned above, so EditorClosed is not called for it
  // here.
  position_ = window_->GetPosition();
  module_.Callback.EditorClosed(module_);
  window_.reset();
}

// The description of the plug-in comes first. The library's name is the fallback only while the
// editor has the focus; otherwise the result may be empty.
String TModularPluginFormCallback::GetFocusName() {
  const String name = module_.plugin_ ? module_.plugin_->GetDescription() : String();
  return name.empty() && IsEditorFocused() ? module_.LibraryBaseName : name;
}

// Keeps the window object, so OpenEditor later treats it as an existing window and not as a new
// one.
void TModularPluginFormCallback::HideWindow() {
  if (window_) window_->Hide();
}

std::pair<int, int> TModularPluginFormCallback::GetEditorPosition() const {
  return window_ ? window_->GetPosition() : position_;
}

void TModularPluginFormCallback::SetEditorSheet(int sheet) {
  if (window_) {
    window_->SetActiveSheet(sheet);
  } else {
    sheet_ = sheet;
  }
}

std::pair<int, int> TModularPluginFormCallback::GetEditorSize() { return {Editor().Width, Editor().Height}; }

void TModularPluginFormCallback::UpdateEditorLimits() {
  TBaseAudioPluginEditor& editor = Editor();
  // Starting from the current size makes the editor fixed in size if GetSizeLimits changes
  // nothing.
  limits_ = {editor.Width, editor.Height, editor.Width, editor.Height};
  step_ = {1, 1};
  editor.GetSizeLimits(limits_, step_);
  // A side that cannot change gets the step 1, and a step of 0 or less becomes 1. With widths from
  // 400 to 800, a step of 8 stays 8.
  step_.X = limits_.MinWidth == limits_.MaxWidth ? 1 : std::max(step_.X, 1);
  step_.Y = limits_.MinHeight == limits_.MaxHeight ? 1 : std::max(step_.Y, 1);
  if (window_) window_->FitToEditor();
}

void TModularPluginFormCallback::FitEditorToArea(std::int64_t topLeft, std::int64_t bottomRight) {
  if (window_ && window_->IsVisible()) {
    const TRect before = window_->GetBounds();
    TRect bounds = before;
    // The far edge is corrected first and the near edge second, so the near edge stays visible if
    // the window does not fit. In an area from 0 to 1000, a window from 800 to 1100 moves to 700
    // to 1000, and one from 200 to 1400 is cut to 0 to 1000.
    const auto fit = [](int& near, int& far, std::int64_t areaNear, std::int64_t areaFar) {
      const int back = std::max(far - static_cast<std::int32_t>(areaFar), 0);
      near -= back;
      far -= back;
      const int forward = std::max(static_cast<std::int32_t>(areaNear) - near, 0);
      near += forward;
      far = std::min(far + forward, static_cast<std::int32_t>(areaFar));
    };
    fit(bounds.Left, bounds.Right, topLeft, bottomRight);
    // The shift moves y into the lower half, the part that the casts in fit keep.
    fit(bounds.Top, bounds.Bottom, topLeft >> 32, bottomRight >> 32);
    if (bounds != before) window_->SetBounds(bounds);
  }
  if (module_.plugin_) module_.plugin_->NotifyVisibleArea(topLeft, bottomRight);
}

bool TModularPluginFormCallback::ForwardKeyEvent(bool down, int key, TShiftState shift) {
  // An event that the plug-in passes back while it handles a key or the wheel is refused here,
  // which stops an endless loop.
  if (!module_.plugin_ || inInputEvent_) return false;
  const During forwarding(inInputEvent_, true);
  // The character is taken from the global state and not from the arguments, so it belongs to the
  // key event that is being handled at the moment.
  const TPluginKeyEvent event{static_cast<std::uint16_t>(key), shift, static_cast<char16_t>(GlobalState().KeyChar)};
  return down ? module_.plugin_->KeyDown(event) : module_.plugin_->KeyUp(event);
}

bool TModularPluginFormCallback::ForwardMouseWheel(int x, int y, int delta, std::uint32_t shift) {
  if (!module_.plugin_ || inInputEvent_) return false;
  const During forwarding(inInputEvent_, true);
  return module_.plugin_->ForwardMouseWheel(x, y, delta, shift);
}

// --- TPluginFormCallbackIntf

void TModularPluginFormCallback::WindowHidden() {
  isOpen_ = false;
  // Recorded for PlaceEditor, which then accepts the same overlap when the window returns.
  hidAnother_ = window_ && window_->HidesAnother(window_->GetBounds());
  module_.Callback.EditorClosed(module_);
}

void TModularPluginFormCallback::RenameRequested() {
  module_.Map->Notify(&TModularMapListener::ModuleRenameRequested, static_cast<TModularModule*>(&module_));
}

String TModularPluginFormCallback::GetProblem() { return module_.GetProblem(); }

bool TModularPluginFormCallback::HasPresets(bool refresh) {
  // The list must be renewed before its entries are counted below.
  if (refresh && module_.plugin_) module_.ListPresets();
  return module_.plugin_ && module_.GetPresetCount() > 0;
}

void TModularPluginFormCallback::GetPresetInfo(std::vector<String>& programs, std::vector<String>& files) {
  module_.GetPresetLists(programs, files);
}

void TModularPluginFormCallback::StepPreset(int delta) {
  // If the replacement is not confirmed, the current preset stays.
  if (module_.ConfirmReplace()) module_.StepPreset(delta);
}

void TModularPluginFormCallback::SelectPreset(int index) {
  if (module_.ConfirmReplace()) module_.SetCurrentPreset(index);
}

int TModularPluginFormCallback::GetCurrentPreset() { return module_.GetCurrentPreset(); }

void TModularPluginFormCallback::SavePresetAs(TQuickPopupMenu* dragMenu) {
  module_.Callback.SaveModulePreset(module_, dragMenu);
}

bool TModularPluginFormCallback::GetMenuAsTree() { return module_.Callback.GetMenuAsTree(); }
void TModularPluginFormCallback::SetMenuAsTree(bool value) { module_.Callback.SetMenuAsTree(value); }

void TModularPluginFormCallback::ShowPluginInBrowser() {
  module_.Callback.RealHost().Request(HostRequest::ShowInBrowser, module_.IsEffect() ? 2 : 1,
                                      HostText(module_.GetInfoText()));
}

bool TModularPluginFormCallback::HasSettings() { return module_.plugin_ && module_.plugin_->HasSettings; }

void TModularPluginFormCallback::SetSettingsVisible(bool visible) {
  if (module_.plugin_) module_.plugin_->SetSettingsVisible(visible);
}

bool TModularPluginFormCallback::PlaysSample() { return HasInfoFlag(PlugFlag::TakesSamples); }
bool TModularPluginFormCallback::IsDebugMode() { return module_.IsDebugMode(); }

// An empty result means that the plug-in has no such setting or that there is no plug-in.
// HasInfoFlag checks for both, so the pointer is valid afterwards.
std::optional<bool> TModularPluginFormCallback::GetKeystrokePriority() {
  if (!HasInfoFlag(PlugFlag::OffersKeystrokePriority)) return std::nullopt;
  return module_.plugin_->KeystrokePriority;
}

// Needs a loaded plug-in; a value from GetKeystrokePriority shows that there is one. The field and
// the message are kept in step.
void TModularPluginFormCallback::SetKeystrokePriority(bool value) {
  module_.plugin_->KeystrokePriority = value;
  module_.plugin_->Dispatch(PlugMessage::KeystrokePriority, 0, value);
}

bool TModularPluginFormCallback::KnowsMinimumEditorSize() { return module_.plugin_ && module_.plugin_->IsWrapper(); }

// Passes on what the editor reports, without the starting values and the corrected step of
// UpdateEditorLimits. The caller must fill both arguments beforehand.
void TModularPluginFormCallback::GetEditorSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) {
  Editor().GetSizeLimits(limits, step);
}

void TModularPluginFormCallback::SetEditorBounds(int x, int y, int width, int height) {
  Editor().SetBounds(x, y, width, height);
}

void TModularPluginFormCallback::ForwardWindowMessage(TMessage& message) {
  if (module_.plugin_) module_.plugin_->ForwardWindowMessage(message);
}

bool TModularPluginFormCallback::OfferKey(bool down, int key, TShiftState shift, std::int64_t extra) {
  const auto askHost = [&] {
    return module_.Callback.RealHost().PreviewKey(key, KeyFlag::FromShiftState(down, shift), extra);
  };
  // Shortcuts of the host come first, because some plug-ins claim to have used every key.
  if (shift & ssCtrl) return askHost() || ForwardKeyEvent(down, key, shift);
  // The second side gets the key only if the first has not used it. The plug-in comes first here,
  // so that plain typing reaches its editor.
  return ForwardKeyEvent(down, key, shift) || askHost();
}

void TModularPluginFormCallback::ShowHint(StringView text, bool direct) { module_.Callback.ShowHintMsg(text, direct); }

void TModularPluginFormCallback::ShowGraph() {
  module_.Callback.RealHost().Request(HostRequest::ShowPluginEditor, 0, 1);
}

// A plug-in that takes samples accepts a file of any name here; LoadFile sorts out presets first.
bool TModularPluginFormCallback::AcceptsFile(StringView fileName) {
  return module_.AcceptsDroppedPreset(fileName) || PlaysSample();
}

void TModularPluginFormCallback::LoadFile(StringView fileName) {
  // The preset check must come first, because a plug-in that takes samples may also accept
  // presets. What is not a preset is loaded as a sample.
  if (module_.AcceptsDroppedPreset(fileName)) {
    module_.LoadDroppedPreset(fileName);
  } else {
    module_.LoadChosenSample(fileName);
  }
}

TChannelSample& TModularPluginFormCallback::GetChannelSample() { return module_.ChannelSample; }
void TModularPluginFormCallback::ChooseSample() { module_.nativeCallback_->OpenSampleFile(); }

void TModularPluginFormCallback::ShowSampleInBrowser() {
  module_.Callback.RealHost().Request(HostRequest::ShowInBrowser, 0, HostText(module_.ChannelSample.GetFileName()));
}

bool TModularPluginFormCallback::ClearSample() { return module_.ChannelSample.RemoveSample(); }
void TModularPluginFormCallback::BeforeChange() { module_.Callback.RealHost().Request(HostRequest::ModulesChanging); }
String TModularPluginFormCallback::GetDataPath() { return module_.Callback.GetSharedDataPath(); }

}  // namespace meshlo
