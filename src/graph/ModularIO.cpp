/*
 * Decides which ports may be connected and passes the actual changes on to the map. ConnectTo
 * accepts either end, checks the pair with CanConnect and sorts it into input and output; the
 * Disconnect methods find the connection and let the map remove it. CanConnect and
 * ListConnectableIOs both avoid loops by asking the map which modules this port's module feeds or
 * is fed by. Events and sample memory are set up here too.
 */
#include "graph/ModularIO.h"

#include <algorithm>

#include "graph/ModularMap.h"

namespace meshlo {

constexpr std::size_t ReservedEvents = 64;  // per port without audio, so that ordinary blocks allocate nothing

TModularIO::TModularIO(TModularModule* module, StringView name, PortType type, bool isInput, std::uint32_t channels,
                       std::uint64_t id)
    : Module(module),
      ID(id ? id : module->Map->NewID()),
      Name(name),
      Channels(channels),
      IsInput(isInput),
      IOType(type) {
  // Must precede Reserve, which gives write_ room only in double-buffered mode.
  Events.SetDoubleBuffered(!isInput);
  if (type != PortType::Audio) Events.Reserve(ReservedEvents);
}

TModularConnection* TModularIO::ConnectTo(TModularIO* other, TConnectionLevel level, bool checkCycle) {
  // The null test has to come first, since CanConnect reads from other.
  if (!other || !CanConnect(other, checkCycle, true) || IsConnectedTo(other)) return nullptr;
  TModularIO* const output = IsInput ? other : this;
  TModularIO* const input = IsInput ? this : other;
  return Module->Map->Connect(static_cast<TModularInput*>(input), static_cast<TModularOutput*>(output), level);
}

void TModularIO::Disconnect(TModularIO* other) {
  if (TModularConnection* connection = FindConnection(other)) Module->Map->Disconnect(connection);
}

void TModularIO::DisconnectAt(std::size_t index) {
  if (index < Connections.size()) Module->Map->Disconnect(Connections[index]);
}

void TModularIO::DisconnectAll() {
  // An unconnected port skips the batch, which would otherwise mark the order dirty for nothing.
  // The port destructors come here too.
  if (Connections.empty()) return;
  Module->Map->EditTogether([this] {
    while (!Connections.empty()) DisconnectAt(0);
  });
}

TModularConnection* TModularIO::FindConnection(const TModularIO* other) const {
  const auto found = std::ranges::find_if(Connections, [&](auto* c) { return c->OtherEnd(this) == other; });
  return other && found != Connections.end() ? *found : nullptr;
}

bool TModularIO::IsReachableFrom(const TModularModule* module) const {
  // If A feeds B and B feeds C, an input of A finds C downstream, so an output of C may not feed
  // it.
  return Module->Map->MarkReachable(Module, IsInput).Has(module);
}

std::size_t TModularIO::ListConnectableIOs(std::vector<TModularIO*>* list, bool includeConnected) {
  if (list) list->clear();
  std::size_t count = 0;
  const auto consider = [&](const auto& ports) {
    for (const auto& port : ports) {
      // The cycle check is off because one search below covers all modules, while a check per port
      // would repeat it and overwrite its marks.
      if (!CanConnect(port.get(), false, true)) continue;
      ++count;
      if (list && (includeConnected || !IsConnectedTo(port.get()))) list->push_back(port.get());
    }
  };
  const auto considerModule = [&](const TModularModule& module) {
    if (IsInput) {
      consider(module.AllOutputs);
    } else {
      consider(module.AllInputs);
    }
  };
  TModularMap& map = *Module->Map;
  considerModule(IsInput ? *map.FromNode : *map.ToNode);
  // Exclude the modules that this port's module feeds (for an input) or is fed by (for an output): a connection to them
  // would create a cycle.
  const auto reachable = map.MarkReachable(Module, IsInput);
  for (const auto& module : map.Modules()) {
    if (!reachable.Has(module.get())) considerModule(*module);
  }
  return count;
}

void TModularIO::SetEnabled(bool enabled) {
  if (enabled == Enabled) return;
  // Set before the removals, so that CanConnect already refuses this port while modules and
  // listeners are being notified.
  Enabled = enabled;
  if (!enabled) DisconnectAll();
}

void TModularIO::SetName(StringView name) {
  if (name == Name) return;
  Module->Map->SetText(Name, name);
  Module->Map->Notify(&TModularMapListener::IONameChanged, this);
}

void TModularIO::ConnectionSilenced(TModularConnection* connection) { Module->ConnectionSilenced(connection); }

void TModularIO::SetBufferLength(std::uint32_t frames) {
  if (frames > bufferLength_) {
    buffer_.reset(new (Alignment) float[2 * std::size_t{frames}]{});
    // samples_ may have pointed into the buffer just freed or into another port's memory.
    samples_ = buffer_.get();
    Module->Map->MarkOrderDirty();  // other ports may use the old buffer
  }
  bufferLength_ = frames;
}

bool TModularIO::CanConnect(const TModularIO* other, bool checkCycle, bool checkOther) const {
  // The other port is asked with both flags off; with checkOther on, the two would call each other
  // forever. The graph search comes last, so that the cheaper tests can spare it.
  return Enabled && other->IsInput != IsInput && other->Module != Module &&
         (!checkOther || other->CanConnect(this, false, false)) && other->IOType == IOType &&
         (!checkCycle || !IsReachableFrom(other->Module));
}

TModularOutput::TModularOutput(TModularModule* module, StringView name, PortType type, std::uint32_t channels,
                               std::uint64_t id)
    : TModularIO(module, name, type, false, channels, id) {
  // Each added event makes Activity jump to 1. Audio outputs get no such meter.
  if (type != PortType::Audio) Events.SetMeter(&Activity);
}

static std::unique_ptr<TModularIO> CreateIO(TModularModule* module, StringView name, PortType type, bool isInput,
                                            std::uint64_t id) {
  if (isInput) return std::make_unique<TModularInput>(module, name, type, 0, id);
  return std::make_unique<TModularOutput>(module, name, type, 0, id);
}

std::unique_ptr<TModularIO> CreateModularEventIO(TModularModule* module, StringView name, bool isInput,
                                                 std::uint64_t id) {
  return CreateIO(module, name, PortType::Event, isInput, id);
}

std::unique_ptr<TModularIO> CreateModularParamIO(TModularModule* module, StringView name, bool isInput,
                                                 std::uint64_t id) {
  return CreateIO(module, name, PortType::Param, isInput, id);
}

}  // namespace meshlo
