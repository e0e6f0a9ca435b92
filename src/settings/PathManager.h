#pragma once

#include <map>
#include <memory>
#include <vector>

#include "bindings/abi/PathManager.h"
#include "runtime/Text.h"

namespace meshlo {

/// Knows where each kind of data is kept. A path (a number) has a folder for each root, a kind of location; that folder
/// lies below the base folder that the path's root set has for the root. Built once, then read by any thread.
/// All folders end with "/".
class TPathManager {
 public:
  enum PathTrait : std::uint32_t {
    SeveralLocations = 1,  // searches go on after a root whose folder exists
    BaseFolderItself = 2,  // an empty folder stands for the base folder
  };

  TPathManager();
  virtual ~TPathManager();
  TPathManager(const TPathManager&) = delete;
  TPathManager& operator=(const TPathManager&) = delete;

  /// The order of adding is the order of searching.
  void AddRoot(std::uint8_t root) { roots_.push_back(root); }
  const std::vector<std::uint8_t>& Roots() const { return roots_; }
  int NewRootSet();
  void SetRootSetFolder(int set, std::uint8_t root, StringView folder);
  void AddPath(std::uint32_t path, int set, std::uint32_t flags);
  void SetPathFolder(std::uint32_t path, std::uint8_t root, StringView folder);

  /// Empty when the path has no folder for the root.
  String GetPathByID(std::uint32_t path, std::uint8_t root) const;
  String GetRootSetFolder(std::uint8_t root, int set) const;
  bool HasSeveralLocations(std::uint32_t path) const;
  std::vector<std::uint32_t> Paths() const;
  bool StandsForBase(std::uint32_t path) const;

  /// The same for plug-ins. Release frees this object.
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
