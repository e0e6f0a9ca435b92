/*
 * Mirrors the host's audio and MIDI ports on the graph's two host nodes, and moves audio between
 * them in each render call. The map owns the ports. audioPorts_ borrows the audio ports in the
 * order of their registration, and lock_ guards that list between the main thread and the audio
 * thread. MIDI ports have no such list and are searched for in the nodes. Register and Update
 * first compare the port numbers with the host's count, then pass the list to the host, because
 * the registrations depend on the result.
 */
#include "plugin/HostPorts.h"

#include <algorithm>

#include "dsp/Kernels.h"
#include "native/NativePlug.h"
#include "plugin/SavedState.h"
#include "settings/Translation.h"

namespace meshlo {
namespace {

constexpr std::int32_t MidiPortCount = 256;
constexpr std::uint32_t Stereo = 2;
constexpr std::uint32_t BufferFilled = 1;

String MidiPortName(std::int32_t index) { return FormatText(TranslateText(u"MIDI port %d"), {IntToText(index)}); }

/// Returns the position of frame `start` in the buffer for the port. The main port, and ports for which the host
/// provides no buffer, use the buffer of the render call.
template <class Pointer>
Pointer BufferOf(const TBufferInfo& info, std::int32_t hostIndex, Pointer callBuffer, std::int32_t start) {
  // Samples are interleaved stereo, so frame 100 begins 200 floats into the buffer.
  return (hostIndex == 0 || !info.Buffer ? callBuffer : Pointer(info.Buffer)) + 2 * std::ptrdiff_t(start);
}

}  // namespace

THostPorts::THostPorts(TNativeVanticPlug& plug, TModularMap& map) : plug_(plug), map_(map) {
  for (const bool isInput : {false, true}) {
    THostModule& node = Node(isInput);
    AddAudioPort(MakeHostAudioPort(&node, isInput, MainPortName(isInput), Stereo, 0), false);
    // Both callbacks keep `this`, so the object must stay at its address for as long as the nodes
    // can call them.
    node.OnListPotentialIOs = [this, isInput](THostModule&, auto& inputs, auto& outputs) {
      inputs.clear();
      outputs.clear();
      ListPotentials(isInput, isInput ? inputs : outputs);
    };
    node.OnShowOrHideIO = [this, isInput](THostModule&, TModularPotentialIO& potential, bool, bool enable) {
      ShowOrHidePort(isInput, potential, enable);
    };
  }
}

void THostPorts::Clear() {
  {
    // The list only borrows the ports. It is emptied before the map clears them, so that the audio
    // thread finds no dangling pointer.
    const std::scoped_lock lock(lock_);
    for (auto& ports : audioPorts_) ports.clear();
  }
  map_.ClearHostOutputs();
  map_.ClearHostInputs();
}

std::vector<TSavedHostPort> THostPorts::Save() const {
  std::vector<TSavedHostPort> saved;
  const auto save = [&saved](const auto& ports, PortType type) {
    for (const auto& port : ports) {
      const auto* host = dynamic_cast<const THostPort*>(port.get());
      if (!host || port->IOType != type) continue;
      saved.push_back({.IsInput = port->IsInput,
                       .Type = type,
                       .ID = port->ID,
                       .HostIndex = host->HostPortIndex,
                       .Channels = static_cast<std::uint8_t>(port->Channels),
                       .Enabled = port->Enabled,
                       .Name = port->Name});
    }
  };
  // Save audio ports first, because Restore puts them before the MIDI ports. The order then stays the same.
  for (const PortType type : {PortType::Audio, PortType::Event}) save(map_.FromNode->AllOutputs, type);
  for (const PortType type : {PortType::Audio, PortType::Event}) save(map_.ToNode->AllInputs, type);
  return saved;
}

void THostPorts::Restore(const TSavedHostPort& saved) {
  THostModule* const node = &Node(saved.IsInput);
  const bool isAudio = saved.Type == PortType::Audio;
  auto port = isAudio ? MakeHostAudioPort(node, saved.IsInput, saved.Name, saved.Channels, saved.HostIndex, saved.ID)
                      : MakeHostEventPort(node, saved.IsInput, saved.Name, saved.HostIndex, saved.ID);
  port->SetEnabled(saved.Enabled);
  if (isAudio) {
    auto& host = dynamic_cast<THostPort&>(*port);
    // Until Register runs, a restored port other than the main one is skipped by ReadInputs and
    // MixOutputs.
    host.HostValid = host.WasValid = saved.HostIndex == 0;  // Register updates both
    AddAudioPort(std::move(port), false);
  } else {
    // Event ports do not go into audioPorts_, which serves the audio buffers and registrations.
    map_.AddHostPort(std::move(port));
  }
}

void THostPorts::Register() {
  MarkValid();
  SyncRegistrations();
}

void THostPorts::Update(bool deleteLost) {
  MarkValid();
  std::vector<AudioPort> renamed;
  std::vector<TModularIO*> deleted;
  // A port restored with number 5 for a host that has 3 was never valid, so it is not lost and
  // stays. Had the host once had it, deleteLost would remove it.
  const auto isLost = [](const AudioPort& port) { return port.Host->WasValid && !port.Host->HostValid; };
  {
    const std::scoped_lock lock(lock_);
    for (auto& ports : audioPorts_) {
      for (const AudioPort& port : ports) {
        // A renamed port is valid and a lost one is not, so no port is in both lists.
        if (port.Host->HostValid && port.Host->HostPortIndex != 0) renamed.push_back(port);
        if (isLost(port) && deleteLost) deleted.push_back(port.IO);
      }
      if (deleteLost) std::erase_if(ports, isLost);
    }
  }
  // The lost ports have left the list by now, so the host gets the new registrations before the
  // ports are deleted. Host names and map changes are handled without the lock.
  SyncRegistrations();
  for (const auto& [port, host] : renamed) {
    if (const auto name = HostName(port->IsInput, host->HostPortIndex)) port->SetName(*name);
  }
  for (TModularIO* port : deleted) map_.RemoveHostPort(port);
}

void THostPorts::MarkValid() {
  for (const bool isInput : {false, true}) {
    const std::int64_t count = plug_.Request(HostRequest::CountIO, isInput);
    const std::scoped_lock lock(lock_);
    for (const AudioPort& port : audioPorts_[isInput]) {
      // With a count of 3, the numbers -2 to 2 are valid, while -3 and 3 are not.
      const std::int32_t index = port.Host->HostPortIndex;
      // The main input and output are always valid, because the render call provides their buffers.
      port.Host->HostValid = index == 0 || (-count < index && index < count);
      // WasValid is not cleared here, which lets Update tell a lost port from one that the host
      // never had.
      if (port.Host->HostValid) port.Host->WasValid = true;
    }
  }
}

void THostPorts::SyncRegistrations() {
  for (const bool isInput : {false, true}) {
    std::vector<TRegisteredSideIO> entries;
    {
      const std::scoped_lock lock(lock_);
      for (const AudioPort& port : audioPorts_[isInput]) {
        // An invalid port keeps its place but registers as 0, so that entry numbers match
        // positions in audioPorts_. Ports with the numbers 0, 2 (invalid) and 1 give the entries
        // (0, 0), (1, 0) and (2, 1).
        const std::int32_t index = port.Host->HostValid ? port.Host->HostPortIndex : 0;
        entries.push_back({static_cast<std::int64_t>(entries.size()), index});
      }
    }
    (isInput ? plug_.SideOutputs : plug_.SideInputs).Sync(entries);
  }
}

void THostPorts::AddAudioPort(std::unique_ptr<TModularIO> port, bool sorted) {
  const bool isInput = port->IsInput;
  const AudioPort entry{port.get(), dynamic_cast<THostPort*>(port.get())};
  std::ptrdiff_t position;
  {
    const std::scoped_lock lock(lock_);
    auto& ports = audioPorts_[isInput];
    const std::int32_t index = entry.Host->HostPortIndex;
    // Main ports are skipped in the comparison. Among the numbers 0, 1, 4, a new 2 goes to
    // position 2, a new -1 to position 1 and a new 0 to the front.
    const auto next = !sorted      ? ports.end()
                      : index == 0 ? ports.begin()
                                   : std::ranges::find_if(ports, [index](const AudioPort& other) {
                                       return other.Host->HostPortIndex != 0 && other.Host->HostPortIndex > index;
                                     });
    position = next - ports.begin();
  }
  // The lock is released while the map adds the port. The position stays right because the list
  // changes on the main thread alone. The pointers in `entry` survive the move, since the port
  // itself stays where it is.
  map_.AddHostPort(std::move(port), static_cast<std::int32_t>(position));
  const std::scoped_lock lock(lock_);
  audioPorts_[isInput].insert(audioPorts_[isInput].begin() + position, entry);
}

void THostPorts::RemoveAudioPort(TModularIO* port) {
  {
    const std::scoped_lock lock(lock_);
    // The audio thread must lose sight of the port before the map removes it.
    std::erase_if(audioPorts_[port->IsInput], [port](const AudioPort& entry) { return entry.IO == port; });
  }
  map_.RemoveHostPort(port);
}

TModularIO* THostPorts::FindMainPort(bool isInput, bool unconnected) const {
  const std::scoped_lock lock(lock_);
  for (const auto& [port, host] : audioPorts_[isInput]) {
    // A connected port does not end the search, as a later one with number 0 may be free.
    if (host->HostPortIndex == 0 && !(unconnected && !port->Connections.empty())) return port;
  }
  return nullptr;
}

TModularIO* THostPorts::FindAudioPort(bool isInput, std::int32_t hostIndex) const {
  const std::scoped_lock lock(lock_);
  const auto& ports = audioPorts_[isInput];
  const auto found =
      std::ranges::find(ports, hostIndex, [](const AudioPort& port) { return port.Host->HostPortIndex; });
  return found == ports.end() ? nullptr : found->IO;
}

TModularIO* THostPorts::FindEventPort(bool isInput, std::int32_t hostIndex) const {
  const auto search = [hostIndex](const auto& ports) -> TModularIO* {
    for (const auto& port : ports) {
      // Audio and MIDI ports are numbered separately, so number 1 can exist as both. The type must
      // be checked as well.
      const auto* host = port->IOType == PortType::Event ? dynamic_cast<const THostPort*>(port.get()) : nullptr;
      if (host && host->HostPortIndex == hostIndex) return port.get();
    }
    return nullptr;
  };
  return isInput ? search(map_.ToNode->AllInputs) : search(map_.FromNode->AllOutputs);
}

std::optional<String> THostPorts::HostName(bool isInput, std::int32_t hostIndex) {
  TBusName record{};
  // The inputs of the "To" node are the host's outputs, so the request looks reversed.
  const std::int64_t request = isInput ? HostRequest::OutputName : HostRequest::InputName;
  if (plug_.Request(request, hostIndex, AddressOf(&record)) == 0) return std::nullopt;
  // Forces an end within the array, so that the conversion cannot read past it even if the host
  // filled it completely.
  record.Name[sizeof record.Name - 1] = 0;
  return ToUtf16(record.Name);
}

void THostPorts::ListPotentials(bool isInput, std::vector<TModularPotentialIO>& potentials) {
  // A negative count becomes 0, and the loop then still asks for the main port. The upper limit
  // bounds the number of requests to the host.
  const auto count = static_cast<std::int32_t>(
      std::clamp<std::int64_t>(plug_.Request(HostRequest::CountIO, isInput), 0, MaxHostPorts));
  for (std::int32_t i = -count; i <= count; ++i) {
    const std::optional<String> name = HostName(isInput, i);
    if (!name) continue;
    TModularIO* const port = FindAudioPort(isInput, i);
    TModularPotentialIO potential{.Name = *name,
                                  .IOType = PortType::Audio,
                                  .IndexOrID = static_cast<std::uint64_t>(i),
                                  .PortID = port ? port->ID : 0,
                                  .Enabled = port && port->Enabled,
                                  .IsMain = i == 0};
    if (i == 0) potential.Name += u" (" + String(MainPortName(isInput)) + u")";
    // Shown ports take over the host's current name. The main port keeps its fixed one.
    if (port && i != 0) port->SetName(*name);
    potentials.push_back(std::move(potential));
  }
  // MIDI ports are offered without asking the host. One that is already shown keeps its own name,
  // which may come from a saved state.
  for (std::int32_t i = 0; i < MidiPortCount; ++i) {
    TModularIO* const port = FindEventPort(isInput, i);
    potentials.push_back({.Name = port ? port->Name : MidiPortName(i),
                          .IOType = PortType::Event,
                          .IndexOrID = static_cast<std::uint64_t>(i),
                          .PortID = port ? port->ID : 0,
                          .Enabled = port && port->Enabled});
  }
}

void THostPorts::ShowOrHidePort(bool isInput, TModularPotentialIO& potential, bool enable) {
  // Audio numbers can be negative. ListPotentials stores -1 as the largest 64-bit value, and this
  // cast turns it back into -1.
  const auto hostIndex = static_cast<std::int32_t>(potential.IndexOrID);
  THostModule* const node = &Node(isInput);
  TModularIO* port = node->FindIO(isInput, potential.PortID);
  if (potential.IOType == PortType::Audio) {
    if (enable && !port) {
      const StringView name = hostIndex == 0 ? MainPortName(isInput) : StringView(potential.Name);
      auto added = MakeHostAudioPort(node, isInput, name, Stereo, hostIndex);
      port = added.get();
      AddAudioPort(std::move(added), true);
    } else if (enable && !port->Enabled) {  // restored as disabled
      port->SetEnabled(true);
      node->UpdateIOActive(port);
    } else if (!enable && port) {
      // Hiding deletes the port. The exchange clears the pointer, so that the last line of this
      // method does not read a deleted object.
      RemoveAudioPort(std::exchange(port, nullptr));
    }
    SyncRegistrations();
  } else {
    if (enable) {
      if (!port) {
        auto added = MakeHostEventPort(node, isInput, potential.Name, hostIndex);
        port = added.get();
        map_.AddHostPort(std::move(added));
      }
      port->SetEnabled(true);
      // ReportNoteInput looks at the active outputs, so this has to come before it.
      node->UpdateIOActive(port);
    } else if (port) {
      map_.RemoveHostPort(std::exchange(port, nullptr));
    }
    ReportNoteInput();
  }
  // The entry gets the ID of the new port, or 0 if none is left, so that the next call with it
  // finds the right port.
  potential.PortID = port ? port->ID : 0;
}

TModularIO* THostPorts::EnableEventPort(bool isInput, std::int32_t hostIndex) {
  const TModularIO* port = FindEventPort(isInput, hostIndex);
  // The ID of an existing port must be passed along. Otherwise ShowOrHidePort would not find it
  // and would add a second port with the same number.
  TModularPotentialIO potential{.Name = MidiPortName(hostIndex),
                                .IOType = PortType::Event,
                                .IndexOrID = static_cast<std::uint64_t>(hostIndex),
                                .PortID = port ? port->ID : 0};
  ShowOrHidePort(isInput, potential, true);
  // Searches again, because the port may have been created just now.
  return FindEventPort(isInput, hostIndex);
}

void THostPorts::ReportNoteInput() {
  const auto& ports = map_.FromNode->ActiveOutputs;
  const bool noteInput = std::ranges::any_of(ports, [](const TModularOutput* port) {
    const auto* host = dynamic_cast<const THostEventOutput*>(port);
    return host && host->HostPortIndex >= 0;
  });
  // The host hears of changes only. As noteInput_ starts as false, a graph without such a port
  // sends nothing at first.
  if (noteInput == noteInput_) return;
  noteInput_ = noteInput;
  plug_.Request(HostRequest::WantsNotes, 0, noteInput);
}

void THostPorts::ReadInputs(const float* source, std::int32_t start, std::int32_t frames) {
  const std::scoped_lock lock(lock_);
  for (const auto& [port, host] : audioPorts_[false]) {
    if (!host->HostValid || !port->Enabled || !port->Buffer()) continue;
    TBufferInfo info{};
    plug_.Host.GetInputBufferInfo(plug_.HostTag, host->HostPortIndex, &info);
    // `start` shifts the host's buffer only; the port's buffer is filled from its beginning. For
    // 64 frames, 128 floats are copied.
    std::copy_n(BufferOf(info, host->HostPortIndex, source, start), 2 * std::ptrdiff_t(frames), port->Buffer());
    // The cast holds because list 0 contains outputs of the "From" node only.
    static_cast<TModularOutput*>(port)->FramesWritten = static_cast<std::uint32_t>(frames);
  }
}

void THostPorts::MixOutputs(float* destination, std::int32_t start, std::int32_t frames) {
  const std::scoped_lock lock(lock_);
  for (const auto& [port, host] : audioPorts_[true]) {
    if (!host->HostValid || !port->Enabled || !port->Buffer()) continue;
    TBufferInfo info{};
    plug_.Host.GetOutputBufferInfo(plug_.HostTag, host->HostPortIndex, &info);
    // Adds to what the buffer holds, so several ports can share one host output.
    AddStereo(port->Buffer(), BufferOf(info, host->HostPortIndex, destination, start), frames);
    // The second call hands the same record back, now with the flag that tells the host that this
    // output has been filled.
    info.Flags = BufferFilled;
    plug_.Host.GetOutputBufferInfo(plug_.HostTag, host->HostPortIndex, &info);
  }
}

}  // namespace meshlo
