#include "settings/Setting.h"

#include <algorithm>

namespace meshlo {
namespace {

TSetting::Value EmptyValue(TSetting::TKind kind) {
  switch (kind) {
    case TSetting::Int:
    case TSetting::IntList:
      return 0;
    case TSetting::Bool:
    case TSetting::BoolList:
      return false;
    case TSetting::Float:
    case TSetting::FloatList:
      return 0.f;
    default:
      return String();
  }
}

void Replace(TSetting::Value& old, TSetting::Value value) {
  if (old.index() == value.index()) old = std::move(value);
}

bool IsValidIndex(std::size_t count, int index) { return index >= 0 && static_cast<std::size_t>(index) < count; }

/// Sorts the entries by a different order of names.
template <class Names>
void Reorder(Names& names, TSetting::NameOrder order) {
  Names ordered(order);
  ordered.merge(names);
  names = std::move(ordered);
}

}  // namespace

TSetting::TSetting(TKind kind) : Kind(kind), default_(EmptyValue(kind)) {
  if (kind <= Float) items_.push_back(default_);
}

int TSetting::GetCount() const { return static_cast<int>(Kind == RecordList ? records_.size() : items_.size()); }

void TSetting::SetCount(int count) {
  const auto wanted = static_cast<std::size_t>(std::clamp(count, 0, MaxItems));
  if (Kind == RecordList) {
    Record fresh(fields_.key_comp());
    for (const auto& [name, field] : fields_) fresh.emplace(name, field.Default);
    records_.resize(wanted, fresh);
  } else if (Kind > Float) {
    items_.resize(wanted, default_);
  }
}

void TSetting::DeleteItem(int index) {
  if (Kind == RecordList) {
    if (IsValidIndex(records_.size(), index)) records_.erase(records_.begin() + index);
  } else if (Kind > Float && IsValidIndex(items_.size(), index)) {
    items_.erase(items_.begin() + index);
  }
}

void TSetting::ResetToDefault() {
  if (Kind <= Float) {
    items_.front() = default_;
  } else {
    SetCount(0);
  }
}

const TSetting::Value* TSetting::Find(int index, StringView field) const {
  if (Kind <= Float) return &items_.front();
  if (Kind < RecordList)
    return IsValidIndex(items_.size(), index) ? &items_[static_cast<std::size_t>(index)] : &default_;
  if (!IsValidIndex(records_.size(), index)) return nullptr;
  const Record& record = records_[static_cast<std::size_t>(index)];
  const auto found = record.find(field);
  return found == record.end() ? nullptr : &found->second;
}

void TSetting::Set(int index, StringView field, Value value) {
  const Value* place = Find(index, field);
  if (place && place != &default_) Replace(const_cast<Value&>(*place), std::move(value));
}

void TSetting::SetDefault(StringView field, Value value) {
  if (Kind != RecordList) return Replace(default_, std::move(value));
  if (const auto found = fields_.find(field); found != fields_.end()) Replace(found->second.Default, std::move(value));
}

TSetting::Field* TSetting::FindOrCreateField(StringView name, TKind kind) {
  if (Kind != RecordList || kind < Text || kind > Float) return nullptr;
  const Value empty = EmptyValue(kind);
  Field& field = fields_.try_emplace(String(name), Field{empty, {}}).first->second;
  return field.Default.index() == empty.index() ? &field : nullptr;
}

void TSetting::SetIgnoreCase(bool value) {
  Reorder(fields_, {value});
  for (Record& record : records_) Reorder(record, {value});
}

}  // namespace meshlo
