#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "bundle/tessel/RegistryLog.h"
#include "runtime/Text.h"

struct RegistryValue {
  meshlo::String Name;
  std::uint32_t Type = meshlo::RegistryNone;
  std::string Data;
};

struct RegistryKeyData {
  meshlo::String Path;  // with its root, as first written: "2\Software\Corvalis"
  std::map<meshlo::String, RegistryValue> Values;
};

/// All stored keys and values. Names are not case-sensitive. Each key's parents exist, too.
class Registry {
 public:
  Registry();

  /// Reads the changes of other processes.
  void Refresh() { log_.Refresh(); }
  bool Flush() { return log_.Flush(); }

  /// Returns nullptr if the key does not exist. The result is valid until the next change.
  const RegistryKeyData* Find(meshlo::StringView path) const;
  /// Returns the sorted names of the keys directly below.
  std::vector<meshlo::String> SubKeys(meshlo::StringView path) const;

  meshlo::RegistryStatus CreateKey(meshlo::StringView path);
  meshlo::RegistryStatus DeleteKey(meshlo::StringView path);
  meshlo::RegistryStatus SetValue(meshlo::StringView path, const RegistryValue& value);
  meshlo::RegistryStatus DeleteValue(meshlo::StringView path, meshlo::StringView name);

 private:
  void Replay(std::string_view change);
  RegistryKeyData& MakeKey(const meshlo::String& path);

  std::map<meshlo::String, RegistryKeyData> keys_;
  RegistryLog log_;
};
