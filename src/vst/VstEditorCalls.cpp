#include "runtime/MainQueue.h"
#include "vst/VstKeys.h"
#include "vst/VstPlugin.h"
#include "window/Messages.h"

namespace meshlo {

using namespace vst2;

void TVSTPlugin::ResizeEditors(int width, int height) {
  if (width <= 0 || height <= 0 || width > UINT16_MAX || height > UINT16_MAX) return;
  if (!MainQueue::OnMainThread()) {
    wantedEditorSize_ = static_cast<std::uint32_t>(width << 16 | height);
    return;
  }
  if (!Host().ResizesEditorAtOnce()) return;
  for (int i = 0; i < EditorCount(); ++i) {
    TBaseAudioPluginEditor& editor = *GetEditor(i);
    editor.SetBounds(editor.Left, editor.Top, width, height);
  }
  NotifyEditorResized(false);
}

bool TVSTPlugin::SendEditorKey(bool down, const TPluginKeyEvent& event) {
  const TBaseAudioPluginEditor* editor = GetEditor(0);
  if (!editor || !editor->IsOpen) return false;
  const VstKeyCode code = MakeVstKeyCode(event);
  return Dispatch(down ? effEditKeyDown : effEditKeyUp, code.character, code.virt, nullptr, code.modifier) == 1;
}

bool TVSTPlugin::MouseWheel(int delta) {
  return Dispatch(effVendorSpecific, FourCCToInt("stCA"), FourCCToInt("Whee"), nullptr,
                  static_cast<float>(delta) / WheelNotch) != 0;
}

}  // namespace meshlo
