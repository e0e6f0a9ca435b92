#pragma once

#include <cstdint>
#include <set>
#include <string>

namespace meshlo::host {

/// Watches the threads that plug-ins have started since this object was created. Samplers, for example, use such
/// threads to load their files.
class PluginThreads {
 public:
  /// Waits up to 60 seconds until these threads are idle. Returns whether they have read files since the last call.
  bool WaitForLoading();

 private:
  static std::set<std::string> Running();
  static std::int64_t BytesRead();
  void WaitUntilIdle();

  std::set<std::string> knownThreads_ = Running();
  std::int64_t lastBytesRead_ = BytesRead();
};

}  // namespace meshlo::host
