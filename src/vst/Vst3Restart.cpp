#include <algorithm>

#include "vst/Vst3Plugin.h"

// The latency of VST 3 plug-ins, and other changes for which they request a restart.

namespace meshlo {

using namespace vst3;

void TVST3Plugin::UpdateLatency(bool notify) {
  const std::uint32_t samples = processor_ ? GuardedCall([&] { return processor_->getLatencySamples(); }) : 0;
  const auto latency = static_cast<std::int32_t>(std::min<std::uint32_t>(samples, INT32_MAX));
  if (latency == Latency) return;
  Latency = latency;
  if (notify) Host().LatencyChanged();
}

/// Handles a change of the latency that the plug-in has reported. Some plug-ins return the new latency only after a
/// restart, which interrupts their sound. Others report a change whenever anything changes, so the number of restarts
/// without effect is limited.
void TVST3Plugin::HandleLatencyChange() {
  constexpr int maxUselessRestarts = 4;
  const std::int32_t before = Latency;
  UpdateLatency(true);
  if (Latency != before || uselessRestarts_ == maxUselessRestarts) return;
  const ProcessingPause pause(*this);
  if (!processing_) return;
  Reset();
  uselessRestarts_ = Latency == before ? uselessRestarts_ + 1 : 0;
}

void TVST3Plugin::Restart(std::int32_t flags) {
  constexpr std::int32_t paramsChanged = kParamValuesChanged | kParamTitlesChanged;
  if (flags & kReloadComponent) flags |= kIoChanged | kLatencyChanged | paramsChanged;
  if (flags & kIoChanged) {
    const ProcessingPause pause(*this);  // no block may run until the owner has adapted its buffers
    UpdateProcessor();
    Host().IOChanged();
  } else if (flags & paramsChanged) {
    UpdateParameterList();
  }
  if (flags & kMidiCCAssignmentChanged) UpdateMidiMapping();
  const bool programsChanged = flags & (ProgramsChanged | kIoChanged);
  if (programsChanged) UpdatePrograms();
  if (flags & kLatencyChanged && !(flags & kIoChanged)) HandleLatencyChange();  // kIoChanged has already updated it
  if (flags & paramsChanged) Host().PluginChanged(PluginChangeFlag::ParamCount);
  if (programsChanged) Host().PluginChanged(PluginChangeFlag::Display);
}

}  // namespace meshlo
