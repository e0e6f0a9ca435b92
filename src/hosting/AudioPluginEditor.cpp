#include "hosting/AudioPluginEditor.h"

#include "bindings/BridgeObjects.h"
#include "hosting/BaseAudioPlugin.h"
#include "window/WinControl.h"

namespace meshlo {

namespace {

int DisplayScale(TWinControl* control) { return GetRetinaScale(control ? control->GetBackingScaleFactor() : 1); }

}  // namespace

void TBaseAudioPluginEditor::Open(int /*kind*/, TViewHandle parent, int x, int y) {
  if (IsOpen) Close();
  Parent = parent;
  Left = x;
  Top = y;
}

void TBaseAudioPluginEditor::Close() {
  IsOpen = false;
  Parent = 0;
}

void TBaseAudioPluginEditor::SetPosition(int x, int y) {
  Left = x;
  Top = y;
}

void TBaseAudioPluginEditor::SetBounds(int x, int y, int& width, int& height) {
  SetPosition(x, y);
  Width = width;
  Height = height;
}

void TBaseAudioPluginEditor::UpdateScale() { Plugin.UpdateScaleFactor(); }

void TBaseAudioPluginEditor::GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) {
  limits = {};
  step = {};
}

void TBaseAudioPluginEditor::ScaleToPhysical(int& width, int& height, TWinControl* control) {
  const int scale = DisplayScale(control);
  width *= scale;
  height *= scale;
}

void TBaseAudioPluginEditor::ScaleToLogical(int& width, int& height, TWinControl* control) {
  const int scale = DisplayScale(control);
  width /= scale;
  height /= scale;
}

}  // namespace meshlo
