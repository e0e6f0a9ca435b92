#include "plugindb/DraftFolder.h"

#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

#include "platform/Files.h"

namespace meshlo {
namespace {

constexpr StringView Prefix = u".installing-";  // and the number of the process that writes it, and one of its own

std::atomic<int> lastNumber{0};

/// Of processes that ended while they wrote.
void RemoveLeftovers(const String& database) {
  for (const String& folder : ListSubfolders(database, true)) {
    if (!folder.starts_with(Prefix)) continue;
    const String number = folder.substr(Prefix.size());
    const auto process = static_cast<pid_t>(TextToInt(number.substr(0, number.find(u'-')), 0));
    if (process > 0 && ::kill(process, 0) != 0 && errno == ESRCH) DeleteFolderTree(database + folder);
  }
}

}  // namespace

TDraftFolder::TDraftFolder(const String& database)
    : Path(database + String(Prefix) + IntToText(::getpid()) + u"-" + IntToText(++lastNumber) + u"/") {
  RemoveLeftovers(database);
}

TDraftFolder::~TDraftFolder() { DeleteFolderTree(Path); }

}  // namespace meshlo
