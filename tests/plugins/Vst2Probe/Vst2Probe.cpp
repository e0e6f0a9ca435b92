/*
 * Acts as a VST 2 effect whose behaviour is set, and whose calls are recorded, in one probe object
 * shared by all instances. VSTPluginMain builds an instance from the probe's settings, and
 * Dispatch and Process then consult the probe on each call. Settings that are copied into the
 * effect, such as the number of programs or the latency, must be made before the instance is
 * created. Values and program names belong to the instance, while the chunk is common to all.
 */
#include "plugins/Vst2Probe/Vst2Probe.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

#include "runtime/Relaxed.h"
#include "vst/FourCC.h"

using namespace meshlo::vst2;

#define EXPORT extern "C" __attribute__((visibility("default")))

// An effect with three parameters, which multiplies its input by the first one.

namespace {

constexpr int ParamCount = 3;

// Reached from outside the library through GetProbe.
Vst2Probe probe;
std::mutex probeLock;  // several instances may write at the same time

struct Plugin {
  AEffect Effect{};
  meshlo::Relaxed<int> Program = 0;
  meshlo::Relaxed<float> Values[4][ParamCount] = {};  // hosts set them while blocks are processed
  std::string Names[4] = {"One", "Two", "Three", "Four"};
};

Plugin& Of(AEffect* effect) { return *static_cast<Plugin*>(effect->object); }

[[gnu::no_sanitize("undefined")]] std::intptr_t Dispatch(AEffect* effect, std::int32_t opcode, std::int32_t index,
                                                         std::intptr_t value, void* ptr, float) {
  Plugin& plugin = Of(effect);
  // For these opcodes ptr holds text to read. For others it may be a buffer still to be filled, or
  // no text at all, so the record gets an empty string.
  const bool hasText = opcode == effSetChunk || opcode == effCanDo;
  {
    // Held only while recording. effProcessEvents locks the same mutex below, and would block
    // forever if this lock lasted until then.
    const std::scoped_lock lock(probeLock);
    probe.Calls.push_back(Vst2Call(opcode, index, value, hasText ? static_cast<char*>(ptr) : ""));
  }
  switch (opcode) {
    case effClose:
      // The instance stays allocated, so its AEffect can still be used after the close.
      if (probe.StaysAfterClose) return 0;
      // Closing an older instance leaves the pointer to the newest one alone.
      if (probe.Effect == effect) probe.Effect = nullptr;
      delete &plugin;
      return 0;
    case effSetProgram:
      // A number out of range is ignored, and the current program stays.
      if (value >= 0 && value < effect->numPrograms) plugin.Program = static_cast<int>(value);
      if (probe.ForgetsEdits) {
        probe.Chunk = "factory";
        std::ranges::fill(plugin.Values[plugin.Program], 0.f);
      }
      return 0;
    case effGetProgram:
      return plugin.Program;
    case effSetProgramName:
      plugin.Names[plugin.Program] = static_cast<char*>(ptr);
      return 0;
    case effGetProgramName:
      std::strcpy(static_cast<char*>(ptr), plugin.Names[plugin.Program].c_str());
      return 0;
    case effGetParamName:
      std::strcpy(static_cast<char*>(ptr), probe.ParamNames[index].c_str());
      return 0;
    case effGetParamDisplay:
      std::strcpy(static_cast<char*>(ptr), plugin.Values[plugin.Program][index] < 0.5f ? "low" : "high");
      return 0;
    case effMainsChanged:
      if (probe.CrashWhenActivated) *static_cast<volatile int*>(nullptr) = 0;
      return 0;
    case effEditIdle:
      if (probe.CrashWhenIdle) *static_cast<volatile int*>(nullptr) = 0;
      return 0;
    // Gives out a pointer into the probe's chunk, not a copy; it holds until the chunk is next
    // changed.
    case effGetChunk:
      if (probe.CrashInChunk) *static_cast<volatile int*>(nullptr) = 0;
      *static_cast<void**>(ptr) = probe.Chunk.data();
      return static_cast<std::intptr_t>(probe.Chunk.size());
    case effSetChunk:
      if (probe.CrashInSetChunk) *static_cast<volatile int*>(nullptr) = 0;
      if (probe.ChunkSelectsFirst) plugin.Program = 0;
      // Runs before the new chunk is stored, so the callback still sees the old one.
      if (probe.OnSetChunk) probe.OnSetChunk();
      // The length comes from value, so zero bytes inside the chunk are kept.
      probe.Chunk.assign(static_cast<char*>(ptr), static_cast<std::size_t>(value));
      return 1;
    case effProcessEvents: {
      const std::scoped_lock lock(probeLock);
      const auto* events = static_cast<VstEvents*>(ptr);
      for (int i = 0; i < events->numEvents; ++i) {
        const VstEvent* const* list = events->events;
        // Copies the event, because the host's list need not outlive this call.
        probe.Events.push_back(*reinterpret_cast<const VstMidiEvent*>(list[i]));
      }
      return 1;
    }
    case effGetInputProperties:
    case effGetOutputProperties:
      if (index >= std::ssize(probe.PinArrangements)) return 0;
      static_cast<VstPinProperties*>(ptr)->arrangementType = probe.PinArrangements[static_cast<std::size_t>(index)];
      return 1;
    case effEditOpen:
      for (int i = 0; i < probe.SizeRequests; ++i) {
        probe.SizeAnswers.push_back(probe.Host(effect, audioMasterSizeWindow, 100, 50, nullptr, 0));
      }
      return 1;
    case effEditGetRect: {
      // Static, since the host reads it after the call returns. It is 100 wide and 50 high, the
      // size that effEditOpen requests.
      static ERect rect{0, 0, 50, 100};
      *static_cast<ERect**>(ptr) = &rect;
      return 1;
    }
    case effEditKeyDown:
    case effEditKeyUp:
      return 1;
    case effGetPlugCategory:
      // Presents itself as a shell only if the host named no plug-in when it called the entry
      // point.
      return probe.IsShell && probe.IdFromEntry == 0 ? kPlugCategShell : 0;
    case effShellGetNextPlugin:
      // Clears the flag while reading it: the first call lists "Only", and the second returns 0,
      // which ends the list.
      if (!std::exchange(probe.IsShell, false)) return 0;
      std::strcpy(static_cast<char*>(ptr), "Only");
      return 0x4F6E6C79;
    case effGetVendorString:
      std::strcpy(static_cast<char*>(ptr), probe.Vendor.c_str());
      return 1;
    case effVendorSpecific:
      if (static_cast<std::uint32_t>(index) != meshlo::FourCCToInt("stCa")) return 0;
      std::ranges::copy(probe.Vst3Class, static_cast<std::uint8_t*>(ptr));
      return 1;
    case effGetVstVersion:
      return 2400;
    case effCanDo:
      // Follows the VST 2 convention: 1 is yes, -1 is no, and 0 is don't know.
      if (std::strcmp(static_cast<char*>(ptr), "sendVstMidiEvent") == 0) return probe.SendsMidi ? 1 : -1;
      return std::strcmp(static_cast<char*>(ptr), "receiveVstMidiEvent") == 0 ? (probe.TakesMidi ? 1 : -1) : 0;
    default:
      return 0;
  }
}

[[gnu::no_sanitize("undefined")]] void Process(AEffect* effect, float** inputs, float** outputs, std::int32_t frames) {
  if (probe.CrashInProcess) *static_cast<volatile int*>(nullptr) = 0;
  {
    const std::scoped_lock lock(probeLock);
    probe.LongestBlock = std::max(probe.LongestBlock, frames);
  }
  // Read once per block, so a change during the block is heard from the next one.
  const float gain = Of(effect).Values[Of(effect).Program][0];
  // Runs from the last channel to the first. If the buffers lie one after another, the four extra
  // values written past a channel land on the start of the next one, which is already finished,
  // and so remain there.
  for (int channel = effect->numOutputs - 1; channel >= 0; --channel) {
    for (int i = 0; i < frames; ++i) outputs[channel][i] = inputs[channel][i] * gain;
    if (!probe.OverrunsBuffers) continue;
    std::fill_n(outputs[channel] + frames, 4, 9.f);
    ++outputs[channel];
    ++inputs[channel];
  }
}

}  // namespace

EXPORT Vst2Probe* GetProbe() { return &probe; }

EXPORT AEffect* VSTPluginMain(HostCallback host) {
  probe.HostVersionFromEntry = host(nullptr, audioMasterVersion, 0, 0, nullptr, 0);
  probe.IdFromEntry = host(nullptr, audioMasterCurrentId, 0, 0, nullptr, 0);
  // Runs before the instance is built, so the callback can still change the settings that are read
  // below.
  if (probe.OnLoad) probe.OnLoad();
  auto* plugin = new Plugin;
  AEffect& effect = plugin->Effect;
  // Only the first value of the first program is set; the others start at 0, so switching to
  // another program silences the effect until its gain is set.
  plugin->Values[0][0] = probe.FirstValue;
  effect.magic = kEffectMagic;
  effect.object = plugin;
  effect.dispatcher = Dispatch;
  effect.setParameter = [](AEffect* e, std::int32_t index, float value) { Of(e).Values[Of(e).Program][index] = value; };
  effect.getParameter = [](AEffect* e, std::int32_t index) {
    // The probe may announce more parameters than there are values; reading one beyond the third
    // gives 0.
    return index < ParamCount ? +Of(e).Values[Of(e).Program][index] : 0;
  };
  effect.processReplacing = Process;
  effect.numPrograms = probe.Programs;
  effect.numParams = probe.Params;
  effect.numInputs = effect.numOutputs = probe.Pins;
  effect.flags =
      effFlagsCanReplacing | (probe.Chunks ? effFlagsProgramChunks : 0) | (probe.HasEditor ? effFlagsHasEditor : 0);
  effect.initialDelay = probe.Latency;
  effect.uniqueID = 0x50524F42;
  effect.version = 7;
  // Points to the newest instance from here on.
  probe.Effect = &effect;
  probe.Host = host;
  return &effect;
}
