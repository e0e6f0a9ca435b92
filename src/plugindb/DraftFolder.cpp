/*
 * Gives the draft folder its temporary name, clears leftover folders with the same prefix before
 * the caller creates this one, and deletes it at the end.
 */
#include "plugindb/DraftFolder.h"

#include "platform/Files.h"
#include "runtime/DiskName.h"
#include "runtime/TemporaryFiles.h"

namespace meshlo {
namespace {

constexpr std::string_view Prefix = ".installing-";

}  // namespace

TDraftFolder::TDraftFolder(const String& database) : Path(database + ToUtf16(TemporaryName(Prefix)) + u"/") {
  RemoveLeftovers(DiskName(database), Prefix, std::filesystem::file_type::directory);
}

TDraftFolder::~TDraftFolder() { DeleteFolderTree(Path); }

}  // namespace meshlo
