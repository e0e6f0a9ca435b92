#include "settings/PathManager.h"

#include "platform/FileNames.h"
#include "settings/PathManagerImpl.h"

namespace meshlo {
namespace {

String Slashes(StringView folder) { return ReplaceAll(folder, u"\\", u"/"); }

}  // namespace

TPathManager::TPathManager() : interface_(std::make_unique<TPathManagerImpl>(*this)) {}

TPathManager::~TPathManager() = default;

IPathManager* TPathManager::Interface() const { return interface_.get(); }

int TPathManager::NewRootSet() {
  sets_.emplace_back();
  return static_cast<int>(sets_.size()) - 1;
}

void TPathManager::SetRootSetFolder(int set, std::uint8_t root, StringView folder) {
  sets_.at(static_cast<std::size_t>(set))[root] = Slashes(folder);
}

void TPathManager::AddPath(std::uint32_t path, int set, std::uint32_t flags) { paths_[path] = {set, flags, {}}; }

void TPathManager::SetPathFolder(std::uint32_t path, std::uint8_t root, StringView folder) {
  const auto found = paths_.find(path);
  if (found == paths_.end()) return;
  String& stored = found->second.Folders[root];
  stored = Slashes(folder);
  if (!stored.empty()) IncludeTrailingSlash(stored);
}

String TPathManager::GetRootSetFolder(std::uint8_t root, int set) const {
  if (set < 0 || static_cast<std::size_t>(set) >= sets_.size()) return {};
  const auto& folders = sets_[static_cast<std::size_t>(set)];
  const auto found = folders.find(root);
  return found == folders.end() ? String() : found->second;
}

String TPathManager::GetPathByID(std::uint32_t path, std::uint8_t root) const {
  const auto found = paths_.find(path);
  if (found == paths_.end()) return {};
  const auto folder = found->second.Folders.find(root);
  if (folder == found->second.Folders.end()) return {};
  if (folder->second.empty() && !(found->second.Flags & BaseFolderItself)) return {};
  String result = GetRootSetFolder(root, found->second.Set) + folder->second;
  if (!result.empty()) IncludeTrailingSlash(result);
  return result;
}

bool TPathManager::HasTrait(std::uint32_t path, PathTrait trait) const {
  const auto found = paths_.find(path);
  return found != paths_.end() && found->second.Flags & trait;
}

std::vector<std::uint32_t> TPathManager::Paths() const {
  std::vector<std::uint32_t> paths;
  for (const auto& [path, ignored] : paths_) paths.push_back(path);
  return paths;
}

}  // namespace meshlo
