/*
 * Keeps only position, size and the open flag; derived classes create the view and set IsOpen,
 * which Open here leaves false.
 */
#include "hosting/AudioPluginEditor.h"

namespace meshlo {

void TBaseAudioPluginEditor::Open(TViewHandle /*parent*/, int x, int y) {
  if (IsOpen) Close();
  Left = x;
  Top = y;
}

void TBaseAudioPluginEditor::SetBounds(int x, int y, int& width, int& height) {
  Left = x;
  Top = y;
  Width = width;
  Height = height;
}

void TBaseAudioPluginEditor::GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) {
  limits = {};
  step = {};
}

}  // namespace meshlo
