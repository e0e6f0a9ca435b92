/*
 * Carries out the calls that a hosted plug-in makes back to its module. Some read or change the
 * module's own state, others go on to the owner of the graph, and unused keys and folder requests
 * can reach the real host. The owner is taken from the module's Callback at construction. Calls
 * may come while plugin_ is still empty, so the methods that use it test it first.
 */
#include "modules/OVPluginCallback.h"

#include "audio/SampleImport.h"
#include "modules/ModularPlugin.h"
#include "runtime/MainQueue.h"
#include "vantic/PathManagerWrapper.h"
#include "window/Dialogs.h"

namespace meshlo {

TOVPluginCallback::TOVPluginCallback(TModularPlugin& module) : module_(module), owner_(module.Callback) {}

void TOVPluginCallback::SetRawMidiInput(bool on) {
  module_.rawMidiInput_ = on;
  if (on) module_.QueueChanges(TModularPlugin::EventPortsChanged);
}

void TOVPluginCallback::SetSettingsVisible(bool visible) {
  constexpr std::uint32_t settingsChanged = 16;
  // Without a plug-in there is nothing to switch, but the owner is told all the same.
  if (module_.plugin_) module_.plugin_->SetSettingsVisible(visible);
  owner_.PluginChanged(module_, settingsChanged);
}

// Only calls on the main thread touch lastMessage_ and add the preset name. While quiet_ is set,
// lastMessage_ is still updated, but the owner gets nothing.
void TOVPluginCallback::LogMessage(StringView text) {
  String line(text);
  if (MainQueue::OnMainThread()) {
    const String senderEnd = ToUtf16(SenderEnd);
    const auto name = text.find(senderEnd);
    // Keeps what follows the first SenderEnd. A text without that mark is kept whole.
    module_.lastMessage_ = name == StringView::npos ? text : text.substr(name + senderEnd.size());
    if (!module_.loadingPreset_.empty()) line += u" (" + module_.loadingPreset_ + u")";
  }
  if (!module_.quiet_) owner_.LogMessage(line);
}

void TOVPluginCallback::SetInfoText(StringView text) { module_.ownInfoText_ = text; }
String TOVPluginCallback::GetInfoText() { return module_.GetInfoText(); }

void TOVPluginCallback::ShowPluginEditor(std::int64_t) { module_.ShowEditor(EditorMode::Show, 0, {.KeepOpen = true}); }

void TOVPluginCallback::SetThreadingAllowed(bool allowed) {
  module_.ThreadingAllowed = allowed;
  module_.SetThreaded(allowed);
  // During a restore the owner is not notified. The change is only noted in a flag, which
  // SaveRestorePluginState clears before it starts.
  if (module_.restoringState_) {
    module_.flagsChangedWhileRestoring_ = true;
  } else {
    owner_.ThreadingChanged();
  }
}

// The lock stays held after the return, so each call needs a matching UnlockStatic. It is shared
// by all modules.
void TOVPluginCallback::LockStatic() { TModularMap::StaticLock().lock(); }
void TOVPluginCallback::UnlockStatic() { TModularMap::StaticLock().unlock(); }

// An index out of range, negative ones included, gives an empty name, and the result is still
// true.
bool TOVPluginCallback::GetPortName(bool input, int index, String& name) {
  const auto find = [index](const auto& ports) {
    return index >= 0 && index < static_cast<int>(ports.size()) ? ports[static_cast<std::size_t>(index)]->Name
                                                                : String();
  };
  name = input ? find(module_.AllInputs) : find(module_.AllOutputs);
  return true;
}

/// Passes on a key that the plug-in did not use: to the module's window, which may be closed already, then to the host.
bool TOVPluginCallback::ForwardKey(int key, int flags, std::int64_t extra) {
  TPluginWindow* const window = module_.FormCallback().Window();
  const bool used = window && window->ForwardKey(flags & KeyFlag::Down, key, KeyFlag::ToShiftState(flags), extra);
  return used || owner_.RealHost().PreviewKey(key, flags, extra);
}

/// Plug-ins request the folder of their own files without giving their name, which is added here.
String TOVPluginCallback::GetHostPath(std::int64_t folder, std::int64_t value) {
  const TRealHost host = RealHost();
  if (folder != HostFolder::Plugin) return TextAt(host.Request(HostRequest::GetFolder, folder, value));
  return TextAt(host.Request(HostRequest::GetFolder, module_.IsEffect() ? HostFolder::Effect : HostFolder::Generator,
                             HostText(module_.GetInfoText())));
}

std::int64_t TOVPluginCallback::GetPathManager() {
  const TPathManagerWrapper* manager = module_.Map->PathManager;
  return manager ? AddressOf(manager->Manager()) : 0;
}

void TOVPluginCallback::SetKeystrokePriority(bool value) {
  // Until plugin_ is set, the value waits in the module.
  if (module_.plugin_) {
    module_.plugin_->KeystrokePriority = value;
  } else {
    module_.pendingKeystrokePriority_ = value;
  }
}

void TOVPluginCallback::OpenSampleFile() {
  const Owned<TOpenDialog> dialog(New<TOpenDialog>(nullptr));
  dialog->Filter = SampleFileFilter;
  // The index counts from 1, so with three filters the value 3 selects the last.
  dialog->FilterIndex = static_cast<int>(ParseFilter(dialog->Filter).size());  // the last filter: all formats
  if (dialog->Execute()) module_.LoadChosenSample(dialog->Files.front());
}

}  // namespace meshlo
