/*
 * Maps the host's numbered parameters to ports of hosted modules and carries values both ways. A
 * host index selects a link, whose range converts between the host's integers and the plug-in's
 * normalized floats. Host reads and writes pass through AccessParam. Changes made by a plug-in go
 * to ReportParam at once on the main thread, and otherwise wait in notifications_ until
 * FlushParamNotifications runs. Links are added and cleared under linkLock_, and the host is
 * notified after that lock is released.
 */
#include "platform/FloatingPoint.h"
#include "plugin/MeshloPlug.h"
#include "settings/Translation.h"

// The host's parameters, each linked to a parameter of a hosted module.

namespace meshlo {
namespace {

constexpr std::size_t ItemNameSize = 129;

constexpr StringView HostTexts[] = {u"Note modulation X", u"Note modulation Y", u"-Generators", u"-Effects"};

// Null for an empty link and for a module of another type, so callers use the result as their
// test.
TModularPlugin* PluginOf(const TParamLink& link) { return dynamic_cast<TModularPlugin*>(link.Module); }

}  // namespace

TParamLink TMeshloPlug::MakeParamLink(TModularIO* port) {
  // An empty link is a valid result: LoadGraph stores one when a saved port ID no longer leads to
  // a port.
  if (!port || port->IOType != PortType::Param) return {};
  return {.Port = port, .Module = port->Module, .Param = port->GetPortIndex(), .Range = port->Properties};
}

// Calls the plug-in unless the range is fixed, and stores the new range so that later conversions,
// including those in ReportParam, can start from it.
TParamLink TMeshloPlug::RefreshedLink(std::int64_t index) {
  TParamLink link = links_.Get(index);
  if (TModularPlugin* plugin = PluginOf(link); plugin && !link.Range.Fixed) {
    plugin->QueryNativeParamInfo(static_cast<int>(link.Param), link.Range);
    links_.UpdateRange(index, link);
  }
  return link;
}

void TMeshloPlug::SetParamLink(TModularPlugin& module, int param, bool notify) {
  TModularIO* const port = module.FindParamPort(true, static_cast<std::uint32_t>(param));
  if (!port) return;
  {
    const std::scoped_lock lock(linkLock_);
    RefreshedLink(links_.Add(MakeParamLink(port)));
  }
  if (notify) Request(HostRequest::PluginChanged);
  Editor->SetPendingEditors({});
}

void TMeshloPlug::ClearParamLink(std::int32_t index, bool notify) {
  {
    const std::scoped_lock lock(linkLock_);
    links_.Clear(index);
  }
  // A change still queued for this index would otherwise be reported after its link is gone.
  notifications_.Discard(index);
  if (!notify) return;
  Request(HostRequest::ParamNamesChanged, index, index);
  Request(HostRequest::PluginChanged);
}

void TMeshloPlug::ClearParamLinks(const TModularModule& module, std::uint32_t param, bool notify) {
  // A parameter may have several links. Each pass clears the one just found, so the search ends
  // when none is left.
  for (std::int32_t index; (index = links_.Find(&module, param)) >= 0;) ClearParamLink(index, notify);
}

/// May be called on any thread, because plug-ins report changes while they process a block.
void TMeshloPlug::ParamChangedInModule(TModularPlugin& module, int param, float value) {
  const std::int32_t index = FindParamLink(module, param);
  if (index < 0) return;
  if (std::this_thread::get_id() == mainThread_) {
    notifications_.Discard(index);  // an older change
    ReportParam(index, value);
  } else {
    notifications_.Post(index, value);
  }
}

void TMeshloPlug::ReportParam(std::int32_t index, float value) {
  TParamLink link = links_.Get(index);
  // The plug-in may have changed the range since the host last used the parameter. Use the range as last read, because
  // the plug-in may be in the middle of this report, and must not be called now.
  const TModularPlugin* const module = PluginOf(link);
  const TVanticPlugin* const plugin = module && !link.Range.Fixed ? module->Plugin() : nullptr;
  TVanticPlugin::ParamEntry range;
  if (plugin && plugin->FindParam(static_cast<int>(link.Param), range)) {
    link.Range = {range.Flags, range.Minimum, range.Maximum};
  }
  Host.NotifyParamChanged(HostTag, index, link.FromNormalized(value));
}

void TMeshloPlug::FlushParamNotifications() {
  for (const auto& [index, value] : notifications_.Take()) ReportParam(index, value);
}

std::int32_t TMeshloPlug::AccessParam(std::int32_t index, std::int32_t value, std::int32_t flags) {
  std::int32_t answer = value;
  {
    const ModuleHold hold(*this);
    const TParamLink link = RefreshedLink(index);
    if (flags & ParamAccess::FullScale) {
      // Dividing by a double keeps the fraction. From here on, value is in the link's own range,
      // and so is the answer.
      value = link.FromNormalized(value / double(ParamAccess::FullScaleValue));
    }
    float normalized = link.ToNormalized(value);
    if (TModularPlugin* plugin = PluginOf(link)) {
      const int param = static_cast<int>(link.Param);
      // Set wins if both flags are present: the answer is then the value passed in, not one read
      // back from the plug-in.
      if (flags & ParamAccess::Set) {
        const auto* port = dynamic_cast<const TModularPluginParamInput*>(link.Port);
        // For this type of port, a value from the host is dropped unless AwaitingValue is set, as
        // RefreshLinkedParams does for all linked ports.
        if (!port || port->AwaitingValue) {
          notifications_.Discard(index);  // an older change by the plug-in
          plugin->SetParamValue(param, flags & ParamAccess::UpdateEditor ? TModularPlugin::UpdateEditors : 0u,
                                normalized);
        }
        ResetFPUState();
        ResetSSEState();
      } else if (flags & ParamAccess::Get) {
        normalized = plugin->GetParamValue(param);
      }
    }
    answer = link.FromNormalized(normalized);
  }
  if (flags & ParamAccess::Set) ReportLatency();
  if (flags & ParamAccess::ShowHint) TNativeVanticPlug::ShowHint({}, u"^b^a");
  return answer;
}

std::int64_t TMeshloPlug::GetItemName(std::int32_t section, std::int32_t index, std::int32_t value, char* buffer) {
  String text;
  switch (section) {
    case ItemName::Param: {
      const ModuleHold hold(*this);
      if (const TParamLink link = links_.Get(index); link.Port) text = link.Module->Caption + u" - " + link.Port->Name;
      break;
    }
    case ItemName::ParamValue: {
      const ModuleHold hold(*this);
      const TParamLink link = RefreshedLink(index);
      if (TModularPlugin* plugin = PluginOf(link)) {
        text = plugin->GetNativeParamText(static_cast<int>(link.Param), link.ToNormalized(value));
      }
      break;
    }
    case ItemName::HostText4:
    case ItemName::HostText5:
      // Index 2 gives "-Generators". Index 4 is out of range, so the text stays empty but is still
      // copied to the buffer.
      if (index >= 0 && std::size_t(index) < std::size(HostTexts)) text = TranslateText(HostTexts[index]);
      break;
    default:
      return 0;
  }
  CopyUtf8(buffer, ItemNameSize, text);
  return 0;
}

void TMeshloPlug::RefreshLinkedParams() {
  const ModuleHold hold(*this);
  // The highest index is included, and unused slots in between are skipped because the cast of
  // their null port gives null.
  for (std::int32_t i = 0; i <= links_.HighestUsed(); ++i) {
    if (auto* port = dynamic_cast<TModularPluginParamInput*>(links_.Get(i).Port)) port->AwaitingValue = true;
  }
}

}  // namespace meshlo
