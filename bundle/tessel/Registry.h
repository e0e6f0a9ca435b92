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

/// Everything that is stored. Names are found in any letter case; each key's parents exist, too.
class Registry {
 public:
  Registry();

  /// Reads what other processes have written.
  void Refresh() { log_.Refresh(); }
  bool Flush() { return log_.Flush(); }

  /// nullptr when it does not exist. Valid until the next change.
  const RegistryKeyData* Find(meshlo::StringView path) const;
  /// The names of the keys directly below, in order.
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
