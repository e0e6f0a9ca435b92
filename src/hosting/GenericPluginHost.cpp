/*
 * Turns the calls of a generic plug-in into calls of the host behind its TGenericPlugin. The
 * methods wrap their work in a lambda and hand it to Serve, which runs it at once in the calling
 * thread, or to ServeOnMainThread, which may queue it. Calls that return a value use Serve, as the
 * plug-in waits for the answer. Lambdas for Serve may capture arguments by reference because they
 * end before the method returns. Those for ServeOnMainThread may run later and capture nothing.
 */
#include "hosting/GenericPluginHost.h"

#include "hosting/GenericPluginEditor.h"
#include "runtime/MainQueue.h"

namespace meshlo {

namespace {

constexpr std::uint32_t ResizesEditorsFlag = 1;
// Splits the change byte in two: bit 64 asks for an update of the buses, and the bits 1 to 32
// (mask 64 - 1 = 63) go to the host as they are. Bit 128 is in neither mask and is ignored.
constexpr std::uint8_t BusesChangedBit = 64;
constexpr std::uint8_t PluginChangeBits = BusesChangedBit - 1;

}  // namespace

// Asks the host about editor resizing only once. GetFlags returns the stored answer without using
// plugin_, so it still works after Orphan.
TGenericPluginHost::TGenericPluginHost(TGenericPlugin& plugin)
    : plugin_(&plugin), flags_(plugin.Host().SupportsEditorResize() ? ResizesEditorsFlag : 0) {}

// Entries queued by ServeOnMainThread hold a bare pointer to this object and carry it as their
// key. They must leave the queue before the object is gone.
TGenericPluginHost::~TGenericPluginHost() { MainQueue::Remove(this); }

/// Runs a function that uses windows, or that reads the plug-in's properties again, on the main thread. The plug-in may
/// call the host from any thread.
void TGenericPluginHost::ServeOnMainThread(std::function<void(TGenericPlugin&)> function) {
  if (MainQueue::OnMainThread()) return Serve(function);
  // The queued call goes through Serve too, which reads plugin_ only when it runs, so nothing
  // happens if Orphan was called in between. The function is moved into the entry because the
  // caller's copy ends with this call.
  MainQueue::Queue([this, function = std::move(function)] { Serve(function); }, this);
}

void TGenericPluginHost::PluginLoaded() {
  ServeOnMainThread([](TGenericPlugin& plugin) { plugin.FinishLoading(); });
}

void TGenericPluginHost::ParamAutomated(std::int32_t index, float value) {
  Serve([&](TGenericPlugin& plugin) { plugin.Host().ParamChanged(index, value); });
}

void TGenericPluginHost::EditorResized(generic::Bool) {
  ServeOnMainThread([](TGenericPlugin& plugin) {
    // The editor takes its new size before the host hears of it. Without an editor, only the host
    // is told. The cast relies on the editor of a generic plug-in being a TGenericPluginEditor.
    if (plugin.Editor) static_cast<TGenericPluginEditor&>(*plugin.Editor).UpdateSize();
    plugin.Host().EditorResized();
  });
}

void TGenericPluginHost::LatencyChanged() {
  Serve([&](TGenericPlugin& plugin) {
    // Comes first because the host may ask for the latency while it handles LatencyChanged.
    plugin.UpdateLatency(false);
    plugin.Host().LatencyChanged();
  });
}

void TGenericPluginHost::PluginChanged(std::uint8_t changes, generic::Bool) {
  // One call can take both ways. With changes = 65, bits is 1 and goes to the host in the calling
  // thread, then bit 64 has the buses updated on the main thread. With 64 alone, bits is 0 and
  // this first step is skipped.
  if (const std::uint8_t bits = changes & PluginChangeBits) {
    Serve([&](TGenericPlugin& plugin) { plugin.Host().PluginChanged(bits); });
  }
  if (!(changes & BusesChangedBit)) return;
  ServeOnMainThread([](TGenericPlugin& plugin) { plugin.UpdateBuses(); });
}

void TGenericPluginHost::OutputParamValue(std::int32_t index, std::int32_t value) {
  Serve([&](TGenericPlugin& plugin) { plugin.Host().OutputParamValue(index, value); });
}

void TGenericPluginHost::ParamsAdded(std::int32_t first, std::int32_t count) {
  Serve([&](TGenericPlugin& plugin) { plugin.Host().ParamsAdded(first, count); });
}

void TGenericPluginHost::ShowHint(const char* text, generic::Bool flag) {
  // The text is converted inside the lambda, so that an exception from ToUtf16 is caught as well.
  // MessageBox and Log do the same.
  Serve([&](TGenericPlugin& plugin) { plugin.Host().ShowHint(ToUtf16(text), flag == 1); });
}

std::uint32_t TGenericPluginHost::MessageBox(const char* text, std::uint32_t flags) {
  return Serve([&](TGenericPlugin& plugin) {
    return static_cast<std::uint32_t>(plugin.Host().MessageBox(ToUtf16(text), static_cast<int>(flags)));
  });
}

void TGenericPluginHost::Log(const char* text, generic::Bool, std::int32_t indentStep, generic::Bool) {
  Serve([&](TGenericPlugin& plugin) { plugin.Host().Log(ToUtf16(text), indentStep); });
}

void TGenericPluginHost::ShowProgress(std::int32_t percent) {
  Serve([&](TGenericPlugin& plugin) { plugin.Host().ShowProgress(percent); });
}

generic::Bool TGenericPluginHost::ResizesEditorAtOnce() {
  return Serve([&](TGenericPlugin& plugin) { return plugin.Host().ResizesEditorAtOnce(); });
}

generic::Bool TGenericPluginHost::IsBusConnected(std::int32_t index, generic::Bool input) {
  return Serve([&](TGenericPlugin& plugin) { return plugin.Host().IsBusConnected(index, input == 1); });
}

void TGenericPluginHost::GetTimeInfo(std::uint32_t request, TTimeInfo* info) {
  Serve([&](TGenericPlugin& plugin) { plugin.Host().GetTimeInfo(request, *info); });
}

std::int32_t TGenericPluginHost::ConvertTime(generic::Bool toSamples, std::int32_t amount) {
  return Serve([&](TGenericPlugin& plugin) { return plugin.Host().ConvertTime(toSamples == 1, amount); });
}

void TGenericPluginHost::OutputMidiMessage(std::uint32_t message, generic::Bool) {
  Serve([&](TGenericPlugin& plugin) { plugin.Host().OutputMidiMessage(message); });
}

void TGenericPluginHost::OutputSysex(std::uint8_t port, const void* data, std::uint32_t count) {
  Serve([&](TGenericPlugin& plugin) { plugin.Host().OutputSysex(port, static_cast<int>(count), data); });
}

generic::Bool TGenericPluginHost::OutputNoteOn(std::int32_t output, std::int64_t tag, std::uint8_t velocity,
                                               std::uint8_t channel, std::int32_t length, generic::Bool isLive,
                                               std::uint32_t note) {
  return Serve([&](TGenericPlugin& plugin) {
    // The plug-in passes whole note numbers, the host takes fractional ones. Note 60 becomes 60.0
    // for both Key and Pitch, so the two start out equal.
    const auto key = static_cast<float>(note);
    return plugin.Host().OutputNoteOn({.Output = output,
                                       .Tag = tag,
                                       .Velocity = velocity,
                                       .Channel = channel,
                                       .Length = length,
                                       .IsLive = isLive != 0,
                                       .Key = key,
                                       .Pitch = key});
  });
}

void TGenericPluginHost::OutputNoteOff(std::int32_t output, std::int64_t tag, std::uint8_t velocity,
                                       std::uint8_t channel, generic::Bool isLive, std::int32_t note) {
  Serve([&](TGenericPlugin& plugin) {
    plugin.Host().OutputNoteOff(output, tag, velocity, channel, isLive != 0, static_cast<float>(note));
  });
}

void TGenericPluginHost::OutputNoteKill(std::int32_t output, std::int64_t tag, std::uint8_t channel) {
  Serve([&](TGenericPlugin& plugin) { plugin.Host().OutputNoteKill(output, tag, channel, 0); });
}

}  // namespace meshlo
