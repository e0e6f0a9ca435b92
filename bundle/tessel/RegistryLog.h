#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "bindings/abi/Registry.h"

/// The file in which the registry lives: a log of changes that several processes append to at once.
///
/// Each line carries its time and a checksum. A torn or damaged line is skipped and takes no other line with it, and
/// what one of the two files has lost is read from the other. So what was stored once stays, whatever ends a write.
class RegistryLog {
 public:
  /// Reset and Replay rebuild the caller's picture of what is stored; Snapshot tells it in as few changes as it
  /// takes. Changes hold no control characters but tabs.
  struct Owner {
    std::function<void()> Reset;
    std::function<void(std::string_view change)> Replay;
    std::function<void(const std::function<void(std::string_view change)>& add)> Snapshot;
  };

  explicit RegistryLog(Owner owner) : owner_(std::move(owner)) {}
  ~RegistryLog() { Close(); }
  RegistryLog(const RegistryLog&) = delete;
  RegistryLog& operator=(const RegistryLog&) = delete;

  /// Replays what was added since the last call, by this process or another.
  void Refresh();
  /// Stores one change and replays it.
  meshlo::RegistryStatus Append(std::string_view change);
  /// Puts everything onto the disk.
  bool Flush();

 private:
  bool Open();
  void Close();
  bool IsCurrentFile() const;
  bool TryLock(int mode) const;
  /// Waits for a while.
  bool Lock(int mode) const;
  /// Later than all that was read, also when the clock was set back.
  std::uint64_t NextTime();
  void Replay(std::string_view line);
  void Load();
  /// Replays what was added, and writes it to `again` as if it were added now.
  void ReplayNew(std::string* again = nullptr);
  /// The shortest log with what is in force.
  std::string MakeSnapshot();
  /// Replaces both files by it.
  void Compact();

  const Owner owner_;
  std::string path_;
  int file_ = -1;
  off_t read_ = 0;            // how far the log was replayed
  off_t compactAbove_ = 0;    // the size from which a snapshot is worth a try
  std::uint64_t newest_ = 0;  // time of the latest line read or written
};
