/*
 * Brings one plug-in instance to life and moves a project between it and the disk. The constructor
 * tests the paths that will be written before it opens the log, loads the library and makes the
 * instance, so a bad command line costs nothing. Start then announces the sound settings, and
 * LoadState parses a project itself before the plug-in gets to read it. SaveState goes the other
 * way, through memory. Failures are raised as Exceptions, while damage that a run can live with is
 * printed and noted in the host object.
 */
#include "host/Session.h"

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>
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
constexpr std::int64_t RenderMode = 512 | 16;  // to a file

/// The file that a path means, whichever way it is written. Letter case counts on a command line.
fs::path PlaceOf(const std::string& path) {
  const fs::path name = fs::absolute(path);
  std::error_code error;
  const fs::path place = fs::weakly_canonical(name, error);  // a link's target is what will be replaced
  // When the links cannot be followed, the absolute name still serves for comparisons.
  return error ? name : place;
}

/// Raises an Exception when a file cannot be saved there. To be asked before there is work to lose.
void CheckSavePlace(const std::string& path) {
  const std::string name = fs::path(path).filename();
  // Names are handed on as UTF-16 when the file is replaced. One that does not survive the way
  // there and back would end up as a different name on disk.
  if (ToUtf8(ToUtf16(name)) != name) {  // it could mean another file
    throw Exception("Cannot create file \"" + path + "\". Its name is not in UTF-8.");
  }
  const fs::path file = PlaceOf(path);
  std::error_code error;
  // A device is written in place and has to be writable itself. Any other file is replaced, which
  // takes the right to write to and enter its folder, whatever the rights of the old file are.
  const bool device = fs::is_other(fs::status(file, error));
  if (fs::is_directory(file, error)) {
    errno = EISDIR;
  } else if (::access((device ? file : file.parent_path() / ".").c_str(), device ? W_OK : W_OK | X_OK) == 0) {
    return;
  }
  throw Exception("Cannot create file \"" + path + "\". " + std::strerror(errno));
}

/// No file that is written may take another's place. Sound and project may replace what they came from.
void CheckFilesAreKept(const Options& options) {
  struct File {
    const char* Option;
    const std::string& Name;
    // The one output that may name the same file. With "--in a.wav", "--out a.wav" passes, but
    // "--log a.wav" is refused.
    const std::string* Successor = nullptr;
  };
  std::vector<File> files = {{"--in", options.In, &options.Out},
                             {"--state", options.State, &options.Save},
                             {"--out", options.Out},
                             {"--save", options.Save},
                             {"--log", options.Log},
                             {"--picture", options.Picture}};
  for (const std::string& plugin : options.Add) {
    if (plugin.find('/') != std::string::npos) files.push_back({"--add", plugin});  // others are names
  }
  for (const File& file : files) {
    std::error_code error;
    // Devices hold nothing to lose, so /dev/null may be named more than once.
    if (file.Name.empty() || fs::is_other(fs::status(file.Name, error))) continue;
    for (const std::string* const written : {&options.Out, &options.Save, &options.Log, &options.Picture}) {
      // Addresses are compared here, not texts: they tell that both are the same option. This
      // works because File refers to the strings in the options and does not copy them.
      if (written->empty() || written == &file.Name || written == file.Successor) continue;
      if (PlaceOf(*written) != PlaceOf(file.Name)) continue;
      throw Exception("\"" + *written + "\" is the file of " + file.Option + ", and would be written over.");
    }
  }
}

struct ProjectCheck {
  bool IsKnown = false;
  bool IsWhole = false;
  bool IsEmpty = true;     // nothing is wired
  bool HoldsWork = false;  // a plug-in that was not cut off before its settings
};

// Moves the stream, so whoever reads the project afterwards has to go back to its start. A project
// of no known version gives the default values, with IsKnown false.
ProjectCheck CheckProject(TStream& stream) {
  const std::optional<TSavedState> state = ReadSavedState(stream);
  if (!state) return {};
  const auto hasSettings = [](const TSavedModule& module) { return !module.PluginStates.empty(); };
  return {true, state->Complete, state->Connections.empty(), std::ranges::any_of(state->Modules, hasSettings)};
}

bool HoldsData(const fs::path& file) {
  std::error_code error;
  return fs::is_regular_file(file, error) && fs::file_size(file, error) > 0;
}

}  // namespace

void CheckCanRead(const std::string& path) {
  std::error_code error;
  // Only a file that is surely missing is reported here. With another error, such as a folder that
  // may not be entered, the check goes on.
  if (!fs::exists(path, error) && !error)
    throw Exception("Cannot open file \"" + path + "\". " + std::strerror(ENOENT));
  if (fs::is_other(fs::status(path, error))) {
    throw Exception("\"" + path + "\" is a pipe or a device. Only files can be read.");
  }
}

Session::Session(const Options& options, void* application) {
  for (const std::string* const file : {&options.Out, &options.Save, &options.Picture}) {
    if (!file->empty()) CheckSavePlace(*file);
  }
  // Has to come before the log is opened, since that empties the file.
  CheckFilesAreKept(options);
  if (!options.Log.empty()) {
    log_.open(options.Log, std::ios::trunc);
    if (!log_) throw Exception("Cannot create file \"" + options.Log + "\". " + std::strerror(errno));
    // The lock keeps lines whole when several threads log at once. The sink uses members of this
    // session, so it must not be called after the session is gone.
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
  const TInstalledPluginList& plugins = PluginScanner()->Installed;
  Host.DatabaseFolder = ToUtf8(plugins.Folders.Database);
  Host.EffectsFolder = ToUtf8(plugins.InstalledFolder()) + "Effects/";
  Host.GeneratorsFolder = ToUtf8(plugins.InstalledFolder()) + "Generators/";
  const std::string file = Host.MainFolder + "Plugins/Vantic/Effects/Meshlo/Meshlo_x64.dylib";
  // RTLD_NOW makes a missing symbol fail here, with a message, and not at some later call.
  // RTLD_LOCAL keeps the library's symbols from libraries that are loaded after it.
  void* library = ::dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) throw Exception("The plug-in does not load: " + std::string(::dlerror()));
  auto* create = reinterpret_cast<CreatePlugInstanceFunction*>(::dlsym(library, CreatePlugInstanceName));
  if (!create) throw Exception("\"" + file + "\" is no plug-in: it has no entry " + CreatePlugInstanceName + ".");
  // The application has to be handed over before the instance is created.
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
  // The instance goes first, while the host object and the log still exist for its last calls. The
  // flush after it also finds earlier write errors, as the stream keeps its failed state.
  if (plug_) plug_->DestroySelf();
  if (log_.is_open() && !log_.flush()) std::cerr << "The log was not written as a whole." << std::endl;
}

void Session::Start(int rate, int block, bool offline) {
  Host.Rate = rate;
  TTimeSignature signature{16, 4, 96};
  plug_->HandleMessage(PlugMessage::SampleRate, 0, rate);
  plug_->HandleMessage(PlugMessage::BlockSize, 0, block);
  plug_->HandleMessage(PlugMessage::TimeSignature, 0, AddressOf(&signature));
  // The event takes an integer, so the float travels as its bits: 120.0f becomes 0x42F00000, not
  // 120.
  plug_->HandleHostEvent(HostEvent::Tempo, std::bit_cast<std::int32_t>(ProjectTempo), 0);
  plug_->HandleMessage(PlugMessage::ProcessMode, 0, offline ? RenderMode : 0);
  // Comes last, so that rate, block size, tempo and mode are known when the plug-in becomes
  // active.
  plug_->HandleMessage(PlugMessage::Active, 0, 1);
}

void Session::LoadState(const Options& options) {
  const std::string& path = options.State;
  if (path.empty()) return;
  const bool saves = !options.Save.empty();
  const fs::path target = saves ? PlaceOf(options.Save) : fs::path();
  // The same new name for --state and --save starts an empty project. Without --save the target is
  // an empty path, which no absolute path equals.
  if (PlaceOf(path) == target && !fs::exists(target)) return;  // a new project
  CheckCanRead(path);
  TFileStream state(ToUtf16(path), FileMode::Read);
  const ProjectCheck project = CheckProject(state);
  state.SetPosition(0);
  if (!project.IsKnown)
    throw Exception("The state \"" + path + "\" is of no known version, or no project at all. It stays as it is.");
  // Decides whether a damaged project may be used. With --save, it is refused when no plug-in
  // settings are left, or when the target already has content, as it does when --save names the
  // damaged file itself. Otherwise the user is warned and loading goes on.
  const auto report = [&](const std::string& problem) {
    const std::string text = "The state \"" + path + "\" " + problem;
    if (saves && !project.HoldsWork) throw Exception(text + " It stays as it is, and nothing is saved.");
    if (saves && HoldsData(target)) {
      throw Exception(text + " It stays as it is: --save has to name a new file for what is left.");
    }
    std::cerr << text << std::endl;
    Host.HasComplained = true;
  };
  if (!project.IsWhole) report("is damaged.");
  isEmpty_ = project.IsEmpty;
  TStreamAdapter stream(state);
  try {
    // 0 loads and 1 saves. The plug-in may fail halfway, and what it has restored by then is kept
    // if the report does not throw.
    plug_->SaveOrLoadState(&stream, 0);
  } catch (const std::exception& error) {
    report("was not restored as a whole: " + std::string(error.what()));
  }
}

void Session::SaveState(const std::string& path) {
  // The state is complete in memory before the file is touched, so a plug-in that fails while
  // saving leaves the old project as it was.
  TMemoryStream state;
  TStreamAdapter stream(state);
  plug_->SaveOrLoadState(&stream, 1);
  ReplaceFile(ToUtf16(path), state.Bytes(), NameMatch::Exact);
}

void Session::AddPlugin(const std::string& name) {
  const PluginFile file = FindPluginFile(name);
  const bool anyClass = IsEmptyGuid(file.ClassId);
  // The request only points into `file`, which therefore has to live until the call returns. A
  // null class stands for a plug-in file that names none.
  TWrapRequest request{file.Kind, file.Name.c_str(), file.Path.c_str(), anyClass ? nullptr : file.ClassId.data()};
  if (plug_->HandleMessage(PlugMessage::CreateModule, 0, AddressOf(&request)) != 0) {
    throw Exception("The plug-in \"" + name + "\" could not be added.");
  }
  isEmpty_ = false;
}

}  // namespace meshlo::host
