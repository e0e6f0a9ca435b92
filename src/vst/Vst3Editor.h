#pragma once

#include "hosting/BaseAudioPlugin.h"
#include "vst/Vst3Objects.h"
#include "vst/VstPanel.h"

namespace meshlo {

class TVST3Editor;
class TVST3Plugin;

/// The frame of a plug-in's view. It also provides the run loop, without which views do not open.
class TVST3EditorFrame final : public HostObject<vst3::IPlugFrame> {
 public:
  explicit TVST3EditorFrame(TVST3Editor& editor) : editor_(&editor) {}
  void Detach() { editor_ = nullptr; }

  vst3::tresult queryInterface(const std::uint8_t* iid, void** obj) override;
  vst3::tresult resizeView(vst3::IPlugView* view, vst3::ViewRect* newSize) override;

 private:
  TVST3Editor* editor_;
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

  vst3::IRunLoop& RunLoop() const;
  bool HandleKey(bool isDown, const TPluginKeyEvent& event);
  bool HandleWheel(float steps);
  /// Resizes the window, because the view has requested another size.
  void ViewResized(vst3::ViewRect& size);

 private:
  bool CreateView();
  void ReleaseView();
  void SetScale(float factor);
  void UpdateSize();
  /// Calls the view. Returns an error if there is no view, the plug-in has failed, or this call fails.
  template <class Function>
  vst3::tresult CallView(Function function);

  TVST3Plugin& plugin_;
  HostRef<TVST3EditorFrame> frame_;
  PluginRef<vst3::IPlugView> view_;
  TVSTPanel panel_;
};

/// Converts a Windows virtual key to a VST 3 key code. Returns 0 if there is none.
std::int16_t KeyToVirtualKey(std::uint16_t key, char16_t character);

}  // namespace meshlo
