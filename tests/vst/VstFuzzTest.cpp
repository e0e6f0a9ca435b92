/*
 * Pushes saved plug-in data through four loaders of a live VST2 or VST3 plug-in object. Each test
 * collects samples, saved by the plug-in itself or assembled by hand, and gives them to Fuzz with
 * a callback that loads the bytes it receives. The callbacks check no result, so a failure shows
 * as a crash or an escaping exception.
 */
#include <gtest/gtest.h>

#include "bindings/CocoaBridge.h"
#include "bindings/DynamicLibrary.h"
#include "hosting/PluginKinds.h"
#include "plugins/Vst2Probe/Vst2Probe.h"
#include "support/Fuzz.h"
#include "support/Paths.h"
#include "vst/Vst3Plugin.h"
#include "vst/VstPlugin.h"

// Damaged states and preset files.

using namespace meshlo;

namespace {

template <class... T>
Bytes Stored(T... values) {
  TMemoryStream stream;
  (stream.Put(values), ...);
  return stream.Take();
}

/// Returns what `write` writes: a state, preset or bank.
template <class Write>
Bytes Written(Write write) {
  TMemoryStream stream;
  write(stream);
  return stream.Take();
}

// Sends the same bytes to all four loaders, whatever format they came from. The plug-in object is
// not reset in between, so a loader starts with what the one before it left behind.
void LoadAsAnything(TBaseAudioPlugin& plugin, const Bytes& bytes) {
  // The unary plus turns each lambda into a function pointer; without it the list would have no
  // common element type.
  for (const auto load : {+[](TBaseAudioPlugin&p, TStream&s) { p.SaveRestoreState(s, false); },
                          +[](TBaseAudioPlugin&p, TStream&s) { p.LoadCubasePreset(s); },
                          +[](TBaseAudioPlugin&p, TStream&s) { p.LoadVstPreset(s); },
                          +[](TBaseAudioPlugin&p, TStream&s) { p.LoadVst2Chunk(s, 1, 1); }}) {
    // A new stream starts at the first byte again, wherever the previous loader stopped.
    TMemoryStream stream(bytes);
    load(plugin, stream);
  }
}

}  // namespace

TEST(VstFuzz, LoadsDamagedVst2StatesSafely) {
  ASSERT_TRUE(BindQuenloCocoa());
  const String path = ToUtf16(TestPluginsDir() + "/Vst2Probe.so");
  const LibraryHandle library = LoadLibrary(path);
  Vst2Probe& probe = *Entry<GetVst2Probe>(library, "GetProbe")();
  for (const bool chunks : {false, true}) {
    probe = {};
    probe.Chunks = chunks;
    TVSTPlugin plugin(nullptr, MakePluginRecord(PluginKind::Vst2Effect, u"Probe", path), THostSettings());
    ASSERT_TRUE(plugin.Valid);
    std::vector<Bytes> samples = {Stored(2, 0.5f, 0.5f, 1, 'a')};
    for (const bool own : {true, false}) {
      plugin.UseOwnPrograms(own);
      samples.push_back(Written([&](TStream& s) { plugin.SaveRestoreState(s, true); }));
      samples.push_back(Written([&](TStream& s) { plugin.SaveCubasePreset(s, own); }));
    }
    for (std::int32_t version = -9; version < 0; ++version) {
      samples.push_back(Stored(version, std::uint8_t{1}, 3, 1, 3, 1, 3, 0.5f, 0.5f, 0.5f, 1, 1, 1, 1, 1, 1, 1, 1));
    }
    Fuzz(samples, [&](const Bytes& bytes) {
      // The log would otherwise grow with every input.
      probe.Calls.clear();
      LoadAsAnything(plugin, bytes);
    });
  }
  FreeLibrary(library);
}

TEST(VstFuzz, LoadsDamagedVst3StatesSafely) {
  const String path = ToUtf16(TestPluginsDir() + "/Vst3Probe.so");
  TVST3Plugin plugin(nullptr, MakePluginRecord(PluginKind::Vst3Effect, u"Probe", path), THostSettings());
  ASSERT_TRUE(plugin.Valid);
  const std::vector<Bytes> samples = {
      Written([&](TStream& s) { plugin.SaveRestoreState(s, true); }),
      Written([&](TStream& s) { plugin.SaveVstPreset(s); }),
  };
  Fuzz(samples, [&](const Bytes& bytes) { LoadAsAnything(plugin, bytes); });
}
