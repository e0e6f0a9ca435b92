/*
 * Tests whether a plug-in sounds the same after its state has been saved and restored elsewhere.
 * CheckPlugin loads it once to learn its exact kind and which parameters are settings, then
 * chooses how to host it. CheckInstances keeps three instances in this process and gives the first
 * one's state to the other two, while CheckInHostProgram runs meshlo-host once to save a state and
 * again to restore it. Both pass three sounds to Compare, and an empty string means success
 * throughout.
 */
#include "survey/PluginCheck.h"

#include <array>
#include <cmath>

#include "bindings/CocoaBridge.h"
#include "host/PluginThreads.h"
#include "hosting/PluginKinds.h"
#include "modules/NativeHost.h"
#include "runtime/FunctionRef.h"
#include "support/HomeFolder.h"
#include "support/RunProgram.h"
#include "support/WavSamples.h"
#include "support/Wrapper.h"
#include "vst/Vst3Plugin.h"
#include "vst/VstPlugin.h"

namespace meshlo::survey {
namespace {

constexpr int Frames = 256;
constexpr int Blocks = 24;
constexpr double SameSound = 1e-3;

using Sound = std::vector<float>;

// The seed is the same in each call, so equal counts give equal noise and the outputs of several
// instances can be compared. The signed value reaches 2^31 in magnitude, which times 2^-33 is
// 0.25, so the noise stays between -0.25 and 0.25.
Sound Noise(std::size_t count) {
  Sound noise(count);
  std::uint32_t random = 1;
  for (float& value : noise) {
    random = random * 1664525 + 1013904223;
    value = static_cast<float>(static_cast<std::int32_t>(random)) * 0x1p-33f;
  }
  return noise;
}

/// A VST plug-in, hosted either directly as a TBaseAudioPlugin, or inside the wrapper as a TVanticPlugin.
template <class Plugin>
class Instance {
 public:
  static constexpr bool IsWrapped = std::is_same_v<Plugin, TVanticPlugin>;

  Instance(std::int32_t kind, const String& path) {
    const TPluginRecord record = MakePluginRecord(kind, u"Plug-in", path);
    const THostSettings settings{.BlockSize = Frames};
    if constexpr (IsWrapped) {
      plugin_ = TVanticPlugin::CreateVanticPlugin(&host_, record, settings, module_);
    } else if (FamilyOf(kind) == PluginKind::Vst3Effect) {
      plugin_ = std::make_unique<TVST3Plugin>(&host_, record, settings);
    } else {
      plugin_ = std::make_unique<TVSTPlugin>(&host_, record, settings);
    }
    // The pointer is tested first because the wrapper's factory may leave it null. IsValid and
    // Failure repeat that test.
    if (!plugin_ || !plugin_->Valid) return;
    plugin_->SetActive(true);
    plugin_->SetPlaying(true);  // some plug-ins behave unpredictably while the song position stands still
  }

  // Reads the recorded failures anew, so an instance that loaded well becomes invalid once its
  // host has recorded one.
  bool IsValid() const { return plugin_ && plugin_->Valid && host_.Failures.empty(); }
  std::string Failure() const {
    if (!host_.Failures.empty()) return host_.Failures.front();
    if (!module_.Messages.empty()) return module_.Messages.front();
    return plugin_ ? ToUtf8(plugin_->ErrorText) : "there is no wrapper";
  }
  Plugin* operator->() const { return plugin_.get(); }

  std::vector<std::byte> Save() {
    TMemoryStream state;
    plugin_->SaveRestoreState(state, true);
    return state.Take();
  }
  void Load(const std::vector<std::byte>& bytes) {
    TMemoryStream state(bytes);
    plugin_->SaveRestoreState(state, false);
  }

  /// Renders without a note, until parameter changes have faded in.
  void FadeIn() { Render(Noise(Frames * 2 * Blocks)); }
  /// Returns the plug-in's output for noise and one note.
  Sound Render() {
    plugin_->NoteOn({.Key = 60, .Pitch = 60, .Velocity = 100});
    const Sound sound = Render(Noise(Frames * 2 * Blocks));
    plugin_->NoteOff({.Key = 60});
    return sound;
  }

 private:
  // The size of `source` must be a multiple of Frames * 2, since each step copies a whole block.
  // Both callers pass 24 blocks of 512 floats. The plug-in carries on from where the previous call
  // left it, so instances are comparable only if they have rendered equally often.
  Sound Render(const Sound& source) {
    // The wrapper needs one buffer of stereo frames per bus. The format classes need one buffer per channel.
    const auto buffers = [this](bool input) {
      int count;
      // The branch that is not taken is not instantiated, so each one may use members that only
      // its own class has.
      if constexpr (IsWrapped) {
        count = plugin_->Buses(input).Count();
      } else {
        count = plugin_->ChannelCount(input);
      }
      return std::vector<Sound>(static_cast<std::size_t>(count), Sound(Frames * 2));
    };
    const auto pointers = [](std::vector<Sound>& list) {
      std::vector<float*> result;
      for (Sound& buffer : list) result.push_back(buffer.data());
      return result;
    };
    std::vector<Sound> inputs = buffers(true), outputs = buffers(false);
    const std::vector<float*> in = pointers(inputs), out = pointers(outputs);
    Sound sound;
    for (std::size_t start = 0; start < source.size(); start += Frames * 2) {
      for (Sound& input : inputs) std::copy_n(&source[start], Frames * 2, input.data());
      plugin_->Process(in.data(), out.data(), Frames);
      if constexpr (IsWrapped) {
        plugin_->FinishBlock();
      } else {
        plugin_->SetSongPosition(plugin_->SongPosition + Frames, false);
      }
      Cocoa.QNApplicationProcessMessages(nullptr);  // some plug-ins need their timers and messages
      // Keeps only the first bus or channel. A plug-in without outputs gives an empty sound, and
      // Difference returns 0 for two of those.
      if (!outputs.empty()) sound.insert(sound.end(), outputs[0].begin(), outputs[0].end());
    }
    return sound;
  }

  test::RecordingOwner host_;
  test::RecordingModule module_;
  // Declared last, so that it is destroyed before the host and module objects that it was created
  // with.
  std::unique_ptr<Plugin> plugin_;
};

/// Returns the relative difference between two sounds, 0 if they are equal.
double Difference(const Sound& a, const Sound& b) {
  if (a.size() != b.size()) return 1;
  // The result is the root of the squared error divided by the power of `a`: if `b` is 0.9 times
  // `a`, it is about 0.1. The 1e-9 prevents a division of zero by zero when both are silent.
  double difference = 0, power = 1e-9;
  for (std::size_t i = 0; i < a.size(); ++i) {
    difference += std::pow(a[i] - b[i], 2);
    power += std::pow(a[i], 2);
  }
  return std::sqrt(difference / power);
}

/// `play` returns the outputs of the original and of two restored instances. Plug-ins with noise or random phases sound
/// different each time, so the difference between the two restored instances is tolerated. It varies, too, so random
/// plug-ins play several times.
std::string Compare(FunctionRef<std::array<Sound, 3>()> play) {
  constexpr int attempts = 5;
  double difference = HUGE_VAL, noise = 0;
  // Plays again only if the two restored sounds differ from each other. A plug-in that repeats
  // itself exactly is judged by its first attempt.
  for (int i = 0; i < attempts && (i == 0 || noise > SameSound); ++i) {
    const auto [original, restored, again] = play();
    for (const float value : restored) {
      if (!std::isfinite(value)) return "renders NaN or infinity";
    }
    // Keeps the smallest difference and the largest noise so far, so further attempts can only
    // make passing easier. With a noise of 0.2, a difference up to 0.401 passes; without noise,
    // the limit is 0.001. If the original contains NaN, std::min keeps the old value, which is
    // infinity at first.
    difference = std::min(difference, Difference(original, restored));
    noise = std::max(noise, Difference(restored, again));
    if (difference <= SameSound + 2 * noise) return {};
  }
  return "sounds different once restored, by " + std::to_string(difference);
}

template <class Plugin>
std::string CheckInstances(std::int32_t kind, const String& path, const std::vector<bool>& isSetting) {
  constexpr bool isWrapped = Instance<Plugin>::IsWrapped;
  // Declared before the instances, so that it outlives them.
  host::PluginThreads threads;
  Instance<Plugin> first(kind, path), second(kind, path), third(kind, path);
  if (!first.IsValid()) return "does not load: " + first.Failure();
  if (first->ProgramCount > 2) first->SetCurrentProgram(2);
  constexpr int changedStep = 3;
  for (int i = 0; i < first->ParamCount; i += changedStep) {
    // Moves 0 to 0.2 and 1 to 0.7, so values from 0 to 1 stay well inside that range. Only 0.4 is
    // left as it was.
    first->SetParamValue(i, 0.5f * first->GetParamValue(i) + 0.2f, false, false);
  }
  first->Idle();
  const std::vector<std::byte> state = first.Save();
  second.Load(state);
  third.Load(state);
  threads.WaitForLoading();  // some plug-ins restore their state in threads of their own
  // A VST 3 plug-in may not report the values of its programs, so only those that were set above are compared. The
  // plug-in may round them.
  const int step = FamilyOf(kind) == PluginKind::Vst3Effect ? changedStep : 1;
  // Only the wrapper level compares parameter values; the format level relies on the sound alone.
  for (int i = 0; isWrapped && i < std::ssize(isSetting); i += step) {
    if (!isSetting[static_cast<std::size_t>(i)]) continue;
    if (std::abs(first->GetParamValue(i) - second->GetParamValue(i)) > 1e-3f) {
      return "restores parameter " + std::to_string(i) + " \"" + ToUtf8(first->GetParamName(i)) + "\" as " +
             std::to_string(second->GetParamValue(i)) + ", not " + std::to_string(first->GetParamValue(i));
    }
  }
  for (auto* instance : {&first, &second, &third}) instance->FadeIn();
  threads.WaitForLoading();
  // The elements are evaluated from left to right, and an attempt renders each instance once, so
  // the three stay equally far into their playback.
  const std::string problem = Compare([&] { return std::array{first.Render(), second.Render(), third.Render()}; });
  for (auto* instance : {&first, &second, &third}) {
    // A failure recorded while playing takes precedence over a difference in sound, which may be
    // its result. This is also where the second and third instance are checked.
    if (!instance->IsValid()) return "fails: " + instance->Failure();
  }
  return problem;
}

std::string CheckInHostProgram(const TemporaryFolder& folder, const std::string& path) {
  const auto file = [&](StringView name) { return ToUtf8(folder.File(name)); };
  const Sound noise = Noise(40000);
  host::WriteWav(file(u"noise.wav"), 44100, std::ssize(noise) / 2,
                 [&](TFileStream& out) { out.Put(std::as_bytes(std::span(noise))); });
  std::string problem;
  // Runs the program once and returns the sound that it wrote. Only the first failure is kept in
  // `problem`. From then on the sounds are empty, and `problem` is returned instead of what
  // Compare finds.
  const auto render = [&](const std::string& source, StringView name) {
    ::unlink(file(u"saved").c_str());
    const ProgramOutcome outcome = RunProgram(Quoted(BinDir() + "/meshlo-host") + " render --note 60,100,0,15000 " +
                                              source + " --in " + Quoted(file(u"noise.wav")) + " --save " +
                                              Quoted(file(u"saved")) + " --out " + Quoted(file(name)) + " 2>&1");
    // Looks for a crash in the output as well, so that it counts even with an exit code of 0.
    const bool crashed = outcome.Output.find(" crashed ") != std::string::npos;
    if (problem.empty() && (outcome.Code != 0 || crashed)) {
      problem = "the host program exits with " + std::to_string(outcome.Code) + ": " + outcome.Output;
    }
    return problem.empty() ? ReadSamples(folder.File(name)) : Sound();
  };
  const Sound original = render("--add " + Quoted(path), u"1.wav");
  ::rename(file(u"saved").c_str(), file(u"state").c_str());
  // Loads the renamed file of the first run, because `render` deletes "saved" before it starts the
  // program. The runs can share 2.wav, as its samples are read before the next run overwrites it.
  const auto restore = [&] { return render("--state " + Quoted(file(u"state")), u"2.wav"); };
  const std::string difference = Compare([&] { return std::array{original, restore(), restore()}; });
  return problem.empty() ? difference : problem;
}

}  // namespace

std::string CheckPlugin(Level level, const std::string& path) {
  const HomeFolder home;
  if (!BindQuenloCocoa()) return "the window library is missing";
  UseBuiltWrapper();
  std::int32_t kind = KindFromExtension(ToUtf16(path));
  std::vector<bool> isSetting;
  {
    // The braces end the probe's life before the instances under test are created.
    const Instance<TBaseAudioPlugin> probe(kind, ToUtf16(path));
    if (!probe->HasEntryPoint) return NoPlugin;
    kind = KindFor(!probe->IsGenerator, kind);
    constexpr std::int32_t noSetting = ParamFlag::ReadOnly | ParamFlag::FollowsMidi;
    // Parameters with either flag become false here, and CheckInstances then does not expect their
    // values to be restored.
    for (int i = 0; i < probe->ParamCount; ++i) isSetting.push_back(!(probe->GetParamFlags(i) & noSetting));
  }
  switch (level) {
    case Level::Format:
      return CheckInstances<TBaseAudioPlugin>(kind, ToUtf16(path), isSetting);
    case Level::Wrapper:
      return CheckInstances<TVanticPlugin>(kind, ToUtf16(path), isSetting);
    case Level::Program:
      return CheckInHostProgram(home, path);
  }
  return {};
}

}  // namespace meshlo::survey
