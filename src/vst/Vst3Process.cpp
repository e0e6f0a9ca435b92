/*
 * Turns the host's notes, MIDI messages and pitch bends into VST 3 events and parameter changes,
 * and runs blocks of audio through the module. Input first collects in the pending lists, under
 * inputLock_. Process takes what is due, puts the rest back for later blocks and calls the module.
 * ForwardOutputs then passes the module's events to the host and queues its parameter values for
 * the edit controller. MIDI controllers, pressure and pitch bend reach the module as parameter
 * changes, through a table that UpdateMidiMapping must have filled before.
 */
#include <algorithm>
#include <cmath>

#include "hosting/Midi.h"
#include "platform/Clock.h"
#include "vst/BarTime.h"
#include "vst/Vst3Plugin.h"

namespace meshlo {

using namespace vst3;

namespace {

// Both values stand for a note without an identity. VST 3 uses -1 for that, and the module then
// has to find the note by its channel and pitch.
std::int32_t NoteId(std::int64_t tag) { return tag == 0 || tag == -1 ? -1 : static_cast<std::int32_t>(tag); }

// The limits keep a value from the module from spilling into another part of the message. A
// channel of 20 becomes 15.
std::uint32_t OutputMessage(std::uint8_t status, int channel, int data1, int data2) {
  return PackMidi(status | std::clamp(channel, 0, 15), data1 & 0x7F, data2 & 0x7F);
}

// Control numbers from kAfterTouch on are VST 3 codes for other kinds of messages, so each needs
// its own status. For a pitch bend, value holds the lower 7 bits and value2 the upper ones, which
// is also their order in the MIDI message.
std::uint32_t OutputMessage(const LegacyMIDICCOutEvent& event) {
  switch (event.controlNumber) {
    case kAfterTouch:
      return OutputMessage(MidiStatus::ChannelPressure, event.channel, event.value, 0);
    case kPitchBend:
      return OutputMessage(MidiStatus::PitchBend, event.channel, event.value, event.value2);
    case kCtrlProgramChange:
      return OutputMessage(MidiStatus::Program, event.channel, event.value, 0);
    case kCtrlPolyPressure:
      return OutputMessage(MidiStatus::KeyPressure, event.channel, event.value, event.value2);
    default:
      return OutputMessage(MidiStatus::Controller, event.channel, event.controlNumber, event.value);
  }
}

/// Returns whether the order of a controller's messages matters: pedals, numbers and values of registered parameters,
/// and messages that end notes or reset the channel.
bool NeedsOwnFrame(std::uint8_t controller) {
  return IsPedal(controller) || controller == MidiController::DataEntry ||
         controller == MidiController::FineDataEntry || controller >= MidiController::AllSoundOff ||
         (controller >= MidiController::DataIncrement && controller <= MidiController::ParameterNumber);
}

}  // namespace

// Both containers are walked with the same index, so the table must have at least as many buses as
// there are buffers.
void TVST3Plugin::FillBusBuffers(BusBuffers& buffers, TBusTable& table, float* const* channels) {
  for (std::size_t i = 0; i < buffers.size(); ++i) {
    const std::int32_t count = table.Buses[i].Channels;
    // One bit per channel: 2 channels give (1 << 2) - 1 = 3. Shifting a 64-bit value by 64 is
    // undefined in C++, hence the separate case.
    const std::uint64_t allSilent = count >= 64 ? ~0ull : (1ull << count) - 1;
    buffers[i] = {count, table.Active[i] ? 0 : allSilent, channels};
    // The channels of all buses follow each other in one array, and inactive buses keep their
    // places. With two stereo buses, the second starts at pointer 2 even if the first is inactive.
    channels += count;
  }
}

void TVST3Plugin::FillContext(ProcessContext& context) {
  constexpr std::uint32_t everything = 15;
  TTimeInfo time;
  Host().GetTimeInfo(everything, time);
  const TBarTime bar = ComputeBarTime(*this, time);
  context.state = kSystemTimeValid | kProjectTimeMusicValid | kTempoValid | kBarPositionValid | kCycleValid |
                  kClockValid | kContTimeValid;
  if (bar.HasSignature) context.state |= kTimeSigValid;
  if (Playing) context.state |= kPlaying;
  // An empty cycle is not reported as active, but its positions are still passed on.
  if (Playing && time.CycleEnd > time.CycleStart) context.state |= kCycleActive;
  context.sampleRate = SampleRate;
  context.projectTimeSamples = SongPosition;
  // Grows with the processed frames, even if the song position jumps back.
  context.continousTimeSamples = processedTime_;
  // VST 3 expects nanoseconds: 1.5 seconds become 1500000000.
  context.systemTime = std::llrint(GetPerformanceSeconds() * 1e9);
  context.projectTimeMusic = time.Position;
  context.barPositionMusic = bar.BarStart;
  context.cycleStartMusic = time.CycleStart;
  context.cycleEndMusic = time.CycleEnd;
  context.tempo = Tempo;
  context.timeSigNumerator = bar.Numerator;
  context.timeSigDenominator = bar.Denominator;
  context.samplesToNextClock = bar.SamplesToNextClock;
}

void TVST3Plugin::Process(float* const* inputs, float* const* outputs, int frames) {
  if (!processor_ || IsShell) return;
  SetProcessingActive(true);
  {
    const std::scoped_lock lock(inputLock_);
    const int length = std::max(frames, 1);  // even an empty block delivers what is due at its start
    // inputChanges_ was cleared after the previous block, so the swap leaves an empty pending
    // list. MoveRest then returns to it what lies beyond this block.
    std::swap(pendingChanges_, inputChanges_);
    inputChanges_->MoveRest(length, *pendingChanges_);
    std::swap(pendingEvents_, inputEvents_);
    inputEvents_->MoveRest(length, *pendingEvents_);
    // The frame counts from the start of the next block, so it has to move along with the lists.
    // After a block of 512 frames, 700 becomes 188, while 100 becomes -1, because nothing is left
    // that later input must follow.
    lastFrame_ = std::max(lastFrame_ - length, -1);
    isLastFrameTaken_ = isLastFrameTaken_ && lastFrame_ >= 0;
  }
  outputChanges_->Clear();
  outputEvents_->Clear();
  FillBusBuffers(inputBuffers_, Inputs, inputs);
  FillBusBuffers(outputBuffers_, Outputs, outputs);
  ProcessContext context{};
  FillContext(context);
  inputEvents_->Arrange(context);

  ProcessData data{};
  data.processMode = IsOffline() ? kOffline : kRealtime;
  data.symbolicSampleSize = kSample32;
  data.numSamples = frames;
  // A call without frames only delivers parameters and events, so the module gets no buses.
  data.numInputs = frames ? Inputs.Count() : 0;
  data.numOutputs = frames ? Outputs.Count() : 0;
  data.inputs = inputBuffers_.data();
  data.outputs = outputBuffers_.data();
  data.inputParameterChanges = inputChanges_.get();
  data.outputParameterChanges = outputChanges_.get();
  data.inputEvents = inputEvents_.get();
  data.outputEvents = outputEvents_.get();
  data.processContext = &context;
  // inputLock_ is not held during the call. Other threads can go on queueing input, which waits in
  // the pending lists for a later block.
  Call([&] { processor_->process(data); });
  // Must follow the call, because some plug-ins apply a loaded state only while they process a
  // block.
  awaitsBlock_.store(false, std::memory_order_release);
  processedTime_ += frames;
  {
    const std::scoped_lock lock(inputLock_);
    // If delivered changes stayed here, the swap in the next block would make them pending again.
    // The same goes for the events below.
    inputChanges_->Clear();
  }
  inputEvents_->Clear();
  ForwardOutputs();
}

void TVST3Plugin::ForwardOutputs() {
  for (std::int32_t i = 0; i < outputChanges_->getParameterCount(); ++i) {
    IParamValueQueue* queue = outputChanges_->getParameterData(i);
    std::int32_t offset = 0;
    ParamValue value = 0;
    // The controller needs just the final value of the block, not the steps towards it.
    if (queue->getPoint(queue->getPointCount() - 1, offset, value) == kResultOk) {
      QueueEditorValue(queue->getParameterId(), value);
    }
  }
  for (std::int32_t i = 0; i < outputEvents_->getEventCount(); ++i) {
    vst3::Event event;
    outputEvents_->getEvent(i, event);
    // Converts 0 to 1 into the MIDI range and limits anything outside: 0.5 gives 64, and 1.2 gives
    // 127.
    const auto velocity = [](float v) { return static_cast<int>(std::lrint(std::clamp(v, 0.f, 1.f) * 127)); };
    switch (event.type) {
      case kNoteOnEvent:
        Host().OutputMidiMessage(OutputMessage(MidiStatus::NoteOn, event.noteOn.channel, event.noteOn.pitch,
                                               velocity(event.noteOn.velocity)));
        break;
      case kNoteOffEvent:
        Host().OutputMidiMessage(OutputMessage(MidiStatus::NoteOff, event.noteOff.channel, event.noteOff.pitch,
                                               velocity(event.noteOff.velocity)));
        break;
      case kLegacyMIDICCOutEvent:
        // Higher numbers have no MIDI message, and the 7-bit mask would turn them into an
        // unrelated controller: 135 & 127 is 7.
        if (event.midiCCOut.controlNumber <= kCtrlPolyPressure)
          Host().OutputMidiMessage(OutputMessage(event.midiCCOut));
        break;
      case kDataEvent:
        if (event.data.type == kMidiSysEx) Host().OutputSysex(0, static_cast<int>(event.data.size), event.data.bytes);
        break;
      default:
        break;
    }
  }
}

void TVST3Plugin::AddEvent(vst3::Event event) {
  const std::scoped_lock lock(inputLock_);
  // An event never lands before one that was queued earlier. After a note on at frame 100, a note
  // off for frame 64 also moves to 100; otherwise it would come before its note on, and the note
  // would hang.
  lastFrame_ = event.sampleOffset = std::max(event.sampleOffset, lastFrame_);
  pendingEvents_->addEvent(event);
}

/// Returns the event input for a MIDI port. The host has more ports than most plug-ins have event inputs; further ports
/// use the first input.
std::int32_t TVST3Plugin::EventBus(int port) const { return port >= 0 && port < eventInputs_ ? port : 0; }

void TVST3Plugin::NoteOn(const TNoteOn& note) {
  if (!TakesNotes) return;
  const float rounded = std::nearbyint(note.Pitch);
  vst3::Event event{};
  event.busIndex = EventBus(note.VoiceIndex);
  event.sampleOffset = note.FrameOffset;
  event.flags = note.IsLive ? kIsLive : 0;
  event.type = kNoteOnEvent;
  event.noteOn.channel = note.Channel;
  event.noteOn.pitch = static_cast<std::int16_t>(std::clamp(rounded, 0.f, 127.f));
  // The fraction becomes a tuning in cents: 60.3 gives pitch 60 and tuning 30, and 60.7 gives
  // pitch 61 and tuning -30.
  event.noteOn.tuning = (note.Pitch - rounded) * 100;
  event.noteOn.velocity = static_cast<float>(note.Velocity) / 127;
  event.noteOn.length = std::max(0, note.Length);
  event.noteOn.noteId = NoteId(note.Tag);
  AddEvent(event);
}

void TVST3Plugin::NoteOff(const TNoteOff& note) {
  if (!TakesNotes) return;
  vst3::Event event{};
  event.busIndex = EventBus(note.VoiceIndex);
  event.sampleOffset = note.FrameOffset;
  event.flags = note.IsLive ? kIsLive : 0;
  event.type = kNoteOffEvent;
  event.noteOff.channel = note.Channel;
  event.noteOff.pitch = static_cast<std::int16_t>(std::clamp(std::nearbyint(note.Key), 0.f, 127.f));
  event.noteOff.velocity = static_cast<float>(note.ReleaseVelocity) / 127;
  // Has to be derived from the tag in the same way as in NoteOn, so that the module can tell which
  // note ends.
  event.noteOff.noteId = NoteId(note.Tag);
  AddEvent(event);
}

// Asks the module for the parameter of each controller, on each channel of each event input. It
// must run again when the assignments or the number of event inputs change. Without a mapping the
// table is empty, and MidiParam finds nothing.
void TVST3Plugin::UpdateMidiMapping() {
  std::vector<MidiParams> buses(midiMapping_ ? static_cast<std::size_t>(std::max(+eventInputs_, 1)) : 0);
  GuardedCall([&] {
    for (std::size_t bus = 0; bus < buses.size(); ++bus) {
      for (std::size_t channel = 0; channel < buses[bus].size(); ++channel) {
        std::int16_t controller = 0;
        for (ParamID& param : buses[bus][channel]) {
          const tresult result = midiMapping_->getMidiControllerAssignment(
              static_cast<std::int32_t>(bus), static_cast<std::int16_t>(channel), controller++, param);
          // A module that has no assignment may leave any value in param, so the entry is marked
          // explicitly.
          if (result != kResultOk) param = kNoParamId;
        }
      }
    }
  });
  midiParamIds_.clear();
  for (const MidiParams& bus : buses) {
    for (const auto& channel : bus) midiParamIds_.insert(channel.begin(), channel.end());
  }
  // The slow calls are done by now, and the lock covers just the swap. As it is declared after
  // buses, it is released before the old table is freed.
  const ProcessingLock lock(*this);
  midiParams_.swap(buses);
}

// The controller is not checked here and must not exceed kPitchBend, the last entry of each
// channel.
bool TVST3Plugin::MidiParam(int bus, int channel, int controller, ParamID& id) const {
  const auto index = static_cast<std::size_t>(EventBus(bus));
  if (index >= midiParams_.size()) return false;
  id = midiParams_[index][static_cast<std::size_t>(channel & 15)][static_cast<std::size_t>(controller)];
  return id != kNoParamId;
}

void TVST3Plugin::SendMidiMessage(int port, std::uint32_t message, int frameOffset) {
  // The status is in the lowest byte and the data bytes follow: 0x643C90 is a note on (0x90) for
  // channel 0, key 60 and velocity 100.
  const int status = message & 0xF0, channel = message & 0x0F;
  const auto data1 = static_cast<std::uint8_t>(message >> 8 & 0x7F),
             data2 = static_cast<std::uint8_t>(message >> 16 & 0x7F);
  ParamID id = 0;
  switch (status) {
    case MidiStatus::NoteOn:
      if (data2 > 0) {
        return NoteOn({.VoiceIndex = port,
                       .Tag = 0,
                       .Key = float(data1),
                       .Pitch = float(data1),
                       .Velocity = data2,
                       .Channel = static_cast<std::uint8_t>(channel),
                       .FrameOffset = frameOffset});
      }
      // In MIDI, a note on with velocity 0 is a note off.
      [[fallthrough]];
    case MidiStatus::NoteOff:
      return NoteOff({.VoiceIndex = port,
                      .Tag = 0,
                      .Key = float(data1),
                      .ReleaseVelocity = data2,
                      .Channel = static_cast<std::uint8_t>(channel),
                      .FrameOffset = frameOffset});
    case MidiStatus::Controller:
      if (!MidiParam(port, channel, data1, id)) return;
      return QueueParamChange(id, frameOffset, data2 / 127.0, NeedsOwnFrame(data1));
    case MidiStatus::Program:
      return SelectProgramParam(data1, frameOffset);
    case MidiStatus::ChannelPressure:
      if (MidiParam(port, channel, kAfterTouch, id)) QueueParamChange(id, frameOffset, data1 / 127.0);
      return;
    case MidiStatus::PitchBend:
      // Joins two 7-bit halves into 14 bits. The centre of the wheel, 64 and 0, gives 8192 / 16384
      // = 0.5.
      if (MidiParam(port, channel, kPitchBend, id)) QueueParamChange(id, frameOffset, (data2 * 128 + data1) / 16384.0);
      return;
    default:
      return;
  }
}

/// Selects a program with the parameter for program changes, which has one step per program.
void TVST3Plugin::SelectProgramParam(int program, int frameOffset) {
  ParamID id = 0;
  double value = 0;
  {
    const std::scoped_lock lock(paramLock_);
    const auto found =
        std::ranges::find_if(params_, [](const ParamSlot& p) { return p.Info.flags & kIsProgramChange; });
    if (found == params_.end()) return;
    // A parameter that reports no steps is treated as having 128 programs. With 127 steps, program
    // 5 becomes 5 / 127. With 9 steps, program 20 is limited to the last one, 9 / 9 = 1.
    const std::int32_t last = found->Info.stepCount > 0 ? found->Info.stepCount : 127;
    id = found->Info.id;
    value = static_cast<double>(std::min(program, last)) / last;
  }
  // paramLock_ must be released by now, because the pending lists need inputLock_, which has to be
  // taken first. The change gets its own frame, so that later notes do not come before the new
  // program.
  QueueParamChange(id, frameOffset, value, true);
}

void TVST3Plugin::SetPitchBend(int cents) {
  const double range = pitchBendRange_ * 100.0;
  // Maps the range to 0 to 1. With 2 semitones, 100 cents give (100 + 200) / 400 = 0.75, and no
  // bend gives 0.5. The range is at least one semitone, so the divisor is never zero.
  const double position = (std::clamp<double>(cents, -range, range) + range) / (2 * range);
  ParamID id = 0;
  if (MidiParam(0, 0, kPitchBend, id)) QueueParamChange(id, 0, position);
}

}  // namespace meshlo
