/*
 * Deletes a folder's entries whose names carry, right after the prefix, the id of a process that
 * no longer exists.
 */
#include "runtime/Leftovers.h"

#include <signal.h>

#include <cerrno>
#include <charconv>
#include <filesystem>

namespace fs = std::filesystem;

namespace meshlo {

void RemoveLeftovers(const std::string& folder, std::string_view prefix) {
  std::error_code error, ignored;
  for (fs::directory_iterator at(folder.empty() ? "." : folder, error), end; !error && at != end; at.increment(error)) {
    const std::string name = at->path().filename();
    if (!name.starts_with(prefix)) continue;
    pid_t process = 0;
    std::from_chars(name.data() + prefix.size(), name.data() + name.size(), process);
    // Signal 0 only probes, and EPERM would mean the process exists; 0 (no digits) or a negative
    // id would address process groups.
    if (process > 0 && ::kill(process, 0) != 0 && errno == ESRCH) fs::remove_all(at->path(), ignored);
  }
}

}  // namespace meshlo
