/*
 * Mirrors the host's audio and MIDI ports as ports of the graph's two host nodes, and tells the
 * host which side ports are registered and whether notes are wanted. Inputs belong to ToNode and
 * lead out to the host, while outputs of FromNode bring in what the host sends. The map owns the
 * ports; hostPorts_ holds raw pointers to the audio ports of each side under hostPortLock_ and has
 * to stay in step with the map. A change of audio ports must be followed by SyncSideRegistrations,
 * and one of event ports by ReportNoteInput.
 */
#include <algorithm>

#include "plugin/TestPlug.h"
#include "settings/Translation.h"

// The host's inputs, outputs and MIDI ports as ports of the graph's two host nodes. Main thread.

namespace meshlo {
namespace {

constexpr std::int32_t MidiPortCount = 256;
constexpr std::size_t NameBufferSize = 256;
constexpr std::uint32_t Stereo = 2;

}  // namespace

void TTestPlug::AddAudioPort(std::unique_ptr<TModularIO> port, bool sorted) {
  const bool isInput = port->IsInput;
  // The port must also be a THostPort, since its index is used below. The raw pointers are taken
  // before the port moves into the map.
  const THostAudioPort entry{port.get(), dynamic_cast<THostPort*>(port.get())};
  std::ptrdiff_t position;
  {
    const std::scoped_lock lock(hostPortLock_);
    auto& ports = hostPorts_[isInput];
    const std::int32_t index = entry.Host->HostPortIndex;
    // Index 0 goes to the front, and others go before the first larger index. Example: adding 1 to
    // 0, -2, 3 skips 0 and -2, stops at 3 and gives position 2, so the list becomes 0, -2, 1, 3.
    const auto next = !sorted      ? ports.end()
                      : index == 0 ? ports.begin()
                                   : std::find_if(ports.begin(), ports.end(), [index](const THostAudioPort& other) {
                                       return other.Host->HostPortIndex != 0 && other.Host->HostPortIndex > index;
                                     });
    position = next - ports.begin();
  }
  // The lock is not held during the call into the map. The position stays right only if nothing
  // else changes this list in between.
  Map->AddHostPort(std::move(port), static_cast<std::int32_t>(position));
  const std::scoped_lock lock(hostPortLock_);
  hostPorts_[isInput].insert(hostPorts_[isInput].begin() + position, entry);
}

void TTestPlug::RemoveAudioPort(TModularIO* port) {
  {
    const std::scoped_lock lock(hostPortLock_);
    // The entry goes first, so that the list does not point to a port that the map has already
    // removed.
    std::erase_if(hostPorts_[port->IsInput], [port](const THostAudioPort& entry) { return entry.IO == port; });
  }
  Map->RemoveHostPort(port);
}

std::optional<String> TTestPlug::HostPortName(bool isInput, std::int32_t hostIndex) {
  // The extra zero byte ends the text even if the host fills all 256 bytes.
  char name[NameBufferSize + 1] = {};
  // The sides are swapped, because an input of ToNode is an output from the host's view.
  const std::int64_t request = isInput ? HostRequest::OutputName : HostRequest::InputName;
  if (Request(request, hostIndex, AddressOf(name)) == 0) return std::nullopt;
  return ToUtf16(name);
}

void TTestPlug::RebuildPotentialPorts(bool isInput, std::vector<TModularPotentialIO>& potentials) {
  potentials.clear();
  const auto count =
      static_cast<std::int32_t>(std::clamp<std::int64_t>(Request(HostRequest::CountIO, isInput), 0, 4096));
  // Indices lie on both sides of 0: a count of 2 tries -2 to 2, and those without a name are left
  // out.
  for (std::int32_t i = -count; i <= count; ++i) {
    const std::optional<String> name = HostPortName(isInput, i);
    if (!name) continue;
    // A negative index survives the unsigned field: -1 becomes 2^64 - 1, and ActivatePotentialPort
    // casts it back to -1.
    TModularPotentialIO potential{.Name = *name, .IOType = PortType::Audio, .IndexOrID = static_cast<std::uint64_t>(i)};
    if (i == 0) potential.Name += u" (" + String(MainPortName(isInput)) + u")";
    potential.IsMain = i == 0;
    TModularIO* port = nullptr;
    {
      const std::scoped_lock lock(hostPortLock_);
      const auto& ports = hostPorts_[isInput];
      const auto found = std::find_if(ports.begin(), ports.end(),
                                      [i](const THostAudioPort& other) { return other.Host->HostPortIndex == i; });
      if (found != ports.end()) port = found->IO;
    }
    if (port) {
      potential.PortID = port->ID;
      potential.Enabled = port->Enabled;
      if (i != 0) port->SetName(*name);
    }
    potentials.push_back(std::move(potential));
  }
  const String midiName = TranslateText(u"MIDI port %d");
  for (std::int32_t i = 0; i < MidiPortCount; ++i) {
    TModularPotentialIO potential;
    potential.IOType = PortType::Event;
    potential.IndexOrID = static_cast<std::uint64_t>(i);
    const TModularIO* port = FindEventPort(isInput, i);
    potential.PortID = port ? port->ID : 0;
    potential.Enabled = port && port->Enabled;
    potential.Name = port ? port->Name : FormatText(midiName, {IntToText(i)});
    potentials.push_back(std::move(potential));
  }
}

TModularIO* TTestPlug::FindEventPort(bool isInput, std::int32_t hostIndex) const {
  const auto search = [hostIndex](const auto& ports) -> TModularIO* {
    for (const auto& port : ports) {
      const auto* host = port->IOType == PortType::Event ? dynamic_cast<const THostPort*>(port.get()) : nullptr;
      if (host && host->HostPortIndex == hostIndex) return port.get();
    }
    return nullptr;
  };
  return isInput ? search(Map->ToNode->AllInputs) : search(Map->FromNode->AllOutputs);
}

// Audio and event ports are created and removed here, while ports of other types are only switched
// on or off.
void TTestPlug::ActivatePotentialPort(bool isInput, TModularPotentialIO& potential, bool enable) {
  const auto hostIndex = static_cast<std::int32_t>(potential.IndexOrID);
  THostModule* const node = isInput ? Map->ToNode.get() : Map->FromNode.get();
  TModularIO* port = node->FindIO(isInput, potential.PortID);
  if (potential.IOType == PortType::Audio) {
    if (enable && !port) {
      // The listed name of port 0 has an addition in parentheses, so the plain main name is used
      // for the port.
      const StringView name = hostIndex == 0 ? MainPortName(isInput) : StringView(potential.Name);
      auto added = MakeHostAudioPort(node, isInput, name, Stereo, hostIndex);
      port = added.get();
      AddAudioPort(std::move(added), true);
    } else if (enable && !port->Enabled) {  // as a state left it
      port->SetEnabled(true);
      node->UpdateIOActive(port);
    } else if (!enable && port) {
      RemoveAudioPort(std::exchange(port, nullptr));
    }
    SyncSideRegistrations();
  } else if (potential.IOType == PortType::Event) {
    if (enable) {
      if (!port) {
        auto added = MakeHostEventPort(node, isInput, potential.Name, hostIndex);
        port = added.get();
        Map->AddHostPort(std::move(added));
      }
      port->SetEnabled(true);
      node->UpdateIOActive(port);
    } else if (port) {
      Map->RemoveHostPort(std::exchange(port, nullptr));
    }
    // This reads the active outputs, so it has to come after UpdateIOActive.
    ReportNoteInput();
  } else if (port) {
    port->SetEnabled(enable);
    node->UpdateIOActive(port);
  }
  // A removed port was set to null above and gives 0, so the caller's entry can be used for the
  // next switch.
  potential.PortID = port ? port->ID : 0;
}

TModularIO* TTestPlug::EnableHostEventPort(bool isInput, std::int32_t hostIndex) {
  const TModularIO* port = FindEventPort(isInput, hostIndex);
  TModularPotentialIO potential{.Name = FormatText(TranslateText(u"MIDI port %d"), {IntToText(hostIndex)}),
                                .IOType = PortType::Event,
                                .IndexOrID = static_cast<std::uint64_t>(hostIndex),
                                .PortID = port ? port->ID : 0};
  ActivatePotentialPort(isInput, potential, true);
  return FindEventPort(isInput, hostIndex);
}

void TTestPlug::UpdateHostPorts(bool deleteInvalid) {
  std::vector<THostAudioPort> renamed;
  std::vector<TModularIO*> deleted;
  for (const bool isInput : {false, true}) {
    const std::int64_t count = Request(HostRequest::CountIO, isInput);
    const std::scoped_lock lock(hostPortLock_);
    auto& ports = hostPorts_[isInput];
    // Going backwards, an erased entry does not shift those still to be visited.
    for (std::size_t i = ports.size(); i-- > 0;) {
      const THostAudioPort port = ports[i];
      const std::int32_t index = port.Host->HostPortIndex;
      // A count of 3 makes -2 to 2 valid. With a count of 0 even the main port is invalid.
      port.Host->HostValid = -count < index && index < count;
      if (port.Host->HostValid) {
        if (index != 0) renamed.push_back(port);
      } else if (deleteInvalid) {
        deleted.push_back(port.IO);
        ports.erase(ports.begin() + static_cast<std::ptrdiff_t>(i));
      }
    }
  }
  // Both this and the host calls for names come after the lock is released, since this function
  // takes it itself. Deleted ports have already left the lists, so they are no longer registered
  // when the map removes them.
  SyncSideRegistrations();
  for (const THostAudioPort& port : renamed) {
    if (const auto name = HostPortName(port.IO->IsInput, port.Host->HostPortIndex)) port.IO->SetName(*name);
  }
  for (TModularIO* port : deleted) Map->RemoveHostPort(port);
}

void TTestPlug::SyncSideRegistrations() {
  for (const bool isInput : {false, true}) {
    std::vector<TRegisteredSideIO> entries;
    {
      const std::scoped_lock lock(hostPortLock_);
      for (const THostAudioPort& port : hostPorts_[isInput]) {
        // An invalid port keeps its place but is registered with index 0. If 2 is invalid in the
        // list 0, 2, -1, the entries are (0, 0), (1, 0) and (2, -1).
        const std::int32_t index = port.Host->HostValid ? port.Host->HostPortIndex : 0;
        entries.push_back({static_cast<std::int64_t>(entries.size()), index});
      }
    }
    (isInput ? SideOutputs : SideInputs).Sync(entries);
  }
}

void TTestPlug::ReportNoteInput() {
  const auto& ports = Map->FromNode->ActiveOutputs;
  const bool noteInput = std::any_of(ports.begin(), ports.end(), [](const TModularOutput* port) {
    const auto* host = dynamic_cast<const TTestEventOutput*>(port);
    return host && host->HostPortIndex >= 0;
  });
  // The host is told only when the answer changes.
  if (noteInput == noteInput_) return;
  noteInput_ = noteInput;
  Request(HostRequest::WantsNotes, 0, noteInput);
}

}  // namespace meshlo
