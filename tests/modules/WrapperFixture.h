/*
 * Loads the probe plug-in libraries straight into the test process and also has them hosted from
 * the same paths, so that a test can set fields of a probe and watch how the hosted plug-in
 * behaves. Each fixture takes a library handle, fetches the probe through the library's "GetProbe"
 * entry and resets it before the test body runs. The VST 3 fixture builds on the VST 2 one and
 * adds a ready plug-in, a graph and an owner, which modules need.
 */
#pragma once

#include <gmock/gmock.h>

#include <memory>
#include <utility>
#include <vector>

#include "bindings/CocoaBridge.h"
#include "bindings/DynamicLibrary.h"
#include "hosting/PluginKinds.h"
#include "modules/NativeHost.h"
#include "plugins/Vst2Probe/Vst2Probe.h"
#include "plugins/Vst3Probe/Vst3Probe.h"
#include "support/GraphModules.h"
#include "support/ModuleOwner.h"
#include "support/Wrapper.h"

namespace meshlo {

/// Hosts a VST 2 plug-in as modules do: inside the wrapper, which is a separate library.
class Wrapper : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(BindQuenloCocoa());
    UseBuiltWrapper();
    library_ = LoadLibrary(probePath_);
    ASSERT_TRUE(library_);
    // The probe lives in the library, not in the fixture. It is reset here so that no field set by
    // one test reaches the next one in the same process.
    probe_ = Entry<GetVst2Probe>(library_, "GetProbe")();
    *probe_ = {};
  }
  void TearDown() override { FreeLibrary(library_); }

  std::unique_ptr<TVanticPlugin> Host(std::int32_t kind) {
    auto plugin = TVanticPlugin::CreateVanticPlugin(&host_, MakePluginRecord(kind, u"Probe", probePath_),
                                                    THostSettings(), module_);
    EXPECT_TRUE(plugin);
    return plugin;
  }

  const String probePath_ = ToUtf16(TestPluginsDir() + "/Vst2Probe.so");
  LibraryHandle library_ = nullptr;
  Vst2Probe* probe_ = nullptr;
  test::RecordingOwner host_;
  test::RecordingModule module_;
};

/// Hosts a VST 3 plug-in, too.
class WrappedVst3 : public Wrapper {
 protected:
  void SetUp() override {
    Wrapper::SetUp();
    vst3Library_ = LoadLibrary(vst3Path_);
    ASSERT_TRUE(vst3Library_);
    vst3Probe_ = Entry<GetVst3Probe>(vst3Library_, "GetProbe")();
    *vst3Probe_ = {};
    plugin_ = TVanticPlugin::CreateVanticPlugin(&host_, MakePluginRecord(PluginKind::Vst3Effect, u"Probe", vst3Path_),
                                                THostSettings(), module_);
    ASSERT_TRUE(plugin_);
  }
  void TearDown() override {
    // The plug-in goes while both libraries are still held. The base class then frees the VST 2
    // library, in the reverse order of SetUp.
    plugin_.reset();
    FreeLibrary(vst3Library_);
    Wrapper::TearDown();
  }

  /// Adds a module with the states that a project has saved for the plug-in.
  TModularPlugin& Open(const TVanticPlugin& plugin, std::vector<TSharedBytes> states) {
    // Only the record of the plug-in is passed on, so later changes to `plugin` itself do not
    // reach the module.
    return *AddHostedModule(graph_.Map, owner_, {.Info = plugin.Record, .States = std::move(states)});
  }
  // Refreshes the states before reading them, so that changes since the last save are included.
  static std::vector<TSharedBytes> Save(TModularPlugin& module) {
    module.UpdatePluginState();
    return module.GetPluginStates();
  }

  // Declared before the graph and therefore destroyed after it, because modules in the graph refer
  // to this owner.
  ModuleOwner owner_;
  TestGraph graph_{64};
  const String vst3Path_ = ToUtf16(TestPluginsDir() + "/Vst3Probe.so");
  LibraryHandle vst3Library_ = nullptr;
  Vst3Probe* vst3Probe_ = nullptr;
  std::unique_ptr<TVanticPlugin> plugin_;
};

}  // namespace meshlo
