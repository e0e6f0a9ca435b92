/*
 * Adds and removes menu items and tells derived classes through hooks, which run while the item is
 * in the list, so index and item are valid in both.
 */
#include "hosting/ParamMenu.h"

namespace meshlo {

int TMenuItemList::AddItem(std::int32_t param, std::int32_t command, StringView caption, std::uint32_t flags) {
  std::unique_ptr<TParamMenuInfo> item = CreateItem();
  if (!item) return -1;
  item->Param = param;
  item->Command = command;
  item->Caption = caption;
  item->Flags = flags;
  items_.push_back(std::move(item));
  const int index = Count() - 1;
  ItemAdded(index, *items_.back());
  return index;
}

void TMenuItemList::Delete(int index) {
  if (index < 0 || index >= Count()) return;
  ItemRemoved(index, *GetItem(index));
  items_.erase(items_.begin() + index);
}

// Deletes from the front, so ItemRemoved gets index 0 each time.
void TMenuItemList::Clear() {
  while (Count() > 0) Delete(0);
}

}  // namespace meshlo
