#include "host/Session.h"

#include <gtest/gtest.h>

#include "bindings/DynamicLibrary.h"
#include "plugins/Vst2Probe/Vst2Probe.h"
#include "support/Paths.h"

using namespace meshlo;

/// Samplers then wait for their disk.
TEST(Session, TellsPluginsThatItRendersToAFile) {
  const std::string path = TestPluginsDir() + "/Vst2Probe.so";
  const Vst2Probe& probe = *Entry<GetVst2Probe>(LoadLibrary(ToUtf16(path)), "GetProbe")();
  for (const bool offline : {true, false}) {
    host::Session session{host::Options()};
    session.Start(44100, 64, offline);
    session.AddPlugin(path);
    const auto level = probe.Host(probe.Effect, vst2::audioMasterGetCurrentProcessLevel, 0, 0, nullptr, 0);
    EXPECT_EQ(level, offline ? vst2::kVstProcessLevelOffline : vst2::kVstProcessLevelUnknown);
  }
}
