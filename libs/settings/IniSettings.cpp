#include "settings/AppSettings.h"

namespace meshlo {
namespace {

using Value = TSetting::Value;

struct Place {
  String Section;
  String Name;

  bool IsComplete() const { return !Section.empty() && !Name.empty(); }
};

Place ParseSectionKey(StringView name) {
  const String path = Trim(name);
  const auto end = path.find(u'\\');
  return end == String::npos ? Place{path, path} : Place{path.substr(0, end), path.substr(end + 1)};
}

void Read(const TMemIniFile& ini, const String& section, StringView name, Value& value, const Value& fallback) {
  value = fallback;
  if (auto* text = std::get_if<String>(&value)) *text = ini.ReadString(section, name, *text);
  if (auto* number = std::get_if<std::int32_t>(&value)) *number = ini.ReadInteger(section, name, *number);
  if (auto* flag = std::get_if<bool>(&value)) *flag = ini.ReadBool(section, name, *flag);
  if (auto* number = std::get_if<float>(&value)) *number = static_cast<float>(ini.ReadFloat(section, name, *number));
}

void Write(TMemIniFile& ini, const String& section, StringView name, const Value& value) {
  if (const auto* text = std::get_if<String>(&value)) ini.WriteString(section, name, *text);
  if (const auto* number = std::get_if<std::int32_t>(&value)) ini.WriteInteger(section, name, *number);
  if (const auto* flag = std::get_if<bool>(&value)) ini.WriteBool(section, name, *flag);
  if (const auto* number = std::get_if<float>(&value)) ini.WriteFloat(section, name, *number);
}

String RecordSection(const String& list, int index) { return list + u"_" + IntToText(index); }

}  // namespace

void TIniSettings::Load() {
  ResetToDefaults();
  if (FileName.empty()) return;
  for (const auto& [name, setting] : settings_) {
    if (setting->Kind <= TSetting::Float) {
      ReadValue(*setting);
    } else {
      ReadList(*setting);
    }
  }
}

void TIniSettings::ReadValue(TSetting& setting) const {
  Place place = ParseSectionKey(setting.Name);
  if (!place.IsComplete()) return;
  if (!ini_.ValueExists(place.Section, place.Name) && !setting.AltName.empty()) {
    place = ParseSectionKey(setting.AltName);
    if (!place.IsComplete()) return;
  }
  Read(ini_, place.Section, place.Name, setting.Items().front(), setting.Default());
}

void TIniSettings::ReadList(TSetting& setting) const {
  String section = ParseSectionKey(setting.Name).Section;
  if (section.empty()) return;
  if (!ini_.ValueExists(section, u"Count") && !setting.AltName.empty()) {
    section = ParseSectionKey(setting.AltName).Section;
  }
  setting.SetCount(ini_.ReadInteger(section, u"Count", 0));
  int index = 0;
  for (Value& item : setting.Items()) Read(ini_, section, IntToText(index++), item, setting.Default());
  for (TSetting::Record& record : setting.Records()) {
    const String recordSection = RecordSection(section, index++);
    for (const auto& [name, field] : setting.GetFields()) {
      const bool other = !ini_.ValueExists(recordSection, name) && ini_.ValueExists(recordSection, field.AltName);
      Read(ini_, recordSection, other ? field.AltName : name, record[name], field.Default);
    }
  }
}

void TIniSettings::Save() {
  ini_.Clear();
  if (FileName.empty()) return;
  for (const auto& [name, setting] : settings_) {
    const Place place = ParseSectionKey(setting->Name);
    if (setting->Kind <= TSetting::Float) {
      if (place.IsComplete()) Write(ini_, place.Section, place.Name, setting->Items().front());
      continue;
    }
    if (place.Section.empty()) continue;
    ini_.WriteInteger(place.Section, u"Count", setting->GetCount());
    int index = 0;
    for (const Value& item : setting->Items()) Write(ini_, place.Section, IntToText(index++), item);
    for (const TSetting::Record& record : setting->Records()) {
      const String section = RecordSection(place.Section, index++);
      for (const auto& [field, value] : record) Write(ini_, section, field, value);
    }
  }
  ini_.UpdateFile();
}

}  // namespace meshlo
