#include "hosting/AudioPluginEditor.h"

namespace meshlo {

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

void TBaseAudioPluginEditor::GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) {
  limits = {};
  step = {};
}

}  // namespace meshlo
