#include "native/NativePlug.h"

#include <algorithm>

#include "native/EditorSnapshot.h"
#include "native/PlugHelper.h"
#include "runtime/Scope.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "window/WinControl.h"
#include "window/WindowApi.h"

namespace meshlo {
namespace {

/// The host's mark for progress: one letter from "a" (0, empty) to "u" (20, full).
String ProgressMark(std::int64_t step) { return u"^." + String(1, char16_t(u'a' + step)); }

}  // namespace

TNativeVanticPlug::TNativeVanticPlug(TVanticPlugHost& host, std::int64_t tag) : Host(host) {
  HostTag = tag;
  Request(HostRequest::IdleMode);
  PlugHelper().Add(*this);
  PlugHelper().HostWindow = Request(HostRequest::GetWindow);
  PathManager = TPathManagerWrapper(reinterpret_cast<IPathManager*>(Request(HostRequest::PathManager)));
  PluginFolder = RequestText(HostRequest::GetFolder, HostFolder::Main);
}

TNativeVanticPlug::~TNativeVanticPlug() { PlugHelper().Remove(*this); }

void TNativeVanticPlug::StartUITicks() { PlugHelper().EditorShown(*this); }
void TNativeVanticPlug::EndUITicks() { PlugHelper().EditorHidden(*this); }

void TNativeVanticPlug::GuardedUITick() {
  if (inUITick_) return;  // a tick may open a dialog, during which the timer continues
  const During ticking(inUITick_, true);
  EditorMessages.Drain([this](const TQueuedMessage& message) { HandleEditorMessage(message); });
  UITick();
}

std::int32_t TNativeVanticPlug::GetControlledParam(const TControl& control) const {
  return static_cast<std::int32_t>(control.Tag);
}

void TNativeVanticPlug::ShowHint(StringView text, StringView prefix) {
  Host.ShowHint(HostTag, ToUtf8(String(prefix) + String(text)).c_str());
}

void TNativeVanticPlug::SendHostText(StringView text, StringView prefix) {
  Request(HostRequest::ShowHint, 0, HostText(String(prefix) + String(text)));
}

void TNativeVanticPlug::ShowProgress(StringView text, int position, int total) {
  const std::int64_t done = std::clamp(position, 0, std::max(total, 0));
  SendHostText(text, ProgressMark(std::min<std::int64_t>(20, 21 * done / std::max(total, 1))));
}

void TNativeVanticPlug::SendProgress(std::int32_t value, std::int32_t total) {
  SendHostText(ProgressText(),
               total < 1 ? String() : ProgressMark(20 * std::clamp<std::int64_t>(value, 0, total) / total));
}

ProgressScope TNativeVanticPlug::PassProgressOn() {
  return ProgressScope([this](const void*, std::int32_t value, std::int32_t total) { SendProgress(value, total); });
}

void TNativeVanticPlug::ReportPluginMessage(StringView message) {
  const String name = Info ? ToUtf16(std::string(Info->LongName) + SenderEnd) : String();
  Request(HostRequest::PluginMessage, 0, HostText(name + String(message)));
}

std::int64_t TNativeVanticPlug::HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) {
  switch (id) {
    case PlugMessage::ShowEditor:
      value ? StartUITicks() : EndUITicks();
      return 0;
    case PlugMessage::EditorSize:
      if (EditorHandle) {
        const TRect area = GetClientRect(static_cast<BridgeHandle>(EditorHandle));
        auto* const size = reinterpret_cast<std::int32_t*>(index);
        size[0] = size[2] = area.Width();
        size[1] = size[3] = area.Height();
        std::fill_n(reinterpret_cast<std::int32_t*>(value), 2, 1);
      }
      return 0;
    case PlugMessage::Snapshot: {
      auto& request = *reinterpret_cast<TSnapshotRequest*>(value);
      auto* const editor = dynamic_cast<TWinControl*>(FindControl(static_cast<BridgeHandle>(EditorHandle)));
      if (editor && request.Width == 0) SnapshotEditor(*editor, request);
      return 0;
    }
    case PlugMessage::PopupAnswer:
      return QuickMenuNavigate(static_cast<int>(index), static_cast<int>(value));
    case PlugMessage::IOChanged:
      if (value & IOChange::Reregister) {
        SideInputs.Reregister();
        SideOutputs.Reregister();
      }
      return 0;
    case PlugMessage::WideScale:
      return 1;
    default:
      return 0;
  }
}

}  // namespace meshlo
