#pragma once

#include <vector>

#include "plugindb/PluginFormat.h"
#include "settings/AppSettings.h"

namespace meshlo {

struct TPluginSearchPath {
  String Path;          // ends with "/"
  std::int32_t Kind;    // PluginKind; for VST plug-ins always the effect kind
  bool Custom = false;  // the user added it
  bool Selected = true;
};

/// Which paths GetFormatPaths returns.
namespace SearchFilter {
enum : unsigned { Effects = 1, Generators = 2, Unselected = 4 };
}

/// The folders in which plug-ins are searched for: the default folders of the formats, and those that the user has
/// added in the host's own scanner. This class never stores them.
class TPluginSearchPathList {
 public:
  String HostPath;  // ends with "/"

  const std::vector<TPluginSearchPath>& Paths() const { return paths_; }
  /// Returns the index of the new path, or of the same path if the list already has it.
  int AddPath(TPluginSearchPath path);
  /// Returns -1 if the list has no such path.
  int IndexOfPath(std::int32_t kind, StringView path) const;
  int IndexOfKind(std::int32_t kind) const;
  /// PluginKind::None deletes the paths of all kinds.
  void DeleteKind(std::int32_t kind);
  void ResetToDefaults();
  /// Adds the stored paths to the list, or updates them there. Other paths stay.
  void Load();
  std::vector<String> GetFormatPaths(const TPluginFormat& format, unsigned filter) const;

 private:
  void Merge(const TCustomSettings& settings, StringView list);

  std::vector<TPluginSearchPath> paths_;
};

}  // namespace meshlo
