#pragma once

#include "hosting/BaseAudioPlugin.h"
#include "vst/Vst3Objects.h"
#include "vst/VstPanel.h"

namespace meshlo {

class TVST3Editor;
class TVST3Plugin;

/// What a view knows as its frame. It also offers the run loop, without which views refuse to open.
class TVST3EditorFrame final : public HostObject<vst3::IPlugFrame> {
 public:
  explicit TVST3EditorFrame(TVST3Editor& editor) : editor_(&editor) {}
  void Detach() { editor_ = nullptr; }

  vst3::tresult queryInterface(const std::uint8_t* iid, void** obj) override;
  vst3::tresult resizeView(vst3::IPlugView* view, vst3::ViewRect* newSize) override;

 private:
  TVST3Editor* editor_;
};

/// The view is made when the editor opens: some plug-ins need a display for it.
class TVST3Editor final : public TBaseAudioPluginEditor {
 public:
  explicit TVST3Editor(TVST3Plugin& plugin);
  ~TVST3Editor() override;

  void Open(TViewHandle parent, int x, int y) override;
  void Close() override;
  /// The size that the view accepts comes back.
  void SetBounds(int x, int y, int& width, int& height) override;
  TViewHandle GetViewHandle() override { return reinterpret_cast<TViewHandle>(panel_.Id()); }
  void GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) override;

  vst3::IRunLoop& RunLoop() const;
  bool HandleKey(bool isDown, const TPluginKeyEvent& event);
  bool HandleWheel(float steps);
  /// The view resizes itself.
  void ViewResized(vst3::ViewRect& size);

 private:
  bool CreateView();
  void ReleaseView();
  void UpdateSize();
  /// Calls the view; the answer is a failure when that fails.
  template <class Function>
  vst3::tresult Ask(Function function);

  TVST3Plugin& plugin_;
  HostRef<TVST3EditorFrame> frame_;
  PluginRef<vst3::IPlugView> view_;
  TVSTPanel panel_;
};

/// The virtual key code of VST 3 for a Windows one; 0 when there is none.
std::int16_t KeyToVirtualKey(std::uint16_t key, char16_t character);

}  // namespace meshlo
