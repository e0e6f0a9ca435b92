/*
 * Answers the calls that a plug-in makes to its host. Edits and restart requests are passed to the
 * TVST3Plugin while Enabled is set, whereas menus and command lists need only plugin_. There is
 * one menu object per parameter and kind, kept in a vector and refilled from the host at each
 * request, so the object from an earlier request shows the new items too.
 */
#include "vst/Vst3Host.h"

#include "vst/Vst3Plugin.h"

namespace meshlo {

using namespace vst3;

namespace {

constexpr StringView HostName = u"Meshlo";

/// Returns the object for the parameter. Creates it if it does not exist yet.
template <class T>
T* ForParam(std::vector<HostRef<T>>& objects, TVST3Plugin& plugin, ParamID param) {
  for (const auto& object : objects) {
    if (object->Param == param) return object.get();
  }
  objects.push_back(MakeVst3Object<T>(plugin, param));
  return objects.back().get();
}

/// Like ForParam, but also updates the host's items, and adds a reference for the caller.
template <class T>
T* Filled(std::vector<HostRef<T>>& objects, TVST3Plugin& plugin, ParamID param) {
  // The caller's reference comes on top of the one in `objects`. Refilling also drops the items
  // that the plug-in added to this menu before.
  return ServeForeign([&] {
    T* object = ForParam(objects, plugin, param);
    object->Refill();
    object->addRef();
    return object;
  });
}

}  // namespace

void TVST3Host::Detach() {
  // Cleared before plugin_, because performEdit, restartComponent and notifyProgramListChange
  // check only Enabled before they use plugin_.
  Enabled = false;
  plugin_ = nullptr;
  for (const auto& menu : menus_) menu->Detach();
  for (const auto& list : commands_) list->Detach();
}

tresult TVST3Host::queryInterface(const std::uint8_t* iid, void** obj) {
  if (SameId(iid, IRunLoop::Iid)) return runLoop_.queryInterface(iid, obj);
  if (!SameId(iid, IContextInfoProvider::Iid)) return Vst3Object::queryInterface(iid, obj);
  *obj = static_cast<IContextInfoProvider*>(this);
  addRef();
  return kResultOk;
}

tresult TVST3Host::getName(TChar* name) {
  CopyText(name, std::size(String128{}), HostName);
  return kResultOk;
}

tresult TVST3Host::createInstance(std::uint8_t*, std::uint8_t* iid, void** obj) {
  *obj = nullptr;
  if (SameId(iid, IMessage::Iid)) *obj = static_cast<IMessage*>(new TVST3Message);
  if (SameId(iid, IAttributeList::Iid)) *obj = static_cast<IAttributeList*>(new TVST3AttributeList);
  return *obj ? kResultOk : kResultFalse;
}

tresult TVST3Host::performEdit(ParamID id, ParamValue value) {
  if (!Enabled) return kResultOk;
  return Serve([&] {
    const int index = plugin_->ParamIndexOf(id);
    // The index is negative if the host has no such parameter. The change is then still queued,
    // with the full precision of `value`.
    if (index >= 0) plugin_->Host().ParamChanged(index, static_cast<float>(value));
    plugin_->QueueParamChange(id, 0, value);
    return kResultOk;
  });
}

tresult TVST3Host::restartComponent(std::int32_t flags) {
  if (Enabled) plugin_->RequestRestart(flags);
  return kResultOk;
}

tresult TVST3Host::notifyProgramListChange(std::int32_t, std::int32_t) {
  if (Enabled) plugin_->RequestPrograms();
  return kResultOk;
}

IContextMenu* TVST3Host::createContextMenu(IPlugView* plugView, const ParamID* paramID) {
  if (!plugView || !paramID || !plugin_) return nullptr;
  return Filled(menus_, *plugin_, *paramID);
}

ICommandList* TVST3Host::createParamCommands(ParamID tag) {
  return plugin_ ? Filled(commands_, *plugin_, tag) : nullptr;
}

tresult TVST3Host::popupCommandMenu(ICommandList* commandList, std::int32_t x, std::int32_t y, IPlugView* view) {
  // Lists are compared by address, so one that createParamCommands did not make gets kResultFalse.
  for (const auto& list : commands_) {
    if (list.get() != commandList || !plugin_) continue;
    return PopupMenu(*plugin_, list->Items(), x, y, !view);
  }
  return kResultFalse;
}

}  // namespace meshlo
