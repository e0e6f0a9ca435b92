#include "vst/VstPluginEditor.h"

#include "vst/VstPlugin.h"

namespace meshlo {

using namespace vst2;

namespace {

// The window's size until the plug-in reports its own. Some plug-ins know it only after they have opened the editor.
constexpr int ProvisionalWidth = 400;
constexpr int ProvisionalHeight = 300;
/// Most editors draw and handle events only when they are called.
constexpr int IdleInterval = 25;  // milliseconds

}  // namespace

void TVSTPluginEditor::Open(TViewHandle parent, int x, int y) {
  TBaseAudioPluginEditor::Open(parent, x, y);
  if (!plugin_.HasFlag(effFlagsHasEditor) || !panel_.Open(parent)) return;
  UpdateSize();
  const bool isSizeKnown = Width > 0 && Height > 0;
  panel_.SetSize(isSizeKnown ? Width : ProvisionalWidth, isSizeKnown ? Height : ProvisionalHeight);
  try {
    plugin_.OpenEditor(panel_.Id());
    IsOpen = true;
    StartTimer();
    UpdateSize();
    plugin_.Dispatch(effSetEditKnobMode, 0, kLinearMode);
  } catch (const EForeignCode& error) {
    StopTimer();
    plugin_.Host().PluginFailed(error.Message());
    Width = Height = 0;
  }
  if (Width > 0 && Height > 0) {
    panel_.SetSize(Width, Height);
    Idle();  // Some editors draw on a thread of their own until this call, and crash if they are closed before it.
  } else {
    Close();
  }
}

void TVSTPluginEditor::StartTimer() {
  timer_ = Cocoa.QNTimerCreate(IdleInterval);
  ObjectSetEventHandler(timer_, On<&TVSTPluginEditor::HandleTimer>(this));
}

void TVSTPluginEditor::StopTimer() {
  if (BridgeHandle timer = std::exchange(timer_, nullptr)) Cocoa.QNObjectDispose(timer);
}

void TVSTPluginEditor::HandleTimer(TEventData& event) {
  if (plugin_.HasFailed()) return StopTimer();
  if (event.Kind == FiredEvent && IsOpen) Idle();
}

void TVSTPluginEditor::Close() {
  StopTimer();
  if (IsOpen) {
    IsOpen = false;
    try {
      plugin_.Dispatch(effEditClose);
    } catch (const EForeignCode& error) {
      plugin_.Host().PluginFailed(error.Message());
    }
  }
  panel_.Close();
  TBaseAudioPluginEditor::Close();
}

void TVSTPluginEditor::SetBounds(int x, int y, int& width, int& height) {
  TBaseAudioPluginEditor::SetBounds(x, y, width, height);
  panel_.SetSize(width, height);
}

void TVSTPluginEditor::UpdateSize() {
  if (!panel_) return;
  ERect* bounds = nullptr;
  try {
    plugin_.Dispatch(effEditGetRect, 0, 0, &bounds);
    GuardedCall([&] {
      if (!bounds) return;
      Width = bounds->right - bounds->left;
      Height = bounds->bottom - bounds->top;
    });
  } catch (const EForeignCode& error) {
    plugin_.Host().PluginFailed(error.Message());
  }
}

void TVSTPluginEditor::GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) {
  limits = {Width, Height, Width, Height};
  step = {};
}

void TVSTPluginEditor::Idle() {
  if (!IsOpen) return;
  try {
    plugin_.Dispatch(effEditIdle);
  } catch (const EForeignCode& error) {
    StopTimer();
    plugin_.Host().PluginFailed(error.Message());
  }
}

}  // namespace meshlo
