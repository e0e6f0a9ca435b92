#include "host/Events.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "hosting/Midi.h"

namespace meshlo::host {
namespace {

/// Returns whether the message comes from keys or pedals. All other messages change settings.
bool IsPlayed(const TMidiMessage& message) {
  const int kind = message.Status & 0xF0;
  return kind <= MidiStatus::KeyPressure || (kind == MidiStatus::Controller && IsPedal(message.Data1));
}

}  // namespace

bool EndsNote(const TMidiMessage& message) {
  const int kind = message.Status & 0xF0;
  return kind == MidiStatus::NoteOff || (kind == MidiStatus::NoteOn && message.Data2 == 0);
}

Events AlignToBlocks(const Options& options, int block, std::int64_t end) {
  const auto nearestStart = [&](std::int64_t frame) {
    return std::min((frame + block / 2) / block, (end - 1) / block) * block;  // no block starts at the end
  };
  Events events;
  for (ParamChange change : options.Params) {
    if (change.Frame >= end) break;
    change.Frame = nearestStart(change.Frame);
    if (change.Frame == 0) change.Frame = Events::BeforeSound;
    events.Params.push_back(change);
  }
  std::map<std::tuple<int, int, int>, std::int64_t> noteEnds;  // earliest end of each note, by port, channel and key
  std::int64_t start = 0;
  for (MidiEvent event : options.Midi) {
    if (event.Frame >= end) break;
    const TMidiMessage& message = event.Message;
    const int kind = message.Status & 0xF0;
    const std::tuple note(message.Port, message.Status & 0x0F, message.Data1);
    event.Frame = std::max(start, nearestStart(event.Frame));
    if (EndsNote(message)) {
      event.Frame = std::max(event.Frame, noteEnds[note]);
      if (event.Frame >= end) continue;  // the note lasts until the end
    } else if (kind == MidiStatus::NoteOn) {
      noteEnds[note] = event.Frame + block;
    }
    start = event.Frame;
    if (start == 0 && !IsPlayed(message)) event.Frame = Events::BeforeSound;
    events.Midi.push_back(event);
  }
  std::ranges::stable_sort(events.Midi, {}, &MidiEvent::Frame);
  return events;
}

}  // namespace meshlo::host
