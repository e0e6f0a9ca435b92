/*
 * Runs the window around a hosted plug-in's editor: title, settings pages, presets, keys and
 * dropped files. Attach lends it the editor and a callback, Detach lets go of both, and what the
 * user does in between is passed to the callback. SetActiveSheet turns one page number into the
 * state of the settings button, the tabs and the effects page, and SettingsSheet reads it back.
 * Keys and wheel messages are offered to the plug-in before the base class handles them, and
 * forwarding_ keeps a message that comes back from going round in circles.
 */
#include "editor/WrapperPluginForm.h"

#include "bindings/abi/GlyphFont.h"
#include "controls/DropSourceEx.h"
#include "editor/SampleSheet.h"
#include "modules/PluginWindow.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"
#include "toolkit/forms/NewCaption.h"
#include "window/Application.h"
#include "window/DropFiles.h"
#include "window/MouseOwner.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TWrapperPluginForm)

namespace {

constexpr int HelpTopic = 1000;
constexpr int VK_HELP = 47;

}  // namespace

void TWrapperPluginForm::Create(TComponent* owner) {
  // Must come first: the lines below use SmpSheetFrame and DropFileTarget, which exist only once
  // the form's controls have been built.
  Super::Create(owner);
  TranslateComponent(*this);
  SmpSheetFrame->FitLabels();
  UseDefaultDispMetrics(this);
  SetStyle(fsFlat);
  ApplyStyleMetrics(fsFlat);
  DropFileTarget->Register(this);
}

void TWrapperPluginForm::Destroy() {
  // Goes before the base class's part, because Detach still uses the sample frame and may have to
  // close the editor.
  Detach();
  if (DropFileTarget) DropFileTarget->UnregisterAll();
  Super::Destroy();
}

void TWrapperPluginForm::Attach(TBaseAudioPluginEditor& editor, TPluginFormCallbackIntf& callback) {
  editor_ = &editor;
  callback_ = &callback;
  callback.HasPresets(true);
  // PlaysSample reads callback_, so the pointer has to be set before this line.
  const bool hasSettings = callback.HasSettings() || PlaysSample();
  SettingsBtn->SetVisible(hasSettings);
  NewCaption->SetTextLeft(DispMetrics().ScaleFloor(hasSettings ? 26 : 4));
  KeystrokePriorityBtn->SetDown(callback.GetKeystrokePriority().value_or(false));
  SetActiveSheet(0);
  SmpSheetFrame->AttachCallback(&callback);
}

void TWrapperPluginForm::Detach() {
  SmpSheetFrame->AttachCallback(nullptr);
  // The editor is closed while editor_ is still set. After a first Detach this test is false, so
  // the second one that comes from Destroy does no harm.
  if (IsEditorShown()) editor_->Close();
  editor_ = nullptr;
  callback_ = nullptr;
}

// --- Text

void TWrapperPluginForm::SetModuleCaption(StringView value) {
  moduleCaption_ = value;
  UpdateCaptionText();
}

/// The title bar shows less important parts in a fainter color. The window's own title is plain text.
void TWrapperPluginForm::UpdateCaptionText() {
  const auto faint = [](StringView text) { return FainterText + String(text) + NormalText; };
  const StringView owner = u" (Meshlo)";
  SetCaption(moduleCaption_ + String(owner));
  const bool debug = callback_ && callback_->IsDebugMode();
  NewCaption->SetCaption(moduleCaption_ + faint(owner) + (debug ? u" " + faint(u"!DEBUG!") : String()));
  LayOutCaptionButtons();
}

void TWrapperPluginForm::SetPresetName(StringView value) {
  // A preset's name is escaped so that none of its characters is taken for a hotkey mark. An empty
  // name shows the general word instead.
  PresetSelect->SetCaption(value.empty() ? TranslateText(u"Presets") : EscapeHotkeys(value));
  LayOutCaptionButtons();
}

// --- Pages

int TWrapperPluginForm::GetActiveSheet() const { return shown_ && SettingsBtn->Down() ? SettingsSheet() : 0; }

int TWrapperPluginForm::SettingsSheet() const {
  // Tabs count from 1, and the second effects page adds 16. The first tab with the second effects
  // page is 17, and SetActiveSheet splits that again into 17 & 15 = 1 and 17 & 16.
  const int effects = SmpSheetFrame->EffectsPageSelect->Value() * SecondEffects;
  return std::max(SheetSelect->GetActiveIndex(), 0) + 1 + effects;
}

void TWrapperPluginForm::UpdateSampleSheet() { SmpSheetFrame->UpdateFromSample(); }

void TWrapperPluginForm::SetActiveSheet(int sheet) {
  constexpr int pageBits = SecondEffects - 1;
  // Remembers the page before the tabs are reset below. It asks the panel and not the button,
  // because after a click the button is already up while the panel is still visible.
  if (sheet == 0 && TopPanel->Visible()) lastSettingsSheet_ = SettingsSheet();
  const bool settings = sheet > 0 && SettingsBtn->Visible();
  SettingsBtn->SetDown(settings);
  UpdateTopPanel();
  // Without the tab panel, as for a plug-in that plays no sample, the first tab is chosen whatever
  // the number says.
  SheetSelect->SetActiveIndex(settings && TopPanel->Visible() ? (sheet & pageBits) - 1 : 0);
  if (settings) SmpSheetFrame->EffectsPageSelect->ChangeValue(sheet & SecondEffects ? 1 : 0, true);
  if (callback_) callback_->SetSettingsVisible(settings && PluginSheet->Visible());
  FitToEditor();
}

bool TWrapperPluginForm::PlaysSample() const { return callback_ && callback_->PlaysSample(); }

void TWrapperPluginForm::UpdateTopPanel() { TopPanel->SetVisible(PlaysSample() && SettingsBtn->Down()); }

void TWrapperPluginForm::SettingsClicked(TObject*) {
  SetRolledUp(false);
  // The click has already changed the button, so Down tells the state that the user wants.
  SetActiveSheet(SettingsBtn->Down() ? lastSettingsSheet_ : 0);
}

void TWrapperPluginForm::SheetChanged(TObject*) {
  if (callback_ && SettingsBtn->Down()) callback_->SetSettingsVisible(PluginSheet->Visible());
  FitToEditor();
}

// --- Presets

void TWrapperPluginForm::PresetReleased(TObject*, TMouseButton button, TShiftState, int x, int y) {
  // These coordinates mark a press that was canceled, which must not open a menu.
  if (TPoint{x, y} == CanceledPress) return;
  const TPoint at = GetCursorPos();
  if (button == mbLeft) {
    PresetPopup->PopupEx(at.X, at.Y, this, nullptr);
  } else if (button == mbRight && callback_) {
    callback_->ShowPluginInBrowser();
  }
}

void TWrapperPluginForm::PresetArrowClicked(TObject* sender) {
  if (callback_) callback_->StepPreset(static_cast<int>(static_cast<TQuickBtn*>(sender)->Tag));
}

void TWrapperPluginForm::PresetArrowPressed(TObject* sender, TMouseButton button, TShiftState shift, int, int) {
  // The left button is left to PresetArrowClicked. The second press of a double click is ignored,
  // so it does not open the menu again.
  if (button != mbRight || shift & ssDouble) return;
  auto* const arrow = static_cast<TQuickBtn*>(sender);
  const TPoint at = arrow->ClientToScreen({0, arrow->Height() - 1});
  PresetPopup->PopupEx(at.X, at.Y, this, nullptr);
}

// --- Keys and wheel

void TWrapperPluginForm::KeystrokePriorityClicked(TObject*) {
  if (callback_) callback_->SetKeystrokePriority(KeystrokePriorityBtn->Down());
}

bool TWrapperPluginForm::UsesKey(int key) const {
  // While a control has captured the mouse, Escape does not close the window in the middle of a
  // drag. KeyDown then offers the key to the plug-in.
  return !GetCaptureControl() && (key == VK_ESCAPE || key == VK_F1 || key == VK_HELP);
}

void TWrapperPluginForm::UseKey(int key) { key == VK_ESCAPE ? Close() : void(Application->HelpContext(HelpTopic)); }

void TWrapperPluginForm::KeyDown(std::uint16_t& key, TShiftState shift) {
  if (UsesKey(key)) {
    // The exchange sets the key to 0 before UseKey runs, so nothing after this handles it again.
    UseKey(std::exchange(key, std::uint16_t{0}));
  } else {
    ForwardKey(true, key, shift);
  }
}

void TWrapperPluginForm::KeyUp(std::uint16_t& key, TShiftState shift) { ForwardKey(false, key, shift); }

void TWrapperPluginForm::ForwardKey(bool down, std::uint16_t& key, TShiftState shift) {
  if (callback_ && callback_->OfferKey(down, key, shift, LastKey.NativeCode)) key = 0;
}

/// Plug-ins whose editor is made of this framework's controls receive the keys before the window.
void TWrapperPluginForm::WndProc(TMessage& message) {
  // Key messages come with or without the CN_BASE offset. Both are reduced to the plain number
  // here, and the plug-in gets the form with the offset.
  const std::uint32_t id = message.Msg >= CN_BASE ? message.Msg - CN_BASE : message.Msg;
  const bool isKey = id >= WM_KEYDOWN && id <= WM_KEYLAST;
  if (isKey && shown_ && callback_ && !forwarding_) {
    const During forwarding(forwarding_, true);
    // The plug-in works on a copy, so a key that it declines reaches the base class unchanged.
    TMessage copy = message;
    copy.Msg = CN_BASE + id;
    callback_->ForwardWindowMessage(copy);
    if (copy.Result != 0) {
      message.Result = copy.Result;
      return;
    }
  }
  Super::WndProc(message);
}

void TWrapperPluginForm::MouseWheelHandler(TMessage& message) {
  if (shown_ && callback_ && PluginSheet->Visible() && !forwarding_) {
    const During forwarding(forwarding_, true);
    callback_->ForwardWindowMessage(message);
  }
  // A result other than 0 means that the plug-in has used the wheel, and the window must not
  // scroll as well.
  if (message.Result == 0) Super::MouseWheelHandler(message);
}

// --- Shown and hidden

void TWrapperPluginForm::OpenEditor() {
  // A caller may open the editor before the form is shown. DoShow then calls this again, and the
  // second call does nothing.
  if (std::exchange(shown_, true)) return;
  if (callback_) LayOutCaptionButtons();
  UpdateEditorOpen();
}

void TWrapperPluginForm::DoShow() {
  Super::DoShow();
  OpenEditor();
}

void TWrapperPluginForm::DoHide() {
  // A hidden window does not receive the release that ends a drag.
  if (ContainsControl(MouseOwner::Control())) MouseOwner::Cancel();
  Super::DoHide();
  // Cleared before UpdateEditorOpen, and so that the next OpenEditor takes effect again.
  shown_ = false;
  UpdateEditorOpen();
  if (callback_) callback_->WindowHidden();
}

void TWrapperPluginForm::DoClose(TCloseAction& action) {
  Super::DoClose(action);
  if (callback_) callback_->WindowClosed();
}

void TWrapperPluginForm::FilesOver(TObject*, TShiftState, TPoint, std::int32_t& effect) {
  const std::vector<String>& files = DropFileTarget->Files;
  // If a processed sample returned to its own window, its effects would be applied twice.
  const bool isOwn = files == SmpSheetFrame->DropFileSource->Files;
  if (!callback_ || files.empty() || isOwn || !callback_->AcceptsFile(files.front())) effect = DropEffect::None;
}

void TWrapperPluginForm::FilesDropped(TObject* sender, TShiftState shift, TPoint point, std::int32_t& effect) {
  // Repeats the test made while dragging. Once it is passed, callback_ is set and there is at
  // least one file, so the lines below need no checks. Only the first file is loaded.
  FilesOver(sender, shift, point, effect);
  if (effect == DropEffect::None) return;
  const String file = DropFileTarget->Files.front();
  callback_->BeforeChange();
  callback_->LoadFile(file);
}

}  // namespace meshlo
