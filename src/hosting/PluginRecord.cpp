/*
 * Builds a record from kind, name and path. Longer texts are cut to 260 characters.
 */
#include "hosting/PluginRecord.h"

namespace meshlo {

TPluginRecord MakePluginRecord(std::int32_t kind, StringView name, StringView path) {
  TPluginRecord record;
  record.Kind = kind;
  SetRecordText(record.Name, name);
  SetRecordText(record.Path, path);
  return record;
}

}  // namespace meshlo
