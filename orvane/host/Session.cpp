/*
 * Loads the Meshlo library, creates one plug-in instance through its exported function and drives
 * that instance with messages. The constructor fills in Host first, because the instance gets a
 * pointer to it. Projects go in and out as byte streams: LoadState checks the bytes before the
 * plug-in sees them, and SaveState hands them to a ProjectFile. unchanged_ keeps the last saved or
 * accepted state without its views, and UnsavedState compares the current state with it.
 */
#include "host/Session.h"

#include <dlfcn.h>
#include <pthread.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <iostream>
#include <span>
#include <utility>

#include "host/FileChecks.h"
#include "host/PluginFile.h"
#include "platform/Files.h"
#include "platform/StreamAdapter.h"
#include "plugin/SavedState.h"
#include "plugindb/PluginScanner.h"
#include "runtime/Streams.h"

namespace meshlo::host {
namespace {

constexpr std::int64_t InstanceTag = 1;
constexpr float ProjectTempo = 120.0f;
constexpr std::int64_t RenderMode = 512 | 16;  // offline, to a file

// The defaults describe a stream that is not a project, which is what CheckProject returns if
// nothing can be read.
struct ProjectCheck {
  bool IsKnown = false;
  bool IsWhole = false;
  bool IsEmpty = true;     // no connections
  bool HoldsWork = false;  // the settings of at least one plug-in
};

// Reads from the stream's current position and moves it, so the caller must rewind before the
// plug-in reads the same stream.
ProjectCheck CheckProject(TStream& stream) {
  const std::optional<TSavedState> state = ReadSavedState(stream);
  if (!state) return {};
  const auto hasSettings = [](const TSavedModule& module) { return !module.PluginStates.empty(); };
  return {true, state->Complete, state->Connections.empty(), std::ranges::any_of(state->Modules, hasSettings)};
}

/// Ends a plug-in's child process that calls exit(), for example because it cannot start its program. The exit handlers
/// of this process must not run there: they would wait for threads that the child does not have.
void EndChild(int code, void*) {
  // _Exit does not write out buffered output, so this must come first.
  std::fflush(nullptr);
  std::_Exit(code);
}

}  // namespace

Session::Session(const Options& options, void* application) {
  // Comes first, so that a problem with the files is reported before the library is loaded.
  CheckFiles(options);
  File = ProjectFile(options.Save);
  if (!options.Log.empty()) {
    log_.open(options.Log, std::ios::trunc);
    if (!log_) throw Exception("Cannot create file \"" + options.Log + "\". " + std::strerror(errno));
    // The lock keeps lines whole if several threads log at once.
    Host.Log.Sink = [this](const std::string& line) {
      const std::scoped_lock lock(logLock_);
      log_ << line << '\n';
    };
  }
  Host.Message = [](const std::string& text) { std::cerr << text << std::endl; };

  Host.MainFolder = MainFolder();
  paths_ = std::make_unique<TOVPathManager>(ToUtf16(Host.MainFolder));
  Host.PathManager = paths_->Interface();
  // Must run before PluginScanner() is used below for the folders.
  InitPluginScanner(ToUtf16(Host.MainFolder), false);
  const TInstalledPluginList& plugins = PluginScanner()->Installed;
  Host.DatabaseFolder = ToUtf8(plugins.Folders.Database);
  Host.EffectsFolder = ToUtf8(plugins.InstalledFolder()) + "Effects/";
  Host.GeneratorsFolder = ToUtf8(plugins.InstalledFolder()) + "Generators/";
  Host.DataFolder = ToUtf8(GetTempFolder());
  ::pthread_atfork(nullptr, nullptr, [] { ::on_exit(EndChild, nullptr); });
  const std::string file = Host.MainFolder + "Plugins/Vantic/Effects/Meshlo/Meshlo_x64.dylib";
  // RTLD_NOW makes unresolved functions fail here, where dlerror can explain it, and not at their
  // first call. RTLD_LOCAL keeps the library's symbols from being used by libraries that are
  // loaded later.
  void* library = ::dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) throw Exception("Meshlo could not be loaded: " + std::string(::dlerror()));
  auto* create = reinterpret_cast<CreatePlugInstanceFunction*>(::dlsym(library, CreatePlugInstanceName));
  if (!create) throw Exception("\"" + file + "\" is not a plug-in: it does not export " + CreatePlugInstanceName + ".");
  // The handle is passed on before the instance is created. Without an application, the library
  // does not need to export this function.
  if (application) {
    auto* adopt = reinterpret_cast<SetExternalAppHandleFunction*>(::dlsym(library, SetExternalAppHandleName));
    if (!adopt) throw Exception("\"" + file + "\" has no editor.");
    adopt(application);
  }
  plug_ = create(&Host, InstanceTag);
  if (!plug_) throw Exception("Meshlo could not be started.");
}

// The library stays loaded because hosted plug-ins may have left threads and exit handlers behind.
Session::~Session() {
  // The instance holds a pointer to Host, whose log sink uses members of this class. It must end
  // here, before the members are destroyed.
  if (plug_) plug_->DestroySelf();
  // Lines may still be in the buffer, so a full disk may show up only now.
  if (log_.is_open() && !log_.flush()) std::cerr << "The log could not be written completely." << std::endl;
}

void Session::Start(int rate, int block, bool offline) {
  Host.Rate = rate;
  TTimeSignature signature{16, 4, 96};
  plug_->HandleMessage(PlugMessage::SampleRate, 0, rate);
  plug_->HandleMessage(PlugMessage::BlockSize, 0, block);
  // Passes the address of a local variable, which is valid only until Start returns.
  plug_->HandleMessage(PlugMessage::TimeSignature, 0, AddressOf(&signature));
  // The parameter is an integer that carries the bits of the float: 120.0f is sent as 0x42F00000,
  // not as 120.
  plug_->HandleHostEvent(HostEvent::Tempo, std::bit_cast<std::int32_t>(ProjectTempo), 0);
  plug_->HandleMessage(PlugMessage::ProcessMode, 0, offline ? RenderMode : 0);
  // Comes last, so that the plug-in knows its settings when it becomes active.
  plug_->HandleMessage(PlugMessage::Active, 0, 1);
}

void Session::LoadState(const Options& options) {
  const std::string& path = options.State;
  if (path.empty()) return;
  const bool saves = !File.Path.empty(), isFile = saves && IsSameFile(path, File.Path);
  // The plug-in keeps its initial state, and isEmpty_ stays true.
  if (isFile && !HoldsData(path)) return;  // a new project
  CheckCanRead(path);
  TMemoryStream state(isFile ? File.Load() : ReadFile(ToUtf16(path)));
  const ProjectCheck project = CheckProject(state);
  // CheckProject has read the stream, and the plug-in must start at the beginning.
  state.SetPosition(0);
  if (!project.IsKnown)
    throw Exception("\"" + path + "\" is not a project, or its version is not supported. The file is unchanged.");
  // Throws if a later save could replace the project with nothing, or could overwrite a file that
  // holds data. Otherwise, for example when rendering without --save, it prints the problem, sets
  // HasProblem and lets loading go on.
  const auto report = [&](const std::string& problem) {
    const std::string text = "The project \"" + path + "\" " + problem;
    if (saves && !project.HoldsWork) throw Exception(text + " The file is unchanged, and nothing was saved.");
    if (saves && HoldsData(File.Path)) {
      throw Exception(text +
                      " The file is unchanged. To open what is left of it, use --state, and --save for a new file.");
    }
    std::cerr << text << std::endl;
    Host.HasProblem = true;
  };
  if (!project.IsWhole) report("is damaged.");
  isEmpty_ = project.IsEmpty;
  TStreamAdapter stream(state);
  try {
    // 0 loads and 1 saves, as in State().
    plug_->SaveOrLoadState(&stream, 0);
  } catch (const std::exception& error) {
    report("could not be restored completely: " + std::string(error.what()));
  }
}

std::vector<std::byte> Session::State() {
  TMemoryStream state;
  TStreamAdapter stream(state);
  plug_->SaveOrLoadState(&stream, 1);
  return state.Take();
}

std::vector<std::byte> Session::UnsavedState() {
  std::vector<std::byte> state = State();
  // The views are left out of the comparison but not of the result. A moved window alone returns
  // nothing, but is saved along with any other change.
  if (StateWithoutViews(state) == unchanged_) state.clear();
  return state;
}

void Session::SetUnchanged() { unchanged_ = StateWithoutViews(State()); }

// `file` is a copy, because the short overload passes File itself. If Save throws, File and
// unchanged_ keep their values, so the work still counts as unsaved.
void Session::SaveState(std::span<const std::byte> state, ProjectFile file) {
  if (file.Path.empty()) return;
  // Save may choose another path, so the old one is kept for the comparison and the message.
  const std::string before = file.Path;
  file.Save(state);
  File = std::move(file);
  unchanged_ = StateWithoutViews(state);
  if (File.Path == before) return;
  const std::string message =
      "\"" + before + "\" was changed by another program. Your project was saved as \"" + File.Path + "\".";
  Host.Tell(message.c_str(), MessageStyle::Warning);
}

void Session::AddPlugin(const std::string& name) {
  const PluginFile file = FindPluginFile(name);
  const bool anyClass = IsEmptyGuid(file.ClassId);
  // The request points into `file`, which must therefore live until the message returns. A null
  // class means that the file name alone selects the plug-in.
  TWrapRequest request{file.Kind, file.Name.c_str(), file.Path.c_str(), anyClass ? nullptr : file.ClassId.data()};
  if (plug_->HandleMessage(PlugMessage::CreateModule, 0, AddressOf(&request)) != 0) {
    throw Exception("The plug-in \"" + name + "\" could not be added.");
  }
  isEmpty_ = false;
}

}  // namespace meshlo::host
