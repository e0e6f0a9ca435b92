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

/// The plug-in's library and one instance of it, as a host has them. Raises an Exception when either is missing.
class Session {
 public:
  /// `application`: of a host with windows.
  explicit Session(const Options& options, void* application = nullptr);
  ~Session();
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  HostObject Host;
  TVanticPlug& Plug() { return *plug_; }

  /// Tells the plug-in everything that a host says before the first block.
  void Start(int rate, int block, bool offline);
  /// The project that the options name, if any. What is left of a damaged one may only be saved as a new file: raises
  /// an Exception when the options name another place for it, or when nothing is left.
  void LoadState(const Options& options);
  std::vector<std::byte> State();
  /// The state, if there is anything to lose: windows and views alone are no change, at any level.
  std::vector<std::byte> UnsavedState();
  void SetUnchanged();
  /// Writes the project to its file, if it has one. When that has to be another, the user is told.
  void SaveState(std::span<const std::byte> state);
  ProjectFile File;
  void AddPlugin(const std::string& name);
  /// Nothing in it could sound.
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
