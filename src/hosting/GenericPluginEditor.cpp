#include "hosting/GenericPluginEditor.h"

#include "hosting/GenericPlugin.h"

namespace meshlo {

TGenericPluginEditor::TGenericPluginEditor(TGenericPlugin& plugin, generic::IEditor* editor)
    : TBaseAudioPluginEditor(plugin), plugin_(plugin), editor_(editor) {
  Usable = editor != nullptr;
}

TGenericPluginEditor::~TGenericPluginEditor() {
  if (window_) Close();
}

void TGenericPluginEditor::CloseWindow() {
  if (window_) CloseVstWindow(std::exchange(window_, nullptr));
}

/// The native window is as large as the editor.
void TGenericPluginEditor::FitWindow() {
  if (window_) SetVstWindowSize(window_, Width, Height);
}

void TGenericPluginEditor::Open(int kind, TViewHandle parent, int x, int y) {
  TBaseAudioPluginEditor::Open(kind, parent, x, y);
  if (!editor_) return;
  UpdateScale();
  window_ =
      CreateVstWindow(reinterpret_cast<void*>(parent), true, static_cast<float>(Width), static_cast<float>(Height));
  if (!window_) return;
  plugin_.Ask([&] { editor_->Open(window_, x, y); });
  IsOpen = plugin_.Ask([&] { return editor_->IsOpen(); }) == 1;
  if (!IsOpen) return CloseWindow();
  UpdateScale();
}

void TGenericPluginEditor::Close() {
  if (editor_) plugin_.Ask([&] { editor_->Close(); });
  CloseWindow();
  TBaseAudioPluginEditor::Close();
}

void TGenericPluginEditor::SetVisible(bool visible) {
  TBaseAudioPluginEditor::SetVisible(visible);
  if (!editor_) return;
  plugin_.Ask([&] { editor_->SetVisible(visible); });
  Visible = plugin_.Ask([&] { return editor_->IsVisible(); }) == 1;
}

void TGenericPluginEditor::SetPosition(int x, int y) {
  TBaseAudioPluginEditor::SetPosition(x, y);
  if (editor_) plugin_.Ask([&] { editor_->SetPosition(x, y); });
}

void TGenericPluginEditor::SetBounds(int x, int y, int& width, int& height) {
  TBaseAudioPluginEditor::SetBounds(x, y, width, height);
  if (!editor_) return;
  plugin_.Ask([&] { editor_->SetBounds(x, y, &width, &height); });
  Width = width;
  Height = height;
  FitWindow();
}

void TGenericPluginEditor::RefreshBounds() {
  TBaseAudioPluginEditor::RefreshBounds();
  if (editor_) plugin_.Ask([&] { editor_->RefreshBounds(); });
}

void TGenericPluginEditor::UpdateScale() {
  TBaseAudioPluginEditor::UpdateScale();
  if (!editor_) return;
  plugin_.Ask([&] {
    editor_->UpdateScale();
    editor_->GetBounds(&Left, &Top, &Width, &Height);
  });
  TEditorSizeLimits limits;
  TEditorSizeStep step;
  GetSizeLimits(limits, step);
  FitWindow();
  Resizable = limits.MinWidth != limits.MaxWidth || limits.MinHeight != limits.MaxHeight;
}

TViewHandle TGenericPluginEditor::GetViewHandle() {
  return editor_ ? reinterpret_cast<TViewHandle>(plugin_.Ask([&] { return editor_->GetView(); })) : 0;
}

void TGenericPluginEditor::GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) {
  TBaseAudioPluginEditor::GetSizeLimits(limits, step);
  if (!editor_) return;
  generic::SizeLimits own{limits.MinWidth, limits.MinHeight, limits.MaxWidth, limits.MaxHeight};
  plugin_.Ask([&] { editor_->GetSizeLimits(&own); });
  limits = {own.MinWidth, own.MinHeight, own.MaxWidth, own.MaxHeight};
}

void TGenericPluginEditor::Idle() {
  TBaseAudioPluginEditor::Idle();
  if (editor_) plugin_.Ask([&] { editor_->Idle(); });
}

void TGenericPluginEditor::AfterIdle() {
  if (editor_) plugin_.Ask([&] { editor_->AfterIdle(); });
}

}  // namespace meshlo
