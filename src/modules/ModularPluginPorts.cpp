/*
 * Creates, names, finds and removes the ports of a hosted module and keeps them in step with the
 * plug-in. BuildPorts makes the audio and event ports, and ShowSavedParamPorts brings back the
 * parameter ports; both reuse the IDs in savedIOs_ so that ports keep their identity.
 * LoadPlaceholder builds ports from a saved list alone, without asking the plug-in. Later changes
 * come in through QueueChanges on any thread, and ApplyChanges carries them out on the main
 * thread. Map->Lock and paramPortsLock_ guard the raw port pointers that the module keeps beside
 * the owning lists.
 */
#include <algorithm>

#include "modules/ModularPlugin.h"
#include "runtime/MainQueue.h"
#include "settings/Translation.h"

// The ports of a hosted module: one for each audio bus, ports for notes, and one for each parameter or controller that
// the user has activated.

namespace meshlo {
namespace {

// 3 and "Cutoff" give "3. Cutoff". An empty name gives "3. ", with the space, and
// RefreshParamPorts compares with exactly that text.
String Numbered(std::uint64_t number, StringView name) {
  return IntToText(static_cast<std::int64_t>(number)) + u". " + String(name);
}

std::unique_ptr<TModularIO> MakeAudioPort(TModularModule* module, StringView name, bool isInput, int channels,
                                          std::uint64_t id) {
  const auto count = static_cast<std::uint32_t>(channels);
  if (isInput) return std::make_unique<TModularInput>(module, name, PortType::Audio, count, id);
  return std::make_unique<TModularOutput>(module, name, PortType::Audio, count, id);
}

// Buses count from 0 but names from 1, so the first input bus is called "Input 1".
String DefaultAudioPortName(bool isInput, std::int64_t bus) {
  return TranslateText(isInput ? u"Input" : u"Output") + u" " + IntToText(bus + 1);
}

}  // namespace

// Records which controllers have a name now. RefreshControllerOutputs later compares with this
// list to find the ones that are new or have lost their name.
void TModularPlugin::CollectNamedControllers() {
  namedControllers_.clear();
  for (int i = 0; i < plugin_->OutputControllerCount; ++i) {
    if (!plugin_->GetOutputControllerName(i).empty()) namedControllers_.push_back(i);
  }
}

void TModularPlugin::BuildPorts() {
  CollectNamedControllers();
  for (const bool isInput : {true, false}) {
    // The count is read before the saved ports are added, so this loop covers just the buses that
    // the plug-in has by itself.
    const int buses = plugin_->Buses(isInput).Count();
    for (int i = 0; i < buses; ++i) CreateAudioPort(isInput, i, false);
    if (!savedIOs_) continue;
    for (const TModularIODescription& entry : savedIOs_->Side(isInput)) {
      // Each removable entry switches on one more bus. Since the user's buses follow the plug-in's
      // own ones, they get their old numbers back and find their saved entries by index.
      if (entry.Type == PortType::Audio && entry.Removable) AddPortGroup(isInput);
    }
  }
  BuildEventPorts();
}

void TModularPlugin::CreateAudioPort(bool isInput, int bus, bool removable) {
  const TBusDescription& description = plugin_->Buses(isInput).Buses[static_cast<std::size_t>(bus)];
  const auto index = static_cast<std::uint32_t>(bus);
  const TModularIODescription saved = FindSaved(isInput, index, PortType::Audio);
  auto port = MakeAudioPort(this, AudioPortName(isInput, bus), isInput, description.Channels, saved.ID);
  port->PortIndex = index;
  // A saved port keeps its state. A new one is on if the user has just added it, or if the plug-in
  // switches the bus on by default.
  port->Enabled = saved.ID ? saved.Enabled : removable || description.ActiveByDefault;
  port->Removable = removable;
  port->IsMain = bus == 0;
  AddIO(std::move(port));
  // Must follow AddIO, because the lists are sized by the number of ports that exist.
  ResizePointers();
}

/// Returns the port's entry in the loaded state, or a new entry with the ID 0 if there is none or its ID is already in
/// use.
TModularIODescription TModularPlugin::FindSaved(bool isInput, std::uint32_t index, PortType type) const {
  if (savedIOs_) {
    const TModularIODescription saved = savedIOs_->Find(isInput, index, type);
    // Using an ID a second time would make two ports of one type indistinguishable, so the later
    // one is treated as new.
    if (saved.ID && !HasPort(saved.ID, type)) return saved;
  }
  return {.Type = type, .Index = index};
}

/// In old states, ports of different types may have the same ID.
bool TModularPlugin::HasPort(std::uint64_t id, PortType type) const {
  const auto matches = [=](const auto& port) { return port->ID == id && port->IOType == type; };
  return std::ranges::any_of(AllInputs, matches) || std::ranges::any_of(AllOutputs, matches);
}

String TModularPlugin::AudioPortName(bool isInput, int bus) const {
  const String name = ToUtf16(plugin_->Buses(isInput).Buses[static_cast<std::size_t>(bus)].Name);
  return name.empty() ? DefaultAudioPortName(isInput, bus) : name;
}

void TModularPlugin::AddPortGroup(bool isInput) {
  // If the plug-in has no further bus to offer, nothing is added. Otherwise the new bus is the
  // last one: with 2 buses before, the count is now 3 and the new index 2.
  if (!plugin_ || !plugin_->ActivateNextBus(isInput)) return;
  CreateAudioPort(isInput, plugin_->Buses(isInput).Count() - 1, true);
}

/// Removes the audio buses that the user had added and has switched off, but only from the end: the other buses must
/// keep their numbers, because each of them has its own sound.
void TModularPlugin::RemovableIOHidden(TModularIO* port) {
  if (!plugin_ || port->IOType != PortType::Audio) return;
  const bool isInput = port->IsInput;
  std::vector<TModularIO*> ports = ListIOs(isInput, PortType::Audio);
  // Sorted from the highest bus down, so the loop stops at the first port that must stay. If the
  // added buses 1 and 3 are off but 2 is on, bus 3 goes, bus 2 ends the loop, and bus 1 remains
  // although it is off.
  std::ranges::sort(ports, std::ranges::greater(), &TModularIO::PortIndex);
  for (TModularIO* last : ports) {
    if (!last->Removable || last->Enabled) break;
    if (savedIOs_) {  // a bus that the user adds later is a new one
      std::erase_if(savedIOs_->Side(isInput), [last](const auto& saved) { return saved.ID == last->ID; });
    }
    DeleteIO(last);
    plugin_->DeactivateBus(isInput);
  }
  ResizePointers();
}

/// Called after the plug-in has changed its buses. Ports whose bus still exists keep their connections.
void TModularPlugin::RebuildAudioPorts(bool isInput) {
  const int count = plugin_->Buses(isInput).Count();
  // Marks the buses that already have a port. With 2 buses left and ports for 0 and 2, port 0 is
  // renamed, port 2 is deleted, and bus 1 gets a new port.
  std::vector<bool> present(static_cast<std::size_t>(count));
  for (TModularIO* port : ListIOs(isInput, PortType::Audio)) {
    if (port->PortIndex < present.size()) {
      present[port->PortIndex] = true;
      port->SetName(AudioPortName(isInput, static_cast<int>(port->PortIndex)));
    } else {
      DeleteIO(port);
    }
  }
  for (int i = 0; i < count; ++i) {
    if (!present[static_cast<std::size_t>(i)]) CreateAudioPort(isInput, i, false);
  }
}

/// Allocates the lists of buffers that the plug-in gets, with one entry for each bus.
void TModularPlugin::ResizePointers() {
  // Everything is allocated before the lock is taken, to keep the time under the lock short. All
  // entries first point to a spare buffer, so an entry that gets no buffer of its own still refers
  // to valid memory.
  std::vector<float> spareInput(2 * std::size_t{Map->BlockSize()}), spareOutput(spareInput);
  std::vector<float*> inputs(ListIOs(true, PortType::Audio).size() + SpareBuses, spareInput.data());
  std::vector<float*> outputs(ListIOs(false, PortType::Audio).size() + SpareBuses, spareOutput.data());
  // Swapping vectors does not move their contents, so the pointers into the spare buffers stay
  // valid. The lock is declared last and therefore released first; the old buffers are freed after
  // that.
  const std::scoped_lock hold(Map->Lock());
  inputPointers_.swap(inputs);
  outputPointers_.swap(outputs);
  spareInput_.swap(spareInput);
  spareOutput_.swap(spareOutput);
}

void TModularPlugin::SetBlockSize(std::uint32_t frames) {
  TModularModule::SetBlockSize(frames);
  ResizePointers();
  // The new length is stored even without a plug-in. A plug-in is told only if the longest block
  // has really changed, and its latency is checked again afterwards.
  const std::uint32_t previousSize = std::exchange(blockSize_, Map->LongestBlock());
  if (previousSize == blockSize_ || !plugin_) return;
  plugin_->SetBlockSize(static_cast<std::int32_t>(blockSize_));
  CheckLatency();
}

// Can be called again after the plug-in has changed: it adds the ports that are missing and leaves
// the existing ones alone.
void TModularPlugin::BuildEventPorts() {
  const auto add = [&](bool isInput, StringView name, std::uint32_t index, bool enabled) {
    const TModularIODescription saved = FindSaved(isInput, index, PortType::Event);
    auto port = CreateModularEventIO(this, name, isInput, saved.ID);
    // The raw pointer is taken before ownership moves to AddIO, because the callers below keep it.
    TModularIO* const added = port.get();
    port->PortIndex = index;
    port->Enabled = saved.ID ? saved.Enabled : enabled;
    port->IsMain = isInput;
    AddIO(std::move(port));
    return added;
  };
  // A native effect that sends MIDI contains a graph of its own. It takes notes only while that graph has a port for
  // them, but its next preset may need the saved connections. Other effects would get a port without a function.
  const bool mayTakeNotes = plugin_->SendsMidi && !plugin_->IsWrapper() && FindSaved(true, 0, PortType::Event).ID;
  if ((plugin_->TakesNotes || mayTakeNotes) && !voiceInput_) {
    voiceInput_ = static_cast<TModularInput*>(add(true, u"Voice/MIDI input", 0, true));
  }
  if (plugin_->SendsMidi && !midiOutput_) {
    auto* const output = static_cast<TModularOutput*>(add(false, u"MIDI output", 0, true));
    // The port is complete and added before the pointer is set under the lock, so code that holds
    // the lock sees either null or a finished port.
    const std::scoped_lock hold(Map->Lock());
    midiOutput_ = output;
  }
  // Starts after the outputs that exist. With 2 present and 4 reported, the outputs 2 and 3 are
  // added. Their port indexes are 3 and 4, because index 0 belongs to the MIDI output.
  for (std::size_t i = voiceOutputs_.size(); i < plugin_->EventOutputs.size(); ++i) {
    const TBusDescription& voice = plugin_->EventOutputs[i];
    // An output that is missing in the loaded state did not exist when the state was saved, and stays off.
    const bool enabled = voice.ActiveByDefault && !savedIOs_;
    auto* const output =
        static_cast<TModularOutput*>(add(false, ToUtf16(voice.Name), static_cast<std::uint32_t>(i + 1), enabled));
    const std::scoped_lock hold(Map->Lock());
    voiceOutputs_.push_back(output);
  }
}

void TModularPlugin::ShowSavedParamPorts() {
  if (!savedIOs_) return;
  for (const bool isInput : {true, false}) {
    for (const TModularIODescription& entry : savedIOs_->Side(isInput)) {
      // Skips an entry whose ID is already in use or whose index already has a port, so the same
      // port is not created twice.
      if (entry.Type != PortType::Param || HasPort(entry.ID, entry.Type) || FindParamPort(isInput, entry.Index))
        continue;
      const TModularIO* port = CreateParamPort(isInput, entry);
      if (!port || isInput) continue;
      const int controller = ParamPort::IndexOf(port->PortIndex);
      // The controller must be in the list even if it has no name at this moment. Otherwise,
      // RefreshControllerOutputs would take it for a new one as soon as it gets a name.
      if (!std::ranges::count(namedControllers_, controller)) namedControllers_.push_back(controller);
    }
  }
}

// Works from the saved list alone and reads nothing from the plug-in. The ports keep their IDs,
// indexes and states; names come from the type and the number, so a parameter with index 4 is
// called "5. Parameter" in the current language.
void TModularPlugin::LoadPlaceholder(StringView name, const TIOIDList& ports) {
  SetName(name);
  const auto make = [this](bool isInput, const TModularIODescription& entry) -> std::unique_ptr<TModularIO> {
    // The list does not give the number of channels here, so audio ports are made in stereo.
    constexpr int stereo = 2;
    const auto number = static_cast<std::uint64_t>(ParamPort::IndexOf(entry.Index)) + 1;
    switch (entry.Type) {
      case PortType::Audio:
        return MakeAudioPort(this, DefaultAudioPortName(isInput, entry.Index), isInput, stereo, entry.ID);
      case PortType::Event:
        return CreateModularEventIO(this, isInput ? u"Voice/MIDI input" : u"MIDI output", isInput, entry.ID);
      case PortType::Param:
        break;
    }
    const String label = Numbered(number, TranslateText(u"Parameter"));
    if (isInput) return std::make_unique<TModularPluginParamInput>(this, label, entry.ID);
    return CreateModularParamIO(this, label, false, entry.ID);
  };
  for (const bool isInput : {true, false}) {
    for (const TModularIODescription& entry : ports.Side(isInput)) {
      std::unique_ptr<TModularIO> port = make(isInput, entry);
      port->PortIndex = entry.Index;
      port->Enabled = entry.Enabled;
      port->Removable = entry.Removable;
      port->Properties.Fixed = entry.FixedProperties;
      // Only parameter ports are in the lists that FindParamPort searches. The lock is released
      // before AddIO.
      if (entry.Type == PortType::Param) {
        const std::scoped_lock hold(paramPortsLock_);
        (isInput ? paramInputs_ : paramOutputs_).push_back(port.get());
      }
      AddIO(std::move(port));
    }
  }
  ArrangeIOs(ports);
}

// The kind is part of the port index and decides which table of the plug-in is asked. Kinds other
// than Parameter are read as controllers, so CreateParamPort rejects unknown kinds first. Needs a
// plug-in.
String TModularPlugin::ParamPortName(std::uint32_t portIndex) const {
  const int index = ParamPort::IndexOf(portIndex);
  return ParamPort::KindOf(portIndex) == ParamPort::Parameter ? plugin_->GetParamName(index)
                                                              : plugin_->GetOutputControllerName(index);
}

TModularIO* TModularPlugin::CreateParamPort(bool isInput, const TModularIODescription& entry) {
  std::uint32_t id = entry.Index;
  // An output port always stands for a controller, so the index gets that kind whatever the entry
  // says. An input keeps the kind of its entry.
  if (!isInput) id = ParamPort::MakeID(ParamPort::OutputController, id);
  const std::uint32_t kind = ParamPort::KindOf(id);
  // A saved entry may have a kind that is not supported here; callers must expect nullptr.
  if (kind != ParamPort::Parameter && kind != ParamPort::OutputController) return nullptr;

  const String label = Numbered(std::uint64_t{id & ParamPort::IndexMask} + 1, ParamPortName(id));
  std::unique_ptr<TModularIO> port = isInput ? std::make_unique<TModularPluginParamInput>(this, label, entry.ID)
                                             : CreateModularParamIO(this, label, false, entry.ID);
  TModularIO* const created = port.get();
  port->PortIndex = id;
  port->Enabled = entry.Enabled;
  port->Removable = entry.Removable;
  port->Properties.Fixed = entry.FixedProperties;
  // Fixed properties come from the entry and must not be replaced by what the plug-in reports.
  if (kind == ParamPort::Parameter && !entry.FixedProperties) {
    QueryNativeParamInfo(ParamPort::IndexOf(id), port->Properties);
  }

  // New ports are sorted by index. Restored ports keep the order of the state.
  std::vector<TModularIO*>& ports = isInput ? paramInputs_ : paramOutputs_;
  // An ID of 0 marks a new port. With the indexes 2, 5 and 9 present, a new port 7 goes before 9,
  // at position 2. A restored port is put at the end.
  const auto place = entry.ID ? ports.end() : std::ranges::find_if(ports, [id](auto* p) { return p->PortIndex > id; });
  // Worked out before the insertion, which makes the iterator invalid. AddIO gets the same
  // position, so both lists agree on the order.
  const auto position = static_cast<std::int32_t>(place - ports.begin());
  {
    const std::scoped_lock hold(paramPortsLock_);
    ports.insert(place, created);
  }
  AddIO(std::move(port), position);
  return created;
}

void TModularPlugin::QueryNativeParamInfo(int index, TModularIOParamProperties& properties) {
  // For a parameter that does not exist, the properties stay as the caller has set them.
  if (!ParamExists(index)) return;
  const TVanticPlugin::ParamEntry entry = plugin_->QueryParamInfo(index);
  properties.Flags = entry.Flags;
  properties.Minimum = entry.Minimum;
  properties.Maximum = entry.Maximum;
}

// Creates the port as a new one with the ID 0, so it is sorted in by index. It does not look for
// an existing port; callers make sure that there is none. The link is set last, when the owner can
// already find the port.
TModularIO* TModularPlugin::ShowParamPort(bool isInput, std::uint32_t portIndex) {
  TModularIO* const port = CreateParamPort(isInput, {.Type = PortType::Param, .Index = portIndex});
  if (port) Callback.SetParamLink(*this, ParamPort::IndexOf(portIndex), true, isInput);
  return port;
}

void TModularPlugin::HideParamPort(bool isInput, std::uint32_t portIndex) {
  TModularIO* const port = FindParamPort(isInput, portIndex);
  if (!port) return;
  // Remove the link first, because the owner accesses the port for that.
  Callback.SetParamLink(*this, ParamPort::IndexOf(portIndex), false, isInput);
  DeleteIO(port);
}

// The lock protects the search but not the port that is returned. The pointer is valid until
// DeleteIO or ClearIOs removes the port.
TModularIO* TModularPlugin::FindParamPort(bool isInput, std::uint32_t portIndex) const {
  const std::scoped_lock hold(paramPortsLock_);
  const std::vector<TModularIO*>& ports = isInput ? paramInputs_ : paramOutputs_;
  const auto found = std::ranges::find(ports, portIndex, &TModularIO::PortIndex);
  return found == ports.end() ? nullptr : *found;
}

void TModularPlugin::HideControllerOutputs(int first, int count) {
  // Iterates over a copy, because HideParamPort takes entries out of the list itself.
  for (TModularIO* port : std::vector(paramOutputs_)) {
    const int controller = ParamPort::IndexOf(port->PortIndex);
    // With first 4 and count 3, this matches the controllers 4, 5 and 6. The subtraction avoids
    // first + count, which could overflow for a very large count.
    if (first <= controller && controller - first < count) HideParamPort(false, port->PortIndex);
  }
}

// Makes sure that a control has its ports, and renames them if a name is given. An existing port
// is kept, so repeated calls add no second one.
void TModularPlugin::ExposeControlPort(int index, StringView name) {
  if (!IsControlPlugin()) return;
  const auto expose = [&](bool isInput, std::uint32_t portIndex) {
    TModularIO* port = FindParamPort(isInput, portIndex);
    if (!port) port = ShowParamPort(isInput, portIndex);
    if (port && !name.empty()) port->SetName(name);
  };
  const auto number = static_cast<std::uint32_t>(index);
  // The two counts are independent: with 8 parameters and 4 controllers, index 5 gets an input but
  // no output.
  if (index < plugin_->ParamCount) expose(true, number);
  if (index < plugin_->OutputControllerCount) expose(false, ParamPort::MakeID(ParamPort::OutputController, number));
}

void TModularPlugin::DeleteIO(TModularIO* port) {
  {
    // The pointers must be gone before the base class deletes the port. Map->Lock is taken before
    // paramPortsLock_, as in ClearIOs; the opposite order elsewhere could lead to a deadlock.
    const std::scoped_lock hold(Map->Lock());
    if (port == voiceInput_) voiceInput_ = nullptr;
    if (port == midiOutput_) midiOutput_ = nullptr;
    const std::scoped_lock holdParams(paramPortsLock_);
    std::erase(port->IsInput ? paramInputs_ : paramOutputs_, port);
  }
  TModularModule::DeleteIO(port);
}

void TModularPlugin::ClearIOs() {
  {
    // Empties the module's own lists first, under the same two locks and in the same order as
    // DeleteIO. The base class then removes the ports with no pointer to them left here.
    const std::scoped_lock hold(Map->Lock());
    voiceInput_ = nullptr;
    midiOutput_ = nullptr;
    voiceOutputs_.clear();
    const std::scoped_lock holdParams(paramPortsLock_);
    paramInputs_.clear();
    paramOutputs_.clear();
  }
  TModularModule::ClearIOs();
}

// Appends what the user can switch on or off: audio ports, then event ports, then parameters or
// controllers. Audio and event entries describe ports that exist, while a parameter is listed even
// if it has no port yet.
void TModularPlugin::ListPotentialIOs() {
  for (const bool isInput : {true, false}) {
    std::vector<TModularPotentialIO>& potentials = isInput ? PotentialInputs : PotentialOutputs;
    for (TModularIO* port : ListIOs(isInput, PortType::Audio)) {
      // The number comes from the length of the list so far. Audio ports come first, so they count
      // from 1 if the list was empty.
      potentials.push_back({.Name = Numbered(potentials.size() + 1, port->Name),
                            .IOType = PortType::Audio,
                            .IndexOrID = port->PortIndex,
                            .PortID = port->ID,
                            .Enabled = port->Enabled,
                            .IsMain = port->IsMain});
    }
    const auto listEvents = [&](const auto& ports, const TModularIO* main) {
      for (const auto& port : ports) {
        if (port->IOType != PortType::Event) continue;
        // Event entries are identified by the port's ID, whereas audio entries use the bus index
        // and parameters the combined kind and index.
        potentials.push_back({.Name = port->Name,
                              .IOType = PortType::Event,
                              .IndexOrID = port->ID,
                              .PortID = port->ID,
                              .Enabled = port->Enabled,
                              .IsMain = port.get() == main});
      }
    };
    if (isInput) {
      listEvents(AllInputs, voiceInput_);
    } else {
      listEvents(AllOutputs, midiOutput_);
    }
    // Without a plug-in, there are no names or counts to read, so parameters are left out.
    if (!plugin_) continue;
    const int count = isInput ? +plugin_->ParamCount : +plugin_->OutputControllerCount;
    for (int i = 0; i < count; ++i) {
      const std::uint32_t id = ParamPort::MakeID(isInput ? ParamPort::Parameter : ParamPort::OutputController,
                                                 static_cast<std::uint32_t>(i));
      const String name = ParamPortName(id);
      TModularIO* const port = FindParamPort(isInput, id);
      // Leaves out parameters without a name and inputs that follow MIDI, unless they already have
      // a port: the user must still be able to switch that one off.
      if (!port && (name.empty() || (isInput && FollowsMidi(i)))) continue;
      potentials.push_back({.Name = Numbered(static_cast<std::uint64_t>(i) + 1, name),
                            .IOType = PortType::Param,
                            .IndexOrID = id,
                            .PortID = port ? port->ID : 0,
                            .Enabled = port != nullptr,
                            .LastTweaked = isInput && i == LastTweakedParam ? 0 : -1});
    }
  }
}

// Only a wrapper is asked; for other plug-ins the message is not sent and the answer is false.
bool TModularPlugin::FollowsMidi(int index) {
  return plugin_->IsWrapper() && NativeDispatch(PlugMessage::FollowsMidi, index, 0);
}

// Switches a listed port and updates its entry to match. Returns the port, or nullptr if nothing
// had to change or a parameter port was removed.
TModularIO* TModularPlugin::ShowOrHideIO(TModularPotentialIO& potential, bool isInput, bool enable) {
  if (enable == potential.Enabled) return nullptr;
  TModularIO* port = FindIO(isInput, potential.PortID);
  // A parameter port is created and deleted with the switch. Audio and event ports continue to
  // exist and just change their state.
  if (potential.IOType == PortType::Param) {
    if (enable) {
      port = ShowParamPort(isInput, static_cast<std::uint32_t>(potential.IndexOrID));
    } else if (port) {
      HideParamPort(isInput, port->PortIndex);
      // HideParamPort has deleted the port, so the pointer must not be used for the ID below.
      port = nullptr;
    }
  } else if (port) {
    port->SetEnabled(enable);
    UpdateIOActive(port);
  }
  potential.PortID = port ? port->ID : 0;
  potential.Enabled = enable;
  return port;
}

// A parameter without a name counts only if it has an input port.
bool TModularPlugin::HasParam(int index) const {
  return ParamExists(index) &&
         (FindParamPort(true, static_cast<std::uint32_t>(index)) || !plugin_->GetParamName(index).empty());
}

/// May be called on any thread. The properties of the plug-in are read later, on the main thread: the caller may hold a
/// lock of the plug-in for which the audio thread is waiting.
void TModularPlugin::QueueChanges(unsigned changes) {
  const auto apply = [this] {
    if (!loading_) ApplyChanges();  // otherwise, FinishLoad calls it
  };
  // fetch_or returns the earlier flags, so only the call that finds 0 queues a run. If Display is
  // pending and ParamCount arrives, the flag is just added and the same run handles both.
  if (pendingChanges_.fetch_or(changes) == 0) MainQueue::Queue(apply, this);
}

void TModularPlugin::ApplyChanges() {
  // The owner's codes for the changes.
  constexpr std::pair<unsigned, std::uint32_t> codes[] = {
      {PluginChangeFlag::Display, 1},   {PluginChangeFlag::ParamCount, 2},   {PluginChangeFlag::Refresh4, 4},
      {PluginChangeFlag::InfoText, 32}, {PluginChangeFlag::Controllers, 64}, {PluginChangeFlag::VoiceOutputs, 128}};
  // Takes all flags in one step. A change that is reported from now on finds 0 again and queues a
  // new run, so it is not lost.
  const unsigned changes = pendingChanges_.exchange(0);
  if (!plugin_ || changes == 0) return;
  // Comes first, because the steps below read the counts and names of the plug-in.
  plugin_->UpdatePluginInfo();
  if (changes & AudioPortsChanged) {
    RebuildAudioPorts(true);
    RebuildAudioPorts(false);
  }
  // New voice outputs need their ports before the owner is told and before RefreshVoiceOutputNames
  // runs.
  if (changes & EventPortsChanged || changes & PluginChangeFlag::VoiceOutputs) BuildEventPorts();
  std::uint32_t code = 0;
  // Display together with InfoText gives 1 | 32 = 33. Changes of audio ports have no entry in the
  // table, so on their own they leave the code at 0 and the owner is not called.
  for (const auto& [change, bit] : codes) code |= changes & change ? bit : 0;
  if (changes & PluginChangeFlag::InfoText) {
    Map->Notify(&TModularMapListener::ModulePluginChanged, this);
    if (TPluginWindow* window = formCallback_->Window()) window->UpdateProblem();
  }
  if (code) Callback.PluginChanged(*this, code);
  ShowPresetName();  // the programs or their names may have changed
  if (changes & PluginChangeFlag::ParamCount) RefreshParamPorts();
  if (changes & PluginChangeFlag::Controllers) RefreshControllerOutputs();
  if (changes & PluginChangeFlag::VoiceOutputs) RefreshVoiceOutputNames();
}

/// Removes ports whose parameter or controller no longer exists, and updates the names of the others. Ports that are
/// named only by their number stay: the project may have been saved with a newer version of the plug-in.
void TModularPlugin::RefreshParamPorts() {
  if (!plugin_) return;
  for (const bool isInput : {true, false}) {
    const int count = isInput ? +plugin_->ParamCount : +plugin_->OutputControllerCount;
    // A copy, because HideParamPort changes the original list during the loop.
    for (TModularIO* port : std::vector(isInput ? paramInputs_ : paramOutputs_)) {
      const int index = ParamPort::IndexOf(port->PortIndex);
      if (index >= count) {
        // A port with index 11 that is named just "12. " stays although the plug-in has fewer
        // parameters; one named "12. Cutoff" is removed.
        if (port->Name != Numbered(static_cast<std::uint64_t>(index) + 1, {})) HideParamPort(isInput, port->PortIndex);
      } else if (const String name = ParamPortName(port->PortIndex); !name.empty()) {
        port->SetName(Numbered(static_cast<std::uint64_t>(index) + 1, name));
      }
    }
  }
}

/// Adds an output for each controller that now has a name, and removes the outputs of controllers that no longer have
/// one.
void TModularPlugin::RefreshControllerOutputs() {
  const auto idOf = [](int controller) {
    return ParamPort::MakeID(ParamPort::OutputController, static_cast<std::uint32_t>(controller));
  };
  // Iterates over a copy, since the loop erases from the list. Controllers that have lost their
  // name go first, so that one which gets a name again later counts as new.
  for (const int controller : std::vector(namedControllers_)) {
    if (plugin_->GetOutputControllerName(controller).empty()) {
      HideParamPort(false, idOf(controller));
      std::erase(namedControllers_, controller);
    }
  }
  for (int i = 0; i < plugin_->OutputControllerCount; ++i) {
    const String name = plugin_->GetOutputControllerName(i);
    if (name.empty()) continue;
    // Tells a new controller from one whose output the user has hidden. A controller that is
    // already in the list but has no port is left without one.
    const bool isNew = !std::ranges::count(namedControllers_, i);
    if (isNew) namedControllers_.push_back(i);
    if (TModularIO* port = FindParamPort(false, idOf(i))) {
      port->SetName(Numbered(static_cast<std::uint64_t>(i) + 1, name));
    } else if (isNew) {
      ShowParamPort(false, idOf(i));
    }
  }
}

void TModularPlugin::RefreshVoiceOutputNames() {
  // The lists can differ in length, because BuildEventPorts adds outputs but does not remove those
  // that the plug-in has dropped. An empty name leaves the old one in place.
  const std::size_t count = std::min(voiceOutputs_.size(), plugin_->EventOutputs.size());
  for (std::size_t i = 0; i < count; ++i) {
    if (const String name = ToUtf16(plugin_->EventOutputs[i].Name); !name.empty()) voiceOutputs_[i]->SetName(name);
  }
}

}  // namespace meshlo
