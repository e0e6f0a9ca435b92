#include "vst/Vst3Host.h"

#include <bit>
#include <string_view>

#include "vst/Vst3Plugin.h"

namespace meshlo {

using namespace vst3;

namespace {

constexpr StringView HostName = u"Meshlo";

/// Of a mixer channel, as the host interface numbers them.
enum ChannelValue {
  ChannelName = 0,
  ChannelIndex = 1,
  ChannelColour = 2,
  ChannelSelected = 3,
  ChannelFocused = 4,
  ChannelMain = 5,
  ChannelVolume = 6,
  ChannelPan = 7,
  ChannelMuteSolo = 8,
  ChannelSends = 9,
  ChannelSendLevel = 10,
  ChannelMaxVolume = 11,
  ChannelMaxSendLevel = 12,
};
constexpr std::int32_t MuteBit = 1, SoloBit = 2;

float AsFloat(std::int32_t bits) { return std::bit_cast<float>(bits); }
std::int32_t AsBits(float value) { return std::bit_cast<std::int32_t>(value); }

/// The object for the parameter, made when there is none yet.
template <class T>
T* ForParam(std::vector<HostRef<T>>& objects, TVST3Plugin& plugin, ParamID param) {
  for (const auto& object : objects) {
    if (object->Param == param) return object.get();
  }
  objects.push_back(MakeHostObject<T>(plugin, param));
  return objects.back().get();
}

/// The same with the host's present items, and a reference for the caller.
template <class T>
T* Filled(std::vector<HostRef<T>>& objects, TVST3Plugin& plugin, ParamID param) {
  return ServeForeign([&] {
    T* object = ForParam(objects, plugin, param);
    object->Refill();
    object->addRef();
    return object;
  });
}

std::int32_t GetChannel(TVST3Plugin& plugin, int kind, int send = 0) {
  return ServeForeign([&] { return plugin.Host().GetChannelValue(kind, send); });
}
void SetChannel(TVST3Plugin& plugin, int kind, std::int64_t value) {
  ServeForeign([&] { plugin.Host().SetChannelValue(kind, value); });
}

}  // namespace

void TVST3Host::Detach() {
  Enabled = false;
  plugin_ = nullptr;
  for (const auto& menu : menus_) menu->Detach();
  for (const auto& list : commands_) list->Detach();
}

tresult TVST3Host::queryInterface(const std::uint8_t* iid, void** obj) {
  if (SameId(iid, IRunLoop::Iid) && plugin_) return plugin_->RunLoop().queryInterface(iid, obj);
  if (!SameId(iid, IContextInfoProvider::Iid)) return HostObject::queryInterface(iid, obj);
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
    if (index >= 0 && plugin_->IsAutomationEnabled()) plugin_->ParamAutomated(index, static_cast<float>(value));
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
  for (const auto& list : commands_) {
    if (list.get() != commandList || !plugin_) continue;
    return PopupMenu(*plugin_, list->Items(), x, y, !view);
  }
  return kResultFalse;
}

tresult TVST3Host::getContextInfoValue(std::int32_t& value, const char* id) {
  value = 0;
  if (!plugin_ || !id) return kNotImplemented;
  const std::string_view name = id;
  constexpr std::string_view sendLevel = "sendlevel";
  const auto isOne = [&](int kind) { return GetChannel(*plugin_, kind) == 1 ? 1 : 0; };
  if (name == "type" || name == "indexMode") {
    value = 0;
  } else if (name == "visibility") {
    value = 1;
  } else if (name == "main") {
    value = isOne(ChannelMain);
  } else if (name == "index") {
    value = GetChannel(*plugin_, ChannelIndex) - 1;
  } else if (name == "color") {
    value = GetChannel(*plugin_, ChannelColour);
  } else if (name == "selected") {
    value = isOne(ChannelSelected);
  } else if (name == "focused") {
    value = isOne(ChannelFocused);
  } else if (name == "volume") {
    value = GetChannel(*plugin_, ChannelVolume);
  } else if (name == "maxVolume") {
    value = GetChannel(*plugin_, ChannelMaxVolume);
  } else if (name == "pan") {
    value = AsBits(AsFloat(GetChannel(*plugin_, ChannelPan)) * 0.5f + 0.5f);
  } else if (name == "mute") {
    value = GetChannel(*plugin_, ChannelMuteSolo) & MuteBit ? 1 : 0;
  } else if (name == "solo") {
    value = GetChannel(*plugin_, ChannelMuteSolo) & SoloBit ? 1 : 0;
  } else if (name == "sendcount") {
    value = GetChannel(*plugin_, ChannelSends);
  } else if (name.starts_with(sendLevel)) {
    if (std::int64_t send; ParseInt(ToUtf16(name.substr(sendLevel.size())), send)) {
      value = GetChannel(*plugin_, ChannelSendLevel, static_cast<int>(send));
    }
  } else if (name == "maxSendlevel") {
    value = GetChannel(*plugin_, ChannelMaxSendLevel);
  } else {
    return kNotImplemented;
  }
  return kResultOk;
}

tresult TVST3Host::getContextInfoString(TChar* string, std::int32_t maxCharCount, const char* id) {
  if (!plugin_ || !id || std::string_view(id) != "name") return kNotImplemented;
  const String name = ServeForeign([&] { return plugin_->Host().GetChannelName(); });
  CopyText(string, static_cast<std::size_t>(std::max(maxCharCount, 0)), name);
  return kResultOk;
}

tresult TVST3Host::getContextInfoValue(double& value, const char* id) {
  value = 0;
  if (!plugin_ || !id) return kNotImplemented;
  const std::string_view name = id;
  const auto channel = [&](int kind) { return static_cast<double>(AsFloat(GetChannel(*plugin_, kind))); };
  if (name == "volume") {
    value = channel(ChannelVolume);
  } else if (name == "maxVolume") {
    value = channel(ChannelMaxVolume);
  } else if (name == "pan") {
    value = channel(ChannelPan) * 0.5 + 0.5;
  } else {
    return kNotImplemented;
  }
  return kResultOk;
}

tresult TVST3Host::setContextInfoValue(const char* id, double value) {
  if (!plugin_ || !id) return kNotImplemented;
  const std::string_view name = id;
  if (name == "volume") {
    SetChannel(*plugin_, ChannelVolume, AsBits(static_cast<float>(value)));
  } else if (name == "pan") {
    SetChannel(*plugin_, ChannelPan, AsBits(static_cast<float>((value - 0.5) * 2)));
  } else {
    return kNotImplemented;
  }
  return kResultOk;
}

tresult TVST3Host::setContextInfoValue(const char* id, std::int32_t value) {
  if (!plugin_ || !id) return kNotImplemented;
  const std::string_view name = id;
  if (name == "color") {
    SetChannel(*plugin_, ChannelColour, value);
  } else if (name == "mute" || name == "solo") {
    const std::int32_t bit = name == "mute" ? MuteBit : SoloBit;
    const std::int32_t flags = GetChannel(*plugin_, ChannelMuteSolo);
    SetChannel(*plugin_, ChannelMuteSolo, value ? flags | bit : flags & ~bit);
  } else {
    return kNotImplemented;
  }
  return kResultOk;
}

tresult TVST3Host::setContextInfoString(const char* id, TChar* string) {
  if (!plugin_ || !id || std::string_view(id) != "name") return kNotImplemented;
  const std::string name = string ? ToUtf8(string) : std::string();
  SetChannel(*plugin_, ChannelName, reinterpret_cast<std::int64_t>(name.c_str()));
  return kResultOk;
}

}  // namespace meshlo
