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

/// The view of a plug-in inside a parent view. Owned by the plug-in. Main thread only; sizes are physical pixels.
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

  /// Closes the view first when it is open. Overrides set IsOpen when their view is there.
  virtual void Open(TViewHandle parent, int x, int y);
  virtual void Close() { IsOpen = false; }
  /// Hides an open view, or shows it again. The wrapper closes that of its plug-in instead.
  virtual void SetVisible(bool /*visible*/) {}
  /// The size that the plug-in accepts comes back.
  virtual void SetBounds(int x, int y, int& width, int& height);
  virtual TViewHandle GetViewHandle() { return 0; }
  virtual void GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step);
};

}  // namespace meshlo
