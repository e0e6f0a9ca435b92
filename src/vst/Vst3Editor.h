#pragma once

#include "hosting/ForeignPlugin.h"
#include "vst/Vst3Objects.h"
#include "vst/VstPanel.h"

namespace meshlo {

class TVST3Editor;
class TVST3Plugin;

/// The kind of window in which views open.
inline constexpr char PlatformType[] = "X11EmbedWindowID";

/// The frame of a plug-in's view, and the run loop without which views do not open. Handlers run in the run loop for
/// the module's windows. Each view still needs a run loop with an address of its own, because some plug-ins stop
/// serving all windows when the run loop of a closed one is also that of the others.
class TVST3EditorFrame final : public Vst3Object<vst3::IPlugFrame, vst3::IRunLoop> {
 public:
  /// editor: nullptr for a view that is never shown
  TVST3EditorFrame(TVST3Editor* editor, vst3::IRunLoop& runLoop) : editor_(editor), runLoop_(runLoop) {}
  void Detach() { editor_ = nullptr; }

  vst3::tresult resizeView(vst3::IPlugView* view, vst3::ViewRect* newSize) override;

  vst3::tresult registerEventHandler(vst3::IEventHandler* handler, int fd) override {
    return runLoop_.registerEventHandler(handler, fd);
  }
  vst3::tresult unregisterEventHandler(vst3::IEventHandler* handler) override {
    return runLoop_.unregisterEventHandler(handler);
  }
  vst3::tresult registerTimer(vst3::ITimerHandler* handler, std::uint64_t milliseconds) override {
    return runLoop_.registerTimer(handler, milliseconds);
  }
  vst3::tresult unregisterTimer(vst3::ITimerHandler* handler) override { return runLoop_.unregisterTimer(handler); }

 private:
  TVST3Editor* editor_;
  vst3::IRunLoop& runLoop_;  // never deleted
};

/// The editor of a VST 3 plug-in. Its view is created when the editor opens, because some plug-ins need a display for
/// that.
class TVST3Editor final : public TBaseAudioPluginEditor {
 public:
  explicit TVST3Editor(TVST3Plugin& plugin);
  ~TVST3Editor() override;

  void Open(TViewHandle parent, int x, int y) override;
  void Close() override;
  /// On return, `width` and `height` hold the size that the view accepted.
  void SetBounds(int x, int y, int& width, int& height) override;
  TViewHandle GetViewHandle() override { return reinterpret_cast<TViewHandle>(panel_.Id()); }
  void GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) override;

  bool HandleKey(bool isDown, const TPluginKeyEvent& event);
  bool HandleWheel(float steps);
  /// Resizes the window, because the view has requested another size. Returns false if the request was ignored.
  bool ViewResized(vst3::ViewRect& size);

 private:
  /// Returns whether the plug-in's views can be called. After a crash, they may wait forever for a lock.
  bool IsUsable() const;
  bool CreateView();
  void ReleaseView();
  void SetScale(float factor);
  void UpdateSize();
  /// Calls the plug-in's code. Returns an error if the plug-in's views cannot be called, or if this call fails.
  template <class Function>
  vst3::tresult Call(Function function);
  /// Calls the view. Also returns an error if there is no view.
  template <class Function>
  vst3::tresult CallView(Function function);

  TVST3Plugin& plugin_;
  HostRef<TVST3EditorFrame> frame_;
  PluginRef<vst3::IPlugView> view_;
  TVSTPanel panel_;
  bool followsScale_ = false;  // the size of the view follows its scale even before the view is attached
  int resizeDepth_ = 0;        // nesting depth of the size requests that are being handled
};

/// Converts a Windows virtual key to a VST 3 key code. Returns 0 if there is none.
std::int16_t KeyToVirtualKey(std::uint16_t key);

}  // namespace meshlo
