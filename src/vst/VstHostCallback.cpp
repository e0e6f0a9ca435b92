/*
 * Answers the calls that a VST 2 plug-in makes to its host. HostCallback finds the TVSTPlugin
 * behind the effect, Answer replies to general questions, and HandleHostOpcode does the rest once
 * the effect is known. Display and I/O changes are only noted as bits in requests_, so that they
 * are not carried out in the middle of the plug-in's own call. Automate reports a parameter at
 * once and queues it for ReportLateValues, and FillTimeInfo writes its answer to a slot that
 * belongs to the calling thread.
 */
#include <cmath>
#include <cstring>
#include <string_view>

#include "platform/Clock.h"
#include "runtime/MainQueue.h"
#include "vst/BarTime.h"
#include "vst/VstPlugin.h"

namespace meshlo {

using namespace vst2;

namespace {

constexpr std::int32_t HostVstVersion = 2400;
constexpr std::int32_t HostVersion = 10010;
constexpr std::int32_t AutomatableParameters = 2560;
constexpr const char* HostVendor = "Corvalis";
constexpr const char* HostProduct = "Vantic Wrapper";

std::intptr_t CopyText(void* target, const char* text) {
  if (!target) return 0;
  std::strcpy(static_cast<char*>(target), text);
  return 1;
}

// Returns 1 for yes, -1 for no and 0 for a null or unknown question. Without a plug-in there is no
// host to ask about resizing, so "sizeWindow" gets a yes.
std::intptr_t HostCanDo(const char* what, TVSTPlugin* plugin) {
  if (!what) return 0;
  const std::string_view text = what;
  if (text == "sizeWindow") return !plugin || plugin->Host().SupportsEditorResize() ? 1 : -1;
  for (const std::string_view yes : {"sendVstEvents", "sendVstMidiEvent", "supportShell", "sendVstTimeInfo",
                                     "supplyIdle", "acceptIOChanges", "receiveVstMidiEvent", "shellCategory"}) {
    if (text == yes) return 1;
  }
  for (const std::string_view no :
       {"receiveVstEvents", "receiveVstTimeInfo", "reportConnectionChanges", "asyncProcessing", "offline"}) {
    if (text == no) return -1;
  }
  return 0;
}

}  // namespace

std::intptr_t TVSTPlugin::HostCallback(AEffect* effect, std::int32_t opcode, std::int32_t index, std::intptr_t value,
                                       void* ptr, float /*opt*/) {
  // Closed plug-ins may still call. They receive only the answers that do not need a TVSTPlugin.
  if (effect && effect->resvd1 == Closed) return Answer(nullptr, false, opcode, index, value, ptr);
  auto* plugin = effect ? reinterpret_cast<TVSTPlugin*>(effect->resvd1) : nullptr;
  // Covers calls without an effect, and those of an effect whose resvd1 is still zero.
  if (!plugin) plugin = underConstruction_;
  return ServeForeign([&] { return Answer(plugin, effect != nullptr, opcode, index, value, ptr); });
}

std::intptr_t TVSTPlugin::Answer(TVSTPlugin* plugin, bool hasEffect, std::int32_t opcode, std::int32_t index,
                                 std::intptr_t value, void* ptr) {
  switch (opcode) {
    case audioMasterVersion:
      return HostVstVersion;
    case audioMasterCurrentId:
      return plugin && (plugin->Record.Flags & PluginRecordFlag::SubPlugin) ? plugin->uniqueId_ : 0;
    case audioMasterGetVendorString:
      return CopyText(ptr, HostVendor);
    case audioMasterGetProductString:
      return CopyText(ptr, HostProduct);
    case audioMasterGetVendorVersion:
      return HostVersion;
    case audioMasterCanDo:
      return HostCanDo(static_cast<const char*>(ptr), plugin);
    case audioMasterUpdateDisplay:
      if (hasEffect && plugin) plugin->requests_ |= DisplayUpdate;
      return 0;
    default:
      // These opcodes may call back into the plug-in or change its state, so they need an effect
      // both in the call and in the object. Otherwise the answer is 0.
      return hasEffect && plugin && plugin->effect_ ? plugin->HandleHostOpcode(opcode, index, value, ptr) : 0;
  }
}

void TVSTPlugin::UpdateDisplay() {
  if (Editor && Editor->IsOpen) {
    IdleEditor();
    Host().EditorResized();
  }
  if (!ownPrograms_ && GetCurrentProgram() != currentProgram_.Program) StoreCurrentProgram();
  if (UpdateProgramName()) StoreCurrentProgram();
  UpdateLatency(true);
  // A different parameter count makes the stored plug-in information outdated, so it is read again
  // under the processing lock.
  if (CountParams() != ParamCount) UpdateIO();
  Host().PluginChanged(PluginChangeFlag::Display | PluginChangeFlag::ParamCount | PluginChangeFlag::Refresh4);
}

void TVSTPlugin::UpdateIO() {
  const ProcessingLock lock(*this);  // no block may run until the owner has adapted its buffers
  UpdatePluginInfo();
  Host().IOChanged();
}

std::intptr_t TVSTPlugin::HandleHostOpcode(std::int32_t opcode, std::int32_t index, std::intptr_t value, void* ptr) {
  switch (opcode) {
    case audioMasterAutomate:
      if (index >= 0 && index < CountParams()) Automate(index);
      return 0;
    case audioMasterIdle:
      if (!loading_ && MainQueue::OnMainThread()) Idle();
      requests_ |= EditorSizeCheck;
      return 0;
    case audioMasterPinConnected:
      // VST 2 inverts this answer: 0 means connected. A value of 0 asks about an input, any other
      // about an output.
      return !Host().IsBusConnected(index, value == 0);
    case audioMasterWantMidi:
      wantsMidi_ = true;
      TakesNotes = true;
      return 0;
    case audioMasterGetTime: {
      VstTimeInfo* info = FillTimeInfo(static_cast<std::int32_t>(value));
      if (ptr) std::memcpy(ptr, info, sizeof *info);
      return reinterpret_cast<std::intptr_t>(info);
    }
    case audioMasterProcessEvents:
      if (ptr) SendEventsToHost(*static_cast<const VstEvents*>(ptr));
      return 0;
    case audioMasterTempoAt:
      // VST 2 expects the tempo in 1/10000 BPM, so 120.5 becomes 1205000.
      return std::lrint(Tempo * 10000);
    case audioMasterGetNumAutomatableParameters:
      return AutomatableParameters;
    case audioMasterIOChanged:
      UpdateLatency(true);
      requests_ |= IOChange;
      return 1;
    case audioMasterNeedIdle:
      needsIdle_ = true;
      return 0;
    case audioMasterSizeWindow:
      // The exchange uses up the refusal, so a second request during opening is served. A call
      // from another thread fails the first test and leaves the flag set.
      if (MainQueue::OnMainThread() && std::exchange(refusesNextSize_, false)) return 0;
      ResizeEditor(index, static_cast<int>(value));
      return 1;
    case audioMasterGetSampleRate:
      return SampleRate;
    case audioMasterGetBlockSize:
      return BlockSize;
    case audioMasterGetInputLatency:
      return InputLatency;
    case audioMasterGetOutputLatency:
      return OutputLatency;
    case audioMasterWillReplaceOrAccumulate:
      return replaces_ ? 1 : 2;
    case audioMasterGetCurrentProcessLevel:
      return IsOffline() ? kVstProcessLevelOffline : kVstProcessLevelUnknown;
    case audioMasterGetAutomationState:
      return kVstAutomationReadWrite;
    case audioMasterGetLanguage:
      return kVstLangEnglish;
    case audioMasterGetDirectory:
      return reinterpret_cast<std::intptr_t>(directory_.c_str());
    default:
      return 0;
  }
}

/// Reports a parameter that the plug-in has changed. The value is read from the plug-in, because some editors pass it
/// in the parameter's own unit. Other plug-ins return the old value until their audio thread has processed the change,
/// so the value is read again later.
void TVSTPlugin::Automate(int index) {
  const float value = GetParamValue(index);
  Host().ParamChanged(index, value);
  // The block number tells ReportLateValues how long the value may still change.
  automated_.Post({index, value, blocks_});
}

void TVSTPlugin::ReportLateValues() {
  constexpr std::uint32_t wholeBlock = 2;  // the first block may have begun before the change
  Automated last;
  automated_.Drain([&](Automated entry) {
    const float value = GetParamValue(entry.Param);
    // The second test covers a parameter that was queued several times in a row: its next entry
    // still holds the old value, but the entry before it has just reported the new one.
    const bool isKnown = value == entry.Reported || (entry.Param == last.Param && value == last.Reported);
    if (!isKnown) Host().ParamChanged(entry.Param, value);
    entry.Reported = value;
    last = entry;
    // For a change in block 10, the entry is posted again in block 11 (1 < 2) and dropped after
    // the check in block 12. If the plug-in is not active, no block will change the value, so one
    // check is enough.
    if (Active && blocks_ - entry.Block < wholeBlock) automated_.Post(entry);
  });
}

// The plug-in receives a pointer to the result, so threads need separate slots to avoid
// overwriting each other's times. A thread keeps the slot it has claimed; when none is free, the
// last one is shared.
VstTimeInfo& TVSTPlugin::TimeOfThread() {
  const std::thread::id self = std::this_thread::get_id();
  for (ThreadTime& time : times_) {
    // Must be a fresh, empty ID in each round, because a failed exchange writes the slot's actual
    // owner into it.
    std::thread::id owner;
    if (time.Thread == self || time.Thread.compare_exchange_strong(owner, self)) return time.Info;
  }
  return times_.back().Info;
}

VstTimeInfo* TVSTPlugin::FillTimeInfo(std::int32_t request) {
  constexpr std::uint32_t position = 1, clock = 2, cycleBounds = 8;
  VstTimeInfo info{};
  info.samplePos = static_cast<double>(SongPosition);
  info.sampleRate = SampleRate;
  info.flags = kVstAutomationWriting | kVstAutomationReading;
  // Reading clears the flag, so a change of the transport is announced in one answer only.
  if (transportChanged_.exchange(false)) info.flags |= kVstTransportChanged;

  const bool cycle = (request & kVstCyclePosValid) && cyclePositions_;
  TTimeInfo host;
  if (Playing || cycle || (request & (kVstPpqPosValid | kVstBarsValid | kVstClockValid))) {
    // The cycle bounds are also needed while playing, to set kVstTransportCycleActive below.
    // Playing with no request bits asks for 1 | 8 = 9; a stopped transport with only the clock
    // requested asks for 1 | 2 = 3.
    Host().GetTimeInfo(position | (request & kVstClockValid ? clock : 0) | (cycle || Playing ? cycleBounds : 0), host);
  }
  if (Playing) {
    info.flags |= kVstTransportPlaying;
    // An empty or reversed range does not count as a cycle.
    if (host.CycleEnd > host.CycleStart) info.flags |= kVstTransportCycleActive;
  }
  const TBarTime bar = ComputeBarTime(*this, host);
  if (request & kVstNanosValid) {
    info.nanoSeconds = GetPerformanceSeconds() * 1e9;
    info.flags |= kVstNanosValid;
  }
  if (request & kVstPpqPosValid) {
    info.ppqPos = host.Position;
    info.flags |= kVstPpqPosValid;
  }
  if (request & kVstTempoValid) {
    info.tempo = Tempo;
    info.flags |= kVstTempoValid;
  }
  if (request & kVstBarsValid) {
    info.barStartPos = bar.BarStart;
    info.flags |= kVstBarsValid;
  }
  if (cycle) {
    info.cycleStartPos = host.CycleStart;
    info.cycleEndPos = host.CycleEnd;
    info.flags |= kVstCyclePosValid;
  }
  if (request & kVstTimeSigValid) {
    info.timeSigNumerator = bar.Numerator;
    info.timeSigDenominator = bar.Denominator;
    // The numerator and denominator are filled in regardless, but are marked as valid only if
    // there is a signature.
    if (bar.HasSignature) info.flags |= kVstTimeSigValid;
  }
  // Without a clock length there is no distance to the next clock, and the missing flag tells the
  // plug-in so.
  if ((request & kVstClockValid) && host.SamplesPerClock > 0) {
    info.samplesToNextClock = bar.SamplesToNextClock;
    info.flags |= kVstClockValid;
  }
  VstTimeInfo& answer = TimeOfThread();
  // Copied as a whole, so flags and values from the thread's previous request do not linger.
  answer = info;
  return &answer;
}

}  // namespace meshlo
