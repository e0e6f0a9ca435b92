#include "graph/ModularModule.h"

#include <algorithm>

#include "graph/ModularMap.h"

namespace meshlo {
namespace {

/// Returns the place for a new port of that type. `position` counts only the ports of that type. A negative position
/// stands for the place after the last of them.
template <class Ports>
auto Place(const Ports& ports, PortType type, std::ptrdiff_t position) {
  const auto before = std::find_if(ports.rbegin(), ports.rend(), [&](auto& port) { return port->IOType < type; });
  const auto after = std::ranges::find_if(ports, [&](auto& port) { return port->IOType > type; });
  const std::ptrdiff_t end = after - ports.begin();
  return ports.begin() + (position < 0 ? end : std::min(before.base() - ports.begin() + position, end));
}

/// Removes the port and moves the last one into the gap.
template <class Ports>
typename Ports::value_type Extract(Ports& ports, const TModularIO* port) {
  const auto found = std::ranges::find_if(ports, [&](auto& other) { return &*other == port; });
  if (found == ports.end()) return nullptr;
  std::swap(*found, ports.back());
  auto taken = std::move(ports.back());
  ports.pop_back();
  return taken;
}

template <class Port>
void Insert(std::vector<std::unique_ptr<Port>>& all, std::vector<Port*>& active, std::unique_ptr<TModularIO> port,
            std::int32_t position) {
  std::unique_ptr<Port> owned(static_cast<Port*>(port.release()));
  if (owned->Enabled) active.insert(Place(active, owned->IOType, position), owned.get());
  all.insert(Place(all, owned->IOType, position), std::move(owned));
}

template <class Port>
void UpdateActive(std::vector<Port*>& active, TModularIO* port) {
  if (!port->Enabled) {
    Extract(active, port);
  } else if (std::ranges::find(active, port) == active.end()) {
    active.insert(Place(active, port->IOType, -1), static_cast<Port*>(port));
  }
}

template <class Ports>
void ListPotentials(const Ports& ports, std::vector<TModularPotentialIO>& potentials) {
  for (const auto& port : ports) {
    potentials.push_back({.Name = port->Name,
                          .IOType = port->IOType,
                          .IndexOrID = potentials.size(),
                          .PortID = port->ID,
                          .Enabled = port->Enabled});
  }
}

template <class Ports>
TModularIO* PortOf(const Ports& ports, std::uint64_t id) {
  const auto found = std::ranges::find(ports, id, &TModularIO::ID);
  return found == ports.end() ? nullptr : found->get();
}

template <class Ports>
bool HasType(const Ports& ports, PortType type) {
  return std::ranges::any_of(ports, [&](auto& port) { return port->IOType == type; });
}

}  // namespace

TModularModule::TModularModule(TModularMap* map, StringView name, std::uint64_t id)
    : Map(map), ID(id ? id : map->NewID()), Name(name), Caption(name), perfItem_(map->AddPerformanceItem(name)) {}

TModularModule::~TModularModule() {
  TModularModule::ClearIOs();
  Map->RemovePerformanceItem(perfItem_);
}

void TModularModule::AddIO(std::unique_ptr<TModularIO> port, std::int32_t position) {
  port->SetBufferLength(Map->BlockSize());
  {
    const std::scoped_lock hold(Map->Lock());
    if (port->IsInput) {
      Insert(AllInputs, ActiveInputs, std::move(port), position);
    } else {
      Insert(AllOutputs, ActiveOutputs, std::move(port), position);
    }
    Map->MarkOrderDirty();
  }
  Map->Notify(&TModularMapListener::ModuleIOsChanged, this);
}

void TModularModule::DeleteIO(TModularIO* port) {
  port->DisconnectAll();
  std::unique_ptr<TModularIO> deleted;
  {
    const std::scoped_lock hold(Map->Lock());
    if (port->IsInput) {
      Extract(ActiveInputs, port);
      deleted = Extract(AllInputs, port);
    } else {
      Extract(ActiveOutputs, port);
      deleted = Extract(AllOutputs, port);
    }
    Map->MarkOrderDirty();
  }
  Map->Notify(&TModularMapListener::ModuleIOsChanged, this);
}

void TModularModule::DisconnectAll() {
  for (const auto& port : AllInputs) port->DisconnectAll();
  for (const auto& port : AllOutputs) port->DisconnectAll();
}

void TModularModule::ClearIOs() {
  DisconnectAll();
  decltype(AllInputs) inputs;
  decltype(AllOutputs) outputs;
  {
    const std::scoped_lock hold(Map->Lock());
    inputs.swap(AllInputs);
    outputs.swap(AllOutputs);
    ActiveInputs.clear();
    ActiveOutputs.clear();
    Map->MarkOrderDirty();
  }
}

TModularIO* TModularModule::FindIO(bool isInput, std::uint64_t id) const {
  return id == 0 ? nullptr : isInput ? PortOf(AllInputs, id) : PortOf(AllOutputs, id);
}

void TModularModule::UpdateIOActive(TModularIO* port) {
  {
    const std::scoped_lock hold(Map->Lock());
    if (port->IsInput) {
      UpdateActive(ActiveInputs, port);
    } else {
      UpdateActive(ActiveOutputs, port);
    }
    Map->MarkOrderDirty();
  }
  Map->Notify(&TModularMapListener::ModuleIOsChanged, this);
}

void TModularModule::ArrangeIOs(const TIOIDList& list) {
  const auto arrange = [this](auto& active, const std::vector<TModularIODescription>& entries) {
    auto ports = active;
    std::ranges::stable_sort(ports, {}, [&](const TModularIO* port) {
      return std::ranges::find_if(entries, [port](const TModularIODescription& entry) {
        return entry.ID == port->ID && entry.Type == port->IOType;
      });
    });
    const std::scoped_lock hold(Map->Lock());
    active.swap(ports);
  };
  arrange(ActiveInputs, list.Inputs);
  arrange(ActiveOutputs, list.Outputs);
}

void TModularModule::SetName(StringView name) {
  Map->SetText(Name, name);
  Map->Notify(&TModularMapListener::ModuleNameChanged, this);
}

void TModularModule::SetCaption(StringView caption) {
  Map->SetText(Caption, caption.empty() ? StringView(Name) : caption);
  Map->Notify(&TModularMapListener::ModuleNameChanged, this);
}

void TModularModule::ListPotentialIOs() {
  ListPotentials(AllInputs, PotentialInputs);
  ListPotentials(AllOutputs, PotentialOutputs);
}

TModularIO* TModularModule::ShowOrHideIO(TModularPotentialIO& potential, bool isInput, bool enable) {
  TModularIO* const port = FindIO(isInput, potential.PortID);
  if (!port) return nullptr;
  port->SetEnabled(enable);
  UpdateIOActive(port);
  return port;
}

void TModularModule::EnablePotentialIO(TModularPotentialIO& potential, bool isInput, bool enable) {
  TModularIO* const port = ShowOrHideIO(potential, isInput, enable);
  if (port && !enable && port->Removable) RemovableIOHidden(port);
}

void TModularModule::HideIO(TModularIO* port) {
  TModularPotentialIO potential{
      .Name = port->Name, .IOType = port->IOType, .IndexOrID = port->ID, .PortID = port->ID, .Enabled = port->Enabled};
  EnablePotentialIO(potential, port->IsInput, false);
}

void TModularModule::RefreshPotentialIOs() {
  PotentialInputs.clear();
  PotentialOutputs.clear();
  ListPotentialIOs();
}

void TModularModule::SetThreaded(bool threaded) {
  threaded = threaded && ThreadingAllowed;
  if (threaded == threaded_) return;
  threaded_ = threaded;
  Map->MarkOrderDirty();
}

void TModularModule::SetBlockSize(std::uint32_t frames) {
  for (const auto& port : AllInputs) port->SetBufferLength(frames);
  for (const auto& port : AllOutputs) port->SetBufferLength(frames);
}

void TModularModule::SetOwnLatency(std::int32_t frames) {
  frames = std::clamp(frames, 0, TModularMap::MaxLatency);
  if (frames == OwnLatency) return;
  OwnLatency = frames;
  Map->hasLatencies_ = true;
  Map->Notify(&TModularMapListener::ModuleLatencyChanged, this);
}

bool TModularModule::HasConnections() const {
  const auto connected = [](auto* port) { return !port->Connections.empty(); };
  return std::ranges::any_of(ActiveInputs, connected) || std::ranges::any_of(ActiveOutputs, connected);
}

bool TModularModule::HasIOOfType(PortType type, bool inputs, bool outputs, bool requireBoth) const {
  const bool in = inputs && HasType(AllInputs, type);
  const bool out = outputs && HasType(AllOutputs, type);
  return requireBoth ? in && out : in || out;
}

std::vector<TModularIO*> TModularModule::ListIOs(bool isInput, PortType type) const {
  std::vector<TModularIO*> list;
  const auto add = [&](const auto& ports) {
    for (const auto& port : ports) {
      if (port->IOType == type) list.push_back(port.get());
    }
  };
  if (isInput) {
    add(AllInputs);
  } else {
    add(AllOutputs);
  }
  return list;
}

}  // namespace meshlo
