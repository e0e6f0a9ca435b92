/*
 * Builds names for temporary files from the system, the process ID and a serial number, and later
 * reads these parts back to find files whose process is gone. TemporaryName writes the format that
 * RemoveLeftovers parses, so both must change together. They share SystemId, which is determined
 * once per process.
 */
#include "runtime/TemporaryFiles.h"

#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <random>

namespace fs = std::filesystem;

namespace meshlo {
namespace {

/// Returns an identifier for the system in which process IDs are valid: this machine since it was started, and the
/// container.
std::string FindSystemId() {
  std::string boot;
  struct stat numbers {};
  // Reading stops at the first dash, so the system part contains none and a dash can separate the
  // parts of a name.
  std::getline(std::ifstream("/proc/sys/kernel/random/boot_id"), boot, '-');
  if (boot.empty() || ::stat("/proc/self/ns/pid", &numbers) != 0) return std::to_string(std::random_device()());
  return boot + "." + std::to_string(numbers.st_ino);
}

const std::string& SystemId() {
  // Never deleted, because files are still written while the process exits.
  static const std::string& system = *new std::string(FindSystemId());
  return system;
}

// Signal 0 only checks whether the process exists. EPERM means that it does, so only ESRCH counts.
// Zero and negative IDs would address process groups.
bool HasEnded(pid_t process) { return process > 0 && ::kill(process, 0) != 0 && errno == ESRCH; }

bool IsOld(const fs::path& path) {
  std::error_code error;
  const auto time = fs::last_write_time(path, error);
  return !error && fs::file_time_type::clock::now() - time > std::chrono::hours(24);
}

}  // namespace

std::string TemporaryName(std::string_view prefix) {
  static std::atomic<unsigned> serial{0};
  return std::string(prefix) + SystemId() + "-" + std::to_string(::getpid()) + "-" + std::to_string(serial++) + ".tmp";
}

void RemoveLeftovers(const std::string& folder, std::string_view prefix, fs::file_type type) {
  std::error_code error, ignored;
  for (fs::directory_iterator at(folder.empty() ? "." : folder, error), end; !error && at != end; at.increment(error)) {
    const std::string name = at->path().filename();
    if (!name.starts_with(prefix) || at->symlink_status(ignored).type() != type) continue;
    char system[64] = "";
    int process = 0, length = 0;
    // %n stores the length only after ".tmp" has matched, so 0 means another format. The
    // comparison below also rejects names that continue after ".tmp".
    std::sscanf(name.c_str() + prefix.size(), "%63[0-9a-f.]-%d-%*u.tmp%n", system, &process, &length);
    if (length == 0 || prefix.size() + static_cast<std::size_t>(length) != name.size()) continue;
    if ((system == SystemId() && HasEnded(process)) || IsOld(at->path())) fs::remove_all(at->path(), ignored);
  }
}

}  // namespace meshlo
