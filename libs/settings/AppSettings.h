#pragma once

#include <memory>

#include "bindings/abi/Registry.h"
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

  /// Returns nullptr if a setting of another kind already has this name.
  TSetting* FindOrCreateSetting(StringView name, StringView altName, TSetting::TKind kind);
  TSetting* FindSetting(StringView name) const;

  // These add a list of records, and the fields of its records. They return false if something of another kind already
  // has this name.
  bool AddRecordListSetting(StringView name, StringView altName = {});
  bool AddRecordStringField(StringView list, StringView field, StringView value, StringView altName = {});
  bool AddRecordIntField(StringView list, StringView field, std::int32_t value, StringView altName = {});
  bool AddRecordBoolField(StringView list, StringView field, bool value, StringView altName = {});

  // These return empty values for anything that does not exist.
  int GetItemCount(StringView name) const;
  String GetStringItem(StringView name, StringView field, int index) const;
  std::int32_t GetIntItem(StringView name, StringView field, int index) const;
  bool GetBoolItem(StringView name, StringView field, int index) const;

  bool IgnoreCase() const { return settings_.key_comp().IgnoreCase; }
  void SetIgnoreCase(bool value);
  void ResetToDefaults();

  /// Settings that are not stored get their default values.
  virtual void Load() = 0;
  virtual void Save() = 0;

 protected:
  std::map<String, std::unique_ptr<TSetting>, TSetting::NameOrder> settings_;

 private:
  bool AddField(StringView list, StringView field, StringView altName, TSetting::TKind kind, TSetting::Value value);
};

/// Stores settings in the registry. The name of a setting is a path below the base key. If it begins with "\", the base
/// key is left out. A name like "\\HKLM\Software\Name" also selects the root key.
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
    String Key;  // including the last separator
    String ValueName;

    String ListKey() const;
  };
  Place ParseKeyPath(StringView name) const;
  bool ReadValue(TSetting& setting, StringView name) const;
  bool ReadList(TSetting& setting, StringView name) const;
  void WriteList(TSetting& setting) const;
};

/// Stores settings in an INI file. The name of a setting is "section\name". A name without a backslash is used for
/// both. The constructor reads the file, and Load does not read it again. Save removes everything from the file that is
/// not one of these settings.
class TIniSettings : public TCustomSettings {
 public:
  const String FileName;

  explicit TIniSettings(StringView fileName) : FileName(fileName), ini_(fileName) {}
  void Load() override;
  /// Throws an exception if the file cannot be written.
  void Save() override;

 private:
  void ReadValue(TSetting& setting) const;
  void ReadList(TSetting& setting) const;

  TMemIniFile ini_;
};

/// The store that this platform uses for separate settings files.
using TPlatformSettings = TIniSettings;

}  // namespace meshlo
