#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "hosting/Guid.h"
#include "runtime/Text.h"

namespace meshlo {

/// One of the plug-ins that a shell library offers.
struct TShellPluginInfo {
  std::int32_t Kind = 0;  // PluginKind
  std::uint32_t UniqueId = 0;
  String Name;
  TGuid ClassId = {};
  std::int32_t Inputs = 0;
  std::int32_t Outputs = 0;
};

/// Sorted by name. Each name occurs only once, in any letter case.
class TShellPluginInfoList {
 public:
  TShellPluginInfo* AddOrUpdate(StringView name, std::int32_t kind, std::uint32_t uniqueId, const TGuid& classId,
                                std::int32_t inputs, std::int32_t outputs);
  void Assign(const TShellPluginInfoList* other);
  void Clear() { items_.clear(); }
  int Count() const { return static_cast<int>(items_.size()); }
  /// Returns nullptr if the index is out of range.
  TShellPluginInfo* GetItem(int index) const;
  /// Returns -1 if the list does not contain the name.
  int IndexOf(StringView name) const;

 private:
  std::size_t Position(StringView name) const;

  std::vector<std::unique_ptr<TShellPluginInfo>> items_;
};

}  // namespace meshlo
