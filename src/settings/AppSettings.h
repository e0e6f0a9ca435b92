#pragma once

#include <memory>

#include "bindings/Registry.h"
#include "platform/MemIniFile.h"
#include "settings/Setting.h"

namespace meshlo {

/// Named settings that are declared with their defaults, then loaded and saved as a whole:
///
///   TPlatformSettings store(path);
///   store.AddRecordListSetting(u"List");
///   store.AddRecordStringField(u"List", u"Path", {});
///   store.Load();
class TCustomSettings {
 public:
  TCustomSettings() = default;
  virtual ~TCustomSettings() = default;
  TCustomSettings(const TCustomSettings&) = delete;
  TCustomSettings& operator=(const TCustomSettings&) = delete;

  /// nullptr when the name belongs to a setting of another kind.
  TSetting* FindOrCreateSetting(StringView name, StringView altName, TSetting::TKind kind);
  TSetting* FindSetting(StringView name) const;

  // A field or list of records: false when the name is taken by something else.
  bool AddRecordListSetting(StringView name, StringView altName = {});
  bool AddRecordStringField(StringView list, StringView field, StringView value, StringView altName = {});
  bool AddRecordIntField(StringView list, StringView field, std::int32_t value, StringView altName = {});
  bool AddRecordBoolField(StringView list, StringView field, bool value, StringView altName = {});

  // Empty values for what does not exist
  int GetItemCount(StringView name) const;
  String GetStringItem(StringView name, StringView field, int index) const;
  std::int32_t GetIntItem(StringView name, StringView field, int index) const;
  bool GetBoolItem(StringView name, StringView field, int index) const;

  bool IgnoreCase() const { return settings_.key_comp().IgnoreCase; }
  void SetIgnoreCase(bool value);
  void ResetToDefaults();

  /// What is not stored gets its default.
  virtual void Load() = 0;
  virtual void Save() = 0;

 protected:
  std::map<String, std::unique_ptr<TSetting>, TSetting::NameOrder> settings_;

 private:
  bool AddField(StringView list, StringView field, StringView altName, TSetting::TKind kind, TSetting::Value value);
};

/// In the registry. A name is a path below the base key; one that begins with "\" leaves the base key out, and one like
/// "\\HKLM\Software\Name" also chooses the root.
class TRegSettings : public TCustomSettings {
 public:
  const RegistryKey RootKey;
  const String BaseKey;

  explicit TRegSettings(RegistryKey rootKey, StringView baseKey) : RootKey(rootKey), BaseKey(baseKey) {}
  void Load() override;
  void Save() override;

 private:
  struct Place {
    RegistryKey Root;
    String Key;  // up to the last separator
    String ValueName;

    String ListKey() const;
  };
  Place ParseKeyPath(StringView name) const;
  bool ReadValue(TSetting& setting, StringView name) const;
  bool ReadList(TSetting& setting, StringView name) const;
  void WriteList(TSetting& setting) const;
};

/// In an INI file. A name is "section\name"; one without a backslash is both. The file is read once, at construction;
/// after Save it holds nothing but these settings.
class TIniSettings : public TCustomSettings {
 public:
  const String FileName;

  explicit TIniSettings(StringView fileName) : FileName(fileName), ini_(fileName) {}
  void Load() override;
  /// Raises when the file cannot be written.
  void Save() override;

 private:
  void ReadValue(TSetting& setting) const;
  void ReadList(TSetting& setting) const;

  TMemIniFile ini_;
};

/// Where the platform keeps settings files of its own.
using TPlatformSettings = TIniSettings;

}  // namespace meshlo
