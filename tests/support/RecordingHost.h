#pragma once

#include <algorithm>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "host/HostObject.h"

/// A host that records each call of the plug-in as a line of text, in the same format as the host program's log.
class RecordingHost : public meshlo::host::HostObject {
 public:
  RecordingHost() {
    Log.Sink = [this](const std::string& line) {
      const std::scoped_lock lock(lock_);
      calls_.push_back(line);
    };
  }

  /// Returns the recorded calls that begin with `start`. Forget deletes earlier ones.
  std::vector<std::string> Calls(std::string_view start = {}) const {
    const std::scoped_lock lock(lock_);
    std::vector<std::string> found;
    std::ranges::copy_if(calls_, std::back_inserter(found),
                         [start](const std::string& call) { return call.starts_with(start); });
    return found;
  }
  void Forget() {
    const std::scoped_lock lock(lock_);
    calls_.clear();
  }

 private:
  mutable std::mutex lock_;
  std::vector<std::string> calls_;
};
