#include "plugin/PluginCallback.h"

#include <bit>

#include "bindings/LibraryLocator.h"
#include "editor/SynthResModule.h"
#include "modules/ModularPlugin.h"
#include "platform/Numbers.h"
#include "plugin/MeshloPlug.h"
#include "settings/MakerPlugins.h"

namespace meshlo {
namespace {

constexpr std::int64_t HostSongTime = 4;  // selector of HostRequest::HostTime

}  // namespace

TPluginCallback::TPluginCallback(TMeshloPlug& main)
    : HostPath1(main.RequestText(HostRequest::GetFolder, HostFolder::Data)),
      HostPath2(main.RequestText(HostRequest::GetFolder, HostFolder::User, 0)),
      HostPath2Alt(main.RequestText(HostRequest::GetFolder, HostFolder::User, 1)),
      main_(main) {}

void TPluginCallback::RefreshPluginFlags(TModularPlugin&, bool) { main_.ReportThreadingAllowed(); }

void TPluginCallback::ShowHintMsg(StringView text, bool direct) {
  if (direct) {
    main_.SendHostText(text);
  } else {
    main_.ShowHint(text, {});
  }
}

void TPluginCallback::ShowHintWithLevel(StringView text, int position, int total) {
  main_.ShowProgress(text, position, total);
}

int TPluginCallback::MessageBox(StringView text, int flags) {
  return static_cast<int>(main_.Request(HostRequest::MessageBox, HostText(text), flags));
}

double TPluginCallback::GetCachedHostTime() { return std::bit_cast<double>(std::int64_t(main_.hostTime_)); }

bool TPluginCallback::QueryHostRange(std::int64_t index, std::int64_t (&range)[2]) {
  return main_.Request(HostRequest::HostRange, index, AddressOf(range)) != 0;
}

void TPluginCallback::LogMessage(StringView text) { main_.ReportPluginMessage(text); }

String TPluginCallback::GetArtworkPath() { return GetModuleFolder() + u"Artwork/"; }

void TPluginCallback::NotifyEditorForm(TModularPlugin&) { main_.Editor->Relayout(); }

void TPluginCallback::AddModuleToMap(TModularPlugin& module) { main_.AddModuleToMap(module); }

void TPluginCallback::SetParamLink(TModularPlugin& module, int param, bool link, bool isInput) {
  if (!isInput) return;
  if (link) {
    main_.SetParamLink(module, param, !main_.loading_, true);
  } else {
    main_.ClearParamLinks(module, static_cast<std::uint32_t>(param), !main_.loading_);
  }
}

void TPluginCallback::ParamValueChanged(TModularPlugin& module, int param, float value) {
  main_.ParamChangedInModule(module, param, value);
}

String TPluginCallback::GetThumbnailAlias(StringView pluginName) { return meshlo::GetThumbnailAlias(pluginName); }

void TPluginCallback::SaveModulePreset(TModularPlugin& module, bool drag, std::int64_t value) {
  main_.Editor->SaveModulePreset(module, drag, value);
}

void TPluginCallback::EditorOpened(TModularPlugin& module) {
  main_.StartUITicks();
  ReportEditorWindow(static_cast<std::int64_t>(module.FormCallback().GetEditorHandle()), true);
}

void TPluginCallback::EditorClosed(TModularPlugin& module) {
  main_.EndUITicksWhenHidden();
  ReportEditorWindow(static_cast<std::int64_t>(module.FormCallback().GetEditorHandle()), false);
}

void TPluginCallback::ShowPluginInBrowser(TModularPlugin& module) {
  main_.Request(HostRequest::ShowInBrowser, module.IsEffect() ? 2 : 1, HostText(module.GetInfoText()));
}

bool TPluginCallback::GetMenuAsTree() { return SynthResModule().MenuAsTree(); }
void TPluginCallback::SetMenuAsTree(bool value) { SynthResModule().SetMenuAsTree(value); }

std::int64_t TPluginCallback::HostRequest53() { return main_.Request(HostRequest::ShowPluginEditor, 0, 1); }

String TPluginCallback::HostRequest14(StringView text) {
  return main_.RequestText(HostRequest::AbsoluteFileName, 0, HostText(text));
}

void TPluginCallback::HostRequest16(std::int64_t value, std::int64_t index) {
  main_.Request(HostRequest::Request16, index, value);
}

String TPluginCallback::HostRequest28(StringView text) {
  return main_.RequestText(HostRequest::StoredFileName, 0, HostText(text));
}

void TPluginCallback::HostRequest32(StringView text, bool flag) {
  main_.Request(HostRequest::Request32, flag, HostText(text));
}

void TPluginCallback::HostRequest42(StringView text, std::int64_t index) {
  main_.Request(HostRequest::Request42, index, HostText(text));
}

void TPluginCallback::HostRequest43(StringView text) { main_.Request(HostRequest::Request43, 0, HostText(text)); }

void TPluginCallback::ShowFileInBrowser(StringView fileName) {
  main_.Request(HostRequest::ShowInBrowser, 0, HostText(fileName));
}

std::int64_t TPluginCallback::GetHostWindow() { return main_.Request(HostRequest::GetWindow); }
std::int64_t TPluginCallback::HostRequest48() { return main_.Request(HostRequest::ModulesChanged); }

void TPluginCallback::HostRequest49(StringView text) { main_.Request(HostRequest::Request49, 0, HostText(text)); }

String TPluginCallback::HostRequest7(StringView text, std::int64_t index) {
  return main_.RequestText(HostRequest::Request7, index, HostText(text));
}

void TPluginCallback::HostRequest17(std::int64_t index, std::int64_t value) {
  main_.Request(HostRequest::Request17, index, value);
}

bool TPluginCallback::HostCall26(String& text, std::int64_t value, std::int64_t flags, std::int64_t) {
  char buffer[1024];
  CopyUtf8(buffer, sizeof buffer, text);
  const std::int64_t accepted = main_.Host.PromptText(main_.HostTag, buffer, value, flags);
  buffer[sizeof buffer - 1] = 0;
  text = ToUtf16(buffer);
  return (accepted & 0xFF) != 0;
}

std::int64_t TPluginCallback::HostCall27(std::int64_t index, std::int64_t value) {
  return main_.Host.HostCall27(index, value);
}

std::int64_t TPluginCallback::HostCall36(void* record, std::int64_t buffer) {
  return main_.Host.HostCall36(buffer, record);
}

std::int64_t TPluginCallback::HostCall43(void* record, std::int64_t index, std::int64_t value) {
  return main_.Host.HostCall43(index, value, record);
}

std::int64_t TPluginCallback::GetHostTimeInt() { return RoundToInt64(GetHostTimeFloat()); }

double TPluginCallback::GetHostTimeFloat() {
  THostTime time{};
  main_.Request(HostRequest::HostTime, HostSongTime, AddressOf(&time));
  return time.Time;
}

std::int64_t TPluginCallback::HostCall31(std::int64_t value) { return main_.Host.HostCall31(value); }

void TPluginCallback::LockMap() { main_.Map->Lock().lock(); }
void TPluginCallback::UnlockMap() { main_.Map->Lock().unlock(); }

bool TPluginCallback::GetParamMenuEntry(TModularPlugin& module, int param, int item, TParamMenuLine& line) {
  const std::int32_t index = main_.FindParamLink(module, param);
  if (index < 0) return false;
  const auto* entry = reinterpret_cast<const TParamMenuEntry*>(main_.Request(HostRequest::ParamMenuEntry, index, item));
  if (!entry) return false;
  constexpr std::size_t mostBytes = 511;
  line.Text = entry->Text ? ToUtf16(CutUtf8(entry->Text, mostBytes)) : String();
  line.Flags = static_cast<std::uint32_t>(entry->Flags);
  return true;
}

void TPluginCallback::ShowParamMenu(TModularPlugin& module, int param, int item) {
  const std::int32_t index = main_.FindParamLink(module, param);
  if (index >= 0) main_.Request(HostRequest::ParamMenuCommand, index, item);
}

void TPluginCallback::HostTimeQuery(int selector, std::int64_t index, std::int64_t value) {
  if (selector == 0) main_.Request(HostRequest::HostTime, index, value);
  if (selector == 1) main_.Request(HostRequest::HostTime2, index, value);
}

void TPluginCallback::ShowPluginPicker(TModularPlugin& module, std::int64_t index, std::int64_t value) {
  main_.RequestingModule = &module;
  main_.Request(HostRequest::ShowPluginPicker, index, value);
}

void TPluginCallback::HostRequest59() { main_.Request(HostRequest::Request59); }

void TPluginCallback::HostRequest60(std::int64_t index, std::int64_t value) {
  main_.Request(HostRequest::Request60, index, value);
}

String TPluginCallback::HostRequest61(std::int64_t index) { return main_.RequestText(HostRequest::Request61, index); }

void TPluginCallback::FileDraggedOut() { main_.Request(HostRequest::FileDraggedOut); }
void TPluginCallback::HostRequest64() { main_.Request(HostRequest::Request64); }

bool TPluginCallback::PreviewKey(int key, int flags, std::int64_t extra) {
  return main_.Request(HostRequest::ForwardKey, std::int64_t(key) * 65536 + (flags & 0xFFFF), extra) != 0;
}

void TPluginCallback::HostRequest66(std::int64_t index, std::int64_t value) {
  main_.Request(HostRequest::Request66, index, value);
}

std::int64_t TPluginCallback::GetPluginMenuLayout() { return main_.Request(HostRequest::PluginMenuLayout); }

void TPluginCallback::HostRequest70(std::int64_t index, StringView text) {
  main_.Request(HostRequest::Request70, index, HostText(text));
}

void TPluginCallback::BrowsePlugins(TModularPlugin& module, std::int64_t value) {
  main_.RequestingModule = &module;
  main_.Request(HostRequest::BrowsePlugins, value);
}

bool TPluginCallback::HostCallWithText(std::int64_t code, std::int64_t index, StringView text, String& text2,
                                       const std::int64_t (&values)[5]) {
  char buffer[256];
  CopyUtf8(buffer, sizeof buffer, text2);
  const std::int64_t answer = main_.Host.HostCall55(code, index, ToUtf8(text).c_str(), buffer, values[0], values[1],
                                                    values[2], values[3], values[4]);
  buffer[sizeof buffer - 1] = 0;
  text2 = ToUtf16(buffer);
  return answer != 0;
}

String TPluginCallback::GetHostPath(TModularPlugin& module, std::int64_t kind, std::int64_t value) {
  if (kind != HostFolder::Plugin) return main_.RequestText(HostRequest::GetFolder, kind, value);
  return main_.RequestText(HostRequest::GetFolder, module.IsEffect() ? HostFolder::Effect : HostFolder::Generator,
                           HostText(module.GetInfoText()));
}

std::int64_t TPluginCallback::HostRequest83(TModularPlugin& module, std::int64_t index, std::int64_t value) {
  main_.answeredModule_ = &module;
  return main_.Request(HostRequest::Request83, index, value);
}

std::int64_t TPluginCallback::HostRequest84(std::int64_t index, std::int64_t value) {
  return main_.Request(HostRequest::Request84, index, value);
}

void TPluginCallback::ReportEditorWindow(std::int64_t window, std::int64_t shown) {
  main_.Request(HostRequest::EditorWindow, window, shown);
}

void TPluginCallback::HostRequest91() { main_.Request(HostRequest::ModulesChanging); }

String TPluginCallback::GetSharedDataPath() { return main_.PathManager.GetPath(PathId::Rendered); }

String TPluginCallback::HostRequest92() {
  char buffer[512] = {};
  main_.Request(HostRequest::GetText92, 0, AddressOf(buffer));
  buffer[sizeof buffer - 1] = 0;
  return ToUtf16(buffer);
}

std::uint32_t TPluginCallback::GetHostValue() { return main_.Host.Version; }

}  // namespace meshlo
