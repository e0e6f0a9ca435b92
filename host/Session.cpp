#include "host/Session.h"

#include <dlfcn.h>

#include <bit>
#include <filesystem>
#include <iostream>

#include "host/PluginFile.h"
#include "platform/StreamAdapter.h"
#include "plugin/SavedState.h"
#include "plugindb/PluginScanner.h"

namespace meshlo::host {
namespace {

namespace fs = std::filesystem;

constexpr std::int64_t InstanceTag = 1;
constexpr float ProjectTempo = 120.0f;
constexpr std::int64_t RenderMode = 512;

/// Empty for a state that is whole. Leaves the stream at its start.
std::string FindDamage(TStream& stream) {
  const std::optional<TSavedState> state = ReadSavedState(stream);
  stream.SetPosition(0);
  if (!state) return "is of no known version: nothing of it can be restored.";
  return state->Complete ? "" : "is damaged.";
}

}  // namespace

Session::Session(const Options& options, void* application) {
  if (!options.Log.empty()) {
    log_.open(options.Log, std::ios::trunc);
    if (!log_) throw Exception("Cannot create file \"" + options.Log + "\".");
    Host.Log.Sink = [this](const std::string& line) {
      const std::scoped_lock lock(logLock_);
      log_ << line << '\n';
    };
  }
  Host.Message = [](const std::string& text) { std::cerr << text << std::endl; };

  Host.MainFolder = MainFolder();
  paths_ = std::make_unique<TOVPathManager>(ToUtf16(Host.MainFolder));
  Host.PathManager = paths_->Interface();
  InitPluginScanner(ToUtf16(Host.MainFolder), false);
  const TPluginPresetList& plugins = PluginScanner()->PresetList;
  Host.DatabaseFolder = ToUtf8(plugins.Folders.Database);
  Host.EffectsFolder = ToUtf8(plugins.InstalledFolder()) + "Effects/";
  Host.GeneratorsFolder = ToUtf8(plugins.InstalledFolder()) + "Generators/";
  const std::string file = Host.MainFolder + "Plugins/Vantic/Effects/Meshlo/Meshlo_x64.dylib";
  void* library = ::dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) throw Exception("The plug-in does not load: " + std::string(::dlerror()));
  auto* create = reinterpret_cast<CreatePlugInstanceFunction*>(::dlsym(library, CreatePlugInstanceName));
  if (!create) throw Exception("\"" + file + "\" is no plug-in: it has no entry " + CreatePlugInstanceName + ".");
  if (application) {
    auto* adopt = reinterpret_cast<SetExternalAppHandleFunction*>(::dlsym(library, SetExternalAppHandleName));
    if (!adopt) throw Exception("\"" + file + "\" has no editor.");
    adopt(application);
  }
  plug_ = create(&Host, InstanceTag);
  if (!plug_) throw Exception("The plug-in gave no instance.");
}

// The library stays loaded: plug-ins that it hosts may have left threads and exit handlers behind.
Session::~Session() {
  if (plug_) plug_->DestroySelf();
  if (log_.is_open() && !log_.flush()) std::cerr << "The log was not written as a whole." << std::endl;
}

void Session::Start(int rate, int block, bool offline) {
  Host.Rate = rate;
  TTimeSignature signature{16, 4, 96};
  plug_->HandleMessage(PlugMessage::SampleRate, 0, rate);
  plug_->HandleMessage(PlugMessage::BlockSize, 0, block);
  plug_->HandleMessage(PlugMessage::TimeSignature, 0, AddressOf(&signature));
  plug_->HandleHostEvent(HostEvent::Tempo, std::bit_cast<std::int32_t>(ProjectTempo), 0);
  plug_->HandleMessage(PlugMessage::ProcessMode, 0, offline ? RenderMode : 0);
  plug_->HandleMessage(PlugMessage::Active, 0, 1);
}

void Session::LoadState(const Options& options) {
  const std::string& path = options.State;
  if (path.empty()) return;
  const bool savedInPlace = !options.Save.empty() && fs::weakly_canonical(path) == fs::weakly_canonical(options.Save);
  if (savedInPlace && !fs::exists(path)) return;  // a new project
  TMemoryStream state(ReadFile(ToUtf16(path)));
  std::string problem = FindDamage(state);
  const auto report = [&] {
    if (problem.empty()) return;
    const std::string text = "The state \"" + path + "\" " + problem;
    if (savedInPlace) throw Exception(text + " It stays as it is: --save has to name another file.");
    std::cerr << text << std::endl;
  };
  report();
  problem.clear();
  TStreamAdapter stream(state);
  try {
    plug_->SaveOrLoadState(&stream, 0);
  } catch (const std::exception& error) {
    problem = "was not restored as a whole: " + std::string(error.what());
  }
  report();
}

void Session::SaveState(const std::string& path) {
  TMemoryStream state;
  TStreamAdapter stream(state);
  plug_->SaveOrLoadState(&stream, 1);
  ReplaceFile(ToUtf16(path), state.Bytes());
}

void Session::AddPlugin(const std::string& name) {
  const PluginFile file = FindPluginFile(name);
  const bool anyClass = IsEmptyGuid(file.ClassId);
  TWrapRequest request{file.Kind, file.Name.c_str(), file.Path.c_str(), anyClass ? nullptr : file.ClassId.data()};
  if (plug_->HandleMessage(PlugMessage::CreateModule, 0, AddressOf(&request)) != 0) {
    throw Exception("The plug-in \"" + name + "\" could not be added.");
  }
}

}  // namespace meshlo::host
