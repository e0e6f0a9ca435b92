#include "settings/PathManagerImpl.h"

#include <algorithm>
#include <filesystem>
#include <random>

#include "platform/FileNames.h"
#include "platform/Files.h"
#include "platform/StringList.h"
#include "platform/WideText.h"
#include "runtime/DiskName.h"

namespace fs = std::filesystem;

namespace meshlo {
namespace {

constexpr std::int32_t Found = -1;
constexpr std::uint8_t NoRoot = 255;
constexpr std::uint32_t FolderAttribute = 0x10;
constexpr std::uint32_t HiddenAttribute = 2;
constexpr std::uint32_t ArchiveAttribute = 0x20;

String ToPath(const char* text) { return ReplaceAll(ToUtf16(text ? text : ""), u"\\", u"/"); }

std::int32_t WriteResult(char* buffer, StringView text) {
  CopyUtf8(buffer, PathBufferSize, text);
  return text.empty() ? 0 : Found;
}

/// Compares a name with a mask, in which "*" matches any text and "?" any character. Letter case is ignored.
bool MatchesMask(StringView name, StringView mask) {
  if (mask.empty() || mask == u"*.*") return true;
  std::size_t n = 0, m = 0, star = StringView::npos, from = 0;
  while (n < name.size()) {
    if (m < mask.size() && mask[m] == u'*') {
      star = m++;
      from = n;
    } else if (m < mask.size() && (mask[m] == u'?' || ToLower(mask[m]) == ToLower(name[n]))) {
      ++m;
      ++n;
    } else if (star != StringView::npos) {
      m = star + 1;
      n = ++from;
    } else {
      return false;
    }
  }
  while (m < mask.size() && mask[m] == u'*') ++m;
  return m == mask.size();
}

/// The mask 0 includes all roots.
bool Includes(std::uint32_t mask, std::uint8_t root) { return mask == 0 || (root < 32 && mask & (1u << root)); }

/// Returns whether a path can be used: it exists, its folder could be created, or `flags` require no check.
bool CanUse(StringView candidate, std::uint32_t flags, std::uint32_t createFlag) {
  if (flags & PathFlag::WithoutCheck) return true;
  if (FileExistsNotDir(candidate) || DirectoryExists(candidate)) return true;
  if (!(flags & createFlag)) return false;
  const String folder = ExtractFilePath(candidate);
  return ForceDirectories(folder) && DirectoryExists(folder);
}

}  // namespace

template <class Use>
void TPathManagerImpl::ForEachFolder(std::uint32_t path, std::uint32_t rootMask, Use use) const {
  for (const std::uint8_t root : owner_.Roots()) {
    if (!Includes(rootMask, root)) continue;
    const String folder = owner_.GetPathByID(path, root);
    if (folder.empty() || !DirectoryExists(folder)) continue;
    if (!use(root, folder) || !owner_.HasTrait(path, TPathManager::SeveralLocations)) return;
  }
}

std::int32_t TPathManagerImpl::GetRootPath(std::uint32_t path, std::uint8_t root, char* buffer) {
  return WriteResult(buffer, owner_.GetPathByID(path, root));
}

std::uint8_t TPathManagerImpl::GetPathRoot(std::uint32_t path, const char* file) {
  const String name = ToPath(file);
  for (const std::uint8_t root : owner_.Roots()) {
    const String folder = owner_.GetPathByID(path, root);
    if (!folder.empty() && StartsWithText(name, folder)) return root;
  }
  return NoRoot;
}

std::vector<TPathManagerImpl::FoundFile> TPathManagerImpl::Search(std::uint32_t path, const char* subPath,
                                                                  const char* patterns, std::uint32_t flags,
                                                                  std::uint32_t rootMask) const {
  std::vector<String> extensions;
  for (const String& pattern : Split(UpperCase(ToUtf16(patterns ? patterns : "")), u'|')) {
    if (!pattern.empty()) extensions.push_back(pattern);
  }
  const unsigned options = (flags >> 1) & 31;
  std::vector<FoundFile> files;
  const auto scan = [&](std::uint8_t root, const String& folder) {
    TStringList names;
    ScanFolderFiles(folder, extensions, names, options);
    for (const auto& item : names) files.push_back({item.Text, root});
    return true;
  };
  const String below = ToPath(subPath);
  if (path == 0) {
    scan(NoRoot, below);
  } else {
    ForEachFolder(path, rootMask, [&](std::uint8_t root, const String& folder) { return scan(root, folder + below); });
  }
  return files;
}

std::int32_t TPathManagerImpl::ListFiles(std::uint32_t path, const char* subPath, const char* patterns,
                                         IPathSearchOutput* output, std::uint32_t flags, std::uint32_t rootMask,
                                         IPathListCallback* callback) {
  std::vector<FoundFile> files = Search(path, subPath, patterns, flags, rootMask);
  if (flags & ListFlag::Sorted) {
    std::ranges::stable_sort(files,
                             [](const FoundFile& a, const FoundFile& b) { return CompareNatural(a.Name, b.Name) < 0; });
  }
  for (std::size_t i = 0; i < files.size(); ++i) {
    const std::string name = ToUtf8(files[i].Name);
    auto number = static_cast<std::int64_t>(i);
    if (flags & ListFlag::NumberByRoot) {
      number = files[i].Root;
    } else if (flags & ListFlag::NumberByRootAndIndex) {
      number = std::int64_t{files[i].Root} << 24 | (number & 0xFFFFFF);
    }
    if (callback) number = callback->NumberOf(static_cast<std::int32_t>(i), files[i].Root, name.c_str());
    if (output) output->Add(name.c_str(), number);
  }
  return files.empty() ? 0 : Found;
}

void TPathManagerImpl::PickFile(std::uint32_t path, const char* subPath, const char* patterns, std::uint32_t flags,
                                std::uint32_t rootMask, float position, char* buffer) {
  const std::vector<FoundFile> files = Search(path, subPath, patterns, flags, rootMask);
  *buffer = 0;
  if (files.empty()) return;
  std::size_t index;
  if (position >= 0 && position <= 1) {
    index = std::min(static_cast<std::size_t>(static_cast<double>(files.size()) * double(position)), files.size() - 1);
  } else {
    index = std::uniform_int_distribution<std::size_t>(0, files.size() - 1)(*std::make_unique<std::random_device>());
  }
  WriteResult(buffer, files[index].Name);
}

namespace {

/// A search that reports each entry to a callback.
struct Enumeration {
  IPathSearchCallback& Callback;
  String Mask;
  std::uint32_t Attributes, Flags;
  std::int32_t Stop = 0;

  /// Reports the entries of a folder, then those of its subfolders. `below` is the path from the top folder to this
  /// one.
  void Scan(std::uint8_t root, const String& top, const String& below) {
    std::vector<String> subfolders;
    std::error_code error;
    for (fs::directory_iterator at(DiskName(top + below), error), end; !error && at != end; at.increment(error)) {
      const fs::directory_entry& entry = *at;
      const String name = ToUtf16(entry.path().filename().string());
      const bool isFolder = entry.is_directory(error);
      if (name.starts_with(u'.') && !(Flags & EnumerateFlag::Hidden)) continue;
      bool descend = isFolder && Flags & EnumerateFlag::Subfolders;
      if (MatchesMask(name, Mask) && (!isFolder || Attributes & FolderAttribute)) {
        descend &= Report(root, top, below, name, isFolder);
        if (Stop) return;
      }
      if (descend && !entry.is_symlink(error)) subfolders.push_back(below + name + u"/");
    }
    for (const String& subfolder : subfolders) {
      Scan(root, top, subfolder);
      if (Stop) return;
    }
  }

 private:
  /// Reports an entry. If it is a folder, returns whether the search may enter it.
  bool Report(std::uint8_t root, const String& top, const String& below, const String& name, bool isFolder) {
    const std::uint32_t attributes =
        (isFolder ? FolderAttribute : ArchiveAttribute) | (name.starts_with(u'.') ? HiddenAttribute : 0);
    const bool shorten = !isFolder && Flags & EnumerateFlag::WithoutExtension;
    const std::string shown = ToUtf8(NormalizeStringNFC(shorten ? ExtractFileNameNoExt(name) : name));
    const std::string folder = ToUtf8(Flags & EnumerateFlag::RelativeFolders ? below : top + below);
    const double modified = FileDateInDays(top + below + name);
    std::int32_t answer = 0;
    if (Flags & EnumerateFlag::AskFilter) {
      answer = Callback.Filter(root, shown.c_str(), folder.c_str(), attributes, &Stop, modified);
    } else {
      Callback.Found(root, shown.c_str(), folder.c_str(), attributes, &Stop, modified);
    }
    if (answer & 1 || Flags & EnumerateFlag::StopAtFirst) Stop = 1;
    return !(answer & 2);
  }
};

}  // namespace

void TPathManagerImpl::EnumerateFiles(std::uint32_t path, const char* subPath, const char* mask,
                                      std::uint32_t attributes, IPathSearchCallback* callback, std::uint32_t rootMask,
                                      std::uint32_t flags) {
  if (!callback) return;
  Enumeration search{*callback, ToUtf16(mask ? mask : ""), attributes, flags};
  String below = ToPath(subPath);
  IncludeTrailingSlash(below);
  if (path == 0) return search.Scan(NoRoot, below, {});
  ForEachFolder(path, rootMask, [&](std::uint8_t root, const String& folder) {
    search.Scan(root, folder + below, {});
    return search.Stop == 0;
  });
}

void TPathManagerImpl::FindFile(std::uint32_t path, const char* name, const char*, std::int32_t, std::uint32_t rootMask,
                                char* buffer) {
  const String file = ToPath(name);
  String result;
  if (path == 0) {
    result = FindFileInTree(ExtractFileName(file), ExtractFilePath(file));
  } else {
    ForEachFolder(path, rootMask, [&](std::uint8_t, const String& folder) {
      result = FindFileInTree(file, folder);
      return result.empty();
    });
  }
  WriteResult(buffer, result);
}

String TPathManagerImpl::FindPath(std::uint32_t path, const String& subPath, std::uint32_t rootMask,
                                  std::uint32_t flags) const {
  if (path == 0) return CanUse(subPath, flags, PathFlag::CreateFolderOfSubPath) ? subPath : String();
  for (const std::uint8_t root : owner_.Roots()) {
    if (!Includes(rootMask, root)) continue;
    const String folder = owner_.GetPathByID(path, root);
    if (folder.empty()) continue;
    String candidate = folder + subPath;
    if (CanUse(candidate, flags, PathFlag::CreateFolder)) return candidate;
  }
  return {};
}

std::int32_t TPathManagerImpl::GetPath(std::uint32_t path, const char* subPath, std::uint32_t rootMask,
                                       std::uint32_t flags, char* buffer) {
  return WriteResult(buffer, FindPath(path, ToPath(subPath), rootMask, flags));
}

std::int32_t TPathManagerImpl::FindFileWithExtension(std::uint32_t path, const char* subPath, const char* extension,
                                                     std::int32_t, std::uint32_t flags, char* buffer) {
  for (const std::uint8_t root : owner_.Roots()) {
    if (root >= 32) continue;
    String candidate = FindPath(path, ToPath(subPath), 1u << root, flags | PathFlag::WithoutCheck);
    if (candidate.empty()) continue;
    ExcludeTrailingSlash(candidate);
    candidate = WideChangeFileExt(candidate, ToUtf16(extension ? extension : ""));
    if (flags & PathFlag::WithoutCheck || FileExistsNotDir(candidate)) return WriteResult(buffer, candidate);
  }
  return WriteResult(buffer, {});
}

void TPathManagerImpl::MakeRelative(std::uint32_t path, const char* file, char* buffer) {
  const String name = ToPath(file);
  const std::uint8_t root = GetPathRoot(path, file);
  const std::size_t length = root == NoRoot ? 0 : owner_.GetPathByID(path, root).size();
  WriteResult(buffer, StringView(name).substr(length));
}

TPathManagerImpl::ContainingPath TPathManagerImpl::FindContainingPath(StringView file, StringView subPath,
                                                                      std::uint32_t onlyPath) const {
  ContainingPath found;
  std::size_t longest = 0;
  for (const std::uint32_t path : owner_.Paths()) {
    if (onlyPath != 0 && path != onlyPath) continue;
    for (const std::uint8_t root : owner_.Roots()) {
      const String folder = owner_.GetPathByID(path, root);
      if (folder.empty()) continue;
      String matched = folder;
      if (!subPath.empty() && owner_.HasTrait(path, TPathManager::BaseFolderItself))
        matched.append(subPath).append(u"/");
      if (matched.size() <= longest || !StartsWithText(file, matched)) continue;
      longest = matched.size();
      found = {path, root, folder};
    }
  }
  return found;
}

std::int32_t TPathManagerImpl::SplitPath(const char* file, const char* subPath, std::uint32_t* path, std::uint8_t* root,
                                         char* buffer, std::uint32_t onlyPath) {
  const String name = ToPath(file);
  const ContainingPath found = FindContainingPath(name, ToPath(subPath), onlyPath);
  *path = found.Path;
  *root = found.Root;
  WriteResult(buffer, StringView(name).substr(found.Folder.size()));
  return found.Root == NoRoot ? 0 : Found;
}

void TPathManagerImpl::IdentifyPath(const char* file, const char* subPath, std::uint32_t* path, std::uint8_t* root) {
  const ContainingPath found = FindContainingPath(ToPath(file), ToPath(subPath), 0);
  *path = found.Path;
  *root = found.Root;
}

std::int32_t TPathManagerImpl::GetRootSetFolder(std::uint8_t root, std::int32_t set, char* buffer) {
  return WriteResult(buffer, owner_.GetRootSetFolder(root, set));
}

}  // namespace meshlo
