#pragma once

#include <span>
#include <vector>

#include "bindings/abi/PathManager.h"
#include "runtime/Text.h"

namespace meshlo {

/// Receives the names that the host's path manager finds.
class TSearchDirStringList final : public IPathSearchOutput {
 public:
  struct Item {
    String Name;
    std::int64_t Value;
  };
  std::vector<Item> Items;

  void Add(const char* name, std::int64_t value) override;
  void Sort() override;
};

/// The base of callbacks for FindFilesWithCallback. It accepts all files and folders.
class TSearchDirBaseCallback : public IPathSearchCallback {
 public:
  virtual ~TSearchDirBaseCallback() = default;

  void Found(std::uint8_t, const char*, const char*, std::uint32_t, std::int32_t*, double) override {}
  std::int32_t Filter(std::uint8_t, const char*, const char*, std::uint32_t, std::int32_t*, double) override {
    return 0;
  }
};

/// Calls the host's path manager with our text type. Results are empty if the host has none.
class TPathManagerWrapper {
 public:
  explicit TPathManagerWrapper(IPathManager* manager) : manager_(manager) {}

  IPathManager* Manager() const { return manager_; }

  /// Returns an empty string if the host finds nothing.
  String GetPath(std::uint32_t path, StringView subPath = {}, std::uint32_t rootMask = 0,
                 std::uint32_t flags = PathFlag::WithoutCheck) const;
  String GetPathByID(std::uint32_t path, std::uint8_t root) const;
  bool FindFiles(std::uint32_t path, StringView folder, std::span<const String> masks, TSearchDirStringList& list,
                 std::uint32_t flags, std::uint32_t rootMask, IPathListCallback* callback = nullptr) const;
  void FindFilesWithCallback(std::uint32_t path, StringView folder, StringView mask, std::uint32_t attributes,
                             IPathSearchCallback& callback, std::uint32_t rootMask, std::uint32_t flags) const;

 private:
  IPathManager* manager_;  // borrowed
};

}  // namespace meshlo
