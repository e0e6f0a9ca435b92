/*
 * Carries the hosted plug-in's calls outwards. Parameter changes, MIDI, locks and dialogs go to
 * the wrapper's own host, mostly as requests with a number. Calls about loading, latency, buses or
 * failures go to the wrapper, which updates its own buffers and state. Musical time is computed
 * here, from the wrapper's song position and from the tempo and sample rate that the hosted
 * plug-in currently has.
 */
#include "wrapper/WrapperHost.h"

#include <bit>
#include <cmath>

#include "wrapper/Wrapper.h"

namespace meshlo {

// 0 means that the length is unknown, because no plug-in is loaded or its tempo is not positive.
// At 48000 Hz and a tempo of 120, the result is 24000.
double WrapperHost::SamplesPerQuarter() const {
  const TBaseAudioPlugin* plugin = wrapper_.Hosted();
  return plugin && plugin->Tempo > 0 ? plugin->SampleRate * 60.0 / plugin->Tempo : 0;
}

void WrapperHost::ParamChanged(int index, float value) {
  wrapper_.Host.NotifyParamChanged(wrapper_.HostTag, index, std::bit_cast<std::int32_t>(value));
}

void WrapperHost::EditorResized() { wrapper_.Request(HostRequest::EditorResized); }

void WrapperHost::ShowHint(StringView text, int) { wrapper_.ShowHint(text); }

void WrapperHost::GetTimeInfo(std::uint32_t, TTimeInfo& info) {
  info = {};
  info.Position = wrapper_.SongTime().Quarters;
  // An unknown tempo gives 0 here, not an error.
  info.SamplesPerClock = static_cast<std::uint32_t>(std::lrint(SamplesPerQuarter() / ClocksPerQuarter));
}

void WrapperHost::OutputMidiMessage(std::uint32_t message) {
  // Only the low three bytes are sent. 0x01643C90 becomes 0x643C90.
  wrapper_.Host.SendMIDIOut(wrapper_.HostTag, message & 0xFFFFFF);
}

void WrapperHost::OutputSysex(int port, int, const void* data) {
  wrapper_.Request(HostRequest::Sysex, port, reinterpret_cast<std::int64_t>(data));
}

void WrapperHost::ShowProgress(int percent) { wrapper_.ShowProgress({}, percent, 100); }

void WrapperHost::PluginLoaded() {
  // The buffers come first, so that they already fit the plug-in when it is reported.
  wrapper_.PrepareBuffers();
  wrapper_.ReportAll();
}

int WrapperHost::ConvertTime(bool toSamples, int amount) {
  const double samplesPerTick = SamplesPerQuarter() / TicksPerQuarter;
  // Also prevents a division by 0 below. At 250 samples per tick, 2 ticks give 500 samples, and
  // 600 samples give 2.4, rounded to 2 ticks.
  if (samplesPerTick <= 0) return 0;
  return static_cast<int>(std::lrint(toSamples ? amount * samplesPerTick : amount / samplesPerTick));
}

void WrapperHost::PluginFailed(StringView message) { wrapper_.FailNextBlock(message); }

void WrapperHost::LockProcessing(bool lock) {
  lock ? wrapper_.Host.LockProcessing() : wrapper_.Host.UnlockProcessing();
}

void WrapperHost::SuspendProcessing(bool suspend) {
  suspend ? wrapper_.Host.SuspendProcessing() : wrapper_.Host.ResumeProcessing();
}

void WrapperHost::ProcessSilence() { wrapper_.ProcessSilence(); }

void WrapperHost::PluginChanged(std::uint8_t flags) { wrapper_.ReportChanges(flags); }

void WrapperHost::LatencyChanged() { wrapper_.ReportLatency(); }

void WrapperHost::IOChanged() { wrapper_.PrepareBuffers(); }

int WrapperHost::MessageBox(StringView text, int flags) {
  return static_cast<int>(wrapper_.Request(HostRequest::MessageBox, HostText(text), flags));
}

bool WrapperHost::GetParamMenu(int index, int item, TParamMenuLine& line) {
  const auto* entry =
      reinterpret_cast<const TParamMenuEntry*>(wrapper_.Request(HostRequest::ParamMenuEntry, index, item));
  // Cleared before the test, so that the caller gets an empty line along with false.
  line = {};
  if (!entry || !entry->Text) return false;
  line = {ToUtf16(entry->Text), static_cast<std::uint32_t>(entry->Flags)};
  return true;
}

void WrapperHost::ParamMenuCommand(int index, int item) {
  wrapper_.Request(HostRequest::ParamMenuCommand, index, item);
}

}  // namespace meshlo
