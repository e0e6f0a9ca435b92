#include "bindings/Registry.h"
#include "settings/AppSettings.h"

namespace meshlo {
namespace {

using Value = TSetting::Value;

/// Reads a value, or uses the fallback if there is none of this type. A missing text is empty.
void Read(const TRegistry& key, StringView name, Value& value, const Value& fallback) {
  value = fallback;
  if (std::holds_alternative<String>(value)) {
    try {
      value = key.ReadString(name);
    } catch (const ERegistryException&) {
      // The value has another type.
    }
  } else if (std::holds_alternative<std::int32_t>(value)) {
    if (const auto number = key.ReadInteger(name)) value = *number;
  } else if (std::holds_alternative<bool>(value)) {
    if (const auto flag = key.ReadBool(name)) value = *flag;
  } else if (const auto number = key.ReadFloat(name)) {
    value = static_cast<float>(*number);
  }
}

void Write(TRegistry& key, StringView name, const Value& value) {
  if (const auto* text = std::get_if<String>(&value)) key.WriteString(name, *text);
  if (const auto* number = std::get_if<std::int32_t>(&value)) key.WriteInteger(name, *number);
  if (const auto* flag = std::get_if<bool>(&value)) key.WriteBool(name, *flag);
  if (const auto* number = std::get_if<float>(&value)) key.WriteFloat(name, *number);
}

String WithSeparator(String path) {
  if (!path.empty() && path.back() != u'/') path += u'/';
  return path;
}

}  // namespace

String TRegSettings::Place::ListKey() const { return WithSeparator(Key) + ValueName; }

TRegSettings::Place TRegSettings::ParseKeyPath(StringView name) const {
  if (name.empty()) return {RootKey, BaseKey, {}};
  Place place{RootKey, {}, {}};
  String path;
  if (name.starts_with(u"\\\\")) {
    name.remove_prefix(2);
    const auto end = std::min(name.find(u'\\'), name.size());
    place.Root = SameText(name.substr(0, end), u"HKLM") ? MachineRoot : CurrentUserRoot;
    path = name.substr(std::min(end + 1, name.size()));
  } else if (name.starts_with(u'\\')) {
    path = name;
  } else {
    path = WithSeparator(BaseKey) + String(name);
  }
  const auto last = path.find_last_of(u"/\\");
  const auto length = last == String::npos ? 0 : last + 1;
  place.Key = path.substr(0, length);
  place.ValueName = path.substr(length);
  return place;
}

void TRegSettings::Load() {
  ResetToDefaults();
  for (const auto& [name, setting] : settings_) {
    const auto read = setting->Kind <= TSetting::Float ? &TRegSettings::ReadValue : &TRegSettings::ReadList;
    if (!(this->*read)(*setting, setting->Name) && !setting->AltName.empty()) (this->*read)(*setting, setting->AltName);
  }
}

bool TRegSettings::ReadValue(TSetting& setting, StringView name) const {
  const Place place = ParseKeyPath(name);
  TRegistry key(place.Root);
  if (!key.OpenKeyReadOnly(place.Key) || !key.ValueExists(place.ValueName)) return false;
  Read(key, place.ValueName, setting.Items().front(), setting.Default());
  return true;
}

bool TRegSettings::ReadList(TSetting& setting, StringView name) const {
  const Place place = ParseKeyPath(name);
  TRegistry key(place.Root);
  if (!key.OpenKeyReadOnly(place.ListKey())) return false;
  setting.SetCount(key.ReadInteger(u"Count").value_or(0));
  int index = 0;
  for (Value& item : setting.Items()) Read(key, IntToText(index++), item, setting.Default());
  for (TSetting::Record& record : setting.Records()) {
    TRegistry recordKey(place.Root);
    if (!recordKey.OpenKeyReadOnly(place.ListKey() + u"/" + IntToText(index++))) continue;
    for (const auto& [fieldName, field] : setting.GetFields()) {
      const bool other = !recordKey.ValueExists(fieldName) && !field.AltName.empty();
      Read(recordKey, other ? field.AltName : fieldName, record[fieldName], field.Default);
    }
  }
  return true;
}

void TRegSettings::Save() {
  for (const auto& [name, setting] : settings_) {
    if (setting->Kind > TSetting::Float) {
      WriteList(*setting);
      continue;
    }
    const Place place = ParseKeyPath(setting->Name);
    TRegistry key(place.Root);
    if (key.OpenKey(place.Key, true)) Write(key, place.ValueName, setting->Items().front());
  }
}

void TRegSettings::WriteList(TSetting& setting) const {
  const Place place = ParseKeyPath(setting.Name);
  TRegistry key(place.Root);
  if (!key.OpenKey(place.ListKey(), true)) return;
  key.WriteInteger(u"Count", setting.GetCount());
  int index = 0;
  for (const Value& item : setting.Items()) Write(key, IntToText(index++), item);
  for (const TSetting::Record& record : setting.Records()) {
    const String recordPath = place.ListKey() + u"/" + IntToText(index++);
    TRegistry recordKey(place.Root);
    recordKey.DeleteKey(recordPath);
    if (!recordKey.OpenKey(recordPath, true)) continue;
    for (const auto& [name, value] : record) Write(recordKey, name, value);
  }
}

}  // namespace meshlo
