#pragma once

#include <cstddef>
#include <cstdint>

// The host's path manager. It knows where the host keeps each kind of data, which is identified by a number. Strings
// are zero-terminated UTF-8. Results are written into buffers of PathBufferSize bytes. Functions that search return -1
// if they found something, otherwise 0. A root is a kind of location: 0 for the user's data, 1 for data that is
// installed with the host, 2 for downloaded content.

namespace meshlo {

inline constexpr std::size_t PathBufferSize = 1024;

namespace PathId {
enum : std::uint32_t {
  Rendered = 1008,
  PluginPresets = 1011,
  Thumbnails = 1012,
  PluginDatabase = 1022,
  Languages = 1039,
};
}

namespace PathFlag {
enum : std::uint32_t { CreateFolder = 1, CreateFolderOfSubPath = 2, WithoutCheck = 4 };
}

namespace ListFlag {
enum : std::uint32_t {
  Sorted = 1,
  RelativeNames = 2,
  WithoutExtension = 4,
  Subfolders = 8,
  StopAtFirst = 0x10,
  Hidden = 0x20,
  NumberByRootAndIndex = 0x40,  // the root in the top byte
  NumberByRoot = 0x80,
};
}

namespace EnumerateFlag {
enum : std::uint32_t {
  RelativeFolders = 2,
  WithoutExtension = 4,
  Subfolders = 8,
  StopAtFirst = 0x10,
  Hidden = 0x20,
  AskFilter = 0x100,  // calls Filter instead of Found
};
}

/// Receives the names that ListFiles finds.
class IPathSearchOutput {
 public:
  virtual void Add(const char* name, std::int64_t value) = 0;
  virtual void Sort() = 0;

 protected:
  ~IPathSearchOutput() = default;
};

/// Provides the value with which ListFiles adds a file to its output.
class IPathListCallback {
 public:
  virtual std::int64_t NumberOf(std::int32_t index, std::uint8_t root, const char* name) = 0;

 protected:
  ~IPathListCallback() = default;
};

/// Receives the entries that EnumerateFiles finds.
class IPathSearchCallback {
 public:
  /// Sets stop to a non-zero value to end the search.
  virtual void Found(std::uint8_t root, const char* name, const char* folder, std::uint32_t attributes,
                     std::int32_t* stop, double modified) = 0;
  /// Called instead of Found if AskFilter is set. Returns 1 to end the search, and 2 to skip this folder.
  virtual std::int32_t Filter(std::uint8_t root, const char* name, const char* folder, std::uint32_t attributes,
                              std::int32_t* stop, double modified) = 0;

 protected:
  ~IPathSearchCallback() = default;
};

class IPathManager {
 public:
  virtual std::int32_t GetRootPath(std::uint32_t path, std::uint8_t root, char* buffer) = 0;
  /// Returns 255 if the file is in no root of the path.
  virtual std::uint8_t GetPathRoot(std::uint32_t path, const char* file) = 0;
  virtual std::int32_t ListFiles(std::uint32_t path, const char* subPath, const char* patterns,
                                 IPathSearchOutput* output, std::uint32_t flags, std::uint32_t rootMask,
                                 IPathListCallback* callback) = 0;
  virtual void EnumerateFiles(std::uint32_t path, const char* subPath, const char* mask, std::uint32_t attributes,
                              IPathSearchCallback* callback, std::uint32_t rootMask, std::uint32_t flags) = 0;
  virtual void FindFile(std::uint32_t path, const char* name, const char* filter, std::int32_t depth,
                        std::uint32_t rootMask, char* buffer) = 0;
  virtual void PickFile(std::uint32_t path, const char* subPath, const char* patterns, std::uint32_t flags,
                        std::uint32_t rootMask, float position, char* buffer) = 0;
  virtual std::int32_t GetPath(std::uint32_t path, const char* subPath, std::uint32_t rootMask, std::uint32_t flags,
                               char* buffer) = 0;
  virtual std::int32_t FindFileWithExtension(std::uint32_t path, const char* subPath, const char* extension,
                                             std::int32_t spare, std::uint32_t flags, char* buffer) = 0;
  virtual void MakeRelative(std::uint32_t path, const char* file, char* buffer) = 0;
  virtual std::int32_t SplitPath(const char* file, const char* subPath, std::uint32_t* path, std::uint8_t* root,
                                 char* buffer, std::uint32_t onlyPath) = 0;
  virtual std::int32_t GetRootSetFolder(std::uint8_t root, std::int32_t set, char* buffer) = 0;
  virtual void IdentifyPath(const char* file, const char* subPath, std::uint32_t* path, std::uint8_t* root) = 0;
  virtual void Release() = 0;

 protected:
  ~IPathManager() = default;
};

}  // namespace meshlo
