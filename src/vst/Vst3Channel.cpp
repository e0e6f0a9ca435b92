/*
 * Passes mixer channel properties between the host and a plug-in in both directions. When a
 * property changes in the host, ChannelInfoChanged picks the affected keys and SendChannelInfo
 * notifies the plug-in through the interfaces its controller offers. The plug-in reads and writes
 * properties through the TVST3Host methods, which translate text keys to ChannelValue numbers and
 * reach the host through plugin_. Volume and pan travel as the bits of a float inside an integer,
 * while mute and solo share one value.
 */
#include <array>
#include <bit>
#include <span>
#include <string_view>

#include "vst/Vst3Plugin.h"

// The mixer channel of a VST 3 plug-in, whose properties the plug-in can read and change.

namespace meshlo {

using namespace vst3;

namespace {

/// The keys of all properties about which plug-ins are notified.
constexpr const char* ChannelKeys[] = {"name", "index", "color", "selected",  "focused",     "volume",
                                       "pan",  "mute",  "solo",  "maxVolume", "maxSendlevel"};

/// Properties of a mixer channel, numbered as in TAudioPluginHostIf::GetChannelValue.
enum ChannelValue {
  // The numbers are also positions in the key list of ChannelInfoChanged, so the two must stay in
  // the same order.
  ChannelName = 0,
  ChannelIndex = 1,
  ChannelColor = 2,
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
// Both flags sit in the ChannelMuteSolo value, where 3 means mute and solo at once.
constexpr std::int32_t MuteBit = 1, SoloBit = 2;

// Keeps the bits instead of converting the number: 1065353216 (0x3F800000) becomes 1.0f, and
// AsBits turns it back.
float AsFloat(std::int32_t bits) { return std::bit_cast<float>(bits); }
std::int32_t AsBits(float value) { return std::bit_cast<std::int32_t>(value); }

/// Converts a color for VST 3, which has blue in the lowest byte instead of red.
std::uint32_t ToArgb(std::uint32_t color) { return (color & 0xFF00FF00) | (color & 0xFF) << 16 | (color >> 16 & 0xFF); }

std::int32_t GetChannel(TVST3Plugin& plugin, int kind, int send = 0) {
  return ServeForeign([&] { return plugin.Host().GetChannelValue(kind, send); });
}
// The value needs 64 bits because for ChannelName it holds a pointer.
void SetChannel(TVST3Plugin& plugin, int kind, std::int64_t value) {
  ServeForeign([&] { plugin.Host().SetChannelValue(kind, value); });
}

}  // namespace

void TVST3Plugin::SendChannelInfo() { SendChannelInfo(ChannelKeys); }

void TVST3Plugin::ChannelInfoChanged(int kind) {
  // Indexed by kind. The entry "mute" only keeps the later positions right, as its kind returns
  // below with two keys.
  static constexpr const char* keys[] = {"name",      "index",     "color",       "selected", "focused",
                                         "main",      "volume",    "pan",         "mute",     "sendcount",
                                         "sendlevel", "maxVolume", "maxSendlevel"};
  if (kind == ChannelMuteSolo) return SendChannelInfo(std::array{"mute", "solo"});
  const bool isKnown = kind >= 0 && kind < std::ssize(keys);
  // A known kind gives a span of one key, such as "pan" for 7. An unknown one, such as -1 or 20,
  // gives an empty span: no key is notified, but an older handler and the listener are still
  // called.
  SendChannelInfo(std::span(keys).subspan(isKnown ? static_cast<std::size_t>(kind) : 0, isKnown));
}

void TVST3Plugin::SendChannelInfo(std::span<const char* const> keys) {
  // The older interface can't say which key changed, so it serves only when the newer one is
  // missing and is called once for all keys.
  if (const auto handler = controller_.Query<IContextInfoHandler2>()) {
    for (const char* key : keys) GuardedCall([&] { handler->notifyContextInfoChange(key); });
  } else if (const auto older = controller_.Query<IContextInfoHandler>()) {
    GuardedCall([&] { older->notifyContextInfoChange(); });
  }
  // This interface is queried separately, so a controller that also has one of the handlers above
  // gets both messages.
  const auto listener = controller_.Query<IInfoListener>();
  if (!listener) return;
  const String name = Host().GetChannelName();
  const auto channel = MakeVst3Object<TVST3AttributeList>();
  channel->setString("channel name", name.c_str());
  channel->setInt("channel name length", static_cast<std::int64_t>(name.size()));
  // ToArgb swaps the lowest and the third byte: 0xFF102030 is sent as 0xFF302010.
  channel->setInt("channel color", ToArgb(static_cast<std::uint32_t>(Host().GetChannelValue(ChannelColor))));
  channel->setInt("channel index", Host().GetChannelValue(ChannelIndex) + 1);
  GuardedCall([&] { listener->setChannelContextInfos(channel.get()); });
}

// Volume, pan and send levels come back as float bits, not as rounded numbers: a volume of 0.5 is
// returned as 1056964608. The value is cleared first, so it is also defined when the key is
// unknown.
tresult TVST3Host::getContextInfoValue(std::int32_t& value, const char* id) {
  value = 0;
  if (!plugin_ || !id) return kNotImplemented;
  const std::string_view name = id;
  constexpr std::string_view sendLevel = "sendlevel";
  // Any answer of the host other than 1 counts as off.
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
    value = GetChannel(*plugin_, ChannelColor);
  } else if (name == "selected") {
    value = isOne(ChannelSelected);
  } else if (name == "focused") {
    value = isOne(ChannelFocused);
  } else if (name == "volume") {
    value = GetChannel(*plugin_, ChannelVolume);
  } else if (name == "maxVolume") {
    value = GetChannel(*plugin_, ChannelMaxVolume);
  } else if (name == "pan") {
    // Maps the host's range of -1 to 1 to 0 to 1, so -0.5 becomes 0.25. The arithmetic needs the
    // real number, so the bits are unpacked and packed again.
    value = AsBits(AsFloat(GetChannel(*plugin_, ChannelPan)) * 0.5f + 0.5f);
  } else if (name == "mute") {
    value = GetChannel(*plugin_, ChannelMuteSolo) & MuteBit ? 1 : 0;
  } else if (name == "solo") {
    value = GetChannel(*plugin_, ChannelMuteSolo) & SoloBit ? 1 : 0;
  } else if (name == "sendcount") {
    value = GetChannel(*plugin_, ChannelSends);
  } else if (name.starts_with(sendLevel)) {
    // The send number follows the key directly: "sendlevel2" asks for send 2. If it can't be
    // parsed, the value stays 0 and the call still succeeds.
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
  // The test for null has to come first, because a string_view must not be built from a null
  // pointer.
  if (!plugin_ || !id || std::string_view(id) != "name") return kNotImplemented;
  const String name = ServeForeign([&] { return plugin_->Host().GetChannelName(); });
  // A negative size would become a huge one in the cast, so it is raised to 0.
  CopyText(string, static_cast<std::size_t>(std::max(maxCharCount, 0)), name);
  return kResultOk;
}

tresult TVST3Host::getContextInfoValue(double& value, const char* id) {
  value = 0;
  if (!plugin_ || !id) return kNotImplemented;
  const std::string_view name = id;
  // Unlike the integer overload, this one unpacks the bits, so the plug-in gets real numbers.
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
    // Reverses the mapping of the getters: 0.25 becomes (0.25 - 0.5) * 2 = -0.5.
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
    SetChannel(*plugin_, ChannelColor, value);
  } else if (name == "mute" || name == "solo") {
    const std::int32_t bit = name == "mute" ? MuteBit : SoloBit;
    // The host takes both flags together, so the other one must be read and sent back. Clearing
    // solo in 3 gives 3 & ~2 = 1, which keeps mute.
    const std::int32_t flags = GetChannel(*plugin_, ChannelMuteSolo);
    SetChannel(*plugin_, ChannelMuteSolo, value ? flags | bit : flags & ~bit);
  } else {
    return kNotImplemented;
  }
  return kResultOk;
}

tresult TVST3Host::setContextInfoString(const char* id, TChar* string) {
  if (!plugin_ || !id || std::string_view(id) != "name") return kNotImplemented;
  // A null string sets an empty name. The text must stay in this variable during the call, because
  // only its address is passed on, and that is valid only until the function returns.
  const std::string name = string ? ToUtf8(string) : std::string();
  SetChannel(*plugin_, ChannelName, reinterpret_cast<std::int64_t>(name.c_str()));
  return kResultOk;
}

}  // namespace meshlo
