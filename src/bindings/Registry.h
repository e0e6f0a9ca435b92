#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "bindings/abi/Registry.h"
#include "runtime/Exceptions.h"

namespace meshlo {

MESHLO_EXCEPTION(ERegistryException, Exception);

/// The settings store that the host and all its plug-ins share. One open key at a time; "\" and "/" both separate the
/// keys of a path, and names are found in any letter case.
class TRegistry {
 public:
  explicit TRegistry(RegistryKey root = CurrentUserRoot) : RootKey(root) {}
  ~TRegistry() { CloseKey(); }
  TRegistry(const TRegistry&) = delete;
  TRegistry& operator=(const TRegistry&) = delete;

  RegistryKey RootKey;  // where the next key is opened

  /// False when the key does not exist and may not or cannot be made.
  bool OpenKey(StringView path, bool canCreate);
  bool OpenKeyReadOnly(StringView path) { return OpenKey(path, false); }
  void CloseKey();
  bool KeyExists(StringView path) const;
  /// With everything below it.
  bool DeleteKey(StringView path);

  bool ValueExists(StringView name) const;
  bool DeleteValue(StringView name);
  std::vector<String> GetKeyNames() const;
  std::vector<String> GetValueNames() const;

  /// Empty when there is no such value. Raises ERegistryException when it is not a text.
  String ReadString(StringView name) const;
  /// Nothing when the value does not exist or is of another kind.
  std::optional<std::int32_t> ReadInteger(StringView name) const;
  std::optional<bool> ReadBool(StringView name) const;
  std::optional<double> ReadFloat(StringView name) const;
  std::optional<std::vector<std::byte>> ReadBinaryData(StringView name) const;

  /// These raise ERegistryException when the value cannot be stored.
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

/// The store as an INI file: sections are keys below `path` of the current user.
class TRegIniFile {
 public:
  explicit TRegIniFile(StringView path = {}) : path_(path) {}

  /// The fallback holds when there is no such value or when it is of another kind.
  String ReadString(StringView section, StringView name, StringView fallback) const;
  std::int32_t ReadInteger(StringView section, StringView name, std::int32_t fallback) const;
  bool ReadBool(StringView section, StringView name, bool fallback) const;

  /// False when the value could not be stored.
  bool WriteString(StringView section, StringView name, StringView value);
  bool WriteInteger(StringView section, StringView name, std::int32_t value);
  bool WriteBool(StringView section, StringView name, bool value) { return WriteInteger(section, name, value); }

 private:
  String KeyOf(StringView section) const;

  String path_;
};

}  // namespace meshlo
