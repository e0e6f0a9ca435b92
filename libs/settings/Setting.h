#pragma once

#include <cstdint>
#include <map>
#include <variant>
#include <vector>

#include "runtime/Text.h"

namespace meshlo {

/// A setting in a store: a value, a list of values, or a list of records with named values. Anything that does not
/// exist (an item beyond the end, another type, an unknown field) is read as the default or an empty value, and writing
/// it has no effect.
class TSetting {
 public:
  enum TKind : std::int32_t { Text = 1, Int, Bool, Float, TextList, IntList, BoolList, FloatList, RecordList };
  using Value = std::variant<String, std::int32_t, bool, float>;  // in the order of TKind

  struct NameOrder {
    using is_transparent = void;
    bool IgnoreCase = false;
    bool operator()(StringView a, StringView b) const { return IgnoreCase ? CompareText(a, b) < 0 : a < b; }
  };
  struct Field {
    Value Default;
    String AltName;
  };
  using Fields = std::map<String, Field, NameOrder>;
  using Record = std::map<String, Value, NameOrder>;

  static constexpr int MaxItems = 65536;

  const TKind Kind;
  String Name;     // also determines where the value is stored
  String AltName;  // for reading, if nothing is stored under Name

  explicit TSetting(TKind kind);

  int GetCount() const;
  /// New items get the default value. Settings that are not lists do not change.
  void SetCount(int count);
  void DeleteItem(int index);
  /// A list becomes empty.
  void ResetToDefault();

  String GetString(int index = 0, StringView field = {}) const { return Get<String>(index, field); }
  std::int32_t GetInt(int index = 0, StringView field = {}) const { return Get<std::int32_t>(index, field); }
  bool GetBool(int index = 0, StringView field = {}) const { return Get<bool>(index, field); }
  float GetFloat(int index = 0, StringView field = {}) const { return Get<float>(index, field); }
  void SetString(int index, StringView field, StringView value) { Set(index, field, String(value)); }
  void SetInt(int index, StringView field, std::int32_t value) { Set(index, field, value); }
  void SetBool(int index, StringView field, bool value) { Set(index, field, value); }
  void SetFloat(int index, StringView field, float value) { Set(index, field, value); }

  /// A value of another type is ignored.
  void SetDefault(StringView field, Value value);
  const Value& Default() const { return default_; }

  // Lists of records
  /// Returns the field with this name, or nullptr if it has another type. A new field is not added to the records that
  /// already exist.
  Field* FindOrCreateField(StringView name, TKind kind);
  const Fields& GetFields() const { return fields_; }
  void SetIgnoreCase(bool value);

  // For the stores
  std::vector<Value>& Items() { return items_; }
  std::vector<Record>& Records() { return records_; }

 private:
  const Value* Find(int index, StringView field) const;
  template <class T>
  T Get(int index, StringView field) const {
    const Value* value = Find(index, field);
    const T* held = value ? std::get_if<T>(value) : nullptr;
    return held ? *held : T();
  }
  void Set(int index, StringView field, Value value);

  Value default_;
  std::vector<Value> items_;  // only one, unless the setting is a list
  Fields fields_;
  std::vector<Record> records_;
};

}  // namespace meshlo
