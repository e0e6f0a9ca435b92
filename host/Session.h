#pragma once

#include <fstream>
#include <memory>
#include <mutex>
#include <string>

#include "host/HostObject.h"
#include "host/Options.h"
#include "settings/HostPaths.h"

namespace meshlo::host {

/// Raises an Exception for a file that is not there, perhaps in other letter case, and for a pipe: it does not tell its
/// size, and can be read only once.
void CheckCanRead(const std::string& path);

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
  void SaveState(const std::string& path);
  void AddPlugin(const std::string& name);
  /// Nothing in it could sound.
  bool IsEmpty() const { return isEmpty_; }

 private:
  std::unique_ptr<TOVPathManager> paths_;
  TVanticPlug* plug_ = nullptr;
  bool isEmpty_ = true;
  std::mutex logLock_;
  std::ofstream log_;
};

}  // namespace meshlo::host
