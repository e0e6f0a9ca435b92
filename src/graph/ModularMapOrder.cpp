#include <algorithm>

#include "graph/ModularMap.h"

// Order and latencies are usually updated on the audio thread, at the start of the first block after a change. Each
// step therefore takes linear time and works on flat arrays, whose memory the change has already reserved.

namespace meshlo {

/// Reserves memory for all modules and connections.
void TModularMap::ReserveOrder() {
  const auto reserve = [](auto& list, std::size_t count) {
    if (list.capacity() < count) list.reserve(2 * count);
  };
  const std::size_t nodes = modules_.size() + 2;
  reserve(order_, nodes);
  reserve(layers_, nodes);
  reserve(orderNodes_, nodes);
  reserve(orderQueue_, nodes);
  reserve(orderTargets_, connections_.size());
}

bool TModularMap::UpdateLatencies() {
  if (!orderDirty_.exchange(false, std::memory_order_acquire)) return false;
  const std::int32_t outputLatency = ToNode->TotalLatency;
  UpdateOrder();
  if (!modules_.empty() || ToNode->TotalLatency != outputLatency) latencyChanged_ = true;
  orderChanged_ = true;
  return true;
}

template <class Visit>
void TModularMap::ForEachOutput(Visit visit) {
  for (TModularOutput* output : FromNode->ActiveOutputs) visit(*output);
  for (const auto& module : modules_) {
    for (TModularOutput* output : module->ActiveOutputs) visit(*output);
  }
}

/// Extends the histories of outputs whose connections need longer delays. After an edit, memory is allocated without
/// the lock, so that blocks can run at the same time. Process and Tick hold the lock during the call.
void TModularMap::GrowHistories() {
  std::vector<TMultiBufferDelay> built;  // new histories; after the swap, the old ones
  for (;;) {
    std::vector<std::uint32_t> wanted;
    {
      const std::scoped_lock hold(lock_);
      if (!needsLongerHistories_) return;
      std::size_t next = 0;
      ForEachOutput([&](TModularOutput& output) {
        const std::uint32_t length = output.longestDelay_ + blockSize_;
        if (output.longestDelay_ == 0 || output.history_.Length() >= length) return;
        if (next < built.size() && built[next].Length() >= length) {
          built[next].Continue(output.history_);
          std::swap(built[next++], output.history_);
        } else {
          wanted.push_back(length);
        }
      });
      needsLongerHistories_ = !wanted.empty();
    }
    built.clear();
    for (const std::uint32_t length : wanted) built.emplace_back(length);
  }
}

void TModularMap::UpdateOrder() {
  if (measuring_) ResetItems();

  // The modules come first, then the two host nodes. A module that is not in the graph yet has the index -1.
  const auto count = static_cast<std::int32_t>(modules_.size());
  for (std::int32_t i = 0; i < count; ++i) modules_[i]->orderIndex_ = i;
  FromNode->orderIndex_ = count;
  ToNode->orderIndex_ = count + 1;
  orderNodes_.assign(count + 2, OrderNode{});

  const auto forEachConnection = [&](auto visit) {
    for (const auto& connection : connections_) {
      const std::int32_t source = connection->Output->Module->orderIndex_;
      const std::int32_t target = connection->Input->Module->orderIndex_;
      if (source >= 0 && target >= 0) visit(*connection, source, target);
    }
  };
  forEachConnection([&](auto&, std::int32_t source, std::int32_t target) {
    ++orderNodes_[source].TargetEnd;
    ++orderNodes_[target].Waiting;
  });
  std::int32_t end = 0;
  for (OrderNode& node : orderNodes_) {
    const std::int32_t targets = node.TargetEnd;
    node.TargetEnd = end;  // advances while the targets are filled in
    end += targets;
  }
  orderTargets_.resize(end);
  forEachConnection([&](auto&, std::int32_t source, std::int32_t target) {
    orderTargets_[orderNodes_[source].TargetEnd++] = target;
  });

  orderQueue_.clear();
  for (std::int32_t i = 0; i < count + 2; ++i) {
    if (orderNodes_[i].Waiting == 0) orderQueue_.push_back(i);
  }
  for (std::size_t done = 0; done < orderQueue_.size(); ++done) {
    const std::int32_t index = orderQueue_[done];
    OrderNode& node = orderNodes_[index];
    const std::int64_t own = index < count ? std::int64_t{modules_[index]->OwnLatency} : 0;
    node.TotalLatency = std::min<std::int64_t>(node.InputLatency + own, INT32_MAX);
    for (std::int32_t i = index == 0 ? 0 : orderNodes_[index - 1].TargetEnd; i < node.TargetEnd; ++i) {
      OrderNode& target = orderNodes_[orderTargets_[i]];
      target.Layer = std::max(target.Layer, node.Layer + 1);
      target.InputLatency = std::max(target.InputLatency, node.TotalLatency);
      if (--target.Waiting == 0) orderQueue_.push_back(orderTargets_[i]);
    }
  }

  ForEachOutput([](TModularOutput& output) { output.longestDelay_ = output.lastReaderLayer_ = 0; });
  forEachConnection([&](TModularConnection& connection, std::int32_t source, std::int32_t target) {
    TModularOutput& output = *connection.Output;
    if (output.IOType != PortType::Audio) return;
    const std::int32_t delay =
        std::min(orderNodes_[target].InputLatency - orderNodes_[source].TotalLatency, MaxLatency);
    if (delay != connection.delay_) connection.SetDelay(delay);
    output.longestDelay_ = std::max({output.longestDelay_, delay, connection.lastDelay_});
    output.lastReaderLayer_ =
        std::max(output.lastReaderLayer_, target == count + 1 ? INT32_MAX : orderNodes_[target].Layer);
    if (delay > 0 && output.history_.Length() < delay + blockSize_) needsLongerHistories_ = true;
  });
  for (std::int32_t i = 0; i < count; ++i) {
    modules_[i]->Layer = orderNodes_[i].Layer;
    modules_[i]->TotalLatency = orderNodes_[i].TotalLatency;
  }
  ToNode->Layer = orderNodes_[count + 1].Layer;
  ToNode->TotalLatency = orderNodes_[count + 1].TotalLatency;
  FindFadingSources();
  SortByLayer();
  ShareBuffers();
  FindDirectConnections();
}

/// Finds the outputs that fading connections can still read, and reserves their buffers and histories for that.
void TModularMap::FindFadingSources() {
  for (FadingConnection& fading : fadingConnections_) {
    fading.Source = nullptr;
    const auto [input, port] = FindPortsByIDAndType(fading.InputID, fading.OutputID, PortType::Audio);
    if (!input || !port || !port->Enabled) continue;
    const std::int32_t layer = input->Module == ToNode.get() ? INT32_MAX - 1 : +input->Module->Layer;
    if (port->Module != FromNode.get() && port->Module->Layer >= layer) continue;
    auto& output = static_cast<TModularOutput&>(*port);
    // Another output may have taken over the ID, and has no history yet.
    if (fading.Delay > 0 && output.history_.Length() < fading.Delay + blockSize_) continue;
    output.longestDelay_ = std::max(output.longestDelay_, fading.Delay);
    // The additional layer shows FindDirectConnections that the output has another reader. Otherwise, a module in the
    // same layer could use the buffer as its own input and overwrite it.
    output.lastReaderLayer_ = std::max(output.lastReaderLayer_, layer + 1);
    fading.Source = &output;
  }
}

/// Fills order_ and layers_ from the layers of the modules.
void TModularMap::SortByLayer() {
  std::int32_t maxLayer = 0;
  for (const auto& module : modules_) maxLayer = std::max<std::int32_t>(maxLayer, module->Layer);
  layers_.assign(maxLayer + 1, MapLayer{});
  for (const auto& module : modules_) ++layers_[module->Layer].ModuleCount;
  for (std::int32_t i = 1; i <= maxLayer; ++i) layers_[i].First = layers_[i - 1].First + layers_[i - 1].ModuleCount;

  order_.resize(modules_.size());
  for (MapLayer& layer : layers_) layer.ModuleCount = 0;
  for (const auto& module : modules_) {
    MapLayer& layer = layers_[module->Layer];
    order_[layer.First + layer.ModuleCount++].Module = module.get();
  }
  const auto carriesEvents = [](const TModularOutput* output) { return output->IOType != PortType::Audio; };
  for (MapLayer& layer : layers_) {
    for (std::int32_t i = layer.First; i < layer.First + layer.ModuleCount; ++i) {
      Step& step = order_[i];
      const TModularModule& module = *step.Module;
      step.OnlyInput = module.ActiveInputs.size() == 1 ? module.ActiveInputs.front() : nullptr;
      step.OnlyOutput = module.ActiveOutputs.size() == 1 ? module.ActiveOutputs.front() : nullptr;
      // With a single module in the layer, the audio thread would only wait for the worker.
      step.Threaded = module.Threaded() && layer.ModuleCount > 1;
      step.NeedsEndBlock = module.WantsBlockEnds || std::ranges::any_of(module.ActiveOutputs, carriesEvents);
      layer.ThreadedCount += step.Threaded;
    }
    layer.WorthWorkers = WorthWorkers(layer);
  }
}

/// Gives each output the buffer of an output that is no longer read. What a module writes then stays in the L1 cache
/// until the next module reads it. Modules of the same layer never share buffers, because they may run at the same
/// time.
void TModularMap::ShareBuffers() {
  TModularOutput* free = nullptr;
  for (std::size_t layer = 0; layer < layers_.size(); ++layer) {
    const auto last = static_cast<std::int32_t>(layers_.size()) - 1;
    for (std::int32_t i = 0; i < layers_[layer].ModuleCount; ++i) {
      const TModularModule& module = *order_[layers_[layer].First + i].Module;
      if (module.FixedBuffers) continue;
      for (TModularOutput* output : module.ActiveOutputs) {
        if (output->IOType != PortType::Audio) continue;
        TModularOutput* const lender = free ? std::exchange(free, free->nextFree_) : output;
        output->samples_ = lender->buffer_.get();
        const std::int32_t end = std::max(output->lastReaderLayer_, static_cast<std::int32_t>(layer));
        if (end <= last) lender->nextFree_ = std::exchange(layers_[end].FreedOutputs, lender);
      }
    }
    while (TModularOutput* const lender = layers_[layer].FreedOutputs) {
      layers_[layer].FreedOutputs = std::exchange(lender->nextFree_, free);
      free = lender;
    }
  }
}

void TModularMap::FindDirectConnections() {
  for (const Step& step : order_) {
    for (TModularInput* input : step.Module->ActiveInputs) {
      input->directConnection_ = nullptr;
      if (input->IOType != PortType::Audio || step.Module->FixedBuffers || input->Sources.size() != 1) continue;
      const TModularConnection* const connection = input->Sources[0];
      const bool hasOtherReaders =
          connection->Output->Connections.size() > 1 || connection->Output->lastReaderLayer_ > step.Module->Layer;
      const bool needsCopy = hasOtherReaders && step.Module->ChangesInputs;
      if (connection->delay_ == 0 && !needsCopy) input->directConnection_ = connection;
    }
  }
}

void TModularMap::Tick() {
  const std::scoped_lock hold(lock_);
  if (UpdateLatencies()) GrowHistories();
  for (const Step& step : order_) {
    if (step.Module->WantsTicks) step.Module->Tick();
  }
}

}  // namespace meshlo
