#include "modules/ModularPluginFormCallback.h"

#include <algorithm>

#include "modules/ModularPlugin.h"
#include "modules/OVPluginCallback.h"

namespace meshlo {

void TModularPluginFormCallback::FormClose() { module_.KeepEditorPosition(); }

void TModularPluginFormCallback::FormHide() {
  module_.editorOpen_ = false;
  module_.Callback.EditorClosed(module_);
}

void TModularPluginFormCallback::FormChanged() {
  module_.Map->Notify(&TModularMapListener::ModuleEditorChanged, static_cast<TModularModule*>(&module_));
}

bool TModularPluginFormCallback::HasPresets(bool refresh) {
  if (refresh) module_.ListPresets();
  return module_.GetPresetCount() > 0;
}

void TModularPluginFormCallback::GetPresetInfo(std::vector<String>& programs, std::vector<String>& files) {
  module_.GetPresetLists(programs, files);
}

void TModularPluginFormCallback::StepPreset(int delta) {
  const int count = module_.GetPresetCount();
  if (count == 0) return;
  const int index = (std::max(module_.GetCurrentPreset(), 0) + delta) % count;
  module_.SetCurrentPreset(index < 0 ? index + count : index);
}

void TModularPluginFormCallback::SelectPreset(int index) { module_.SetCurrentPreset(index); }
int TModularPluginFormCallback::GetCurrentPreset() { return module_.GetCurrentPreset(); }

void TModularPluginFormCallback::SavePresetAs(bool drag, std::int64_t value) {
  module_.Callback.SaveModulePreset(module_, drag, value);
}

bool TModularPluginFormCallback::GetMenuAsTree() { return module_.Callback.GetMenuAsTree(); }
void TModularPluginFormCallback::SetMenuAsTree(bool value) { module_.Callback.SetMenuAsTree(value); }
void TModularPluginFormCallback::ShowPluginInBrowser() { module_.Callback.ShowPluginInBrowser(module_); }

void TModularPluginFormCallback::GetEditorSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) {
  if (TBaseAudioPluginEditor* editor = module_.FirstEditor()) editor->GetSizeLimits(limits, step);
}

void TModularPluginFormCallback::SetEditorBounds(int x, int y, int width, int height) {
  module_.SetEditorBounds(x, y, width, height);
}

bool TModularPluginFormCallback::KeyDown(bool down, int key, TShiftState shift, std::int64_t extra) {
  return module_.ForwardKeyEvent(down, key, shift) ||
         module_.Callback.PreviewKey(key, KeyFlag::FromShiftState(down, shift), extra);
}

void TModularPluginFormCallback::ShowHint(StringView text, bool direct) { module_.Callback.ShowHintMsg(text, direct); }
std::int64_t TModularPluginFormCallback::HostRequest53() { return module_.Callback.HostRequest53(); }

void TModularPluginFormCallback::HostRequest16(std::int64_t value, std::int64_t index) {
  module_.Callback.HostRequest16(value, index);
}

TChannelSample& TModularPluginFormCallback::GetChannelSample() { return module_.ChannelSample; }
void TModularPluginFormCallback::SampleCommand() { module_.nativeCallback_->OpenSampleFile(); }

void TModularPluginFormCallback::ShowSampleInBrowser() {
  module_.Callback.ShowFileInBrowser(module_.ChannelSample.GetFileName());
}

bool TModularPluginFormCallback::ClearSample() { return module_.ChannelSample.RemoveSample(); }
void TModularPluginFormCallback::BeforeChange() { module_.Callback.HostRequest91(); }
String TModularPluginFormCallback::GetDataPath() { return module_.Callback.GetSharedDataPath(); }

}  // namespace meshlo
