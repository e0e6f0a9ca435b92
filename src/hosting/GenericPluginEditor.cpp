/*
 * Shows a plug-in's editor inside a native child window and keeps the sizes of both equal. Open
 * creates the window, hands it to the plug-in's editor and drops it again if that does not open.
 * Size changes from either side end in FitWindow, and calls to the plug-in's editor go through the
 * Ask method of the owning plug-in.
 */
#include "hosting/GenericPluginEditor.h"

#include "bindings/BridgeObjects.h"
#include "hosting/GenericPlugin.h"

namespace meshlo {

TGenericPluginEditor::~TGenericPluginEditor() {
  if (window_) Close();
}

void TGenericPluginEditor::CloseWindow() {
  // The field is cleared before the window closes, so code that runs during closing finds no
  // window.
  if (window_) CloseVstWindow(std::exchange(window_, nullptr));
}

/// Resizes the native window to the size of the editor.
void TGenericPluginEditor::FitWindow() {
  if (window_) SetVstWindowSize(window_, Width, Height);
}

void TGenericPluginEditor::Open(TViewHandle parent, int x, int y) {
  TBaseAudioPluginEditor::Open(parent, x, y);
  if (!editor_) return;
  // Gets the size first, because the window is created with it.
  UpdateSize();
  window_ =
      CreateVstWindow(reinterpret_cast<void*>(parent), true, static_cast<float>(Width), static_cast<float>(Height));
  if (!window_) return;
  plugin_.Ask([&] { editor_->Open(window_, x, y); });
  IsOpen = plugin_.Ask([&] { return editor_->IsOpen(); }) == 1;
  if (!IsOpen) return CloseWindow();
  UpdateSize();
}

void TGenericPluginEditor::Close() {
  // The plug-in's editor closes before the window that contains it.
  if (editor_) plugin_.Ask([&] { editor_->Close(); });
  CloseWindow();
  TBaseAudioPluginEditor::Close();
}

void TGenericPluginEditor::SetBounds(int x, int y, int& width, int& height) {
  TBaseAudioPluginEditor::SetBounds(x, y, width, height);
  if (!editor_) return;
  // The plug-in may change the size, and the caller gets the result through the references.
  plugin_.Ask([&] { editor_->SetBounds(x, y, &width, &height); });
  Width = width;
  Height = height;
  FitWindow();
}

void TGenericPluginEditor::UpdateSize() {
  if (!editor_) return;
  plugin_.Ask([&] {
    editor_->UpdateScale();
    editor_->GetBounds(&Left, &Top, &Width, &Height);
  });
  FitWindow();
}

void TGenericPluginEditor::Idle() {
  if (!IsOpen) return;
  plugin_.Ask([&] {
    editor_->Idle();
    editor_->AfterIdle();
  });
}

TViewHandle TGenericPluginEditor::GetViewHandle() {
  return editor_ ? reinterpret_cast<TViewHandle>(plugin_.Ask([&] { return editor_->GetView(); })) : 0;
}

void TGenericPluginEditor::GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) {
  TBaseAudioPluginEditor::GetSizeLimits(limits, step);
  if (!editor_) return;
  // Starts from the base limits, so values the plug-in leaves alone stay valid.
  generic::SizeLimits own{limits.MinWidth, limits.MinHeight, limits.MaxWidth, limits.MaxHeight};
  plugin_.Ask([&] { editor_->GetSizeLimits(&own); });
  limits = {own.MinWidth, own.MinHeight, own.MaxWidth, own.MaxHeight};
}

}  // namespace meshlo
