#pragma once

#include <fstream>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "host/HostObject.h"
#include "host/Options.h"
#include "host/ProjectFile.h"
#include "settings/HostPaths.h"

namespace meshlo::host {

/// Loads the plug-in's library and creates one instance, as a host does.
class Session {
 public:
  /// Throws an Exception if the library does not load, or if a file of the options cannot be written. `application`:
  /// the handle of an application with windows.
  explicit Session(const Options& options, void* application = nullptr);
  ~Session();
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  HostObject Host;
  TVanticPlug& Plug() { return *plug_; }

  /// Sends the plug-in all settings that a host sends before the first block.
  void Start(int rate, int block, bool offline);
  /// Loads the project that the options name, if any. What is left of a damaged project may only be saved as a new
  /// file: throws an Exception if the File exists, or if nothing is left.
  void LoadState(const Options& options);
  std::vector<std::byte> State();
  /// Returns the state, or nothing if no work would be lost. Changes to windows and views do not count, not even in
  /// nested instances.
  std::vector<std::byte> UnsavedState();
  void SetUnchanged();
  /// Writes the project to `file`, which becomes its File. Does nothing if the path is empty. Shows a warning if
  /// another program has changed that file, because the project then gets a new one.
  void SaveState(std::span<const std::byte> state, ProjectFile file);
  void SaveState(std::span<const std::byte> state) { SaveState(state, File); }
  ProjectFile File;
  void AddPlugin(const std::string& name);
  /// Returns whether the graph has neither connections nor added plug-ins.
  bool IsEmpty() const { return isEmpty_; }

 private:
  std::unique_ptr<TOVPathManager> paths_;
  TVanticPlug* plug_ = nullptr;
  std::vector<std::byte> unchanged_;
  bool isEmpty_ = true;
  std::mutex logLock_;
  std::ofstream log_;
};

}  // namespace meshlo::host
