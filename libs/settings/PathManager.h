#pragma once

#include <map>
#include <memory>
#include <vector>

#include "bindings/abi/PathManager.h"
#include "runtime/Text.h"

namespace meshlo {

/// Finds the folder for each kind of data. Each kind has a number, which is called its path. Data can be in several
/// locations, the roots, such as the user's own files and the installation. A path can have a folder in each root. This
/// folder is relative to a base folder, which depends on the root and on the root set that the path uses. The object is
/// built once, and can then be read by any thread. All folders end with "/".
class TPathManager {
 public:
  enum PathTrait : std::uint32_t {
    SeveralLocations = 1,  // searches continue after a root whose folder exists
    BaseFolderItself = 2,  // an empty folder means the base folder
  };

  TPathManager();
  virtual ~TPathManager();
  TPathManager(const TPathManager&) = delete;
  TPathManager& operator=(const TPathManager&) = delete;

  /// Roots are searched in the order in which they were added.
  void AddRoot(std::uint8_t root) { roots_.push_back(root); }
  const std::vector<std::uint8_t>& Roots() const { return roots_; }
  int NewRootSet();
  void SetRootSetFolder(int set, std::uint8_t root, StringView folder);
  void AddPath(std::uint32_t path, int set, std::uint32_t flags);
  void SetPathFolder(std::uint32_t path, std::uint8_t root, StringView folder);

  /// Returns an empty string if the path has no folder for the root.
  String GetPathByID(std::uint32_t path, std::uint8_t root) const;
  String GetRootSetFolder(std::uint8_t root, int set) const;
  bool HasTrait(std::uint32_t path, PathTrait trait) const;
  std::vector<std::uint32_t> Paths() const;

  /// Returns the interface that plug-ins use. Its Release deletes this object.
  IPathManager* Interface() const;

 private:
  struct Path {
    int Set = 0;
    std::uint32_t Flags = 0;
    std::map<std::uint8_t, String> Folders;
  };
  std::vector<std::uint8_t> roots_;
  std::vector<std::map<std::uint8_t, String>> sets_;
  std::map<std::uint32_t, Path> paths_;
  std::unique_ptr<class TPathManagerImpl> interface_;
};

}  // namespace meshlo
