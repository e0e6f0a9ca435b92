/*
 * Loads each plug-in file found in three VST folders into the wrapper, and checks that it renders
 * and that its saved state brings back its parameters and sound. The test collects the files and
 * calls Check, which returns an empty text for success or else the problem in words. Check works
 * on three Hosted instances: one is changed and saved, and the other two load that state. Single
 * failures are printed and tolerated up to a limit.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <iostream>

#include "hosting/NativeHost.h"
#include "hosting/PluginKinds.h"
#include "platform/CocoaBridge.h"
#include "platform/FileNames.h"
#include "support/HomeFolder.h"

// Every plug-in of the installed packages, inside the wrapper as a module hosts it.

namespace meshlo {
namespace {

constexpr int Frames = 256;
constexpr int Blocks = 24;

// File names without extension of the plug-ins that are opened as instruments; the others are
// opened as effects.
constexpr StringView Instruments[] = {u"amsynth_vst", u"Kars-vst", u"Nekobi-vst"};

class Hosted {
 public:
  Hosted(std::int32_t kind, const String& path)
      : plugin_(TVanticPlugin::CreateVanticPlugin(&host_, MakePluginRecord(kind, u"Plug-in", path),
                                                  THostSettings{.BlockSize = Frames}, module_)) {
    if (plugin_) plugin_->SetActive(true);
  }

  /// The wrapper says under whose name it renders.
  bool IsLoaded() const { return plugin_ && plugin_->DisplayName != u"Vantic Wrapper" && host_.Failures.empty(); }
  // A failure in the host takes precedence over the messages of the module.
  std::string Failure() const {
    if (!host_.Failures.empty()) return host_.Failures.front();
    return module_.Messages.empty() ? "no message" : module_.Messages.front();
  }
  TVanticPlugin& Plugin() { return *plugin_; }

  std::vector<std::byte> Save() {
    TMemoryStream state;
    plugin_->SaveRestoreState(state, true, false);
    return state.Take();
  }
  void Load(const std::vector<std::byte>& bytes) {
    TMemoryStream state(bytes);
    plugin_->SaveRestoreState(state, false, false);
  }

  /// Noise and one note.
  std::vector<float> Render() {
    // All inputs read this one buffer, while each output has its own. Only the first output is
    // returned: 24 blocks of 512 values, or 12288.
    std::vector<float> input(Frames * 2), result;
    std::vector<std::vector<float>> outputs(static_cast<std::size_t>(plugin_->Outputs.Count()), input);
    std::vector<float*> outputPointers, inputPointers(static_cast<std::size_t>(plugin_->Inputs.Count()), input.data());
    for (auto& output : outputs) outputPointers.push_back(output.data());
    // The noise starts from the same seed in each call, so all instances hear the same input.
    std::uint32_t noise = 1;
    plugin_->NoteOn({.Key = 60, .Pitch = 60, .Velocity = 100});
    for (int block = 0; block < Blocks; ++block) {
      for (float& value : input) {
        noise = noise * 1664525 + 1013904223;
        // A signed 32-bit number times 2 to the power of -33 lies between -0.25 and 0.25.
        value = static_cast<float>(static_cast<std::int32_t>(noise)) * 0x1p-33f;
      }
      plugin_->Process(inputPointers.data(), outputPointers.data(), Frames);
      plugin_->FinishBlock();
      result.insert(result.end(), outputs[0].begin(), outputs[0].end());
    }
    plugin_->NoteOff({.Key = 60});
    return result;
  }

 private:
  // The host and the module are passed to the plug-in, so they are declared before it and outlive
  // it.
  test::RecordingHost host_;
  test::RecordingModule module_;
  std::unique_ptr<TVanticPlugin> plugin_;
};

/// 0 for the same sound.
double Difference(const std::vector<float>& a, const std::vector<float>& b) {
  // The small start value keeps the division valid when the first sound is silent.
  double difference = 0, power = 1e-9;
  for (std::size_t i = 0; i < a.size(); ++i) {
    difference += std::pow(a[i] - b[i], 2);
    power += std::pow(a[i], 2);
  }
  // The difference is relative to the level of the first sound: 1 against 0.9 throughout gives
  // 0.1.
  return std::sqrt(difference / power);
}

std::string Check(std::int32_t kind, const String& path) {
  Hosted first(kind, path);
  if (!first.IsLoaded()) return "does not load: " + first.Failure();
  TVanticPlugin& plugin = first.Plugin();
  // Moves every third parameter, 1 to 0.7 and 0 to 0.2 for example, so that the state differs from
  // the defaults and values from 0 to 1 stay in that range.
  for (int i = 0; i < plugin.ParamCount; i += 3) {
    plugin.SetParamValue(i, 0.5f * plugin.GetParamValue(i) + 0.2f, false, false);
  }
  plugin.Idle();
  const std::vector<std::byte> state = first.Save();
  // Two copies are restored because the difference between them measures how much the plug-in
  // varies by itself.
  Hosted second(kind, path), third(kind, path);
  second.Load(state);
  third.Load(state);
  for (int i = 0; i < plugin.ParamCount; ++i) {
    if (std::abs(plugin.GetParamValue(i) - second.Plugin().GetParamValue(i)) > 1e-3f) {
      return "restores parameter " + std::to_string(i) + " \"" + ToUtf8(plugin.GetParamName(i)) + "\" otherwise";
    }
  }
  // Each instance renders twice in all, so the second sounds are taken at the same point of their
  // lives.
  for (Hosted* hosted : {&first, &second, &third}) hosted->Render();  // until changes have faded in
  const std::vector<float> sound = second.Render();
  for (const float value : sound) {
    if (!std::isfinite(value)) return "renders what is no number";
  }
  // Noise and random delays make two instances of the same state differ as much.
  const double chance = Difference(third.Render(), sound), difference = Difference(first.Render(), sound);
  // With a chance of 0.05 the limit is 0.101, while a plug-in that repeats itself exactly has to
  // stay within 0.001.
  if (difference > 1e-3 + 2 * chance) return "sounds otherwise once restored, by " + std::to_string(difference);
  return first.IsLoaded() && second.IsLoaded() && third.IsLoaded() ? "" : "failed: " + first.Failure();
}

TEST(InstalledPlugins, LoadRenderSaveRestoreAndUnload) {
  const HomeFolder home;
  ASSERT_TRUE(BindQuenloCocoa());
  const String file = u"/Vantic Wrapper/Vantic Wrapper_x64.dylib";
  SetVanticWrapperPaths(ToUtf16(PluginsDir()) + u"/Effects" + file, ToUtf16(PluginsDir()) + u"/Generators" + file);

  struct Place {
    StringView Folder, Extension;
    std::int32_t Kind;
  };
  constexpr Place places[] = {
      {u"/usr/lib/vst", u".SO", PluginKind::Vst2Effect},
      {u"/usr/lib/lxvst", u".SO", PluginKind::Vst2Effect},
      {u"/usr/lib/vst3", u".VST3", PluginKind::Vst3Effect},
  };
  int count = 0, failures = 0;
  for (const Place& place : places) {
    const StringView extensions[] = {place.Extension};
    for (const FoundPluginFile& found : FindPluginFiles(place.Folder, extensions, FindPluginOption::Subfolders)) {
      const bool isInstrument = std::ranges::count(Instruments, ExtractFileNameNoExt(found.Path)) > 0;
      const std::string problem = Check(KindFor(!isInstrument, place.Kind), found.Path);
      // Leaves before the count, so such a file is neither a tested plug-in nor a failure.
      if (problem.find("no plug-in entry") != std::string::npos) continue;  // what others of the folder share
      ++count;
      if (problem.empty()) continue;
      ++failures;
      std::cout << ToUtf8(found.Path) << " " << problem << "\n";
    }
  }
  // Keeps the test from passing when hardly any plug-ins were found.
  EXPECT_GT(count, 150);
  // Stays in whole numbers: of 200 plug-ins, 10 failures give 200 and pass, 11 give 220 and do
  // not.
  EXPECT_LE(failures * 20, count) << "more than 5 of 100 plug-ins";
}

}  // namespace
}  // namespace meshlo
