#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "bindings/abi/Registry.h"
#include "runtime/Exceptions.h"

namespace meshlo {

MESHLO_EXCEPTION(ERegistryException, Exception);

/// The settings store that the host and all its plug-ins share. Each object has at most one open key. "\" and "/" both
/// separate the keys of a path. Names are not case-sensitive.
class TRegistry {
 public:
  explicit TRegistry(RegistryKey root = CurrentUserRoot) : RootKey(root) {}
  ~TRegistry() { CloseKey(); }
  TRegistry(const TRegistry&) = delete;
  TRegistry& operator=(const TRegistry&) = delete;

  RegistryKey RootKey;  // OpenKey opens keys below this one

  /// Returns false if the key does not exist and `canCreate` is false, or if the key cannot be created.
  bool OpenKey(StringView path, bool canCreate);
  bool OpenKeyReadOnly(StringView path) { return OpenKey(path, false); }
  void CloseKey();
  bool KeyExists(StringView path) const;
  /// Deletes the key with all its values and subkeys.
  bool DeleteKey(StringView path);

  bool ValueExists(StringView name) const;
  bool DeleteValue(StringView name);
  std::vector<String> GetKeyNames() const;
  std::vector<String> GetValueNames() const;

  /// Returns an empty string if the value does not exist. Throws ERegistryException if the value is not a string.
  String ReadString(StringView name) const;
  // These return nothing if the value does not exist or has another type.
  std::optional<std::int32_t> ReadInteger(StringView name) const;
  std::optional<bool> ReadBool(StringView name) const;
  std::optional<double> ReadFloat(StringView name) const;
  std::optional<std::vector<std::byte>> ReadBinaryData(StringView name) const;

  // These throw ERegistryException if the value cannot be stored.
  void WriteString(StringView name, StringView value);
  void WriteInteger(StringView name, std::int32_t value);
  void WriteBool(StringView name, bool value) { WriteInteger(name, value); }
  void WriteFloat(StringView name, double value);
  void WriteBinaryData(StringView name, const void* data, std::size_t size);

 private:
  struct Data {
    std::uint32_t Type;
    std::vector<std::byte> Bytes;
  };
  std::optional<Data> Read(StringView name) const;
  void Write(StringView name, RegistryType type, const void* data, std::size_t size);

  RegistryKey key_ = 0;
};

/// Accesses the settings store like an INI file. Sections are keys of the current user, below `path`.
class TRegIniFile {
 public:
  explicit TRegIniFile(StringView path = {}) : path_(path) {}

  // These return the fallback if the value does not exist or has another type.
  String ReadString(StringView section, StringView name, StringView fallback) const;
  std::int32_t ReadInteger(StringView section, StringView name, std::int32_t fallback) const;
  bool ReadBool(StringView section, StringView name, bool fallback) const;

  // These return whether the value was stored.
  bool WriteString(StringView section, StringView name, StringView value);
  bool WriteInteger(StringView section, StringView name, std::int32_t value);
  bool WriteBool(StringView section, StringView name, bool value) { return WriteInteger(section, name, value); }

 private:
  String KeyOf(StringView section) const;

  String path_;
};

}  // namespace meshlo
