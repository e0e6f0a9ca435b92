#pragma once

#include <cstdint>
#include <set>
#include <string>

namespace meshlo::host {

/// The threads that plug-ins start while this lives. Samplers and the like load their files in them.
class PluginThreads {
 public:
  /// Waits until they have nothing to do, and answers whether they read files since the last call.
  bool HaveLoaded();

 private:
  static std::set<std::string> Running();
  static std::int64_t BytesRead();
  void WaitUntilIdle();

  std::set<std::string> others_ = Running();
  std::int64_t bytesKnown_ = BytesRead();
};

}  // namespace meshlo::host
