/*
 * Carries the calls of a hosted plug-in over to its module and, through the module's Callback, to
 * the host. Notes, MIDI messages and controller values become events that the module sends from
 * its ports, while hints, messages and editor changes go to Callback. Changes to ports, parameters
 * or latency may arrive at awkward moments, so they are queued or, for latency, applied at once
 * only if the graph lock is free. Several methods first check whether the module is still loading,
 * since reports from that phase are ignored or treated differently. The two parameter menu methods
 * share one numbering of items and must be changed together.
 */
#include "modules/AudioPluginCallback.h"

#include <cmath>

#include "bindings/Clipboard.h"
#include "modules/ModularPlugin.h"
#include "platform/Clock.h"
#include "runtime/MainQueue.h"
#include "settings/Translation.h"

namespace meshlo {
namespace {

// Items of the menu of a plug-in parameter. If the parameter has a port, the host's own items follow the first two.
enum MenuItem { Activate = 0, Separator = 1, CopyValue = 2, PasteValue = 3 };
// This equals CopyValue on purpose of the numbering: item 2 is the host's first item if the
// parameter has a port, and the copy command if it has none.
constexpr int FirstHostItem = 2;

// Takes a value from 0 to 1 and shows it as a whole percentage: 0.426 becomes 43.
String Percent(StringView text, double value) { return TranslateWithNumber(text, std::llrint(value * 100)); }

}  // namespace

void TAudioPluginCallback::ParamChanged(int index, float value) {
  // Values that the plug-in reports while it loads are not tweaks, so they must not replace the
  // last tweaked parameter.
  if (!module_.plugin_ || module_.loading_) return;
  module_.LastTweakedParam = index;
  module_.LastTweakTime = timeGetTime();
  module_.Callback.ParamValueChanged(module_, index, value);
}

void TAudioPluginCallback::EditorResized() {
  module_.FormCallback().UpdateEditorLimits();
  module_.Callback.EditorResized(module_);
}

void TAudioPluginCallback::ShowHint(StringView text, int direct) { module_.Callback.ShowHintMsg(text, direct != 0); }

void TAudioPluginCallback::OutputMidiMessage(std::uint32_t message) {
  // The lowest byte is the status. 0x00643C90 gives status 0x90, data bytes 0x3C and 0x64, and
  // port 0.
  const auto byte = [message](int index) { return static_cast<std::uint8_t>(message >> 8 * index); };
  const MidiEvent midi{.MidiPort = byte(3), .Status = byte(0), .Data1 = byte(1), .Data2 = byte(2)};
  module_.SendEvent({PortType::Event, 0, {.Kind = ModularEventKind::MidiMessage, .Midi = midi}});
}

bool TAudioPluginCallback::OutputNoteOn(const TOutputNoteOn& note) {
  const TModularOutput* port = module_.VoiceOutput(note.Output);
  if (!port) return false;
  // The event is sent even without a connection, but then carries no source, and the result tells
  // the plug-in that nothing receives the note.
  const bool connected = !port->Connections.empty();
  module_.SendEvent({PortType::Event,
                     port->PortIndex,
                     {.Kind = ModularEventKind::NoteOn,
                      .Voice = {.VoiceTag = static_cast<std::int32_t>(note.Tag),
                                .Key = note.Key,
                                .Pitch = note.Pitch,
                                .Velocity = note.Velocity,
                                .Channel = note.Channel,
                                .Length = static_cast<std::uint32_t>(note.Length),
                                .Flags = note.IsLive,
                                .Source = connected ? reinterpret_cast<std::uint64_t>(note.Source) : 0}}});
  return connected;
}

void TAudioPluginCallback::OutputNoteOff(int output, std::int64_t tag, std::uint8_t velocity, std::uint8_t channel,
                                         bool isLive, float key) {
  const TModularOutput* port = module_.VoiceOutput(output);
  if (!port) return;
  module_.SendEvent({PortType::Event,
                     port->PortIndex,
                     {.Kind = ModularEventKind::NoteOff,
                      .Voice = {.VoiceTag = static_cast<std::int32_t>(tag),
                                .Key = key,
                                .Velocity = velocity,
                                .Channel = channel,
                                .Flags = isLive}}});
}

void TAudioPluginCallback::OutputNoteKill(int output, std::int64_t tag, std::uint8_t channel, float key) {
  const TModularOutput* port = module_.VoiceOutput(output);
  if (!port) return;
  module_.SendEvent({PortType::Event,
                     port->PortIndex,
                     {.Kind = ModularEventKind::NoteKill,
                      .Voice = {.VoiceTag = static_cast<std::int32_t>(tag), .Key = key, .Channel = channel}}});
}

void TAudioPluginCallback::OutputParamValue(int index, std::int32_t value) {
  if (!module_.plugin_ || module_.loading_) return;
  const std::uint32_t id = ParamPort::MakeID(ParamPort::OutputController, static_cast<std::uint32_t>(index));
  // FullScaleValue is mapped to 1.0, and half of it to 0.5. The same ID names both the parameter
  // and the port that sends it.
  const ParamEvent param{.SourceID = module_.ID,
                         .ParamID = id,
                         .Value = static_cast<float>(value) / static_cast<float>(ParamAccess::FullScaleValue),
                         .Flags = 1};
  module_.SendEvent({PortType::Param, id, {.Kind = ModularEventKind::ParamValue, .Param = param}});
}

void TAudioPluginCallback::ShowProgress(int percent) { module_.Callback.ShowHintWithProgress(u"", percent, 100); }

void TAudioPluginCallback::PluginLoaded() {
  // Without a load in progress there is nothing to finish. The load is completed before the module
  // enters the map.
  if (!module_.load_) return;
  module_.FinishLoad();
  module_.Callback.AddModuleToMap(module_);
}

void TAudioPluginCallback::PluginFailed(StringView message) {
  // A failure during loading is only logged. Later it counts as a crash of the plug-in, and the
  // message is not shown.
  if (module_.loading_) {
    module_.Callback.LogMessage(u"\"" + GetRecordText(module_.PluginRecord.Name) + u"\": " + String(message));
  } else if (module_.plugin_) {
    module_.HandleCrash();
  }
}

// Converts between ticks, of which a quarter note has TicksPerQuarter, and samples. With ppq_ 96
// and 229.6875 samples per tick, the rounded rate is 229.7, so one quarter note gives 229.7 * 96 =
// 22051.2, returned as 22051 rather than 22050.
int TAudioPluginCallback::ConvertTime(bool toSamples, int amount) {
  constexpr double ticksPerQuarter = TicksPerQuarter;
  if (module_.ppq_ == 0) return 0;
  // Samples per tick are rounded to tenths.
  const double tenths = std::nearbyint(10 * module_.samplesPerTick_);
  // A rate below 0.05 samples per tick rounds to 0 tenths and would cause a division by zero
  // below.
  if (tenths < 1) return 0;
  const auto quartersPerSample = static_cast<float>(10.0 / tenths / module_.ppq_);
  const double result = toSamples
                            ? amount * (1 / ticksPerQuarter) / quartersPerSample
                            : static_cast<float>(amount) * quartersPerSample * static_cast<float>(ticksPerQuarter);
  return static_cast<int>(std::nearbyint(result));
}

// The graph lock stays held after the call returns, so each call with true needs a later one with
// false on the same thread.
void TAudioPluginCallback::LockProcessing(bool lock) {
  if (lock) {
    module_.Map->Lock().lock();
  } else {
    module_.Map->Lock().unlock();
  }
}

/// Outside of a block, the graph takes over the new latency immediately if possible, so that the next block is aligned.
/// The graph lock is only tried, because a block may hold it while it waits for a plug-in lock that the caller holds.
/// In that case, the update follows later on the main thread, or at the end of the block.
void TAudioPluginCallback::LatencyChanged() {
  if (module_.loading_ || module_.InBlock()) return;
  if (MainQueue::OnMainThread()) {
    const std::unique_lock hold(module_.Map->Lock(), std::try_to_lock);
    // The lock is held until CheckLatency has returned, because `hold` is destroyed only after
    // that.
    if (hold) return module_.CheckLatency();
  }
  // A host may automate the latency in every block, so only one update is queued at a time.
  if (module_.latencyQueued_.exchange(true)) return;
  MainQueue::Queue(
      [this] {
        // Cleared before the check, so that a change arriving during the check queues another
        // update instead of being lost.
        module_.latencyQueued_ = false;
        module_.CheckLatency();
      },
      &module_);
}

void TAudioPluginCallback::PluginChanged(std::uint8_t flags) { module_.QueueChanges(flags); }

void TAudioPluginCallback::IOChanged() { module_.QueueChanges(TModularPlugin::AudioPortsChanged); }

bool TAudioPluginCallback::IsBusConnected(int index, bool input) {
  const auto connected = [index](const auto& ports) {
    // A bus that the module does not have counts as connected: with 2 ports, this holds for -1 and
    // 2. The range tests must come first, as they guard the access by index.
    return index < 0 || index >= static_cast<int>(ports.size()) ||
           !ports[static_cast<std::size_t>(index)]->Connections.empty();
  };
  return input ? connected(module_.AllInputs) : connected(module_.AllOutputs);
}

int TAudioPluginCallback::MessageBox(StringView text, int flags) {
  // In quiet mode no box appears and the plug-in gets 0 instead of a button.
  return module_.quiet_ ? 0 : module_.Callback.MessageBox(text, flags);
}

/// The controllers in this range are new, so the ports of the old ones are removed. If the plug-in is loading another
/// of its presets, the ports and their connections stay. While the plug-in itself is being loaded there are no such
/// ports yet, and those that the project restores later belong to the new controllers.
void TAudioPluginCallback::ParamsAdded(int first, int count) {
  if (module_.loading_) return;
  // The flag is copied now because restoringState_ may have changed by the time the queue runs
  // this.
  const auto refresh = [this, first, count, isPreset = module_.restoringState_] {
    if (isPreset) {
      module_.RefreshParamPorts();
    } else {
      module_.HideControllerOutputs(first, count);
    }
  };
  MainQueue::Queue(refresh, &module_);
}

// Fills in one line of the menu, and returns false if there is no such item. Without a port, the
// items are 0 to 3.
bool TAudioPluginCallback::GetParamMenu(int index, int item, TParamMenuLine& line) {
  if (!module_.HasParam(index)) return false;
  const TModularIO* port = module_.FindParamPort(true, static_cast<std::uint32_t>(index));
  if (item == Activate) {
    line = {TranslateText(u"Activate"), port ? ParamMenuLineFlag::Checked : 0u};
  } else if (item == Separator) {
    line = {u"-", 0};
  } else if (port) {
    // Item 5 is the host's entry 3, for example.
    return module_.Callback.GetParamMenuEntry(module_, index, item - FirstHostItem, line);
  } else if (item == CopyValue) {
    line = {Percent(u"&Copy value (%d%%)", module_.GetParamValue(index)), 0};
  } else if (item == PasteValue) {
    double value = 0;
    if (PasteUnitValueFromClipboard(value)) {
      line = {Percent(u"Paste &value (%d%%)", value), 0};
    } else {
      // The line stays in the menu without a usable clipboard value, but cannot be chosen.
      line = {TranslateText(u"Paste &value"), ParamMenuLineFlag::Disabled};
    }
  } else {
    return false;
  }
  return true;
}

void TAudioPluginCallback::ParamMenuCommand(int index, int item) {
  if (!module_.HasParam(index)) return;
  const auto portIndex = static_cast<std::uint32_t>(index);
  // The port is looked up again here, and decides as in GetParamMenu what the item number means.
  if (module_.FindParamPort(true, portIndex)) {
    if (item == Activate) {
      const String question = TranslateText(u"Do you want to disable this input?");
      // Any answer but Yes keeps the port. Showing a port, further below, needs no question.
      if (module_.Callback.MessageBox(question, MessageStyle::Question) == MessageStyle::YesButton) {
        module_.HideParamPort(true, portIndex);
      }
    } else if (item >= FirstHostItem) {
      module_.Callback.ShowParamMenu(module_, index, item - FirstHostItem);
    }
  } else if (item == Activate) {
    module_.ShowParamPort(true, portIndex);
  } else if (item == CopyValue) {
    CopyFloatToClipboard(module_.GetParamValue(index));
  } else if (double value = 0; item == PasteValue && PasteUnitValueFromClipboard(value)) {
    module_.SetParamValue(index, TModularPlugin::UpdateEditors | TModularPlugin::Report, static_cast<float>(value));
  }
}

}  // namespace meshlo
