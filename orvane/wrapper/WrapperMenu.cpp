/*
 * Builds a native menu from the hosted plug-in's item list, shows it and passes the choice to the
 * wrapper as an index into that list. The list is only borrowed, from the moment the menu is
 * filled until an item is chosen or the menu is closed.
 */
#include "wrapper/WrapperMenu.h"

#include <algorithm>
#include <utility>

#include "window/ShortCut.h"
#include "wrapper/Wrapper.h"

namespace meshlo {

// May be called repeatedly. Handles are taken out of the members before they are disposed of, so
// none is disposed of twice.
void WrapperMenu::Close() {
  items_ = nullptr;
  for (std::vector<BridgeHandle>* handles : {&entries_, &separators_}) {
    for (BridgeHandle handle : std::exchange(*handles, {})) Cocoa.QNObjectDispose(handle);
  }
  if (menu_) Cocoa.QNObjectDispose(std::exchange(menu_, nullptr));
}

BridgeHandle WrapperMenu::AddEntry(StringView caption) {
  const BridgeHandle entry = Cocoa.QNMenuItemCreate(StringToCFString(caption).get());
  Cocoa.QNMenuAddItem(menu_, entry);
  return entry;
}

void WrapperMenu::Popup(TMenuItemList& items) {
  constexpr StringView line = u"-";
  Close();
  menu_ = Cocoa.QNMenuCreate();
  if (!menu_ || items.Count() == 0) return;
  items_ = &items;
  for (int i = 0; i < items.Count(); ++i) {
    const TParamMenuInfo& item = *items.GetItem(i);
    const bool isLine = item.Flags & ParamMenuFlag::Separator;
    // Kept out of entries_, so that positions there equal item indexes. If B starts a group, A and
    // B show as A, line, B, but B still has index 1.
    if (i > 0 && !isLine && item.Flags & ParamMenuFlag::GroupStart) separators_.push_back(AddEntry(line));
    const BridgeHandle entry = AddEntry(isLine ? String(line) : StripHotkeys(item.Caption));
    ObjectSetPropBool(entry, MenuItemProp::Enabled, item.Flags & ParamMenuFlag::Enabled);
    ObjectSetPropInt(entry, MenuItemProp::Checked, (item.Flags & ParamMenuFlag::Checked) != 0);
    ObjectSetEventHandler(entry, On<&WrapperMenu::HandleChoice>(this));
    entries_.push_back(entry);
  }
  BridgePoint mouse{};
  Cocoa.QNScreenGetCursorPos(&mouse);
  // The chosen item may delete the plug-in and this menu, so this call must be the last.
  Cocoa.QNMenuPopup(menu_, mouse.X, mouse.Y);
}

void WrapperMenu::HandleChoice(TEventData& event) {
  const auto entry = std::ranges::find(entries_, event.Sender);
  if (event.Kind != FiredEvent || entry == entries_.end() || !items_) return;
  const auto index = static_cast<int>(entry - entries_.begin());
  // The list is forgotten before the item runs, because the item may delete it. A second event
  // then finds null and is ignored.
  wrapper_.RunMenuItem(*std::exchange(items_, nullptr), index);
}

}  // namespace meshlo
