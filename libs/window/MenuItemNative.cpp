/*
 * Builds the native menu for an item's sub-items and merges the entries of another menu into it.
 * GetHandle creates the menu on first use, and PopulateMenu fills it from MergedItems, fetching
 * each native entry and, through GetHandle again, each sub-menu. RebuildHandle empties and refills
 * the same native menu. A menu that is merged into another passes its rebuilds on to that one, and
 * native events come back through Click.
 */
#include <algorithm>

#include "window/Menu.h"

// The native menu of an item, and the merging of menus.

namespace meshlo {

void TMenuItem::MergeWith(TMenuItem* menu) {
  if (menu == merged_ || (menu && menu->IsDestroying())) return;
  if (menu && IsInside(menu)) throw EMenuError("Menu inserted twice");
  if (merged_) {
    merged_->mergedWith_ = nullptr;
    RemoveFreeNotification(merged_);
  }
  merged_ = menu;
  if (menu) {
    // A menu can be merged into only one other at a time, so the previous one lets go first. That
    // call clears menu->mergedWith_, so it must precede the assignment.
    if (menu->mergedWith_) menu->mergedWith_->MergeWith(nullptr);
    menu->mergedWith_ = this;
    FreeNotification(menu);
  }
  RebuildHandle();
}

std::vector<TMenuItem*> TMenuItem::MergedItems() const {
  if (!merged_) return items_;
  std::vector<TMenuItem*> shown;
  std::span<TMenuItem*const> mergedItems = merged_->items_, own = items_;
  // Each round takes the lowest remaining group from both lists and keeps one side, with the
  // merged menu winning a tie. Own groups 0, 1, 2 and merged groups 1, 1, 3 give own 0, both
  // merged 1s, own 2 and merged 3. Both lists must be in ascending order of group.
  while (!mergedItems.empty() || !own.empty()) {
    const bool fromMerged = own.empty() || (!mergedItems.empty() && mergedItems[0]->groupIndex_ <= own[0]->groupIndex_);
    const std::uint8_t group = (fromMerged ? mergedItems : own)[0]->groupIndex_;
    const auto take = [group](std::span<TMenuItem* const>& items) {
      const auto next = std::ranges::find_if(items, [group](TMenuItem* item) { return item->groupIndex_ > group; });
      const auto taken = items.first(static_cast<std::size_t>(next - items.begin()));
      items = items.subspan(taken.size());
      return taken;
    };
    const auto mergedGroup = take(mergedItems), ownGroup = take(own);
    const auto& entries = fromMerged ? mergedGroup : ownGroup;
    shown.insert(shown.end(), entries.begin(), entries.end());
  }
  return shown;
}

void TMenuItem::UpdateItems() {
  for (TMenuItem* item : MergedItems()) {
    item->UpdateItems();
    // Goes through the item's own parent, because a merged entry belongs to another menu than this
    // one.
    item->parent_->SubItemChanged(item, item, true);
  }
}

BridgeHandle TMenuItem::GetHandle() {
  if (!handle_) {
    handle_ = Cocoa.QNMenuCreate();
    if (!handle_) throw EMenuError("Out of system resources");
    PopulateMenu();
  }
  return handle_;
}

void TMenuItem::PopulateMenu() {
  if (dynamic_cast<TMainMenu*>(menu_)) {
    InternalRethinkHotkeys(false);
    InternalRethinkLines(false);
  }
  for (TMenuItem* item : MergedItems()) {
    if (!item->visible_) continue;
    const BridgeHandle native = item->GetNativeItem();
    if (!item->MergedItems().empty()) ObjectSetPropHandle(native, MenuItemProp::Submenu, item->GetHandle());
    Cocoa.QNMenuAddItem(handle_, native);
  }
}

void TMenuItem::RebuildHandle() {
  if (IsDestroying()) return;
  if (IsReading()) {
    rebuildWhenRead_ = true;
    return;
  }
  if (mergedWith_) return mergedWith_->RebuildHandle();
  Cocoa.QNMenuClear(GetHandle());
  PopulateMenu();
  MenuChanged(false);
}

BridgeHandle TMenuItem::GetNativeItem() {
  // The exchange comes first so that the flag is cleared even if there is no native entry yet.
  if (std::exchange(recreateNative_, false) && nativeItem_) Cocoa.QNObjectDispose(std::exchange(nativeItem_, nullptr));
  if (!nativeItem_) {
    nativeItem_ = Cocoa.QNMenuItemCreate(StringToCFString(StripHotkeys(caption_)).get());
    UpdateNativeItem();
    ObjectSetEventHandler(nativeItem_, On<&TMenuItem::HandleNativeEvent>(this));
  }
  return nativeItem_;
}

void TMenuItem::UpdateNativeItem() {
  if (!nativeItem_) return;
  ObjectSetPropBool(nativeItem_, MenuItemProp::Enabled, enabled_);
  ObjectSetPropInt(nativeItem_, MenuItemProp::Checked, checked_);
  ObjectSetPropInt(nativeItem_, MenuItemProp::GroupIndex, groupIndex_);
  constexpr std::uint16_t F1 = 112, F4 = 115;
  std::uint16_t key = 0;
  TShiftState shift = 0;
  ShortCutToKey(shortCut_, key, shift);
  if (key == F1) key = 0;
  // Only Ctrl+F4 is changed; with Shift or Alt as well, the key remains F4.
  if (key == F4 && shift == ssCtrl) key = 'W';  // the platform's shortcut to close a window
  const BridgeKeyEquivalent equivalent = BuildKeyEquivalent(key, shift & ssCtrl, shift & ssShift, shift & ssAlt);
  Cocoa.QNObjectSetProp(nativeItem_, MenuItemProp::KeyEquivalent, 0, &equivalent, MenuItemProp::KeyEquivalentSize);
}

void TMenuItem::HandleNativeEvent(TEventData& event) {
  if (event.Kind == FiredEvent) Click();
}

}  // namespace meshlo
