#include <algorithm>

#include "bindings/ThreadBank.h"
#include "graph/InputMix.h"
#include "graph/ModularMap.h"
#include "platform/FloatingPoint.h"

namespace meshlo {
namespace {

/// Waking the workers and waiting for them takes about half of that, so it pays only for layers with more to do.
constexpr double WorthWorkersSeconds = 250e-6;
/// Handing a module to another core takes up to some microseconds, which count as its own time there. Modules below
/// that do not ask for workers, else a layer of many small ones would never get off them again.
constexpr double WorthHandingOverSeconds = 5e-6;
/// How often the modules are timed when nobody measures.
constexpr std::uint32_t BlocksBetweenTimes = 8;

}  // namespace

void TModularMap::CompleteOutputs(const TModularModule& module) {
  for (TModularOutput* output : module.ActiveOutputs) {
    if (output->IOType != PortType::Audio) continue;
    // Silence after what was written, so that nobody reads the previous block.
    if (output->FramesWritten < blockFrames_) {
      std::fill(output->Buffer() + 2 * output->FramesWritten, output->Buffer() + 2 * blockFrames_, 0.0f);
    }
    if (output->longestDelay_ > 0 && output->history_.Length() >= blockFrames_) {
      output->history_.Write(output->Buffer(), blockFrames_);
    }
  }
}

void TModularMap::Process(std::uint32_t frames) {
  bool latencyChanged;
  {
    const std::scoped_lock hold(lock_);
    // Edits have allocated what they need. A module that changed its latency inside a block has not, and cannot wait
    // for another thread: offline, much would be rendered without the delay.
    if (UpdateLatencies()) GrowHistories();
    if (std::exchange(orderChanged_, false) && callback_) callback_->OrderChanged();
    blockFrames_ = frames;
    const bool measuring = measuring_;
    timing_ = measuring || blocksUntimed_++ % BlocksBetweenTimes == 0;
    if (measuring) processItem_.Start();

    FromNode->BeginBlock(frames);
    ToNode->BeginBlock(frames);
    CompleteOutputs(*FromNode);
    if (measuring) modulesItem_.Start();
    for (const auto& module : Modules) {
      if (measuring) module->perfItem_->Start();
      module->BeginBlock(frames);
      if (measuring) module->perfItem_->Stop();
    }
    double now = Now();
    for (const MapLayer& layer : layers_) now = ProcessLayer(layer, now);
    if (measuring) modulesItem_.Stop();

    FromNode->MeasurePeaks(true);
    FromNode->DecayMeters(frames);
    GatherInputs(*ToNode);

    FromNode->EndBlock();
    ToNode->EndBlock();
    if (measuring) modulesItem_.Start();
    for (const auto& module : Modules) {
      if (measuring) module->perfItem_->Start();
      module->EndBlock();
      if (measuring) module->perfItem_->StopAndCount(frames);
    }
    if (measuring) {
      modulesItem_.StopAndCount(frames);
      processItem_.StopAndCount(frames);
    }
    latencyChanged = std::exchange(latencyChanged_, false);
  }
  if (latencyChanged) {
    const std::scoped_lock hold(listenerLock_);
    Notify(&TModularMapListener::MapLatencyChanged);
  }
}

/// Both functions take the time at which this thread's last module ended, and return that of their own: the clock is
/// read once for each module.
double TModularMap::ProcessLayer(const MapLayer& layer, double now) {
  TModularModule* const* const modules = order_.data() + layer.First;
  if (!WorthWorkers(layer)) {
    for (std::int32_t i = 0; i < layer.ModuleCount; ++i) now = ProcessModule(*modules[i], now);
    return now;
  }

  workList_ = modules;
  workRemaining_ = layer.ModuleCount;
  workerJob_->JobCount = std::min(workerBank_->ThreadCount(), layer.ThreadedCount);
  workerBank_->Start(workerJob_);
  try {
    GraphLock::Job job(lock_);
    for (std::int32_t i = 0; i < layer.ModuleCount; ++i) {
      if (!modules[i]->runsThreaded_) now = ProcessModule(*modules[i], now);
    }
    ProcessThreadedModules();
  } catch (...) {
    KeepFailure();
  }
  workerBank_->Wait(workerJob_);
  if (workerFailure_) {
    workerFailed_.clear();
    std::rethrow_exception(std::exchange(workerFailure_, nullptr));
  }
  return Now();
}

bool TModularMap::WorthWorkers(const MapLayer& layer) const {
  if (layer.ThreadedCount == 0 || !workerBank_ || !threadingEnabled_) return false;
  double seconds = 0;
  for (std::int32_t i = 0; i < layer.ModuleCount; ++i) {
    const TModularModule& module = *order_[layer.First + i];
    if (module.runsThreaded_ && module.blockSeconds_ >= WorthHandingOverSeconds) seconds += module.blockSeconds_;
  }
  return seconds >= WorthWorkersSeconds;
}

void TModularMap::WorkerProc(void* self, ThreadSlot*) {
  auto& map = *static_cast<TModularMap*>(self);
  GraphLock::Job job(map.lock_);
  ResetFPUState();
  ResetSSEState();
  try {
    map.ProcessThreadedModules();
  } catch (...) {
    map.KeepFailure();
  }
}

/// On every thread of a layer at once: each module is taken by the thread that counts down to it.
void TModularMap::ProcessThreadedModules() {
  double now = Now();
  for (std::int32_t i; (i = --workRemaining_) >= 0;) {
    if (workList_[i]->runsThreaded_) now = ProcessModule(*workList_[i], now);
  }
}

void TModularMap::KeepFailure() {
  if (!workerFailed_.test_and_set()) workerFailure_ = std::current_exception();
}

double TModularMap::ProcessModule(TModularModule& module, double start) {
  GatherInputs(module);
  module.Process(blockFrames_);
  module.MeasurePeaks(true);
  module.DecayMeters(blockFrames_);
  CompleteOutputs(module);
  for (TModularOutput* output : module.ActiveOutputs) output->Events.Swap();
  const double end = Now();
  if (timing_) {
    module.perfItem_->Add(end - start);
    module.blockSeconds_ += (end - start - module.blockSeconds_) / 2;
  }
  return end;
}

/// The output that an input hears alone and as it is: nothing has to be copied.
const TModularOutput* TModularMap::LoneSource(const TModularInput& input) {
  if (input.Sources.size() != 1) return nullptr;
  const TModularConnection& wire = *input.Sources[0];
  return wire.delay_ == 0 && wire.Gain == 1 && !wire.Muted ? wire.Output : nullptr;
}

void TModularMap::GatherInputs(const TModularModule& module) {
  for (TModularInput* input : module.ActiveInputs) {
    const bool audio = input->IOType == PortType::Audio;
    if (audio && !module.FixedBuffers) {
      const TModularOutput* const source = LoneSource(*input);
      input->samples_ = source ? source->samples_ : input->buffer_.get();
      if (source) continue;
    }
    InputMix mix(input->samples_, blockFrames_);
    for (TModularConnection* connection : input->Sources) {
      const TModularOutput& output = *connection->Output;
      const bool muted = connection->Muted;
      const bool wasMuted = std::exchange(connection->wasMuted_, muted);
      if (muted) {
        connection->silence_ = connection->delay_;
        // Notes that sound would never hear of their end.
        if (!audio && !wasMuted) input->IOChanged(connection);
      } else if (!audio) {
        for (TModularEvent event : output.Events.Events()) {
          event.Wire = connection;
          input->Events.AddEvent(event);
        }
      } else if (connection->delay_ > 0) {
        MixDelayed(*connection, mix);
      } else if (output.FramesWritten > 0) {
        mix.Add(output.Buffer(), connection->Gain);
      }
    }
    if (audio) mix.Finish();
  }
}

void TModularMap::MixDelayed(TModularConnection& connection, InputMix& mix) const {
  const TMultiBufferDelay& history = connection.Output->history_;
  const auto distance = static_cast<std::uint32_t>(connection.delay_) + blockFrames_;
  if (history.Length() < distance) {  // its memory is on the way
    connection.silence_ = connection.delay_;
    return;
  }
  const std::uint32_t silent = std::min(static_cast<std::uint32_t>(connection.silence_), blockFrames_);
  connection.silence_ -= static_cast<std::int32_t>(silent);
  for (std::uint32_t done = silent; done < blockFrames_;) {
    const std::span<const float> part = history.Read(distance - done, blockFrames_ - done);
    mix.AddPart(done, part, connection.Gain);
    done += static_cast<std::uint32_t>(part.size() / 2);
  }
}

void TModularMap::ComputeCPUFigures(double seconds) {
  double total = 0, modules = 0, percent = 0;
  if (measuring_) {
    const std::scoped_lock hold(lock_);
    percent = 100.0 * sampleRate_ / processItem_.Rate();
    for (const auto& module : Modules) {
      module->CPUSeconds = module->perfItem_->GetValue();
      module->CPUPercent = static_cast<float>(module->CPUSeconds * percent);
    }
    total = processItem_.GetValue();
    modules = modulesItem_.GetValue();
  }
  // Until the first period is over, all are 0.
  if (!(total > 0)) percent = 0;
  CPUTotal = static_cast<float>(seconds * percent);
  CPUOverhead = static_cast<float>(std::max(total - modules, 0.0) * percent);
  CPUModules = static_cast<float>(modules * percent);
  CPUOther = static_cast<float>(std::max(seconds - total, 0.0) * percent);
}

}  // namespace meshlo
