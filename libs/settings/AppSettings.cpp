/*
 * Keeps settings in a map by name and forwards access to them. A list must be declared before its
 * fields, because AddField looks it up and fails without it. The typed functions for adding fields
 * all end in AddField, and the getters find the setting by name and leave index and field to it.
 */
#include "settings/AppSettings.h"

namespace meshlo {

TSetting* TCustomSettings::FindOrCreateSetting(StringView name, StringView altName, TSetting::TKind kind) {
  // This comes before the map access below, which would insert an entry even for a kind that is
  // refused.
  if (kind < TSetting::Text || kind > TSetting::RecordList) return nullptr;
  auto& setting = settings_[String(name)];
  // A new name has a null pointer in the map at first. It is filled at once, because other methods
  // use the pointers unchecked.
  if (!setting) setting = std::make_unique<TSetting>(kind);
  if (setting->Kind != kind) return nullptr;
  setting->Name = name;
  setting->AltName = altName;
  return setting.get();
}

TSetting* TCustomSettings::FindSetting(StringView name) const {
  const auto found = settings_.find(name);
  return found == settings_.end() ? nullptr : found->second.get();
}

bool TCustomSettings::AddRecordListSetting(StringView name, StringView altName) {
  TSetting* list = FindOrCreateSetting(name, altName, TSetting::RecordList);
  if (list) list->SetIgnoreCase(IgnoreCase());
  return list != nullptr;
}

bool TCustomSettings::AddField(StringView list, StringView field, StringView altName, TSetting::TKind kind,
                               TSetting::Value value) {
  TSetting* setting = FindSetting(list);
  TSetting::Field* found = setting ? setting->FindOrCreateField(field, kind) : nullptr;
  if (!found) return false;
  *found = {std::move(value), String(altName)};
  return true;
}

bool TCustomSettings::AddRecordStringField(StringView list, StringView field, StringView value, StringView altName) {
  return AddField(list, field, altName, TSetting::Text, String(value));
}

bool TCustomSettings::AddRecordIntField(StringView list, StringView field, std::int32_t value, StringView altName) {
  return AddField(list, field, altName, TSetting::Int, value);
}

bool TCustomSettings::AddRecordBoolField(StringView list, StringView field, bool value, StringView altName) {
  return AddField(list, field, altName, TSetting::Bool, value);
}

int TCustomSettings::GetItemCount(StringView name) const {
  const TSetting* setting = FindSetting(name);
  return setting ? setting->GetCount() : 0;
}

String TCustomSettings::GetStringItem(StringView name, StringView field, int index) const {
  const TSetting* setting = FindSetting(name);
  return setting ? setting->GetString(index, field) : String();
}

std::int32_t TCustomSettings::GetIntItem(StringView name, StringView field, int index) const {
  const TSetting* setting = FindSetting(name);
  return setting ? setting->GetInt(index, field) : 0;
}

bool TCustomSettings::GetBoolItem(StringView name, StringView field, int index) const {
  const TSetting* setting = FindSetting(name);
  return setting && setting->GetBool(index, field);
}

void TCustomSettings::SetIgnoreCase(bool value) {
  // The order of a filled map cannot be changed, so the entries move to a new one. Merging moves
  // them without copying, so pointers to the settings stay valid. If names differ only in case and
  // case is now ignored, just one of those settings is kept.
  decltype(settings_) ordered({value});
  ordered.merge(settings_);
  settings_ = std::move(ordered);
  for (const auto& [name, setting] : settings_) setting->SetIgnoreCase(value);
}

void TCustomSettings::ResetToDefaults() {
  for (const auto& [name, setting] : settings_) setting->ResetToDefault();
}

}  // namespace meshlo
