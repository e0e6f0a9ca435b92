/*
 * Starts, releases and recycles the voices that a native plug-in plays, and passes the voices that
 * it creates itself on to the graph as notes. A host voice goes from NoteOn through ReleaseVoice
 * to RecycleVoice, and pedals can delay the release until FlushVoices. Plug-ins that do not render
 * voices get MIDI messages instead. Where the process lock and the voice lock are both needed, the
 * process lock comes first. Output voices have their own lock, and FinishBlock recycles them and
 * ends those that have been abandoned.
 */
#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>

#include "hosting/Midi.h"
#include "modules/VanticPlugin.h"
#include "runtime/Scope.h"

// Converts notes to voices of a native plug-in, and the plug-in's output voices to notes for the graph.

namespace meshlo {

namespace {

constexpr int MiddleC = 60;
constexpr float Cents = 100;  // per key
constexpr float MiddleCCents = MiddleC * Cents;

// Drops the fraction, so 60.7 becomes 60, and limits the key to what fits into a byte.
std::uint8_t KeyByte(float key) { return static_cast<std::uint8_t>(std::clamp(key, 0.0f, 255.0f)); }

/// Returns the tag of the voice that a note follows. For other notes, the tag is made from channel and key.
std::int64_t MakeVoiceTag(float key, std::uint8_t channel, std::int64_t tag) {
  // The top bit separates these tags from tags without it. Channel 2 and key 60 give 2^63 + 2 *
  // 256 + 60. NoteOn and NoteOff must both use this function, or a note-off would not find its
  // voice.
  constexpr std::uint64_t plainNote = 1ull << 63;
  if (tag != TVanticVoice::Free) return tag;
  return static_cast<std::int64_t>(plainNote + channel * 256u + KeyByte(key));
}

/// Returns 1 for velocity 100, and 0 for velocity 0.
float VelocityToVolume(std::uint8_t velocity) {
  // The curve is (11^v - 1) / 10 with v = velocity / 100. Velocity 50 gives about 0.23 and 127
  // about 2. Velocity 100 is handled separately, so that rounding cannot move it away from exactly
  // 1.
  const double v = velocity * 0.01;
  return v == 1.0 ? 1.0f : static_cast<float>(0.1 * std::expm1(v * std::log(11.0)));
}
/// Returns 0 to 1 for velocities 0 to 128.
float VolumeToVelocity(float volume) {
  // Inverts VelocityToVolume, on a scale where 128 is 1. Volume 1 gives 100 / 128 = 0.78125, which
  // ToMidiVelocity turns back into 100.
  constexpr double unityVelocity = 100.0 / 128;
  return static_cast<float>(std::log1p(volume * 10.0) / std::log(11.0) * unityVelocity);
}

/// Copies a record that another thread may be writing. Notes that follow a voice read its record. Once their modules
/// are no longer connected, both modules can run at the same time.
void CopyLive(const TVoiceParams& from, TVoiceParams& to) {
  // Copies the record as a row of floats, each with one atomic access. A single float is never
  // torn, but the result may mix old and new fields.
  const auto* source = reinterpret_cast<const float*>(&from);
  auto* target = reinterpret_cast<float*>(&to);
  for (std::size_t i = 0; i < sizeof(TVoiceParams) / sizeof(float); ++i) {
    const float value = std::atomic_ref(const_cast<float&>(source[i])).load(std::memory_order_relaxed);
    std::atomic_ref(target[i]).store(value, std::memory_order_relaxed);
  }
}

std::int32_t Round(float value) { return static_cast<std::int32_t>(std::nearbyint(value)); }

// Only pan and pitch are rounded to integers. The volume and the extra levels are passed on as
// they are.
TVoiceLevelsInt ToIntegers(const TVoiceLevels& levels, float panScale) {
  return {Round(levels.Pan * panScale), levels.Volume, Round(levels.Pitch), {levels.Extra[0], levels.Extra[1]}};
}

// The detour through an unsigned integer keeps the upper 32 bits zero. A negative float such as -1
// would otherwise be sign-extended.
std::int64_t FloatBits(float value) { return std::bit_cast<std::uint32_t>(value); }
float FromBits(std::int64_t bits) { return std::bit_cast<float>(static_cast<std::uint32_t>(bits)); }

// Velocity 1 would give 128, which does not fit into a MIDI data byte, so 127 is the limit.
// Negative values and NaN become 0.
std::uint8_t ToMidiVelocity(float velocity) {
  return velocity > 0 ? static_cast<std::uint8_t>(std::min(std::nearbyint(velocity * 128), 127.0f)) : 0;
}

}  // namespace

// The exchange hands the old source to one caller only, so this voice is removed from it once.
// Passing nullptr just detaches the voice.
void TVanticVoice::Attach(TVoiceCallbackIf* source) {
  if (TVoiceCallbackIf* old = source_.exchange(source)) old->RemoveListener(this, false);
  if (source) source->AddListener(this);
}

// Code 0 drops the source without calling RemoveListener on it. From then on, UpdateVoiceParams
// uses the voice's own values.
void TVanticVoice::Notify(int code) {
  if (code == 0) source_ = nullptr;
}

// Detaches from the source before the voice is marked as free, so that a recycled voice no longer
// listens to the source of its previous note.
void TVanticVoice::Reset() {
  Attach(nullptr);
  Tag = Free;
  Handle = -1;
  ReleaseVelocity = 0;
  Stage = VoiceStage::Sounding;
  Killed = HeldBySostenuto = ReleaseSent = false;
}

// Effects must ask for voices with a flag, while generators render them unless they are hybrids.
// If this is false, the notes are sent as MIDI messages.
bool TVanticPlugin::RendersVoices() const {
  return IsEffect ? InfoFlags() & PlugFlag::TakesVoices : !(InfoFlags() & PlugFlag::Hybrid);
}

void TVanticPlugin::SendNoteMessage(std::uint8_t status, std::uint8_t channel, std::uint8_t data1, std::uint8_t data2) {
  SendMidiMessage(PackMidi(status | (channel & 15u), data1, data2));
}

void TVanticPlugin::UpdateVoiceParams(TVanticVoice& voice, bool cached, bool withPitchOffset) {
  TVoiceCallbackIf* source = voice.Source();
  const TVoiceParams* params = source ? source->GetParams(cached) : nullptr;
  // The live record is in the memory of the plug-in that plays the source, so it may be invalid.
  TVoiceParams levels;
  // The copy goes to a local record first. If it fails halfway, the other branch overwrites both
  // sets of levels, and the voice never sees partial data.
  if (params && TryGuardedCall([&] { CopyLive(*params, levels); })) {
    levels.Final.Pitch += voice.Transposition + (withPitchOffset ? source->GetPitchOffset() : 0);
  } else {
    const float pan = voice.Channel < channels_.size() ? +channels_[voice.Channel].Pan : 0;
    // The initial pitch is absolute and the final pitch is relative to middle C, both in cents.
    // Pitch 64 gives 6400 and 400.
    levels.Initial = {pan, VelocityToVolume(voice.Velocity), voice.Pitch * Cents, {}};
    levels.Final = levels.Initial;
    levels.Final.Pitch -= MiddleCCents;
  }
  // The plug-in may have been given a pointer to either record in StartVoice, so both are updated
  // in place. Initial pan is scaled by 64 for the integer record, so 0.5 becomes 32, but final pan
  // is not scaled.
  CopyLive(levels, voice.Levels);
  voice.IntLevels = {ToIntegers(levels.Initial, 64), ToIntegers(levels.Final, 1)};
}

// Reads fresh levels from the sources of the active voices, in contrast to NoteOn, which accepts
// cached ones.
void TVanticPlugin::RefreshVoices() {
  const std::scoped_lock processLock(processLock_);  // all voices are fully initialized under this lock
  const std::scoped_lock voiceLock(voiceLock_);
  const bool withPitchOffset = !isWrapper_ && !SendsMidi;
  for (int i = 0; i < voices_.ActiveCount; ++i) UpdateVoiceParams(*voices_[i], false, withPitchOffset);
}

// Voices are owned through pointers, so their addresses stay the same when the vector grows. This
// matters because the plug-in uses the address as its handle for the voice.
TVanticVoice& TVanticPlugin::AcquireVoice() {
  const std::scoped_lock lock(voiceLock_);
  if (TVanticVoice* voice = voices_.Reuse()) return *voice;
  ownedVoices_.push_back(std::make_unique<TVanticVoice>());
  voices_.AddActive(ownedVoices_.back().get());
  return *ownedVoices_.back();
}

void TVanticPlugin::NoteOn(const TNoteOn& note) {
  const std::scoped_lock processLock(processLock_);
  TVanticVoice& voice = AcquireVoice();
  voice.Attach(note.Source);
  voice.Tag = MakeVoiceTag(note.Key, note.Channel, note.Tag);
  voice.Pitch = note.Pitch;
  // A root note of 48 shifts the voice up by 12 keys, or 1200 cents. Middle C as the root note
  // gives no shift.
  voice.Transposition = static_cast<float>(MiddleC - RootNote) * Cents;
  voice.Channel = note.Channel;
  voice.Velocity = note.Velocity;
  // The levels must be complete before StartVoice, which receives a pointer to them.
  UpdateVoiceParams(voice, true, false);

  std::int64_t handle = -1;
  if (RendersVoices()) {
    // The pointer leads into the voice itself, so later updates by UpdateVoiceParams reach the
    // same memory. Without the float flag, it refers to the integer record despite its type.
    auto* params =
        InfoFlags() & PlugFlag::FloatVoiceLevels ? &voice.Levels : reinterpret_cast<TVoiceParams*>(&voice.IntLevels);
    Call([&] { handle = plug_->StartVoice(params, AddressOf(&voice)); });
  } else {
    SendNoteMessage(MidiStatus::NoteOn, note.Channel, KeyByte(note.Key), note.Velocity);
    // There is no plug-in voice here. Any handle other than -1 marks the note as accepted and
    // keeps the voice for its note-off.
    handle = 1;
  }
  // Taken only now, so that the voice lock is not held while the plug-in runs StartVoice.
  const std::scoped_lock voiceLock(voiceLock_);
  // The plug-in may already have ended the voice inside StartVoice.
  if (handle != -1 && voice.Stage != VoiceStage::Ended) {
    voice.Handle = handle;
  } else {
    voice.Reset();
    voices_.Release(&voice);
  }
}

void TVanticPlugin::NoteOff(const TNoteOff& note) {
  if (!RendersVoices()) {
    SendNoteMessage(MidiStatus::NoteOff, note.Channel, KeyByte(note.Key), note.ReleaseVelocity);
  }
  const std::scoped_lock processLock(processLock_);
  const std::scoped_lock voiceLock(voiceLock_);
  // Only sounding voices count, so if the same key was played twice, a second note-off reaches the
  // other voice.
  TVanticVoice* voice = FindVoice(MakeVoiceTag(note.Key, note.Channel, note.Tag), true);
  if (!voice) return;
  voice->ReleaseVelocity = note.ReleaseVelocity;
  ReleaseVoice(*voice);
  // A note sent as MIDI has no plug-in voice that could report its end, so the voice is given back
  // at once.
  if (!RendersVoices()) RecycleVoice(*voice);
}

void TVanticPlugin::KillVoice(std::int64_t tag) {
  const std::scoped_lock processLock(processLock_);
  const std::scoped_lock voiceLock(voiceLock_);
  if (TVanticVoice* voice = FindVoice(tag, false)) {
    // RecycleVoice calls the plug-in only for voices that are marked as killed.
    voice->Killed = true;
    RecycleVoice(*voice);
  }
}

void TVanticPlugin::AllNotesOff() {
  if (!RendersVoices()) SendNoteMessage(MidiStatus::Controller, 0, MidiController::AllNotesOff, 0);
  const std::scoped_lock processLock(processLock_);
  const std::scoped_lock voiceLock(voiceLock_);
  for (int i = 0; i < voices_.ActiveCount; ++i) {
    // Voices held by a pedal are only marked as released here. They end after the pedal has been
    // lifted.
    if (voices_[i]->Stage == VoiceStage::Sounding) ReleaseVoice(*voices_[i]);
  }
}

// Must be called under the voice lock. Several voices may share a tag, so the search goes on past
// those that do not qualify.
TVanticVoice* TVanticPlugin::FindVoice(std::int64_t tag, bool soundingOnly) {
  for (int i = 0; i < voices_.ActiveCount; ++i) {
    TVanticVoice* voice = voices_[i];
    if (voice->Tag != tag) continue;
    if (!soundingOnly || (voice->Stage == VoiceStage::Sounding && !voice->Killed)) return voice;
  }
  return nullptr;
}

/// Called under the process lock and the voice lock.
void TVanticPlugin::ReleaseVoice(TVanticVoice& voice) {
  // Must be read before the stage is changed below.
  const bool wasReleased = voice.Stage == VoiceStage::Ended || voice.Stage == VoiceStage::Released;
  const bool pedalIsDown = voice.Channel < channels_.size() && channels_[voice.Channel].Sustain;
  if (voice.Stage != VoiceStage::Ended) voice.Stage = VoiceStage::Released;
  // While a pedal is down, the stage changes to Released but the plug-in is not told. Lifting the
  // pedal sets ReleasePending, which does not count as released here, so the next FlushVoices gets
  // past this line.
  if (wasReleased || voice.HeldBySostenuto || pedalIsDown || voice.ReleaseSent || voice.Handle == -1) return;
  // Set before the call. If the plug-in fails in it, KillAllVoices does not send the release again
  // on its second pass.
  voice.ReleaseSent = true;
  if (RendersVoices()) Call([&] { plug_->ReleaseVoice(voice.Handle); });
}

/// Called under the process lock and the voice lock. Afterwards, the voice can be reused.
void TVanticPlugin::RecycleVoice(TVanticVoice& voice) {
  // Runs even if the plug-in throws in KillVoice, so that a failed voice does not stay in the
  // active list.
  const AtExit recycled([&] {
    voice.Reset();
    voices_.Release(&voice);
  });
  if (voice.Killed && voice.Handle != -1 && RendersVoices()) Call([&] { plug_->KillVoice(voice.Handle); });
}

// Takes voices from the end of the list until none is active. The recursive call below locks both
// mutexes again on the same thread, so they have to be recursive.
void TVanticPlugin::KillAllVoices() {
  const std::scoped_lock processLock(processLock_);
  const std::scoped_lock voiceLock(voiceLock_);
  try {
    while (voices_.ActiveCount > 0) {
      TVanticVoice& voice = *voices_[voices_.ActiveCount - 1];
      if (voice.Stage == VoiceStage::Sounding) ReleaseVoice(voice);
      voice.Killed = true;
      RecycleVoice(voice);
    }
  } catch (const EForeignCode& error) {
    // This ends the recursion, because a plug-in that has crashed is not called again.
    KillAllVoices();
    Host().PluginFailed(error.Message());
  }
}

// Does the work that other methods have only marked: it recycles killed and ended voices and sends
// releases that a pedal has delayed. It runs backwards, because recycling removes voices from the
// active list.
void TVanticPlugin::FlushVoices() {
  if (voices_.ActiveCount == 0) return;
  const std::scoped_lock processLock(processLock_);
  const std::scoped_lock voiceLock(voiceLock_);
  for (int i = voices_.ActiveCount - 1; i >= 0; --i) {
    TVanticVoice& voice = *voices_[i];
    if (voice.Killed || voice.Stage == VoiceStage::Ended) {
      RecycleVoice(voice);
    } else if (voice.Stage == VoiceStage::ReleasePending) {
      voice.HeldBySostenuto = false;
      ReleaseVoice(voice);
    }
    // The plug-in may have ended more voices during the call.
    i = std::min(i, +voices_.ActiveCount);
  }
}

void TVanticPlugin::SetSustain(int channel, bool down) {
  if (channel < 0 || channel >= static_cast<int>(channels_.size())) return;
  // FlushVoices takes the process lock, so it has to run before the voice lock is taken.
  if (down) FlushVoices();  // otherwise, the pedal would hold voices again that were released in this block
  const std::scoped_lock lock(voiceLock_);
  ChannelState& state = channels_[static_cast<std::size_t>(channel)];
  if (state.Sustain && !down) {
    for (int i = 0; i < voices_.ActiveCount; ++i) {
      TVanticVoice& voice = *voices_[i];
      // Voices of other channels are marked too. ReleaseVoice checks the pedal of the voice's own
      // channel and sets the stage back to Released if that pedal is still down.
      if (voice.Stage == VoiceStage::Released && !voice.HeldBySostenuto) voice.Stage = VoiceStage::ReleasePending;
    }
  }
  state.Sustain = down;
}

void TVanticPlugin::SetSostenuto(int channel, bool down) {
  if (channel < 0 || channel >= static_cast<int>(channels_.size())) return;
  if (down) FlushVoices();
  const std::scoped_lock lock(voiceLock_);
  ChannelState& state = channels_[static_cast<std::size_t>(channel)];
  // A repeated pedal message must not catch notes that were started after the pedal went down.
  if (state.Sostenuto == down) return;
  for (int i = 0; i < voices_.ActiveCount; ++i) {
    TVanticVoice& voice = *voices_[i];
    if (voice.Channel != channel) continue;
    if (down) {
      // Only voices whose note-off has not arrived are held. Those already released are left to
      // fade out.
      if (voice.Stage != VoiceStage::Released) voice.HeldBySostenuto = true;
    } else if (voice.HeldBySostenuto) {
      voice.HeldBySostenuto = false;
      // If the key is still down, the voice just loses its hold and plays on until its note-off.
      if (voice.Stage == VoiceStage::Released) voice.Stage = VoiceStage::ReleasePending;
    }
  }
  state.Sostenuto = down;
}

void TVanticPlugin::GetVoiceCounts(int& voices, int& outputVoices) const {
  voices = voices_.ActiveCount;
  outputVoices = outputVoices_.ActiveCount;
}

// Calls of the plug-in about its host voices. It identifies them by their addresses, which are checked.

void TVanticPlugin::ReleaseHostVoice(std::int64_t handle) {
  const std::scoped_lock processLock(processLock_);
  const std::scoped_lock voiceLock(voiceLock_);
  auto* voice = reinterpret_cast<TVanticVoice*>(handle);
  // The address is checked before it is dereferenced, since it comes from the plug-in.
  if (IsKnownVoice(voice) && voice->Tag != TVanticVoice::Free) ReleaseVoice(*voice);
}

void TVanticPlugin::DeleteHostVoice(std::int64_t handle, bool killed) {
  std::unique_lock lock(voiceLock_);
  auto* voice = reinterpret_cast<TVanticVoice*>(handle);
  const int index = voices_.IndexOf(voice);
  if (index >= 0) {
    if (killed) {
      // The handle is kept, so that RecycleVoice can still call KillVoice for it in a later
      // FlushVoices.
      voice->Killed = true;
    } else {
      // The plug-in has ended the voice itself. Without a handle it is not called for this voice
      // again, and NoteOn can see the stage if this happens inside StartVoice.
      voice->Handle = -1;
      voice->Stage = VoiceStage::Ended;
    }
  }
  if (index >= 0 && index < voices_.ActiveCount) return;
  lock.unlock();
  Host().Log(u"ERROR: voice should have been deleted already!");
}

std::int64_t TVanticPlugin::HostVoiceEvent(std::int64_t handle, std::int64_t event, std::int64_t value) {
  std::unique_lock lock(voiceLock_);
  auto* voice = reinterpret_cast<TVanticVoice*>(handle);
  if (!IsKnownVoice(voice) || voice->Tag == TVanticVoice::Free) return 0;
  TVoiceCallbackIf* source = voice->Source();
  // These are the answers from the note itself, with -1 as the length. The source is asked only
  // for VoiceQuery::Info, where its answer replaces them.
  TVoiceInfo info{-1, voice->Channel & 15, VolumeToVelocity(voice->Levels.Initial.Volume), 0, {}};
  const float release = static_cast<float>(voice->ReleaseVelocity) / 127;
  lock.unlock();  // the following code accesses foreign memory
  switch (event) {
    case VoiceQuery::Length:
      return info.Length;
    case VoiceQuery::Color:
      return info.Color;
    case VoiceQuery::Velocity:
      return FloatBits(info.Velocity);
    case VoiceQuery::ReleaseVelocity:
      return FloatBits(release);
    case VoiceQuery::ReleaseTime:
      // A faster release gives a shorter time: release velocity 0 gives 2, and 127 gives 0.
      return FloatBits(2 - release * 2);
    case VoiceQuery::Info:
      if (source) info = source->GetInfo();
      *reinterpret_cast<TVoiceInfo*>(value) = info;
      return 0;
    default:
      return 0;
  }
}

// Output voices. The plug-in is never called under their lock.

void TVanticPlugin::PrepareOutputVoices() {
  // BuildPorts calls this on each refresh, so only the voices still missing from the reserve are
  // created.
  const std::scoped_lock lock(outputVoiceLock_);
  while (ownedOutputVoices_.size() < PreparedVoices) {
    ownedOutputVoices_.push_back(std::make_unique<TOutputVoice>(*this));
    outputVoices_.Add(ownedOutputVoices_.back().get());
  }
}

std::int64_t TVanticPlugin::CreateOutputVoice(TVoiceParams* params, std::int32_t output, std::int64_t plugHandle) {
  const TVoiceParams levels = *params;
  // The plug-in gives the pitch in cents relative to middle C, so 440 becomes (440 + 6000) / 100 =
  // 64.4. The note then gets key 64 and pitch 64.4. Negative pitches and NaN become 0.
  const float voicePitch = (levels.Final.Pitch + MiddleCCents) / Cents;
  const float pitch = voicePitch > 0 ? voicePitch : 0;
  TVoiceInfo info{-1, 0, 0, 0, {}};
  // Asked before the lock is taken, because the answer comes from the plug-in.
  OutputVoiceEvent(plugHandle, VoiceQuery::Info, AddressOf(&info));
  const TOutputNote note{.PlugHandle = plugHandle,
                         .Output = output,
                         .Tag = static_cast<std::int64_t>(module_.NextUniqueID()),
                         .Key = std::nearbyint(pitch),
                         .Channel = static_cast<std::uint8_t>(info.Color & 15)};

  std::unique_lock lock(outputVoiceLock_);
  TOutputVoice* voice = outputVoices_.Reuse();
  if (!voice) {
    ownedOutputVoices_.push_back(std::make_unique<TOutputVoice>(*this));
    voice = ownedOutputVoices_.back().get();
    outputVoices_.AddActive(voice);
  }
  // The voice is filled in completely before the host sees it, because the host receives a pointer
  // to its callback.
  voice->Callback.SetParams(params, levels);
  voice->Note = note;
  voice->NoteOffSent = false;
  lock.unlock();

  const bool accepted = Host().OutputNoteOn({.Output = output,
                                             .Tag = note.Tag,
                                             .Velocity = ToMidiVelocity(info.Velocity),
                                             .Channel = note.Channel,
                                             .Length = info.Length,
                                             .Source = &voice->Callback,
                                             .Key = note.Key,
                                             .Pitch = pitch});
  if (accepted) return AddressOf(voice);
  lock.lock();
  // Nobody took the note, so the voice goes back to the list, and -1 tells the plug-in that there
  // is none.
  outputVoices_.Release(voice);
  return -1;
}

/// Called under the lock.
TOutputVoice* TVanticPlugin::FindOutputVoice(std::int64_t handle) const {
  auto* voice = reinterpret_cast<TOutputVoice*>(handle);
  const int index = outputVoices_.IndexOf(voice);
  // An ended voice counts as unknown although it is still in the active list, so a late or
  // repeated call for it has no effect.
  return index >= 0 && index < outputVoices_.ActiveCount && !voice->Ended ? voice : nullptr;
}

void TVanticPlugin::SendNoteEnd(const TOutputNote& note) {
  // The plug-in is asked for the release velocity, so this must happen before it is told to kill
  // the voice.
  const float velocity = FromBits(OutputVoiceEvent(note.PlugHandle, VoiceQuery::ReleaseVelocity));
  Host().OutputNoteOff(note.Output, note.Tag, ToMidiVelocity(velocity), note.Channel, false, note.Key);
}

void TVanticPlugin::SendOutputNoteOff(std::int64_t handle) {
  std::unique_lock lock(outputVoiceLock_);
  TOutputVoice* voice = FindOutputVoice(handle);
  if (!voice) return;
  // Keeps ReleaseOutputVoice from sending a second note-off. The note is then copied, because the
  // voice may be reused once the lock is free.
  voice->NoteOffSent = true;
  const TOutputNote note = voice->Note;
  lock.unlock();
  SendNoteEnd(note);
}

bool TVanticPlugin::ReleaseOutputVoice(std::int64_t handle) {
  std::unique_lock lock(outputVoiceLock_);
  TOutputVoice* voice = FindOutputVoice(handle);
  if (!voice) return false;
  // Set under the lock, so if two threads end the same voice, only one goes on and the other gets
  // false. The voice stays in the active list until RecycleOutputVoices removes it.
  voice->Ended = true;
  const bool noteOffSent = voice->NoteOffSent;
  const TOutputNote note = voice->Note;
  lock.unlock();
  if (!noteOffSent) SendNoteEnd(note);
  Host().OutputNoteKill(note.Output, note.Tag, note.Channel, note.Key);
  voice->Callback.ClearListeners();
  return true;
}

// Ends a voice from the side of the graph. The plug-in is told only if this call ended the voice,
// and its handle is read first, while the voice still belongs to this note.
void TVanticPlugin::EndOutputVoice(TOutputVoice& voice) {
  const std::int64_t plugHandle = voice.Note.PlugHandle;
  if (!ReleaseOutputVoice(AddressOf(&voice))) return;
  const std::scoped_lock lock(processLock_);
  Ask([&] { plug_->KillOutputVoice(plugHandle); });
}

/// Reuses voices one block after they have ended. Until then, notes that the plug-in has sent from its own thread may
/// still refer to them.
void TVanticPlugin::RecycleOutputVoices() {
  constexpr int nextBlock = 2;
  const std::scoped_lock lock(outputVoiceLock_);
  for (int i = outputVoices_.ActiveCount - 1; i >= 0; --i) {
    TOutputVoice& voice = *outputVoices_[i];
    // The count rises only for ended voices. The first pass after the end makes it 1 and the
    // second makes it 2, which frees the voice.
    if (!voice.Ended || ++voice.BlocksSinceEnd < nextBlock) continue;
    voice.Callback.ClearListeners();
    voice.Ended = false;
    voice.BlocksSinceEnd = 0;
    outputVoices_.ReleaseAt(i);
  }
}

void TVanticPlugin::FinishBlock() {
  if (outputVoices_.ActiveCount > 0) RecycleOutputVoices();
  while (outputVoices_.ActiveCount > 0) {
    TOutputVoice* abandoned = nullptr;
    {
      const std::scoped_lock lock(outputVoiceLock_);
      for (int i = 0; i < outputVoices_.ActiveCount && !abandoned; ++i) {
        if (!outputVoices_[i]->Ended && outputVoices_[i]->Callback.IsAbandoned()) abandoned = outputVoices_[i];
      }
    }
    // The voice is ended outside the lock, because that calls the host and the plug-in. The list
    // may have changed afterwards, so the search starts again. Ended voices are skipped, so a
    // voice is not picked twice.
    if (!abandoned) return;
    EndOutputVoice(*abandoned);
  }
}

// Expects the plug-in's own handle, not the address that CreateOutputVoice returned.
std::int64_t TVanticPlugin::OutputVoiceEvent(std::int64_t plugHandle, std::int64_t event, std::int64_t value) {
  return Ask([&] { return plug_->OutputVoiceEvent(plugHandle, event, value, 0); });
}

std::int64_t TOutputVoiceCallback::Ask(std::int64_t event, std::int64_t value) {
  return plugin_.OutputVoiceEvent(voice_.Note.PlugHandle, event, value);
}

// Keeps the pointer to the plug-in's live record as well as the copy that was taken when the note
// started.
void TOutputVoiceCallback::SetParams(TVoiceParams* live, const TVoiceParams& copy) {
  live_ = live;
  copy_ = copy;
}

std::int32_t TOutputVoiceCallback::GetLength() { return static_cast<std::int32_t>(Ask(VoiceQuery::Length)); }
std::int32_t TOutputVoiceCallback::GetColor() { return static_cast<std::int32_t>(Ask(VoiceQuery::Color)); }
// Float answers arrive as bits in the low half of the integer, so a plain cast would give a wrong
// number.
float TOutputVoiceCallback::GetVelocity() { return FromBits(Ask(VoiceQuery::Velocity)); }
float TOutputVoiceCallback::GetReleaseVelocity() { return FromBits(Ask(VoiceQuery::ReleaseVelocity)); }
float TOutputVoiceCallback::GetReleaseTime() { return FromBits(Ask(VoiceQuery::ReleaseTime)); }

TVoiceInfo TOutputVoiceCallback::GetInfo() {
  // These defaults are returned if the plug-in does not fill in the record.
  TVoiceInfo info{-1, 0, 0, 0, {}};
  Ask(VoiceQuery::Info, AddressOf(&info));
  return info;
}

int TOutputVoiceCallback::RemoveListener(TVoiceCallbackListenerIf* listener, bool release) {
  const int count = TVoiceCallbackIf::RemoveListener(listener, release);
  // When the last listener leaves with `release` set, the voice is also ended in the plug-in.
  // TVanticVoice::Attach passes false, so changing the source does not end it here.
  if (count == 0 && release) plugin_.EndOutputVoice(voice_);
  return count;
}

}  // namespace meshlo
