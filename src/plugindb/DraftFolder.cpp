#include "plugindb/DraftFolder.h"

#include <unistd.h>

#include <atomic>

#include "platform/Files.h"
#include "runtime/DiskName.h"
#include "runtime/Leftovers.h"

namespace meshlo {
namespace {

constexpr StringView Prefix = u".installing-";  // and the number of the process that writes it, and one of its own

std::atomic<int> lastNumber{0};

}  // namespace

TDraftFolder::TDraftFolder(const String& database)
    : Path(database + String(Prefix) + IntToText(::getpid()) + u"-" + IntToText(++lastNumber) + u"/") {
  RemoveLeftovers(DiskName(database), ToUtf8(Prefix));
}

TDraftFolder::~TDraftFolder() { DeleteFolderTree(Path); }

}  // namespace meshlo
