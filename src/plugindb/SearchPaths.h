#pragma once

#include <vector>

#include "plugindb/PluginFormat.h"
#include "settings/AppSettings.h"

namespace meshlo {

struct TPluginSearchPath {
  String Path;          // ends with "/"
  std::int32_t Kind;    // PluginKind; both VST formats keep effects and instruments under the effect kind
  bool Custom = false;  // the user added it
  bool Selected = true;
};

/// Which roles and paths GetFormatPaths takes.
namespace SearchFilter {
enum : unsigned { Effects = 1, Generators = 2, Unselected = 4 };
}

/// The folders in which plug-ins are looked for: those that the formats know, and those that the user named in the
/// host's own scanner. Only read here.
class TPluginSearchPathList {
 public:
  String HostPath;  // ends with "/"

  const std::vector<TPluginSearchPath>& Paths() const { return paths_; }
  /// The index of the new path, or of the one that was there already.
  int AddPath(TPluginSearchPath path);
  /// -1 when there is none.
  int IndexOfPath(std::int32_t kind, StringView path) const;
  int IndexOfKind(std::int32_t kind) const;
  /// PluginKind::None stands for all.
  void DeleteKind(std::int32_t kind);
  void ResetToDefaults();
  /// Takes the stored paths over; the others stay.
  void Load();
  std::vector<String> GetFormatPaths(const TPluginFormat& format, unsigned filter) const;

 private:
  void Merge(const TCustomSettings& settings, StringView list);

  std::vector<TPluginSearchPath> paths_;
};

}  // namespace meshlo
