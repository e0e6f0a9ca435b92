/*
 * Runs one audio block through the module graph and turns the measured times into CPU figures.
 * Process() completes the host inputs, runs the layers in order, gathers the host outputs and ends
 * the block, all under lock_. ProcessLayer() either runs its modules in turn or shares them with
 * workers through workList_ and workRemaining_. Each module pulls its inputs from its connections,
 * so its sources must have been completed before it runs.
 */
#include <algorithm>

#include "core/graph/MixLoops.h"
#include "core/graph/ModularMap.h"
#include "platform/FloatingPoint.h"
#include "platform/ThreadBank.h"

namespace meshlo {
namespace {

/// Waking the workers and waiting for them takes about half of that, so it pays only for layers with more to do.
constexpr double WorthWorkersSeconds = 250e-6;

/// Silence after what was written, so that nobody reads the previous block.
void CompleteOutputs(const std::vector<TModularOutput*>& outputs, std::uint32_t frames) {
  for (TModularOutput* output : outputs) {
    // FramesWritten counts stereo frames: with 200 of 512 written, floats 400 to 1023 become 0.
    if (output->IOType != PortType::Audio || output->FramesWritten >= frames) continue;
    std::fill(output->Buffer() + 2 * output->FramesWritten, output->Buffer() + 2 * frames, 0.0f);
  }
}

}  // namespace

void TModularMap::Process(std::uint32_t frames) {
  // Carried out of the locked scope, so that listeners are called without lock_ held.
  bool latencyChanged;
  {
    std::lock_guard hold(lock_);
    UpdateLatencies();
    blockFrames_ = frames;
    const bool measuring = measuring_;
    if (measuring) processItem_.Start();

    FromNode->BeginBlock(frames);
    ToNode->BeginBlock(frames);
    CompleteOutputs(FromNode->ActiveOutputs, frames);
    if (measuring) modulesItem_.Start();
    for (const auto& module : Modules) {
      // A module's time is gathered over three spans, here, in ProcessModule() and around
      // EndBlock(); only the last one counts the frames.
      if (measuring) module->perfItem_->Start();
      module->BeginBlock(frames);
      if (measuring) module->perfItem_->Stop();
    }
    // ProcessLayer() returns only when its workers are done, so a later layer can read all outputs
    // of this one.
    for (const MapLayer& layer : layers_) ProcessLayer(layer);
    if (measuring) modulesItem_.Stop();

    FromNode->MeasurePeaks(true);
    FromNode->DecayMeters(frames);
    GatherInputs(ToNode->ActiveInputs);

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
    std::lock_guard hold(listenerLock_);
    Notify(&TModularMapListener::MapLatencyChanged);
  }
  position_ = position_ + frames;
}

void TModularMap::ProcessLayer(const MapLayer& layer) {
  TModularModule* const* const modules = order_.data() + layer.First;
  if (!WorthWorkers(layer)) {
    for (std::int32_t i = 0; i < layer.ModuleCount; ++i) ProcessModule(*modules[i]);
    return;
  }

  workList_ = modules;
  // The list and the counter must be set before Start(), as the workers read them at once.
  workRemaining_ = layer.ModuleCount;
  // The calling thread takes modules too, and more jobs than threaded modules would find nothing
  // to do.
  workerJob_->JobCount = std::min(workerBank_->ThreadCount(), layer.ThreadedCount);
  workerBank_->Start(workerJob_);
  try {
    GraphLock::Job job(lock_);
    // Modules that must not run on a worker come first, on this thread; then it helps with the
    // rest.
    for (std::int32_t i = 0; i < layer.ModuleCount; ++i) {
      if (!modules[i]->runsThreaded_) ProcessModule(*modules[i]);
    }
    ProcessThreadedModules();
  } catch (...) {
    // Kept rather than passed on, because Wait() must be reached while workers still use the list.
    KeepFailure();
  }
  workerBank_->Wait(workerJob_);
  // After Wait() no worker writes the failure any more. Flag and pointer are emptied so that a
  // later layer can keep its own.
  if (workerFailure_) {
    workerFailed_.clear();
    std::rethrow_exception(std::exchange(workerFailure_, nullptr));
  }
}

bool TModularMap::WorthWorkers(const MapLayer& layer) const {
  if (layer.ThreadedCount == 0 || !workerBank_ || !threadingEnabled_) return false;
  double seconds = 0;
  for (std::int32_t i = 0; i < layer.ModuleCount; ++i) {
    const TModularModule& module = *order_[layer.First + i];
    // Only time that can be shared counts: three threaded modules of 100 µs make 300 µs and wake
    // the workers, two make 200 µs and do not.
    if (module.runsThreaded_) seconds += module.blockSeconds_;
  }
  return seconds >= WorthWorkersSeconds;
}

void TModularMap::WorkerProc(void* self, ThreadSlot*) {
  auto& map = *static_cast<TModularMap*>(self);
  GraphLock::Job job(map.lock_);
  // Floating-point control state belongs to a thread, so each worker sets its own.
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
  // The counter runs over all modules of the layer: 3 gives the indices 2, 1 and 0, and each
  // thread stops at its first negative one. ProcessLayer() handles the modules skipped here.
  for (std::int32_t i; (i = --workRemaining_) >= 0;) {
    if (workList_[i]->runsThreaded_) ProcessModule(*workList_[i]);
  }
}

void TModularMap::KeepFailure() {
  // The first thread to set the flag stores its exception; later ones are dropped.
  if (!workerFailed_.test_and_set()) workerFailure_ = std::current_exception();
}

void TModularMap::ProcessModule(TModularModule& module) {
  // Runs even when nobody measures, since WorthWorkers() needs blockSeconds_.
  module.perfItem_->Start();
  GatherInputs(module.ActiveInputs);
  module.Process(blockFrames_);
  CompleteOutputs(module.ActiveOutputs, blockFrames_);
  module.MeasurePeaks(true);
  module.DecayMeters(blockFrames_);
  // Makes the events just added readable for the modules that gather them later.
  for (TModularOutput* output : module.ActiveOutputs) output->Events.Swap();
  // Moves an eighth of the way to the new time: 100 µs followed by 180 µs gives 110 µs.
  module.blockSeconds_ += (module.perfItem_->Stop() - module.blockSeconds_) / 8;
}

void TModularMap::GatherInputs(const std::vector<TModularInput*>& inputs) {
  const int samples = static_cast<int>(2 * blockFrames_);
  for (TModularInput* input : inputs) {
    // The first audio source overwrites the buffer and the others add to it, so it needs no
    // clearing beforehand.
    bool written = false;
    for (TModularConnection* connection : input->Connections) {
      if (connection->Muted) {
        // Otherwise old sound would come out of the line after unmuting.
        connection->delay_.Clear();
        continue;
      }
      const TModularOutput& output = *connection->Output;
      for (const TModularEvent& event : output.Events.Events()) input->Events.AddEvent(event);
      if (output.IOType != PortType::Audio) continue;
      // Runs even if the output wrote nothing: the line may still hold sound, and
      // CompleteOutputs() has filled the source with silence.
      if (connection->wantedDelay_ > 0) {
        connection->delay_.SetLength(connection->wantedDelay_);
        connection->delay_.Process(output.Buffer(), connection->Gain, written, input->Buffer(), blockFrames_);
      } else if (output.FramesWritten == 0) {
        continue;
      } else if (written) {
        AddMonoGain(output.Buffer(), input->Buffer(), samples, connection->Gain);
      } else {
        CopyMonoGain(output.Buffer(), input->Buffer(), samples, connection->Gain);
      }
      written = true;
    }
    if (!written && input->IOType == PortType::Audio) std::fill_n(input->Buffer(), samples, 0.0f);
  }
}

void TModularMap::ComputeCPUFigures(double seconds) {
  CPUTotal = 0;
  CPUOverhead = 0;
  CPUModules = 0;
  CPUOther = 0;
  if (!measuring_) return;
  std::lock_guard hold(lock_);
  // At 48000 Hz and a rate of 24000 the factor is 200, so a value of 0.1 becomes 20 percent.
  const double percent = 100.0 * sampleRate_ / processItem_.Rate();
  for (const auto& module : Modules) {
    module->CPUSeconds = module->perfItem_->GetValue();
    module->CPUPercent = static_cast<float>(module->CPUSeconds * percent);
  }
  const double total = processItem_.GetValue();
  if (!(total > 0)) return;
  const double modules = modulesItem_.GetValue();
  CPUTotal = static_cast<float>(seconds * percent);
  // The clamp keeps slightly uneven measurements from showing a negative share.
  CPUOverhead = static_cast<float>(std::max(total - modules, 0.0) * percent);
  CPUModules = static_cast<float>(modules * percent);
  CPUOther = static_cast<float>(std::max(seconds - total, 0.0) * percent);
}

}  // namespace meshlo
