#pragma once

#include <fstream>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "host/HostObject.h"
#include "host/Options.h"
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
  /// Whether there is anything to lose: windows and views alone are no change, at any level.
  bool IsChanged();
  void SetUnchanged();
  /// Writes the project to its file, if it has one. Others may have written to that meanwhile, as a second editor does:
  /// then it gets a new file beside that one, which the user is told.
  void SaveState();
  /// The project's file. Empty: it has none.
  const std::string& File() const { return file_; }
  /// Whatever that file holds now is to be replaced.
  void SetFile(const std::string& path);
  void AddPlugin(const std::string& name);
  /// Nothing in it could sound.
  bool IsEmpty() const { return isEmpty_; }

 private:
  std::vector<std::byte> State();

  std::unique_ptr<TOVPathManager> paths_;
  TVanticPlug* plug_ = nullptr;
  std::string file_;
  std::size_t content_ = 0;  // of the file, as it was read or written last
  std::vector<std::byte> unchanged_;
  bool isEmpty_ = true;
  std::mutex logLock_;
  std::ofstream log_;
};

}  // namespace meshlo::host
