#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>

#include "hosting/PluginFileInfo.h"
#include "hosting/PluginKinds.h"
#include "plugindb/DatabasePaths.h"

namespace meshlo {

/// A plug-in in the database, with its files and its state file. It has at most one file for each format and bit size.
class TInstalledPlugin {
 public:
  String Name;
  String KeyText;        // equal for plug-ins with the same files
  String StateFileName;  // full path of the state file
  std::int32_t BestKind = PluginKind::None;
  std::int32_t Number = 1;

  const String& Category() const { return category_; }
  void SetCategory(StringView category);
  void Clear(bool updateKey);

  void AddFile(std::unique_ptr<TPluginFileInfo> file, bool updateKey);
  void RemoveFile(std::int32_t kind, std::uint8_t bitSize, bool updateKey);
  void RemoveFilesWhere(const std::function<bool(TInstalledPlugin&, TPluginFileInfo&)>& predicate);
  void SetFileName(std::int32_t kind, std::uint8_t bitSize, StringView fileName, bool removeWhenEmpty);
  TPluginFileInfo* FindFile(std::int32_t kind, std::uint8_t bitSize) const;
  String GetFileName(std::int32_t kind, std::uint8_t bitSize) const;
  bool HasFile(std::int32_t kind, std::uint8_t bitSize) const;
  const std::map<int, std::unique_ptr<TPluginFileInfo>>& Files() const { return files_; }  // by slot
  int FileCount() const { return static_cast<int>(files_.size()); }
  /// Returns NoPluginFile if there is no file. That record must never be changed.
  TPluginFileInfo& BestFile() const;
  std::uint8_t BestScanFlags() const;
  bool HasUsableFile() const;
  bool HasNewFile() const;
  KnownState BitSizeState(std::uint8_t bitSize) const;
  KnownState EffectState() const { return TypeState(PluginType::Effect); }
  KnownState GeneratorState() const { return TypeState(PluginType::Generator); }
  /// Returns whether each file of this plug-in has a counterpart in the other one. criteria: MatchFlag.
  bool ContainsFilesOf(const TInstalledPlugin& other, unsigned criteria) const;
  /// Visits the files in the order of their slots, until the callback returns false.
  void ForEachFile(const std::function<bool(int index, TPluginFileInfo& file)>& visit) const;
  void UpdateBestKind();
  void UpdateKeyText();
  KindDescription Describe(bool shortSeparator) const;

  static TPluginFileInfo& NoPluginFile();

 private:
  KnownState TypeState(std::uint16_t type) const;

  String category_;
  std::map<int, std::unique_ptr<TPluginFileInfo>> files_;  // by slot
};

}  // namespace meshlo
