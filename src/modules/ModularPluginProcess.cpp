#include <algorithm>
#include <span>

#include "hosting/Midi.h"
#include "modules/ModularPlugin.h"
#include "runtime/MainQueue.h"
#include "settings/Translation.h"

// Processes the blocks of a hosted module: on the audio thread or a worker, under the graph lock.

namespace meshlo {
namespace {

constexpr std::uint8_t PedalIsDown = 64;
constexpr std::uint8_t MiddleReleaseVelocity = 64;

/// Marks the calling thread as the one that runs the plug-in's part of a block.
class BlockScope {
 public:
  explicit BlockScope(std::atomic<std::thread::id>& thread) : thread_(thread) {
    thread_.store(std::this_thread::get_id(), std::memory_order_relaxed);
  }
  ~BlockScope() { thread_.store({}, std::memory_order_relaxed); }

 private:
  std::atomic<std::thread::id>& thread_;
};

/// Clears the flag, and returns whether it was set. Reading the flag first is quicker, because it is seldom set.
bool TestAndClear(std::atomic<bool>& flag) { return flag && flag.exchange(false); }

/// Collects the buffers of the ports. This is done for each block, because ports share memory, and an edit of the graph
/// can give them other buffers. Buses without a port get `spare`.
template <class Ports>
void SetBusPointers(const Ports& ports, float* spare, std::span<float*> buses) {
  std::ranges::fill(buses, spare);
  for (TModularIO* port : ports) {
    const bool hasBus = port->IOType == PortType::Audio && port->PortIndex < buses.size();
    if (hasBus) buses[port->PortIndex] = port->Buffer();
  }
}

}  // namespace

void TModularPlugin::Process(std::uint32_t frames) {
  if (disabled_) return;
  const BlockScope scope(blockThread_);
  if (TestAndClear(hasWaitingEvents_)) SendWaitingEvents();
  for (TModularOutput* output : ActiveOutputs) {
    if (output->IOType != PortType::Audio) continue;
    std::fill_n(output->Buffer(), 2 * std::size_t{frames}, 0.0f);
    output->FramesWritten = frames;
  }
  try {
    for (TModularInput* input : ActiveInputs) {
      for (const TModularEvent& event : input->Events.Events()) HandleEvent(*input, event);
    }
    if (TestAndClear(tickPending_)) plugin_->Tick();
    if (!SkipProcessing) {
      if (plugin_->HasAudio) {
        SetBusPointers(ActiveInputs, spareInput_.data(), {inputPointers_.data(), inputPointers_.size() - SpareBuses});
        SetBusPointers(ActiveOutputs, spareOutput_.data(),
                       {outputPointers_.data(), outputPointers_.size() - SpareBuses});
        if (plugin_->Process(inputPointers_.data(), outputPointers_.data(), static_cast<int>(frames))) {
          FadeOutputs(frames);
        }
      } else {
        plugin_->FlushVoices();
      }
    }
  } catch (...) {
    HandleCrash();
  }
  int voices = 0, outputVoices = 0;
  plugin_->GetVoiceCounts(voices, outputVoices);
  VoiceCount = voices;
  OutputVoiceCount = outputVoices;
}

/// Fades from the last block to this one. Only the last frame of the last block is left, so that frame is repeated.
/// Either block may be silent.
void TModularPlugin::FadeOutputs(std::uint32_t frames) {
  // LastFrame already contains the output gain, which is applied to the samples again later.
  const float gain = OutputGain > 0 ? 1 / OutputGain : 0;
  for (TModularOutput* output : ActiveOutputs) {
    if (output->IOType != PortType::Audio) continue;
    float* const samples = output->Buffer();
    const std::array<float, 2>& last = output->LastFrame();
    for (std::uint32_t i = 0; i < 2 * frames; ++i) {
      const float in = static_cast<float>(i / 2) / static_cast<float>(frames);
      samples[i] = samples[i] * in + last[i % 2] * gain * (1 - in);
    }
  }
}

void TModularPlugin::EndBlock() {
  if (disabled_) return;
  const BlockScope scope(blockThread_);
  try {
    plugin_->FinishBlock();
  } catch (...) {
    HandleCrash();
  }
  CheckLatency();  // some plug-ins change their latency while they process, without a notification
}

void TModularPlugin::CheckLatency() {
  if (plugin_ && std::clamp(+plugin_->Latency, 0, TModularMap::MaxLatency) != OwnLatency) UpdateLatency();
}

void TModularPlugin::UpdateLatency() {
  SetOwnLatency(plugin_ ? +plugin_->Latency : 0);
  if (InBlock()) {
    Map->MarkOrderDirty();
  } else {
    Map->ApplyChanges();
  }
}

void TModularPlugin::HandleEvent(TModularInput& input, const TModularEvent& event) {
  const VoiceEvent& voice = event.Voice;
  const auto inKeyRange = [&] {
    return static_cast<float>(LowestKey) <= voice.Key && voice.Key <= static_cast<float>(HighestKey);
  };
  const bool isLive = voice.Flags & 1;
  const auto frame = static_cast<std::int32_t>(voice.FrameOffset);
  switch (event.Kind) {
    case ModularEventKind::NoteOn:
      if (!inKeyRange()) break;
      plugin_->RootNote = static_cast<std::uint8_t>(RootNote);
      StartNote({.VoiceIndex = static_cast<std::int32_t>(voice.OutputIndex),
                 .Tag = voice.VoiceTag,
                 .Key = voice.Key,
                 .Pitch = voice.Pitch,
                 .Velocity = voice.Velocity,
                 .Channel = voice.Channel,
                 .Length = static_cast<std::int32_t>(voice.Length),
                 .IsLive = isLive,
                 .FrameOffset = frame,
                 .Source = reinterpret_cast<TVoiceCallbackIf*>(voice.Source)},
                event.Connection);
      break;
    case ModularEventKind::NoteOff:
      if (!inKeyRange()) break;
      EndNote({.VoiceIndex = static_cast<std::int32_t>(voice.OutputIndex),
               .Tag = voice.VoiceTag,
               .Key = voice.Key,
               .ReleaseVelocity = voice.Velocity,
               .Channel = voice.Channel,
               .IsLive = isLive,
               .FrameOffset = frame},
              event.Connection);
      break;
    case ModularEventKind::NoteKill:
      if (!inKeyRange()) break;
      heldNotes_.End(voice.VoiceTag, voice.Key, voice.Channel, event.Connection);
      plugin_->KillVoice(voice.VoiceTag);
      break;
    case ModularEventKind::ParamValue: {
      if (input.IOType != PortType::Param || ParamPort::KindOf(input.PortIndex) != ParamPort::Parameter) break;
      SetParamValue(ParamPort::IndexOf(input.PortIndex), 0, event.Param.Value);
      if (!(event.Param.Flags & 1)) static_cast<TModularPluginParamInput&>(input).AwaitingValue = false;
      break;
    }
    case ModularEventKind::MidiMessage:
      HandleMidi(event.Midi, event.Connection);
      break;
    case ModularEventKind::None:
      break;
  }
}

void TModularPlugin::HandleMidi(const MidiEvent& event, const TModularConnection* connection) {
  const std::uint8_t message = event.Status & 0xF0;
  const std::uint8_t channel = event.Status & 0x0F;
  const auto port = static_cast<std::uint8_t>(event.MidiPort);
  const float key = event.Data1;
  const bool starts = message == MidiStatus::NoteOn && event.Data2 > 0;
  const bool ends = message == MidiStatus::NoteOff || (message == MidiStatus::NoteOn && event.Data2 == 0);
  if (message == MidiStatus::Controller) {
    SetPedal({connection, channel, event.Data1}, event.Data2);
    if (!rawMidiInput_) ApplyChannelMode(event.Data1, channel, connection);
  }
  if (rawMidiInput_ || !(starts || ends)) {
    if (ends) heldNotes_.End(-1, key, channel, connection);
    if (starts) heldNotes_.Start({connection, 0, -1, key, channel, port});
    plugin_->SendMidiMessage(PackMidi(event.Status, event.Data1, event.Data2, port));
  } else if (ends) {
    EndNote({.Key = key, .ReleaseVelocity = event.Data2, .Channel = channel}, connection);
  } else if (LowestKey <= event.Data1 && event.Data1 <= HighestKey) {
    StartNote({.Key = key, .Pitch = key, .Velocity = event.Data2, .Channel = channel, .Length = 0}, connection);
  }
}

void TModularPlugin::StartNote(const TNoteOn& note, const TModularConnection* connection) {
  heldNotes_.Start({connection, note.VoiceIndex, note.Tag, note.Key, note.Channel, 0});
  plugin_->NoteOn(note);
}

void TModularPlugin::EndNote(const TNoteOff& note, const TModularConnection* connection) {
  heldNotes_.End(note.Tag, note.Key, note.Channel, connection);
  plugin_->NoteOff(note);
}

void TModularPlugin::SetPedal(const THeldPedals::Pedal& pedal, std::uint8_t value) {
  if (!IsPedal(pedal.Controller)) return;
  heldPedals_.Set(pedal, value);
  const bool down = value >= PedalIsDown;
  if (pedal.Controller == MidiController::Sustain) {
    plugin_->SetSustain(pedal.Channel, down);
  } else {
    plugin_->SetSostenuto(pedal.Channel, down);
  }
}

/// Does what a message such as "all notes off" requests, for a plug-in that receives notes as voices and no messages.
void TModularPlugin::ApplyChannelMode(std::uint8_t controller, std::uint8_t channel,
                                      const TModularConnection* connection) {
  using namespace MidiController;
  if (controller == AllSoundOff || controller == ResetControllers) {
    for (const std::uint8_t pedal : {Sustain, Sostenuto}) SetPedal({connection, channel, pedal}, 0);
  }
  if (controller != AllSoundOff && controller < AllNotesOff) return;
  for (std::size_t i = heldNotes_.Notes().size(); i-- > 0;) {
    const THeldNotes::Note note = heldNotes_.Notes()[i];
    if (note.Connection != connection || note.Channel != channel) continue;
    EndNote({.VoiceIndex = note.VoiceIndex, .Tag = note.Tag, .Key = note.Key, .Channel = channel}, connection);
  }
}

/// Sends a note-off for each held note, because some plug-ins ignore the MIDI message that ends all notes. Also
/// releases the pedals.
void TModularPlugin::ReleaseHeldNotes(const TModularConnection* connection) {
  const std::scoped_lock hold(Map->Lock());
  if (disabled_) return;
  try {
    for (const THeldNotes::Note& note : heldNotes_.Notes()) {
      if (connection && note.Connection != connection) continue;
      if (!rawMidiInput_ || note.Tag != -1) {
        plugin_->NoteOff({.VoiceIndex = note.VoiceIndex, .Tag = note.Tag, .Key = note.Key, .Channel = note.Channel});
        continue;
      }
      // A MIDI message would also end the same key of another connection.
      if (heldNotes_.IsHeldByOther(connection, note)) continue;
      plugin_->SendMidiMessage(PackMidi(MidiStatus::NoteOff | note.Channel, static_cast<std::uint8_t>(note.Key),
                                        MiddleReleaseVelocity, note.MidiPort));
    }
    ReleasePedals(connection);
  } catch (...) {
    HandleCrash();
  }
  heldNotes_.EndAll(connection);
}

void TModularPlugin::ReleasePedals(const TModularConnection* connection) {
  while (const auto pedal = heldPedals_.RemoveNext(connection)) {
    SetPedal(*pedal, 0);
    plugin_->SendMidiMessage(PackMidi(MidiStatus::Controller | pedal->Channel, pedal->Controller, 0));
  }
}

/// The connection is silent from now on. Its notes are ended here, because their note-offs will never arrive.
void TModularPlugin::ConnectionSilenced(TModularConnection* connection) {
  if (connection->Input->Module == this && connection->Input->IOType == PortType::Event) ReleaseHeldNotes(connection);
}

/// Silences the module, which stays in the graph. May be called on any thread.
void TModularPlugin::HandleCrash() {
  if (disabled_.exchange(true)) return;
  needsRescue_ = true;
  if (InBlock()) {
    for (TModularOutput* output : ActiveOutputs) {
      if (output->IOType != PortType::Audio) continue;
      std::fill_n(output->Buffer(), 2 * std::size_t{output->FramesWritten}, 0.0f);
    }
  }
  // Names change on the main thread, so only this thread may read them without a lock.
  const bool onMainThread = MainQueue::OnMainThread();
  if (onMainThread) Callback.LogMessage(CrashMessage());
  MainQueue::Queue(
      [this, onMainThread] {
        if (!onMainThread) Callback.LogMessage(CrashMessage());
        if (TestAndClear(needsRescue_) && !plugin_->RescueState()) {
          Callback.LogMessage(
              FormatText(TranslateText(u"The project keeps the last saved settings of \"%s\"."), {PluginName()}));
        }
        EndSentNotes();
        if (TPluginWindow* window = formCallback_->Window()) window->UpdateProblem();
        Map->Notify(&TModularMapListener::ModulePluginChanged, static_cast<TModularModule*>(this));
        Callback.ShowHintMsg(u"^e^h" + CrashMessage(), false);
      },
      this);
}

String TModularPlugin::CrashMessage() const {
  return FormatText(TranslateText(u"\"%s\" crashed while processing. Disabled."), {PluginName()});
}

/// Ends the notes that this module has sent to other modules. Otherwise, they would sound forever.
void TModularPlugin::EndSentNotes() {
  for (const auto& output : AllOutputs) {
    if (output->IOType != PortType::Event) continue;
    for (TModularConnection* connection : output->Connections) connection->Input->ConnectionSilenced(connection);
  }
}

bool TModularPlugin::InBlock() const {
  return blockThread_.load(std::memory_order_relaxed) == std::this_thread::get_id();
}

void TModularPlugin::SendEvent(const OutputEvent& event) {
  if (InBlock()) {
    if (TModularOutput* output = FindOutput(event.Type, event.PortIndex)) output->Events.AddEvent(event.Event);
    return;
  }
  const std::scoped_lock hold(waitingEventsLock_);
  waitingEvents_.push_back(event);
  hasWaitingEvents_.store(true, std::memory_order_release);
}

void TModularPlugin::SendWaitingEvents() {
  const std::scoped_lock hold(waitingEventsLock_);
  for (const OutputEvent& event : waitingEvents_) {
    if (TModularOutput* output = FindOutput(event.Type, event.PortIndex)) output->Events.AddEvent(event.Event);
  }
  waitingEvents_.clear();
}

/// The MIDI output has the port index 0, voice output n has n + 1. Returns nullptr if the output is disabled, because
/// its events would wait until it is enabled again.
TModularOutput* TModularPlugin::FindOutput(PortType type, std::uint32_t portIndex) const {
  if (type == PortType::Param) return static_cast<TModularOutput*>(FindParamPort(false, portIndex));
  TModularOutput* const output = portIndex == 0 ? midiOutput_ : VoiceOutput(static_cast<int>(portIndex) - 1);
  return output && output->Enabled ? output : nullptr;
}

TModularOutput* TModularPlugin::VoiceOutput(int index) const {
  const bool exists = index >= 0 && index < static_cast<int>(voiceOutputs_.size());
  return exists ? voiceOutputs_[static_cast<std::size_t>(index)] : nullptr;
}

}  // namespace meshlo
