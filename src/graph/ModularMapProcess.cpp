#include <algorithm>

#include "bindings/abi/ThreadBank.h"
#include "dsp/Kernels.h"
#include "graph/InputMix.h"
#include "graph/ModularMap.h"
#include "platform/Clock.h"
#include "platform/FloatingPoint.h"
#include "platform/Vectorized.h"

namespace meshlo {
namespace {

/// Workers are used only for layers that take at least this long. Waking them and waiting for them takes about half of
/// this time.
constexpr double WorthWorkersSeconds = 250e-6;
/// Moving a module to another core costs a few microseconds, which are measured as time of the module. Modules below
/// this limit are therefore not counted in favor of workers. Otherwise, a layer of many small modules would never
/// return to the audio thread.
constexpr double WorthHandingOverSeconds = 5e-6;
/// While measuring is off, only one in this many blocks times its modules. If the whole graph is too quick for workers,
/// no block does.
constexpr std::uint32_t BlocksBetweenTimes = 8;

}  // namespace

void TModularMap::Process(std::uint32_t frames) {
  bool latencyChanged;
  {
    const std::scoped_lock hold(lock_);
    // Edits have already allocated the histories that they need. A module that changed its latency inside a block has
    // not. Another thread would be too late: an offline render would produce a lot of audio without the delay.
    if (UpdateLatencies()) GrowHistories();
    if (std::exchange(orderChanged_, false) && callback_) callback_->OrderChanged();
    blockFrames_ = frames;
    blockDecay_ = static_cast<float>(frames) * meterDecay_;
    running_ = true;
    if (measuring_) processItem_.Start();
    for (TModularOutput* output : FromNode->ActiveOutputs) CompleteOutput(*output, FromNode->OutputGain);
    DecayMeters({.Module = FromNode.get()});
    ProcessLayers();
    for (TModularInput* input : ToNode->ActiveInputs) GatherInput(*input);
    fadingConnections_.clear();
    EndBlock();
    if (measuring_) processItem_.StopAndCount(frames);
    latencyChanged = std::exchange(latencyChanged_, false);
  }
  if (latencyChanged) {
    const std::scoped_lock hold(listenerLock_);
    Notify(&TModularMapListener::MapLatencyChanged);
  }
}

void TModularMap::ProcessLayers() {
  timing_ = measuring_ || (busy_ && timingCounter_++ % BlocksBetweenTimes == 0);
  const double start = GetPerformanceSeconds();
  busy_ = false;
  for (std::size_t done = 0; done < layers_.size();) {
    if (layers_[done].WorthWorkers) {
      busy_ = true;
      ProcessOnWorkers(layers_[done++]);
      continue;
    }
    // Process consecutive layers that stay on this thread as one list.
    const std::int32_t first = layers_[done].First;
    while (done < layers_.size() && !layers_[done].WorthWorkers) ++done;
    const std::size_t end = done < layers_.size() ? layers_[done].First : order_.size();
    ProcessHere(std::span(order_).subspan(first, end - first));
  }
  if (timing_) {
    for (MapLayer& layer : layers_) layer.WorthWorkers = WorthWorkers(layer);
  }
  const double seconds = GetPerformanceSeconds() - start;
  busy_ = busy_ || seconds >= WorthWorkersSeconds;
  if (measuring_) modulesItem_.Add(seconds);
}

void TModularMap::ProcessHere(std::span<const Step> steps) {
  for (std::size_t i = 0; i < steps.size(); ++i) {
    // Prefetch the data of the next modules while this module is processed.
    if (i + 2 < steps.size()) __builtin_prefetch(steps[i + 2].Module);
    if (i + 1 < steps.size()) {
      const Step& next = steps[i + 1];
      __builtin_prefetch(next.Module->ActiveInputs.data());
      __builtin_prefetch(next.Module->ActiveOutputs.data());
      next.ForEachInput([](const TModularInput& input) { __builtin_prefetch(&input.Sources); });
      next.ForEachOutput([](const TModularOutput& output) { __builtin_prefetch(&output.FramesWritten); });
    }
    ProcessModule(steps[i]);
    // Update the meters one module late. The processor is still computing the latest peaks, and waiting for them would
    // delay the next module.
    if (i > 0) DecayMeters(steps[i - 1]);
  }
  if (!steps.empty()) DecayMeters(steps.back());
}

/// Clears the events of the block and calls the EndBlock functions of the modules.
void TModularMap::EndBlock() {
  for (TModularOutput* output : FromNode->ActiveOutputs) {
    output->Events.Clear();
    output->FramesWritten = 0;
  }
  if (measuring_) modulesItem_.Start();
  for (const Step& step : order_) {
    if (measuring_) step.Module->perfItem_->Start();
    if (step.NeedsEndBlock) {
      for (TModularOutput* output : step.Module->ActiveOutputs) output->Events.Clear();
      step.Module->EndBlock();
    }
    if (measuring_) step.Module->perfItem_->StopAndCount(blockFrames_);
  }
  if (measuring_) modulesItem_.StopAndCount(blockFrames_);
}

void TModularMap::ProcessOnWorkers(const MapLayer& layer) {
  const std::span<const Step> steps = StepsOf(layer);
  workList_ = steps.data();
  workRemaining_ = layer.ModuleCount;
  workerJob_->JobCount = std::min(workerBank_->ThreadCount(), layer.ThreadedCount);
  workerBank_->Start(workerJob_);
  try {
    GraphLock::Job job(lock_);
    for (const Step& step : steps) {
      if (!step.Threaded) ProcessModule(step);
    }
    ProcessThreadedModules();
  } catch (...) {
    StoreFailure();
  }
  workerBank_->Wait(workerJob_);
  for (const Step& step : steps) DecayMeters(step);
  if (workerFailure_) {
    workerFailed_.clear();
    std::rethrow_exception(std::exchange(workerFailure_, nullptr));
  }
}

bool TModularMap::WorthWorkers(const MapLayer& layer) const {
  if (layer.ThreadedCount == 0 || !workerBank_ || !threadingEnabled_) return false;
  double seconds = 0;
  for (const Step& step : StepsOf(layer)) {
    const double own = step.Module->blockSeconds_;
    if (step.Threaded && own >= WorthHandingOverSeconds) seconds += own;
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
    map.StoreFailure();
  }
}

/// Runs on all threads of a layer at the same time. The shared counter gives each module to one thread.
void TModularMap::ProcessThreadedModules() {
  for (std::int32_t i; (i = --workRemaining_) >= 0;) {
    if (workList_[i].Threaded) ProcessModule(workList_[i]);
  }
}

void TModularMap::StoreFailure() {
  if (!workerFailed_.test_and_set()) workerFailure_ = std::current_exception();
}

MESHLO_INLINE void TModularMap::ProcessModule(Step step) {
  TModularModule& module = *step.Module;
  const double start = timing_ ? GetPerformanceSeconds() : 0;
  step.ForEachInput([this](TModularInput& input) { GatherInput(input); });
  step.ForEachOutput([](TModularOutput& output) { output.FramesWritten = 0; });
  module.Process(blockFrames_);
  step.ForEachOutput([&](TModularOutput& output) { CompleteOutput(output, module.OutputGain); });
  if (!timing_) return;
  const double seconds = GetPerformanceSeconds() - start;
  module.perfItem_->Add(seconds);
  module.blockSeconds_ += (seconds - module.blockSeconds_) / 2;
}

MESHLO_INLINE void TModularMap::GatherInput(TModularInput& input) {
  const TModularConnection* const connection = input.directConnection_;
  if (connection && connection->IsPlain() && !input.hasFadingConnections_) {
    // Use the output's buffer without a copy. The pointer seldom changes, and it is written only if it does: reading a
    // value that was just written takes longer.
    if (input.samples_ != connection->Output->samples_) input.samples_ = connection->Output->samples_;
  } else if (input.IOType == PortType::Audio) {
    MixSources(input);
  } else {
    GatherEvents(input);
  }
}

void TModularMap::GatherEvents(TModularInput& input) {
  input.Events.Clear();
  for (TModularConnection* connection : input.Sources) {
    const bool muted = connection->Muted;
    const bool wasMuted = std::exchange(connection->wasMuted_, muted);
    if (!muted) {
      for (TModularEvent event : connection->Output->Events.Events()) {
        event.Connection = connection;
        input.Events.AddEvent(event);
      }
    } else if (!wasMuted) {
      input.ConnectionSilenced(connection);  // otherwise, playing notes would never end
    }
  }
}

void TModularMap::MixSources(TModularInput& input) const {
  input.samples_ = input.buffer_.get();
  InputMix mix(input.samples_, blockFrames_);
  for (TModularConnection* connection : input.Sources) {
    const std::uint32_t silent = connection->HasSteadyDelay() ? 0 : ChangeDelay(*connection, mix);
    if (silent == blockFrames_) continue;
    const GainRamp gain = connection->NextGain(blockFrames_);
    if (gain.Start != 0 || gain.Step != 0) MixOutput(*connection->Output, connection->delay_, silent, gain, mix);
  }
  if (std::exchange(input.hasFadingConnections_, false)) MixFadingConnections(input, mix);
  mix.Finish();
}

void TModularMap::MixFadingConnections(const TModularInput& input, InputMix& mix) const {
  for (const FadingConnection& fading : fadingConnections_) {
    if (fading.InputID != input.ID) continue;
    const GainRamp out{fading.Gain, -fading.Gain / static_cast<float>(blockFrames_)};
    if (fading.Source) {
      MixOutput(*fading.Source, fading.Delay, 0, out, mix);
    } else {
      mix.AddFrame(fading.LastFrame, out);
    }
  }
}

/// Fades the connection out at its old delay if the delay has changed. Returns how many frames at the start of this
/// block are silent at the new delay. If the connection has to fade in and samples are still missing, the whole block
/// is silent, because a fade takes exactly one block.
std::uint32_t TModularMap::ChangeDelay(TModularConnection& connection, InputMix& mix) const {
  const std::int32_t oldDelay = std::exchange(connection.lastDelay_, connection.delay_);
  if (oldDelay != connection.delay_ && connection.WasAudible()) {
    const float gain = std::exchange(connection.lastGain_, 0.0f);
    MixOutput(*connection.Output, oldDelay, 0, {gain, -gain / static_cast<float>(blockFrames_)}, mix);
  }
  // The history may still be too short, while GrowHistories allocates a longer one.
  if (connection.delay_ > 0 && connection.Output->history_.Length() < connection.delay_ + blockFrames_) {
    connection.missingHistory_ = connection.delay_;
    connection.lastGain_ = 0;
    return blockFrames_;
  }
  const std::uint32_t silent = std::min(static_cast<std::uint32_t>(connection.missingHistory_), blockFrames_);
  connection.missingHistory_ -= static_cast<std::int32_t>(silent);
  return silent > 0 && connection.lastGain_ == 0 ? blockFrames_ : silent;
}

MESHLO_INLINE void TModularMap::MixOutput(const TModularOutput& output, std::int32_t delay, std::uint32_t silent,
                                          GainRamp gain, InputMix& mix) const {
  if (delay == 0) {
    if (output.FramesWritten > 0) mix.Add(output.samples_, gain);
    return;
  }
  for (std::uint32_t done = silent; done < blockFrames_;) {
    const std::uint32_t distance = static_cast<std::uint32_t>(delay) + blockFrames_ - done;
    const std::span<const float> part = output.history_.Read(distance, blockFrames_ - done);
    mix.AddPart(done, part, gain);
    done += static_cast<std::uint32_t>(part.size() / 2);
  }
}

/// Prepares the samples or events that the module wrote for the modules that read them.
MESHLO_INLINE void TModularMap::CompleteOutput(TModularOutput& output, float gain) const {
  if (output.IOType != PortType::Audio) return output.Events.Swap();
  const std::uint32_t written = output.FramesWritten;
  float* const samples = output.samples_;
  if (gain != 1) CopyMonoGain(samples, samples, static_cast<int>(2 * written), gain);
  // A single value that is not finite would permanently silence all reverbs and filters behind it.
  const auto [left, right] = PeakFiniteStereo(samples, static_cast<int>(written));
  output.Peaks[0] = left;
  output.Peaks[1] = right;
  // Fill the rest with silence, so that no module reads samples of the previous block.
  if (written < blockFrames_) std::fill(samples + 2 * written, samples + 2 * blockFrames_, 0.0f);
  std::copy_n(samples + 2 * blockFrames_ - 2, 2, output.lastFrame_.begin());
  const bool delayed = output.longestDelay_ > 0 && output.history_.Length() >= blockFrames_;
  if (delayed) output.history_.Write(samples, blockFrames_);
}

MESHLO_INLINE void TModularMap::DecayMeters(const Step& step) const {
  float left = 0, right = 0;
  step.ForEachOutput([&](TModularOutput& output) {
    left = std::max(left, output.Peaks[0]);
    right = std::max(right, output.Peaks[1]);
    const float below = 1 - std::min(std::max(output.Peaks[0], output.Peaks[1]), 1.0f);
    output.Activity = std::max(1 - below * below * below, output.Activity - blockDecay_);
  });
  step.Module->PeakLeft = left;
  step.Module->PeakRight = right;
}

void TModularMap::ComputeCPUFigures(double seconds) {
  double total = 0, modules = 0, percent = 0;
  if (measuring_) {
    const std::scoped_lock hold(lock_);
    percent = 100.0 * sampleRate_ / processItem_.Rate();
    for (const auto& module : modules_) {
      module->CPUSeconds = module->perfItem_->GetValue();
      module->CPUPercent = static_cast<float>(module->CPUSeconds * percent);
    }
    total = processItem_.GetValue();
    modules = modulesItem_.GetValue();
  }
  // All figures are 0 until the first period is complete.
  if (!(total > 0)) percent = 0;
  CPUTotal = static_cast<float>(seconds * percent);
  CPUOverhead = static_cast<float>(std::max(total - modules, 0.0) * percent);
  CPUModules = static_cast<float>(modules * percent);
  CPUOther = static_cast<float>(std::max(seconds - total, 0.0) * percent);
}

}  // namespace meshlo
