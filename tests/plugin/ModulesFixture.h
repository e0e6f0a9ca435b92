#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "plugin/PlugFixture.h"
#include "plugindb/PluginScanner.h"
#include "support/Paths.h"
#include "support/TemporaryFolder.h"

/// An instance with hosted modules.
class ModulesTest : public PlugTest {
 public:
  ModulesTest() {
    Host.Message = [this](const std::string& text) { Messages.push_back(text); };
  }

  /// Adds a plug-in as the host does when the user has chosen one. Returns nullptr if it cannot be loaded.
  meshlo::TModularPlugin* AddFile(const std::string& name, const std::string& path, std::int32_t kind) {
    meshlo::TWrapRequest request{kind, name.c_str(), path.c_str(), nullptr};
    const auto address = AddressOf(&request);
    if (Plug.HandleMessage(meshlo::PlugMessage::CreateModule, 0, address) != 0) return nullptr;
    return dynamic_cast<meshlo::TModularPlugin*>(Plug.Map->Modules().back().get());
  }
  /// Adds one of the native test plug-ins.
  meshlo::TModularPlugin* Add(const std::string& name, std::int32_t kind = meshlo::PluginKind::NativeEffect) {
    return AddFile(name, TestPluginFile(name), kind);
  }
  /// Gives a parameter an input port, which links it to a host parameter.
  void Expose(meshlo::TModularPlugin& module, int param) {
    module.RefreshPotentialIOs();
    for (meshlo::TModularPotentialIO& potential : module.PotentialInputs) {
      if (potential.IOType != meshlo::PortType::Param || potential.IndexOrID != std::uint64_t(param)) continue;
      module.EnablePotentialIO(potential, true, true);
      return;
    }
    FAIL() << "no parameter " << param;
  }
  std::string ItemName(std::int32_t section, std::int32_t index, std::int32_t value = 0) {
    char buffer[256];
    Plug.GetItemName(section, index, value, buffer);
    return buffer;
  }
  float Gain(int frames = 64) {
    const auto [source, destination] = Render(frames);
    return destination.back() / source.back();
  }

  std::vector<std::string> Messages;
};

/// Installs an effect "Gain" in a temporary folder of the host, as long as the object exists.
class TInstalledGain {
 public:
  TInstalledGain(const meshlo::TMeshloPlug& plug, const std::string& library) : plug_(plug) {
    const std::filesystem::path folder = host_.Path() / "Plugins/Vantic/Effects/Gain";
    std::filesystem::create_directories(folder);
    std::filesystem::copy(library, folder / "Gain_x64.dylib");
    meshlo::InitPluginScanner(host_.File(u""), false);
  }
  ~TInstalledGain() { meshlo::InitPluginScanner(plug_.PluginFolder, false); }

 private:
  const meshlo::TMeshloPlug& plug_;
  const TemporaryFolder host_;
};
