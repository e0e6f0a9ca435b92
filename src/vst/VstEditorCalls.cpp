/*
 * Carries editor actions between the host and a VST 2 plug-in: opening, keys and the wheel become
 * dispatcher calls, while a size wanted by the plug-in reaches the editor window and the host.
 */
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "vst/VstKeys.h"
#include "vst/VstPlugin.h"
#include "vst/VstPluginEditor.h"
#include "window/Messages.h"

namespace meshlo {

using namespace vst2;

void TVSTPlugin::OpenEditor(void* window) {
  // Makes HandleHostOpcode refuse one audioMasterSizeWindow request that arrives on the main
  // thread during effEditOpen.
  const During opening(refusesNextSize_, true);
  Dispatch(effEditOpen, 0, 0, window);
}

void TVSTPlugin::ResizeEditor(int width, int height) {
  if (width <= 0 || height <= 0 || width > UINT16_MAX || height > UINT16_MAX) return;
  if (!MainQueue::OnMainThread()) {
    // The range check lets both sizes fit in 16 bits: 800 x 600 is stored as 800 << 16 | 600 =
    // 52429400.
    wantedEditorSize_ = static_cast<std::uint32_t>(width << 16 | height);
    return;
  }
  if (!Host().ResizesEditorAtOnce()) return;
  if (Editor) Editor->SetBounds(Editor->Left, Editor->Top, width, height);
  Host().EditorResized();
}

void TVSTPlugin::IdleEditor() {
  if (!MainQueue::OnMainThread()) return;  // parameters change on the audio thread, too
  if (Editor) static_cast<TVSTPluginEditor&>(*Editor).Idle();
}

bool TVSTPlugin::SendEditorKey(bool down, const TPluginKeyEvent& event) {
  if (!Editor || !Editor->IsOpen) return false;
  const VstKeyCode code = MakeVstKeyCode(event);
  return Dispatch(down ? effEditKeyDown : effEditKeyUp, code.character, code.virt, nullptr, code.modifier) == 1;
}

bool TVSTPlugin::MouseWheel(int delta) {
  return Dispatch(effVendorSpecific, FourCCToInt("stCA"), FourCCToInt("Whee"), nullptr,
                  static_cast<float>(delta) / WheelNotch) != 0;
}

}  // namespace meshlo
