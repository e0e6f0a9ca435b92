#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "bindings/abi/Registry.h"

/// The file that stores the registry: a log of changes, to which several processes may append at the same time.
///
/// The log has a copy, and each line has a time and a checksum. Incomplete or damaged lines are skipped, and lines that
/// one of the two files has lost are read from the other. A stored change therefore survives whatever interrupts a
/// later write.
class RegistryLog {
 public:
  /// Reset and Replay rebuild the owner's view of the stored data. Snapshot passes that data to `add` in as few changes
  /// as possible. The only control character that a change may contain is the tab.
  struct Owner {
    std::function<void()> Reset;
    std::function<void(std::string_view change)> Replay;
    std::function<void(const std::function<void(std::string_view change)>& add)> Snapshot;
  };

  explicit RegistryLog(Owner owner) : owner_(std::move(owner)) {}
  ~RegistryLog() { Close(); }
  RegistryLog(const RegistryLog&) = delete;
  RegistryLog& operator=(const RegistryLog&) = delete;

  /// Replays the changes that this or another process has added since the last call.
  void Refresh();
  /// Stores one change and replays it.
  meshlo::RegistryStatus Append(std::string_view change);
  /// Makes sure that all changes are on the disk.
  bool Flush();

 private:
  bool Open();
  void Close();
  bool IsCurrentFile() const;
  bool TryLock(int mode) const;
  /// Waits for at most LockTimeout. Returns false if another process still holds the lock.
  bool Lock(int mode) const;
  /// Returns a time that is later than that of any known line, even if the clock was set back.
  std::uint64_t NextTime();
  void Replay(std::string_view line);
  void Load();
  /// Replays new lines. If `renewed` is given, also appends their changes to it with new times.
  void ReplayNew(std::string* renewed = nullptr);
  /// Returns the shortest log that contains all current data.
  std::string MakeSnapshot();
  /// Replaces both files with a snapshot.
  void Compact();

  const Owner owner_;
  std::string path_;
  int file_ = -1;
  off_t read_ = 0;            // size of the part that was replayed
  off_t compactAbove_ = 0;    // file size above which the log is compacted
  std::uint64_t newest_ = 0;  // time of the latest line read or written
};
