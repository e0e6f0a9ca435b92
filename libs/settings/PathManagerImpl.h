#pragma once

#include "settings/PathManager.h"

namespace meshlo {

/// The interface through which the host and its plug-ins use a path manager.
class TPathManagerImpl final : public IPathManager {
 public:
  explicit TPathManagerImpl(TPathManager& owner) : owner_(owner) {}

  std::int32_t GetRootPath(std::uint32_t path, std::uint8_t root, char* buffer) override;
  std::uint8_t GetPathRoot(std::uint32_t path, const char* file) override;
  std::int32_t ListFiles(std::uint32_t path, const char* subPath, const char* patterns, IPathSearchOutput* output,
                         std::uint32_t flags, std::uint32_t rootMask, IPathListCallback* callback) override;
  void EnumerateFiles(std::uint32_t path, const char* subPath, const char* mask, std::uint32_t attributes,
                      IPathSearchCallback* callback, std::uint32_t rootMask, std::uint32_t flags) override;
  void FindFile(std::uint32_t path, const char* name, const char* filter, std::int32_t depth, std::uint32_t rootMask,
                char* buffer) override;
  void PickFile(std::uint32_t path, const char* subPath, const char* patterns, std::uint32_t flags,
                std::uint32_t rootMask, float position, char* buffer) override;
  std::int32_t GetPath(std::uint32_t path, const char* subPath, std::uint32_t rootMask, std::uint32_t flags,
                       char* buffer) override;
  std::int32_t FindFileWithExtension(std::uint32_t path, const char* subPath, const char* extension, std::int32_t spare,
                                     std::uint32_t flags, char* buffer) override;
  void MakeRelative(std::uint32_t path, const char* file, char* buffer) override;
  std::int32_t SplitPath(const char* file, const char* subPath, std::uint32_t* path, std::uint8_t* root, char* buffer,
                         std::uint32_t onlyPath) override;
  std::int32_t GetRootSetFolder(std::uint8_t root, std::int32_t set, char* buffer) override;
  void IdentifyPath(const char* file, const char* subPath, std::uint32_t* path, std::uint8_t* root) override;
  void Release() override { delete &owner_; }

 private:
  struct FoundFile {
    String Name;
    std::uint8_t Root;
  };
  struct ContainingPath {
    std::uint32_t Path = 0;
    std::uint8_t Root = 255;
    String Folder;
  };
  /// Calls `use` for the existing folders of the path, in search order, until it returns false.
  template <class Use>
  void ForEachFolder(std::uint32_t path, std::uint32_t rootMask, Use use) const;
  std::vector<FoundFile> Search(std::uint32_t path, const char* subPath, const char* patterns, std::uint32_t flags,
                                std::uint32_t rootMask) const;
  String FindPath(std::uint32_t path, const String& subPath, std::uint32_t rootMask, std::uint32_t flags) const;
  /// Returns the path and the root whose folder contains the file. If there are several, returns the deepest folder.
  ContainingPath FindContainingPath(StringView file, StringView subPath, std::uint32_t onlyPath) const;

  TPathManager& owner_;
};

}  // namespace meshlo
