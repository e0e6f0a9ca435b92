#include "platform/StringList.h"

#include <algorithm>
#include <utility>

#include "platform/WideText.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TStringList)

namespace {

StringView WithoutDash(StringView text) { return text.starts_with(u'-') ? text.substr(1) : text; }

int NextCapacity(int capacity) { return capacity + (capacity > 64 ? capacity / 4 : capacity > 8 ? 16 : 4); }

}  // namespace

TStringList::~TStringList() { FreeObjects(items_); }

void TStringList::CheckIndex(int index, int count) const {
  if (index < 0 || index >= count) throw EStringListError("SListIndexError");
}

void TStringList::CheckUnsorted() const {
  if (sorted_) throw EStringListError("SSortedListError");
}

const String& TStringList::Get(int index) const {
  CheckIndex(index, Count());
  return items_[static_cast<std::size_t>(index)].Text;
}

void* TStringList::GetObject(int index) const {
  CheckIndex(index, Count());
  return items_[static_cast<std::size_t>(index)].Object;
}

int TStringList::AddObject(StringView text, void* object) {
  int index = Count();
  if (sorted_ && Find(text, index)) {
    if (Duplicates == dupIgnore) return index;
    if (Duplicates == dupError) throw EStringListError("SDuplicateString");
  }
  InsertItem(index, text, object);
  return index;
}

void TStringList::AddStrings(const TStringList& source) {
  const StringListUpdate update(*this);
  for (int i = 0, count = source.Count(); i < count; ++i) AddObject(String(source.Get(i)), source.GetObject(i));
}

void TStringList::InsertObject(int index, StringView text, void* object) {
  CheckUnsorted();
  CheckIndex(index, Count() + 1);
  InsertItem(index, text, object);
}

void TStringList::InsertItem(int index, StringView text, void* object) {
  Changing();
  Item item{String(text), object};
  if (Count() == Capacity()) SetCapacity(NextCapacity(Capacity()));
  items_.insert(items_.begin() + index, std::move(item));
  Changed();
}

void TStringList::Put(int index, StringView text) {
  CheckUnsorted();
  CheckIndex(index, Count());
  Changing();
  items_[static_cast<std::size_t>(index)].Text = String(text);
  Changed();
}

void TStringList::PutObject(int index, void* object) {
  CheckIndex(index, Count());
  Changing();
  items_[static_cast<std::size_t>(index)].Object = object;
  Changed();
}

void TStringList::Exchange(int first, int second) {
  for (const int index : {first, second}) {
    if (index < 0 || index >= Count()) throw EStringListError("ListIndexError");
  }
  Changing();
  std::swap(items_[static_cast<std::size_t>(first)], items_[static_cast<std::size_t>(second)]);
  Changed();
}

void TStringList::Move(int from, int to) {
  if (from == to) return;
  CheckUnsorted();
  CheckIndex(from, Count());
  CheckIndex(to, Count());
  const StringListUpdate update(*this);
  Item item = std::move(items_[static_cast<std::size_t>(from)]);
  items_.erase(items_.begin() + from);
  items_.insert(items_.begin() + to, std::move(item));
}

void TStringList::Delete(int index) {
  CheckIndex(index, Count());
  Changing();
  void* const object = items_[static_cast<std::size_t>(index)].Object;
  items_.erase(items_.begin() + index);
  if (freeObject_ && object) freeObject_(object);
  Changed();
}

void TStringList::Clear() {
  if (items_.empty()) return;
  Changing();
  FreeObjects(std::exchange(items_, {}));
  Changed();
}

void TStringList::FreeObjects(const std::vector<Item>& items) const {
  if (!freeObject_) return;
  for (const Item& item : items) {
    if (item.Object) freeObject_(item.Object);
  }
}

int TStringList::CompareStrings(StringView a, StringView b) const {
  return CompareWide(WithoutDash(a), WithoutDash(b), !caseSensitive_);
}

bool TStringList::Find(StringView text, int& index) const {
  bool found = false;
  int low = 0, high = Count() - 1;
  while (low <= high) {
    const int middle = (low + high) / 2;
    const int order = CompareStrings(Get(middle), text);
    if (order < 0) {
      low = middle + 1;
    } else {
      high = middle - 1;
      if (order == 0) {
        found = true;
        if (Duplicates != dupAccept) low = middle;
      }
    }
  }
  index = low;
  return found;
}

int TStringList::IndexOf(StringView text) const {
  if (sorted_) {
    int index = 0;
    return Find(text, index) ? index : -1;
  }
  for (int i = 0; i < Count(); ++i) {
    if (CompareStrings(Get(i), text) == 0) return i;
  }
  return -1;
}

int TStringList::IndexOfObject(const void* object) const {
  const auto at = std::ranges::find(items_, object, &Item::Object);
  return at == end() ? -1 : static_cast<int>(at - begin());
}

void TStringList::SetSorted(bool sorted) {
  if (sorted_ == sorted) return;
  if (sorted) Sort();
  sorted_ = sorted;
}

void TStringList::SetCaseSensitive(bool caseSensitive) {
  if (std::exchange(caseSensitive_, caseSensitive) == caseSensitive || !sorted_) return;
  SetSorted(false);
  SetSorted(true);
}

void TStringList::Sort() {
  CustomSort([](const TStringList& list, int a, int b) { return list.CompareStrings(list.Get(a), list.Get(b)); });
}

void TStringList::CustomSort(Comparison compare) {
  if (sorted_ || Count() < 2) return;
  Changing();
  QuickSort(0, Count() - 1, compare);
  Changed();
}

// Callers rely on the order in which equal lines end up, so the sequence of exchanges must stay the same.
void TStringList::QuickSort(int left, int right, Comparison compare) {
  while (left < right) {
    int i = left, j = right, pivot = (left + right) / 2;
    do {
      while (i < right && compare(*this, i, pivot) < 0) ++i;
      while (j > left && compare(*this, j, pivot) > 0) --j;
      if (i <= j) {
        if (i != j) std::swap(items_[static_cast<std::size_t>(i)], items_[static_cast<std::size_t>(j)]);
        if (pivot == i)
          pivot = j;
        else if (pivot == j)
          pivot = i;
        ++i;
        --j;
      }
    } while (i <= j);
    if (left < j) QuickSort(left, j, compare);
    left = i;
  }
}

String TStringList::Name(int index) const {
  const String& text = Get(index);
  const std::size_t at = text.find(NameValueSeparator);
  return at == String::npos ? String() : text.substr(0, at);
}

String TStringList::ValueFromIndex(int index) const {
  if (index < 0) return {};
  const String& text = Get(index);
  const std::size_t at = text.find(NameValueSeparator);
  return at == String::npos ? String() : text.substr(at + 1);
}

int TStringList::IndexOfName(StringView name) const {
  for (int i = 0; i < Count(); ++i) {
    const StringView text = Get(i);
    const std::size_t at = text.find(NameValueSeparator);
    if (at != StringView::npos && CompareStrings(text.substr(0, at), name) == 0) return i;
  }
  return -1;
}

String TStringList::Value(StringView name) const { return ValueFromIndex(IndexOfName(name)); }

void TStringList::SetValue(StringView name, StringView value) {
  const int index = IndexOfName(name);
  if (value.empty()) {
    if (index >= 0) Delete(index);
    return;
  }
  CheckUnsorted();
  const String line = String(name) + NameValueSeparator + String(value);
  if (index >= 0)
    Put(index, line);
  else
    Add(line);
}

std::vector<String> TStringList::ToStringArray() const {
  std::vector<String> texts;
  texts.reserve(items_.size());
  for (const Item& item : items_) texts.push_back(item.Text);
  return texts;
}

bool TStringList::Equals(const TStringList& other) const {
  return std::equal(begin(), end(), other.begin(), other.end(),
                    [](const Item& a, const Item& b) { return a.Text == b.Text; });
}

void TStringList::Assign(TPersistent* source) {
  const auto* list = dynamic_cast<const TStringList*>(source);
  if (!list) return TPersistent::Assign(source);
  if (list == this) return;
  caseSensitive_ = list->caseSensitive_;
  Duplicates = list->Duplicates;
  sorted_ = list->sorted_;
  const StringListUpdate update(*this);
  Clear();
  DefaultEncoding = list->DefaultEncoding;
  Encoding = list->Encoding;
  NameValueSeparator = list->NameValueSeparator;
  QuoteChar = list->QuoteChar;
  Delimiter = list->Delimiter;
  LineBreak = list->LineBreak;
  StrictDelimiter = list->StrictDelimiter;
  WriteBOM = list->WriteBOM;
  AddStrings(*list);
}

void TStringList::BeginUpdate() {
  if (updateCount_ == 0) Changing();
  ++updateCount_;
}

void TStringList::EndUpdate() {
  if (--updateCount_ == 0) Changed();
}

void TStringList::Changing() {
  if (updateCount_ == 0 && OnChanging) OnChanging(*this);
}

void TStringList::Changed() {
  if (updateCount_ == 0 && OnChange) OnChange(*this);
}

void TStringList::SetCapacity(int capacity) {
  if (capacity < Count()) throw EStringListError("ListCapacityError");
  if (capacity == Capacity()) return;
  std::vector<Item> items;
  items.reserve(static_cast<std::size_t>(capacity));
  std::ranges::move(items_, std::back_inserter(items));
  items_ = std::move(items);
}

int StringListCompareItems(const TStringList& list, int first, int second) {
  return CompareNatural(list.Get(first), list.Get(second));
}

}  // namespace meshlo
