/*
 * Answers the calls of hosted modules by forwarding them to the main plug-in object, its editor or
 * the host. A request made for a module first notes which module is asking, and then goes through
 * main_.Request. Modules name a parameter by their own index, which FindParamLink turns into the
 * host's index where the host needs one. While a message box is open on the main thread, loading a
 * state is delayed.
 */
#include "plugin/PluginCallback.h"

#include <bit>

#include "editor/EditorResources.h"
#include "modules/ModularPlugin.h"
#include "plugin/MeshloPlug.h"
#include "plugin/SavedState.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "runtime/SpanStream.h"
#include "vantic/MakerPlugins.h"

namespace meshlo {

// Reads the folders through the parameter main, because main_ is declared after the folder members
// and is not bound yet while they are initialized. The main object must already be able to answer
// RequestText.
TPluginCallback::TPluginCallback(TMeshloPlug& main)
    : DataFolder(main.RequestText(HostRequest::GetFolder, HostFolder::Data)),
      EffectsFolder(main.RequestText(HostRequest::GetFolder, HostFolder::User, 0)),
      GeneratorsFolder(main.RequestText(HostRequest::GetFolder, HostFolder::User, 1)),
      main_(main) {}

TRealHost TPluginCallback::RealHost() { return {main_.Host, main_.HostTag}; }

std::int64_t TPluginCallback::RequestForModule(TModularPlugin& module, std::int64_t request, std::int64_t index,
                                               std::int64_t value) {
  if (request == HostRequest::Request83) {
    main_.answerReceiver_ = &module;
  } else {
    // Reset as a whole first, so that nothing from an earlier request is left in the other fields.
    main_.ModuleRequest = {};
    main_.ModuleRequest.Module = &module;
  }
  return main_.Request(request, index, value);
}

void TPluginCallback::ThreadingChanged() { main_.ReportThreadingAllowed(); }

void TPluginCallback::ShowHintMsg(StringView text, bool direct) {
  if (direct) {
    main_.SendHostText(text);
  } else {
    main_.ShowHint(text, {});
  }
}

void TPluginCallback::ShowHintWithProgress(StringView text, int position, int total) {
  main_.ShowProgress(text, position, total);
}

/// The caller still uses its module after the message. If the host loads a state while the message is shown, that state
/// is loaded after the caller has returned, because loading deletes all modules.
int TPluginCallback::MessageBox(StringView text, int flags) {
  const auto show = [&] { return static_cast<int>(main_.Request(HostRequest::MessageBox, HostText(text), flags)); };
  if (!MainQueue::OnMainThread()) return show();
  const AtExit load([&main = main_] { MainQueue::Queue([&main] { main.LoadNewestState(); }, &main); });
  // Must be declared after load: destructors run in reverse order, so the delay ends before the
  // load is queued.
  const During delays(main_.delaysLoading_, true);
  return show();
}

// The time is kept as the bits of a double in a 64-bit integer, so it is reinterpreted and not
// converted.
double TPluginCallback::GetCachedHostTime() { return std::bit_cast<double>(std::int64_t(main_.hostTime_)); }

void TPluginCallback::LogMessage(StringView text) { main_.ReportPluginMessage(text); }

void TPluginCallback::EditorResized(TModularPlugin&) { main_.Editor->Relayout(); }

void TPluginCallback::AddModuleToMap(TModularPlugin& module) { main_.AddModuleToMap(module); }

void TPluginCallback::SetParamLink(TModularPlugin& module, int param, bool link, bool isInput) {
  if (!isInput) return;
  if (link) {
    main_.SetParamLink(module, param, !main_.loading_);
  } else {
    main_.ClearParamLinks(module, static_cast<std::uint32_t>(param), !main_.loading_);
  }
}

void TPluginCallback::ParamValueChanged(TModularPlugin& module, int param, float value) {
  main_.ParamChangedInModule(module, param, value);
}

// The qualified name is needed, because the member function hides the free function and would call
// itself.
String TPluginCallback::GetThumbnailAlias(StringView pluginName) { return meshlo::GetThumbnailAlias(pluginName); }

void TPluginCallback::SaveModulePreset(TModularPlugin& module, TQuickPopupMenu* dragMenu) {
  main_.Editor->SaveModulePreset(module, dragMenu);
}

void TPluginCallback::EditorOpened(TModularPlugin& module) {
  main_.StartUITicks();
  main_.Request(HostRequest::EditorWindow, static_cast<std::int64_t>(module.FormCallback().GetEditorHandle()), true);
}

void TPluginCallback::EditorClosed(TModularPlugin& module) {
  main_.EndUITicksWhenHidden();
  main_.Request(HostRequest::EditorWindow, static_cast<std::int64_t>(module.FormCallback().GetEditorHandle()), false);
}

bool TPluginCallback::GetMenuAsTree() { return EditorResources().MenuAsTree(); }
void TPluginCallback::SetMenuAsTree(bool value) { EditorResources().SetMenuAsTree(value); }

// Returns false if the parameter is not linked or the host gives no entry, and then leaves line
// unchanged.
bool TPluginCallback::GetParamMenuEntry(TModularPlugin& module, int param, int item, TParamMenuLine& line) {
  const std::int32_t index = main_.FindParamLink(module, param);
  if (index < 0) return false;
  const auto* entry = reinterpret_cast<const TParamMenuEntry*>(main_.Request(HostRequest::ParamMenuEntry, index, item));
  if (!entry) return false;
  constexpr std::size_t maxBytes = 511;
  line.Text = entry->Text ? ToUtf16(CutUtf8(entry->Text, maxBytes)) : String();
  line.Flags = static_cast<std::uint32_t>(entry->Flags);
  return true;
}

void TPluginCallback::ShowParamMenu(TModularPlugin& module, int param, int item) {
  const std::int32_t index = main_.FindParamLink(module, param);
  if (index >= 0) main_.Request(HostRequest::ParamMenuCommand, index, item);
}

String TPluginCallback::GetSharedDataPath() { return main_.PathManager.GetPath(PathId::Rendered); }

// An unreadable state, or one with neither modules nor connections, is not new work. Both sides go
// through StateWithoutViews, which rewrites them in the current version, so a difference in the
// version number or the scroll position alone does not count.
bool TPluginCallback::IsNewWork(std::span<const std::byte> state, std::span<const std::byte> kept) {
  TSpanStream stream(state);
  const std::optional<TSavedState> saved = ReadSavedState(stream);
  const bool isEmpty = !saved || (saved->Modules.empty() && saved->Connections.empty());
  return !isEmpty && StateWithoutViews(state) != StateWithoutViews(kept);
}

}  // namespace meshlo
