#include "platform/AbcStringList.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TAbcStringlist)

void TAbcStringlist::SetIgnoreCase(bool value) {
  ignoreCase_ = value;
  Reorder();
}

void TAbcStringlist::SetStoreUpperCase(bool value) {
  storeUpperCase_ = value;
  if (!value) return;
  for (int i = 0; i < Count(); ++i) Put(i, UpperCase(Get(i)));
  Reorder();
}

void TAbcStringlist::Reorder() {
  CustomSort([this](const TStringList& list, int a, int b) { return Key(list.Get(a)).compare(Key(list.Get(b))); });
}

bool TAbcStringlist::Search(StringView key, int& index) const {
  const bool folded = storeUpperCase_ || !ignoreCase_;
  int low = 0, high = Count() - 1;
  while (low <= high) {
    const int middle = low + (high - low + 1) / 2;
    const int order = folded ? StringView(Get(middle)).compare(key) : UpperCase(Get(middle)).compare(key);
    if (order == 0) {
      index = middle;
      return true;
    }
    if (order < 0)
      low = middle + 1;
    else
      high = middle - 1;
  }
  index = low;
  return false;
}

int TAbcStringlist::AddObject(StringView text, void* object) {
  if (text.empty()) return -1;
  const String key = Key(text);
  int index = 0;
  if (Search(key, index)) {
    if (Duplicates == dupIgnore) return -1;
    if (Duplicates == dupError) throw EStringListError("An attempt was made to add a duplicate item to the list");
  }
  InsertObject(index, storeUpperCase_ ? StringView(key) : text, object);
  return index;
}

int TAbcStringlist::IndexOf(StringView text) const {
  int index = -1;
  return !text.empty() && Search(Key(text), index) ? index : -1;
}

}  // namespace meshlo
