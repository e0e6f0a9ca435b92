#pragma once

#include <climits>
#include <cstdint>

namespace meshlo {

/// A native view or window.
using TViewHandle = std::uintptr_t;

struct TEditorSizeLimits {
  std::int32_t MinWidth = 0;
  std::int32_t MinHeight = 0;
  std::int32_t MaxWidth = INT_MAX;
  std::int32_t MaxHeight = INT_MAX;
};

struct TEditorSizeStep {
  std::int32_t X = 0;
  std::int32_t Y = 0;
};

/// A plug-in's editor inside a parent view. Owned by the plug-in. Main thread only; sizes are physical pixels.
class TBaseAudioPluginEditor {
 public:
  int Left = 0;
  int Top = 0;
  int Width = 0;
  int Height = 0;
  bool IsOpen = false;

  TBaseAudioPluginEditor() = default;
  virtual ~TBaseAudioPluginEditor() = default;
  TBaseAudioPluginEditor(const TBaseAudioPluginEditor&) = delete;
  TBaseAudioPluginEditor& operator=(const TBaseAudioPluginEditor&) = delete;

  /// Closes the editor first if it is open. Overrides set IsOpen once they have created their view.
  virtual void Open(TViewHandle parent, int x, int y);
  virtual void Close() { IsOpen = false; }
  /// Hides an open editor, or shows it again. Not used for the wrapper's hosted plug-in, whose editor is closed
  /// instead.
  virtual void SetVisible(bool /*visible*/) {}
  /// On return, `width` and `height` hold the size that the plug-in accepted.
  virtual void SetBounds(int x, int y, int& width, int& height);
  virtual TViewHandle GetViewHandle() { return 0; }
  virtual void GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step);
};

}  // namespace meshlo
