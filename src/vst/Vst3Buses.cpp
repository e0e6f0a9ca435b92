/*
 * Reads the audio and event buses of a plug-in into the host's tables and switches its processing
 * on and off. UpdateProcessor, SetBusActive and SetupProcessing share one pattern: remember
 * processing_, stop with SetProcessingActive(false), make the change, then restore the remembered
 * state. Switching on runs ApplyBusArrangements again, so the Active flags of the bus tables are
 * sent to the plug-in at each start. Calls to the component and the processor go through
 * GuardedCall.
 */
#include <algorithm>

#include "hosting/PluginKinds.h"
#include "settings/Translation.h"
#include "vst/Vst3Plugin.h"

// Buses and activation of VST 3 plug-ins.

namespace meshlo {

using namespace vst3;

namespace {

BusDirections Direction(bool input) { return input ? kInput : kOutput; }

}  // namespace

// Both audio tables have to be filled before ApplyBusArrangements, which sends inputs and outputs
// in a single call.
void TVST3Plugin::UpdateProcessor() {
  const ProcessingPause pause(*this);
  const bool wasActive = processing_;
  SetProcessingActive(false);
  IsGenerator = Record.Kind == PluginKind::Vst3Generator;
  UpdateParameterList();
  // These counts must be taken before UpdateAudioBuses clears the tables, because the Reset calls
  // below need the old ones.
  const int oldInputs = Inputs.Count(), oldOutputs = Outputs.Count();
  Log(FormatText(u"bus counts: input = %d output = %d",
                 {IntToText(CountBuses(kAudio, true)), IntToText(CountBuses(kAudio, false))}));
  UpdateAudioBuses(true);
  UpdateAudioBuses(false);
  ApplyBusArrangements();
  Inputs.Reset(oldInputs);
  Outputs.Reset(oldOutputs);
  UpdateEventBuses(true);
  UpdateEventBuses(false);
  UpdateMidiMapping();
  if (!wasActive) UpdateLatency(true);  // otherwise, the activation below does it
  TakesNotes = true;
  SetProcessingActive(wasActive);
}

std::int32_t TVST3Plugin::CountBuses(std::int32_t type, bool input) {
  // The limit bounds the loops over buses however large the reported number is. A count of zero or
  // less makes them do nothing.
  return std::min(GuardedCall([&] { return component_->getBusCount(type, Direction(input)); }), PluginLimit::Buses);
}

void TVST3Plugin::UpdateAudioBuses(bool input) {
  TBusTable& table = Buses(input);
  const BusDirections direction = Direction(input);
  table.Buses.clear();
  const std::int32_t count = CountBuses(kAudio, input);
  for (std::int32_t i = 0; i < count; ++i) {
    BusInfo info{};
    if (GuardedCall([&] { return component_->getBusInfo(kAudio, direction, i, info); }) != kResultOk) continue;
    Log(FormatText(u"bus info for %s #%d: channels = %d, flags = %s, type = %d",
                   {input ? u"input" : u"output", IntToText(i), IntToText(info.channelCount),
                    LowerCase(IntToHex(info.flags, 8)), IntToText(info.busType)}));
    const bool active = info.flags & kDefaultActive;
    table.Buses.push_back({std::string(CutUtf8(ToUtf8(TextOf(info.name)), TBusDescription::MaxNameBytes)),
                           std::clamp(info.channelCount, 0, PluginLimit::Channels), active});
    // Only buses that are on by default are activated here; ApplyBusArrangements later sets them
    // all by their Active flags.
    if (active) GuardedCall([&] { component_->activateBus(kAudio, direction, i, true); });
  }
  // Resizing keeps the flags of the bus numbers that remain. ApplyBusArrangements uses one index
  // for Buses and Active, so both need the same size.
  table.Active.resize(table.Buses.size());
  (input ? inputBuffers_ : outputBuffers_).resize(table.Buses.size());
}

void TVST3Plugin::UpdateEventBuses(bool input) {
  const BusDirections direction = Direction(input);
  const std::int32_t count = CountBuses(kEvent, input);
  int usable = 0;
  for (std::int32_t i = 0; i < count; ++i) {
    BusInfo info{};
    if (GuardedCall([&] { return component_->getBusInfo(kEvent, direction, i, info); }) != kResultOk) continue;
    // A bus whose info can't be read is left out, so three reported inputs with one failure give
    // eventInputs_ = 2.
    ++usable;
    GuardedCall([&] { component_->activateBus(kEvent, direction, i, true); });  // some plug-ins ignore events otherwise
  }
  if (input) {
    eventInputs_ = usable;
  } else {
    SendsNotes = usable > 0;
  }
}

void TVST3Plugin::ApplyBusArrangements() {
  if (!processor_) return;
  const auto arrangements = [](const TBusTable& table) {
    std::vector<SpeakerArrangement> list;
    // Only mono and stereo are ever requested: a bus with 1 channel asks for mono, while one with
    // 6 or 0 channels asks for stereo.
    for (const TBusDescription& bus : table.Buses) list.push_back(bus.Channels == 1 ? kMono : kStereo);
    return list;
  };
  auto inputs = arrangements(Inputs), outputs = arrangements(Outputs);
  const tresult result = GuardedCall(
      [&] { return processor_->setBusArrangements(inputs.data(), Inputs.Count(), outputs.data(), Outputs.Count()); });
  Log(u"SetBusArrangements result = " + IntToText(result));
  for (const bool input : {true, false}) {
    TBusTable& table = Buses(input);
    for (int i = 0; i < table.Count(); ++i) {
      // The plug-in may keep another arrangement than the requested one.
      BusInfo info{};
      if (GuardedCall([&] { return component_->getBusInfo(kAudio, Direction(input), i, info); }) == kResultOk) {
        table.Buses[static_cast<std::size_t>(i)].Channels = std::clamp(info.channelCount, 0, PluginLimit::Channels);
      }
      // Inactive buses are sent too, so that one which is on by default gets switched off when its
      // flag is false.
      const bool active = table.Active[static_cast<std::size_t>(i)];
      GuardedCall([&] { component_->activateBus(kAudio, Direction(input), i, active); });
    }
  }
}

void TVST3Plugin::SetBusActive(bool input, int index, bool active) {
  const TBusTable& table = Buses(input);
  if (index < 0 || index >= table.Count()) return;
  // Leaving here spares the plug-in a stop and restart for a request that changes nothing.
  if (table.Active[static_cast<std::size_t>(index)] == active) return;
  const ProcessingPause pause(*this);
  const bool wasActive = processing_;
  SetProcessingActive(false);
  TBaseAudioPlugin::SetBusActive(input, index, active);
  // A stopped plug-in learns of the change only from this call, as SetProcessingActive(false) at
  // the end sends no flags.
  if (component_) GuardedCall([&] { component_->activateBus(kAudio, Direction(input), index, active); });
  SetProcessingActive(wasActive);
}

// VST 3 allows setupProcessing only while the component is inactive, hence the stop. If it fails,
// the user sees a hint and the previous processing state is still restored.
void TVST3Plugin::SetupProcessing() {
  if (!processor_) return;
  const bool wasActive = processing_;
  SetProcessingActive(false);
  ProcessSetup setup{IsOffline() ? kOffline : kRealtime, kSample32, BlockSize, static_cast<double>(SampleRate)};
  if (GuardedCall([&] { return processor_->setupProcessing(setup); }) != kResultOk) {
    Host().ShowHint(TranslateText(u"setup processing failed!"), 0);
  }
  SetProcessingActive(wasActive);
}

// Starting calls setActive before setProcessing and stopping reverses that, as VST 3 demands.
// processing_ turns true after the last step of a start and false before the first step of a stop,
// so it is never true halfway. Asking for the present state does nothing, which lets callers stop
// and restore without checking first.
void TVST3Plugin::SetProcessingActive(bool active) {
  if (!component_ || !processor_ || active == processing_) return;
  if (active) {
    ApplyBusArrangements();
    GuardedCall([&] { component_->setActive(true); });
    // Some plug-ins know their latency only now. They also report a change on every activation, which can be ignored.
    restartRequests_ &= ~kLatencyChanged;
    UpdateLatency(true);
    GuardedCall([&] { processor_->setProcessing(true); });
    processing_ = true;
  } else {
    processing_ = false;
    GuardedCall([&] { processor_->setProcessing(false); });
    GuardedCall([&] { component_->setActive(false); });
  }
}

void TVST3Plugin::SetActive(bool active) {
  TBaseAudioPlugin::SetActive(active);
  SetProcessingActive(active);
}

void TVST3Plugin::Reset() {
  // Without this check, a reset would start a plug-in that is meant to be stopped.
  if (!processing_) return;
  SetProcessingActive(false);
  SetProcessingActive(true);
}

void TVST3Plugin::SetSampleRate(std::int32_t rate) {
  // The base class has to take the new rate first, because SetupProcessing builds its ProcessSetup
  // from the members.
  TBaseAudioPlugin::SetSampleRate(rate);
  SetupProcessing();
}

void TVST3Plugin::SetBlockSize(std::int32_t frames) {
  TBaseAudioPlugin::SetBlockSize(frames);
  SetupProcessing();
}

void TVST3Plugin::SetProcessMode(std::int32_t mode) {
  TBaseAudioPlugin::SetProcessMode(mode);
  SetupProcessing();
}

void TVST3Plugin::SetIOLatency(std::int32_t input, std::int32_t output) {
  TBaseAudioPlugin::SetIOLatency(input, output);
  const auto latency = processor_.Query<IAudioPresentationLatency>();
  if (!latency) return;
  for (const bool isInput : {true, false}) {
    // Negative latencies count as 0, since the cast would turn -1 into 4294967295. With input =
    // 256 and output = -1, input buses are told 256 samples and output buses 0.
    const auto samples = static_cast<std::uint32_t>(std::max(0, isInput ? input : output));
    for (int i = 0; i < Buses(isInput).Count(); ++i) {
      GuardedCall([&] { latency->setAudioPresentationLatencySamples(Direction(isInput), i, samples); });
    }
  }
}

}  // namespace meshlo
