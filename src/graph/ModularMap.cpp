/*
 * Holds the modules and connections of an audio graph and carries out its edits. Connect,
 * Disconnect and ApplyChanges go through Edit, which takes the graph lock, marks the processing
 * order as outdated and updates the latencies if there are any; EditTogether postpones that update
 * across a batch. Listeners are notified outside the lock scopes opened here. Saved connections
 * are restored by port ID, and MarkReachable finds the modules that a new connection could turn
 * into a loop.
 */
#include "graph/ModularMap.h"

#include <algorithm>
#include <array>
#include <tuple>
#include <unordered_set>

#include "bindings/ThreadBank.h"
#include "runtime/Scope.h"

namespace meshlo {

TModularMap::TModularMap(TModularMapCallbackIf* callback, StringView hostName) : callback_(callback) {
  FromNode = std::make_unique<THostModule>(this, u"From " + String(hostName), FromNodeID);
  ToNode = std::make_unique<THostModule>(this, u"To " + String(hostName), ToNodeID);
  workerBank_ = AcquireThreadBank(AudioThreadBank, workerJob_, -1, 0, &WorkerProc, this);
}

TModularMap::~TModularMap() {
  // Ports and modules go while the map is still whole, because their removal edits connections and
  // notifies listeners.
  ClearHostOutputs();
  ClearHostInputs();
  ClearModules();
  Notify(&TModularMapListener::MapDestroying);
  FromNode.reset();
  ToNode.reset();
  ReleaseThreadBank(workerBank_, workerJob_);
}

AudioMutex& TModularMap::StaticLock() {
  static AudioMutex lock;
  return lock;
}

void TModularMap::SetBlockSize(std::uint32_t frames) {
  const std::scoped_lock hold(lock_);
  // Both sizes round up: 100 frames give a longestBlock_ of 107 / 8 * 8 = 104 and buffers of 131 /
  // 32 * 32 = 128.
  longestBlock_ = (frames + 7) / 8 * 8;
  frames = (frames + 31) / 32 * 32;
  blockSize_ = frames;
  FromNode->SetBlockSize(frames);
  ToNode->SetBlockSize(frames);
  for (const auto& module : modules_) module->SetBlockSize(frames);
  needsLongerHistories_ = true;
  GrowHistories();
}

void TModularMap::SetSampleRate(std::int32_t rate) {
  // Below 2, rate / 2 would hand the monitors a rate of 0 or less.
  if (rate < 2) return;
  const std::scoped_lock hold(lock_);
  // Reset takes lock_ again, so the lock has to be recursive.
  if (rate != sampleRate_) Reset();  // the delay lines contain audio at the old rate
  sampleRate_ = rate;
  // At 48000 this is 1 / 12000, one over the frames in a quarter of a second.
  meterDecay_ = 1 / (static_cast<float>(rate) * 0.25f);
  monitor_.SetRate(rate / 2);
  processItem_.SetRate(rate / 2);
  modulesItem_.SetRate(rate / 2);
}

void TModularMap::SetThreadingEnabled(bool enabled) {
  if (enabled == threadingEnabled_) return;
  threadingEnabled_ = enabled;
  MarkOrderDirty();
}

void TModularMap::SetMeasuring(bool measuring) {
  const std::scoped_lock hold(lock_);
  if (measuring && !measuring_) ResetItems();
  measuring_ = measuring;
}

void TModularMap::ResetItems() {
  monitor_.ResetAll();
  processItem_.Reset();
  modulesItem_.Reset();
}

void TModularMap::AddListener(TModularMapListener* listener) {
  const std::scoped_lock hold(lock_);
  // RemoveListener takes the two locks in the same order; opposite orders could deadlock.
  const std::scoped_lock holdListeners(listenerLock_);
  if (std::ranges::find(listeners_, listener) == listeners_.end()) listeners_.push_back(listener);
}

void TModularMap::RemoveListener(TModularMapListener* listener) {
  const std::scoped_lock hold(lock_);
  const std::scoped_lock holdListeners(listenerLock_);
  std::erase(listeners_, listener);
}

void TModularMap::SetText(String& text, StringView value) {
  // The copy is made before the lock is taken, and changed outlives hold, so the old text is freed
  // after the release. The lock covers no more than a swap.
  String changed(value);
  const std::scoped_lock hold(lock_);
  text.swap(changed);
}

TPerformanceItem* TModularMap::AddPerformanceItem(StringView moduleName) {
  const std::scoped_lock hold(lock_);
  return monitor_.AddItem(u"Module " + String(moduleName));
}

void TModularMap::RemovePerformanceItem(TPerformanceItem* item) {
  const std::scoped_lock hold(lock_);
  monitor_.RemoveItem(item);
}

TModularModule* TModularMap::AddModule(std::unique_ptr<TModularModule> module) {
  TModularModule* added = module.get();
  {
    const std::scoped_lock hold(lock_);
    modules_.push_back(std::move(module));
    ReserveOrder();
    MarkOrderDirty();
  }
  Notify(&TModularMapListener::ModuleAdded, added);
  return added;
}

void TModularMap::RemoveModule(TModularModule* module) {
  module->DisconnectAll();
  Notify(&TModularMapListener::ModuleRemoving, module);
  // Declared outside the lock scope, so that the module is destroyed after the release.
  std::unique_ptr<TModularModule> removed;
  {
    const std::scoped_lock hold(lock_);
    const std::ptrdiff_t index = IndexOfModule(module);
    if (index < 0) return;
    removed = std::move(modules_[static_cast<std::size_t>(index)]);
    modules_.erase(modules_.begin() + index);
    MarkOrderDirty();
  }
}

// Audio from the host enters the graph through outputs of FromNode, and audio for the host leaves
// through inputs of ToNode.
void TModularMap::AddHostPort(std::unique_ptr<TModularIO> port, std::int32_t position) {
  (port->IsInput ? ToNode : FromNode)->AddIO(std::move(port), position);
}

void TModularMap::ClearModules() {
  while (!modules_.empty()) RemoveModule(modules_.front().get());
}

void TModularMap::ClearHostOutputs() {
  while (!FromNode->AllOutputs.empty()) RemoveHostPort(FromNode->AllOutputs.front().get());
}

void TModularMap::ClearHostInputs() {
  while (!ToNode->AllInputs.empty()) RemoveHostPort(ToNode->AllInputs.front().get());
}

void TModularMap::ClearConnections() {
  EditTogether([this] {
    while (!connections_.empty()) Disconnect(connections_.front().get());
  });
}

bool TModularMap::HasPort(const TModularIO* port) const {
  const auto isIn = [port](const auto& ports) {
    return std::ranges::any_of(ports, [port](const auto& other) { return other.get() == port; });
  };
  return isIn(FromNode->AllOutputs) || isIn(ToNode->AllInputs) ||
         std::ranges::any_of(modules_, [isIn](const auto& m) { return isIn(m->AllInputs) || isIn(m->AllOutputs); });
}

std::ptrdiff_t TModularMap::IndexOfModule(const TModularModule* module) const {
  const auto found = std::ranges::find(modules_, module, &std::unique_ptr<TModularModule>::get);
  return found == modules_.end() ? -1 : found - modules_.begin();
}

TModularModule* TModularMap::FindModuleByID(std::uint64_t id) const {
  if (id == FromNodeID) return FromNode.get();
  if (id == ToNodeID) return ToNode.get();
  const auto found = std::ranges::find(modules_, id, [](const auto& module) { return module->ID; });
  return found == modules_.end() ? nullptr : found->get();
}

/// Searches the ports that `accept` returns true for, until both IDs are found.
template <class Accept>
std::pair<TModularIO*, TModularIO*> TModularMap::FindPorts(std::uint64_t a, std::uint64_t b, Accept accept) const {
  std::pair<TModularIO*, TModularIO*> found;
  const auto complete = [&](const auto& ports) {
    for (const auto& port : ports) {
      // An ID of 0 counts as not wanted. The test sits at the top, so a pair completed by the last
      // port of one list is noticed at the first port of the next.
      if ((!a || found.first) && (!b || found.second)) return true;
      if (!accept(*port)) continue;
      if (a && port->ID == a) {
        found.first = port.get();
      } else if (b && port->ID == b) {
        found.second = port.get();
      }
    }
    return false;
  };
  if (complete(FromNode->AllOutputs) || complete(ToNode->AllInputs)) return found;
  for (const auto& module : modules_) {
    if (complete(module->AllInputs) || complete(module->AllOutputs)) break;
  }
  return found;
}

std::pair<TModularIO*, TModularIO*> TModularMap::FindPortsByID(std::uint64_t a, std::uint64_t b) const {
  return FindPorts(a, b, [](const TModularIO&) { return true; });
}

std::pair<TModularIO*, TModularIO*> TModularMap::FindPortsByIDAndType(std::uint64_t a, std::uint64_t b,
                                                                      PortType type) const {
  return FindPorts(a, b, [=](const TModularIO& port) { return port.IOType == type; });
}

std::vector<TModularConnectionInfo> TModularMap::GetConnections() const {
  std::vector<TModularConnectionInfo> infos;
  std::unordered_set<const TModularConnection*> listed;  // each connection is in the lists of two ports
  const auto listType = [&](const auto& ports, PortType type) {
    for (const auto& port : ports) {
      if (port->IOType != type || !port->Enabled) continue;
      for (const TModularConnection* connection : port->Connections) {
        if (!listed.insert(connection).second) continue;
        infos.push_back({.InputID = connection->Input->ID,
                         .OutputID = connection->Output->ID,
                         .Gain = connection->Gain,
                         .Muted = connection->Muted,
                         .Type = type});
      }
    }
  };
  // List the ports by type, as a restored graph would. The order of the ports themselves depends on earlier edits.
  const auto list = [&](const auto& ports) {
    for (const PortType type : {PortType::Audio, PortType::Event, PortType::Param}) listType(ports, type);
  };
  list(FromNode->AllOutputs);
  list(ToNode->AllInputs);
  for (const auto& module : modules_) {
    list(module->AllInputs);
    list(module->AllOutputs);
  }
  return infos;
}

void TModularMap::RestoreConnections(const std::vector<TModularConnectionInfo>& infos) {
  const std::size_t before = connections_.size();
  const auto restore = [&](bool checkCycles) {
    for (const TModularConnectionInfo& info : infos) RestoreConnection(info, checkCycles);
  };
  // Check for cycles only once, after all connections have been made: only a damaged graph contains one.
  EditTogether([&] { restore(false); });
  if (!HasCycle()) return;
  // New connections sit at the end of connections_, so going back to the old size removes just
  // these. With 5 before and 8 restored, it falls from 13 to 5. The second pass checks each
  // connection and refuses those that would close a loop.
  EditTogether([&] {
    while (connections_.size() > before) Disconnect(connections_.back().get());
    restore(true);
  });
}

bool TModularMap::HasCycle() {
  const std::scoped_lock hold(lock_);
  // Called directly, because Edit updates the latencies only if hasLatencies_ is set.
  UpdateLatencies();
  return orderQueue_.size() < orderNodes_.size();  // the modules of a cycle never enter the queue
}

void TModularMap::RestoreConnection(const TModularConnectionInfo& info, bool checkCycle) {
  auto [input, output] = info.HasType ? FindPortsByIDAndType(info.InputID, info.OutputID, info.Type)
                                      : FindPortsByID(info.InputID, info.OutputID);
  if (input && output && input->IOType != output->IOType) {
    // In old states, ports of different types may have the same ID.
    const std::array types{input->IOType, output->IOType};
    // If the IDs led to an audio input and an event output, both are looked up again as audio,
    // then as event. The types were copied beforehand, since std::tie overwrites both pointers,
    // possibly with null.
    for (const PortType type : types) {
      std::tie(input, output) = FindPortsByIDAndType(info.InputID, info.OutputID, type);
      if (input && output) break;
    }
  }
  if (input && output) input->ConnectTo(output, {info.Gain, info.Muted}, checkCycle);
}

/// Changes the graph under the lock. If any module has a latency, the latencies are updated immediately, so that the
/// memory for delays is allocated here and not in the next block.
template <class Change>
void TModularMap::Edit(Change change) {
  {
    const std::scoped_lock hold(lock_);
    change();
    ReserveOrder();
    MarkOrderDirty();
    // Within EditTogether this waits for the closing ApplyChanges.
    if (hasLatencies_ && !deferUpdates_) UpdateLatencies();
  }
  GrowHistories();
}

void TModularMap::ApplyChanges() {
  Edit([] {});
}

void TModularMap::EditTogether(FunctionRef<void()> edit) {
  {
    // The inner scope ends before ApplyChanges, whose Edit would otherwise still skip the
    // latencies. Each edit inside takes and releases the lock on its own, so a block may run
    // between two of them.
    const During waits(deferUpdates_, true);
    edit();
  }
  ApplyChanges();
}

TModularConnection* TModularMap::Connect(TModularInput* input, TModularOutput* output, TConnectionLevel level) {
  auto owned = std::make_unique<TModularConnection>(input, output, level);
  TModularConnection* connection = owned.get();
  Edit([&] {
    // In a running graph the new connection fades in: with a gain of 0.5 and 128 frames, NextGain
    // returns a start of 0 and a step of 0.5 / 128. Otherwise lastGain_ stays NoGain and the full
    // gain applies at once.
    if (running_) connection->lastGain_ = 0;
    connections_.push_back(std::move(owned));
    input->Connections.push_back(connection);
    output->Connections.push_back(connection);
    const auto idOf = [](const TModularConnection* source) { return source->Output->ID; };
    // Keeps Sources sorted: ID 5 goes between 3 and 7, and an equal ID goes behind those already
    // there.
    input->Sources.insert(std::ranges::upper_bound(input->Sources, output->ID, {}, idOf), connection);
  });
  Notify(&TModularMapListener::Connected, connection);
  return connection;
}

void TModularMap::FadeOut(const TModularConnection& connection) {
  // WasAudible is also false for NoGain, since a comparison with NaN fails, so a connection that
  // has not run yet leaves nothing to fade.
  if (!connection.WasAudible() || connection.Input->IOType != PortType::Audio) return;
  const TModularOutput& output = *connection.Output;
  const float* const frame =
      connection.lastDelay_ > 0 ? output.history_.Read(connection.lastDelay_ + 1, 1).data() : output.lastFrame_.data();
  // Stores IDs and copies of the two samples instead of pointers, because the connection and its
  // ports may be gone when the fade is mixed.
  fadingConnections_.push_back(
      {connection.Input->ID, output.ID, connection.lastDelay_, connection.lastGain_, {frame[0], frame[1]}});
  connection.Input->hasFadingConnections_ = true;
}

void TModularMap::Disconnect(TModularConnection* connection) {
  // Fills the gap with the last element instead of shifting the rest, which changes the order.
  // found must not be the end, as it is dereferenced unchecked.
  const auto extract = [](auto& list, auto found) {
    std::swap(*found, list.back());
    auto taken = std::move(list.back());
    list.pop_back();
    return taken;
  };
  // Keeps the connection alive through the callbacks and the notification below, and frees it
  // after Edit has released the lock.
  std::unique_ptr<TModularConnection> removed;
  Edit([&] {
    FadeOut(*connection);
    for (TModularIO* port :
         {static_cast<TModularIO*>(connection->Input), static_cast<TModularIO*>(connection->Output)}) {
      extract(port->Connections, std::ranges::find(port->Connections, connection));
    }
    // Unlike extract, erase keeps the remaining order, on which the sorted insertion in Connect
    // depends.
    std::erase(connection->Input->Sources, connection);
    // The input may have been reading the output's buffer directly. It returns to its own memory,
    // as the output may be destroyed next.
    connection->Input->directConnection_ = nullptr;
    connection->Input->samples_ = connection->Input->buffer_.get();
    removed =
        extract(connections_, std::ranges::find(connections_, connection, &std::unique_ptr<TModularConnection>::get));
  });
  connection->Input->ConnectionSilenced(connection);
  connection->Output->ConnectionSilenced(connection);
  Notify(&TModularMapListener::Disconnecting, connection);
}

void TModularMap::Reset() {
  const std::scoped_lock hold(lock_);
  running_ = false;
  for (const auto& connection : connections_) connection->Restart();
  fadingConnections_.clear();
}

TModularMap::Reachable TModularMap::MarkReachable(TModularModule* start, bool downstream) {
  // A fresh number makes earlier marks stale, so no module has to be cleared. The next search
  // overwrites this result.
  const Reachable reachable{++searchMark_};
  std::vector<TModularModule*> open{start};
  start->searchMark_ = searchMark_;
  const auto follow = [&](const auto& ports) {
    for (const auto* port : ports) {
      for (const TModularConnection* connection : port->Connections) {
        TModularModule* next = connection->OtherEnd(port)->Module;
        // The old mark tells whether this search has been here before. Each module enters open at
        // most once, so the walk ends even in a loop.
        if (std::exchange(next->searchMark_, searchMark_) != searchMark_) open.push_back(next);
      }
    }
  };
  while (!open.empty()) {
    const TModularModule* module = open.back();
    open.pop_back();
    if (downstream) {
      follow(module->ActiveOutputs);
    } else {
      follow(module->ActiveInputs);
    }
  }
  return reachable;
}

}  // namespace meshlo
