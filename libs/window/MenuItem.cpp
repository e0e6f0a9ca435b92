/*
 * Keeps the tree of menu items and the properties of each entry. Insert and Delete link a sub-item
 * to its parent, and its change event then leads to SubItemChanged there. A setter stores its
 * value and either updates the native entry in place or asks the parent to rebuild its native
 * menu; news of the change then climbs level by level to the root, which tells a main menu.
 * GroupIndex values never decrease from one sibling to the next, because merging depends on that
 * order. An item can also take its properties from an action, and the last two methods tidy
 * separators and hand out hotkeys.
 */
#include "window/MenuItem.h"

#include <algorithm>

#include "runtime/Scope.h"
#include "window/Action.h"
#include "window/ImageList.h"
#include "window/Menu.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TMenuItem)

namespace {

/// Gives each item the lowest free number.
struct CommandPool {
  std::vector<bool> Used{true};  // 0 means no command
  std::size_t Lowest = 1;

  std::uint16_t Allocate() {
    while (Lowest < Used.size() && Used[Lowest]) ++Lowest;
    if (Lowest == Used.size()) Used.push_back(false);
    Used[Lowest] = true;
    return static_cast<std::uint16_t>(Lowest);
  }
  void Release(std::uint16_t command) {
    // Number 0 stays marked as used for good, so Allocate cannot hand it out.
    if (command == 0) return;
    Used[command] = false;
    Lowest = std::min<std::size_t>(Lowest, command);
  }
};

CommandPool& Commands() {
  static CommandPool pool;
  return pool;
}

}  // namespace

std::span<const Property> TMenuItem::Published() {
  static constexpr Property list[] = {
      PublishedProperty<&TMenuItem::Caption, &TMenuItem::SetCaption>("Caption"),
      PublishedField<&TMenuItem::Hint>("Hint"),
      PublishedProperty<&TMenuItem::Action>("Action"),
  };
  return list;
}

void TMenuItem::Create(TComponent* owner) {
  Super::Create(owner);
  command_ = Commands().Allocate();
}

// The item leaves its parent first. Each sub-item does the same when it is freed, which is what
// shortens items_ and ends the loop. The rebuilds that these steps ask of this item do nothing,
// since RebuildHandle returns early during destruction.
void TMenuItem::Destroy() {
  if (parent_) parent_->Remove(this);
  while (!items_.empty()) items_.front()->Free();
  MergeWith(nullptr);
  if (handle_) Cocoa.QNObjectDispose(std::exchange(handle_, nullptr));
  if (nativeItem_) Cocoa.QNObjectDispose(std::exchange(nativeItem_, nullptr));
  SetAction(nullptr);
  FreeAndNil(imageChanges_);
  FreeAndNil(bitmap_);
  Commands().Release(command_);
  Super::Destroy();
}

void TMenuItem::Loaded() {
  Super::Loaded();
  // Only fills in what was left at its default, so values read for the item itself win over those
  // of the action.
  if (action_) ActionChange(true);
  // RebuildHandle sets this flag instead of building while the item is still being read.
  if (std::exchange(rebuildWhenRead_, false)) RebuildHandle();
}

// The action, the image list and the merged menu are borrowed. Each was registered with
// FreeNotification when it was set, so its pointer is dropped here before it can dangle.
void TMenuItem::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  if (operation != ComponentOperation::Remove) return;
  if (component == action_) SetAction(nullptr);
  if (component == subMenuImages_) SetSubMenuImages(nullptr);
  if (component == merged_) MergeWith(nullptr);
}

void TMenuItem::SetParentComponent(TComponent* value) {
  if (parent_) parent_->Remove(this);
  if (auto* menu = dynamic_cast<TMenu*>(value)) {
    menu->Items()->Add(this);
  } else if (auto* item = dynamic_cast<TMenuItem*>(value)) {
    item->Add(this);
  }
}

void TMenuItem::AssignTo(TPersistent* target) {
  auto* action = dynamic_cast<TCustomAction*>(target);
  if (!action) return Super::AssignTo(target);
  action->SetEnabled(enabled_);
  action->SetHelpContext(HelpContext);
  action->SetHint(Hint);
  action->SetImageIndex(imageIndex_);
  action->SetCaption(caption_);
  action->SetVisible(visible_);
  action->SetOnExecute(OnClick);
}

TMenuItem* TMenuItem::Items(int index) const {
  if (index < 0 || index >= Count()) throw EMenuError("Menu index out of range");
  return items_[static_cast<std::size_t>(index)];
}

// Follows both the parents and the menus that this one is merged into. Insert and MergeWith use it
// to refuse a cycle, which would make the recursive walks over the menu endless.
bool TMenuItem::IsInside(const TMenuItem* item) const {
  return item == this || (parent_ && parent_->IsInside(item)) || (mergedWith_ && mergedWith_->IsInside(item));
}

void TMenuItem::Insert(int index, TMenuItem* item) {
  if (item->parent_ || IsInside(item)) throw EMenuError("Menu inserted twice");
  if (index < 0 || index > Count()) throw EMenuError("Menu index out of range");
  // The new item takes at least the group of the item before it, and VerifyGroupIndex then lifts
  // the items after it. Inserting group 1 between groups 3 and 4 gives 3, 3, 4.
  if (index > 0) item->groupIndex_ = std::max(item->groupIndex_, Items(index - 1)->groupIndex_);
  VerifyGroupIndex(index, item->groupIndex_);
  items_.insert(items_.begin() + index, item);
  item->parent_ = this;
  item->onChange_ = On<&TMenuItem::SubItemChanged>(this);
  if (HasNativeMenu()) RebuildHandle();
  // The first sub-item turns a plain entry into one with a sub-menu, so the native entry of this
  // item must be created again. Delete does the same when the last sub-item goes.
  MenuChanged(Count() == 1);
}

void TMenuItem::Delete(int index) {
  TMenuItem* item = Items(index);
  items_.erase(items_.begin() + index);
  item->parent_ = nullptr;
  item->onChange_ = {};
  if (HasNativeMenu()) RebuildHandle();
  MenuChanged(Count() == 0);
}

void TMenuItem::Remove(TMenuItem* item) {
  const int index = IndexOf(item);
  if (index < 0) throw EMenuError("Sub-menu is not in menu");
  Delete(index);
}

void TMenuItem::Clear() {
  while (!items_.empty()) items_.back()->Free();
}

int TMenuItem::IndexOf(const TMenuItem* item) const {
  const auto found = std::ranges::find(items_, item);
  return found == items_.end() ? -1 : static_cast<int>(found - items_.begin());
}

void TMenuItem::SetMenuIndex(int value) {
  if (!parent_) return;
  // The upper limit is the last index, not Count(), because the item is taken out before it is
  // inserted again. With four items, index 3 appends to the remaining three.
  value = std::clamp(value, 0, parent_->Count() - 1);
  if (value == MenuIndex()) return;
  // Remove clears parent_, so the pointer is kept for the Insert.
  TMenuItem* parent = parent_;
  parent->Remove(this);
  parent->Insert(value, this);
}

TMenu* TMenuItem::GetParentMenu() const {
  const TMenuItem* root = this;
  while (root->parent_) root = root->parent_;
  return root->menu_;
}

template <class T>
void TMenuItem::Store(T& field, const T& value, bool rebuild) {
  // An equal value ends here, so setting a property again causes no rebuild. Without `rebuild`,
  // the existing native entry is updated in place; with it, MenuChanged marks the entry for
  // replacement and the parent builds its menu anew.
  if (field == value) return;
  field = value;
  if (!rebuild && parent_) UpdateNativeItem();
  MenuChanged(rebuild);
}

void TMenuItem::SetCaption(const String& value) { Store(caption_, value, true); }
void TMenuItem::SetVisible(bool value) { Store(visible_, value, true); }
void TMenuItem::SetImageIndex(int value) { Store(imageIndex_, value, true); }
void TMenuItem::SetBreak(TMenuBreak value) { Store(break_, value, true); }
void TMenuItem::SetAutoHotkeys(TMenuItemAutoFlag value) { Store(autoHotkeys_, value, true); }
void TMenuItem::SetAutoLineReduction(TMenuItemAutoFlag value) { Store(autoLineReduction_, value, true); }
void TMenuItem::SetEnabled(bool value) { Store(enabled_, value, false); }
void TMenuItem::SetShortCut(TShortCut value) { Store(shortCut_, value, false); }

void TMenuItem::SetDefault(bool value) {
  if (default_ == value) return;
  if (value && parent_) {
    // Written directly, without a notification for each sibling. The Store below reports the
    // change once.
    for (TMenuItem* sibling : parent_->items_) sibling->default_ = false;
  }
  Store(default_, value, true);
}

void TMenuItem::SetRadioItem(bool value) {
  if (radioItem_ == value) return;
  radioItem_ = value;
  if (checked_ && value) UncheckSiblings();
  MenuChanged(true);
}

// The new state is stored before the siblings are unchecked. Their own SetChecked(false) goes no
// further, because only a checked radio item unchecks others.
void TMenuItem::SetChecked(bool value) {
  if (checked_ == value) return;
  checked_ = value;
  if (parent_) UpdateNativeItem();
  if (checked_ && radioItem_) UncheckSiblings();
}

void TMenuItem::SetGroupIndex(std::uint8_t value) {
  if (groupIndex_ == value) return;
  // Must come before the assignment, because it throws if an earlier sibling has a greater group.
  // Later siblings with a smaller group are raised to the new value.
  if (parent_) parent_->VerifyGroupIndex(MenuIndex(), value);
  groupIndex_ = value;
  if (checked_ && radioItem_) UncheckSiblings();
}

// Keeps the groups in ascending order. For groups 0, 2, 2, 5 with position 2 and value 3, the
// items before the position pass the check and the list becomes 0, 2, 3, 5. Value 1 would throw,
// and nothing is changed in that case.
void TMenuItem::VerifyGroupIndex(int position, std::uint8_t value) {
  const auto start = items_.begin() + position;
  if (std::any_of(items_.begin(), start, [value](TMenuItem* item) { return item->groupIndex_ > value; }))
    throw EMenuError("GroupIndex cannot be less than a previous menu item's GroupIndex");
  std::for_each(start, items_.end(),
                [value](TMenuItem* item) { item->groupIndex_ = std::max(item->groupIndex_, value); });
}

void TMenuItem::UncheckSiblings() {
  if (!parent_) return;
  for (TMenuItem* sibling : DeletionSafeList(parent_->items_)) {
    if (sibling != this && sibling->radioItem_ && sibling->groupIndex_ == groupIndex_) sibling->SetChecked(false);
  }
}

void TMenuItem::MenuChanged(bool rebuild) {
  // The flag stays set until GetNativeItem next runs, so a change made before the native menu
  // exists is not lost.
  if (rebuild) recreateNative_ = true;
  onChange_(this, menu_ ? nullptr : this, rebuild);
}

// Only the menu that directly holds the changed item is rebuilt. The levels above receive
// `rebuild` as false and just pass the news on to the root.
void TMenuItem::SubItemChanged(TObject*, TMenuItem* source, bool rebuild) {
  if (rebuild && HasNativeMenu()) RebuildHandle();
  if (parent_) return parent_->SubItemChanged(this, source, false);
  if (auto* menu = dynamic_cast<TMainMenu*>(menu_)) menu->MenuChanged(nullptr, nullptr, false);
}

TBitmap* TMenuItem::Bitmap() {
  if (!bitmap_) bitmap_ = New<TBitmap>();
  bitmap_->SetTransparent(true);
  return bitmap_;
}

void TMenuItem::SetBitmap(TBitmap* value) {
  Bitmap()->Assign(value);
  MenuChanged(true);
}

void TMenuItem::SetSubMenuImages(TCustomImageList* value) {
  if (subMenuImages_) RemoveFreeNotification(subMenuImages_);
  subMenuImages_ = value;
  FreeNotification(value);
  WatchImages(imageChanges_, value, On<&TMenuItem::ImageListChanged>(this));
  UpdateItems();
}

TCustomImageList* TMenuItem::GetImageList() const {
  // The search starts at the parent because the item's own SubMenuImages apply to its sub-items,
  // not to itself.
  const TMenuItem* item = parent_;
  while (item && !item->subMenuImages_) item = item->parent_;
  if (item) return item->subMenuImages_;
  const TMenu* menu = GetParentMenu();
  return menu ? menu->Images() : nullptr;
}

void TMenuItem::AdvancedDrawItem(TCanvas* canvas, const TRect& rect, std::uint16_t state) {
  const TMenu* menu = GetParentMenu();
  if (!menu || !(menu->OwnerDraw() || GetImageList())) return;
  DrawItem(canvas, rect, state & 1);
  OnAdvancedDrawItem(this, canvas, rect, state);
}

void TMenuItem::Click() {
  if (!enabled_) return;
  // If the action has AutoCheck itself, the item leaves the toggling to it; otherwise Checked
  // would be toggled twice.
  if (AutoCheck && !(action_ && action_->AutoCheck)) SetChecked(!checked_);
  // An OnClick with the same code as the action's handler counts as coming from the action, so the
  // action is executed. A different OnClick replaces the action's execution.
  if (action_ && (!OnClick || OnClick.SameCode(action_->OnExecute()))) {
    const During component(TCustomAction::ActionComponent, this);
    action_->Execute();
  } else {
    const TNotifyEvent click = OnClick;  // the handler may free the item
    click(this);
  }
}

bool TMenuItem::IsEffectivelyVisible() const {
  const TMenuItem* item = this;
  while (item && item->visible_) item = item->parent_;
  return !item;
}

void TMenuItem::InitiateAction() {
  if (action_) action_->Update();
}

void TMenuItem::InitiateActions() {
  for (TMenuItem* item : DeletionSafeList(items_)) item->InitiateAction();
}

// Clearing the action leaves the values taken from it in place. If the new action is still
// loading, only properties at their defaults are taken over.
void TMenuItem::SetAction(TCustomAction* value) {
  if (action_) {
    action_->RemoveClient(this);
    RemoveFreeNotification(action_);
  }
  action_ = value;
  if (!value) return;
  value->AddClient(this, On<&TMenuItem::ActionExecuteChanged>(this));
  FreeNotification(value);
  ActionChange(value->IsLoading());
}

void TMenuItem::ActionExecuteChanged(const TNotifyEvent& execute) {
  // The item follows a new handler only while it still uses the one from the action. An OnClick of
  // its own is kept.
  if (OnClick.SameCode(action_->OnExecute())) OnClick = execute;
}

void TMenuItem::ActionChange(bool checkDefaults) {
  const TCustomAction& action = *action_;
  // With `checkDefaults`, a property is taken only if the item still has its default. A caption
  // "Open" then stays, while an image index of -1 is replaced by that of the action. Without it,
  // the action overwrites everything listed here.
  const auto takes = [checkDefaults](bool isDefault) { return !checkDefaults || isDefault; };
  if (takes(!AutoCheck)) AutoCheck = action.AutoCheck;
  if (takes(caption_.empty())) SetCaption(action.Caption());
  if (takes(!checked_)) SetChecked(action.Checked());
  if (takes(enabled_)) SetEnabled(action.Enabled());
  if (takes(HelpContext == 0)) HelpContext = action.HelpContext();
  if (takes(Hint.empty())) Hint = action.Hint();
  if (radioItem_ && takes(groupIndex_ == 0)) SetGroupIndex(static_cast<std::uint8_t>(action.GroupIndex));
  if (takes(imageIndex_ == -1)) SetImageIndex(action.ImageIndex());
  if (takes(shortCut_ == 0)) SetShortCut(action.ShortCut());
  if (takes(visible_)) SetVisible(action.Visible());
  if (takes(!OnClick)) OnClick = action.OnExecute();
}

// Climbs while the setting is maParent. A root that also says maParent counts as automatic, since
// only maManual turns the feature off.
bool TMenuItem::IsAutomatic(TMenuItemAutoFlag TMenuItem::*flag) const {
  const TMenuItem* item = this;
  while (item->*flag == maParent && item->parent_) item = item->parent_;
  return item->*flag != maManual;
}

void TMenuItem::RethinkLines() {
  if (InternalRethinkLines(true)) MenuChanged(true);
}

// Writes visible_ directly, since SetVisible would start a rebuild for each separator, even while
// PopulateMenu is running. For A, -, -, B, - the first separator is hidden by the second, the
// second is shown at B, and the last is hidden after the loop.
bool TMenuItem::InternalRethinkLines(bool force) {
  if (!force && !IsAutomatic(&TMenuItem::autoLineReduction_)) return false;
  bool changed = false;
  const auto show = [&changed](TMenuItem* item, bool visible) {
    if (item->visible_ != visible) changed = true;
    item->visible_ = visible;
  };
  // Of several separators between two entries, only the last one stays. Separators before the first entry, after the
  // last entry and next to a title are hidden.
  TMenuItem* line = nullptr;
  bool entries = false;
  for (TMenuItem* item : items_) {
    // Tested before IsLine, because the caption of a title can also begin with "-". A visible
    // title starts a new section, so a separator directly after it is hidden too.
    if (item->IsTitle()) {
      if (!item->visible_) continue;
      if (line) show(line, false);
      line = nullptr;
      entries = false;
    } else if (item->IsLine()) {
      if (line) show(line, false);
      line = item;
    } else if (item->visible_) {
      if (line) show(line, entries);
      line = nullptr;
      entries = true;
    }
  }
  if (line) show(line, false);
  return changed;
}

bool TMenuItem::InternalRethinkHotkeys(bool force) {
  if (!force && !IsAutomatic(&TMenuItem::autoHotkeys_)) return false;
  const StringView alphabet = u"1234567890ABCDEFGHIJKLMNOPQRSTUVWXYZ";
  String available(alphabet);
  const auto take = [](String& from, char16_t key) {
    const auto at = from.find(ToUpper(key));
    if (at != String::npos) from.erase(at, 1);
    return at != String::npos;
  };

  // Existing hotkeys stay, unless an earlier item has the same one.
  struct Candidate {
    TMenuItem* Item;
    String Caption;
  };
  std::vector<Candidate> waiting;
  for (TMenuItem* item : items_) {
    if (!item->visible_ || item->caption_.empty() || item->caption_ == u"-") continue;
    const char16_t hotkey = GetHotkey(item->caption_);
    // A hotkey outside the alphabet also stays, as it cannot clash with one that is assigned here.
    if (hotkey && (take(available, hotkey) || alphabet.find(ToUpper(hotkey)) == StringView::npos)) continue;
    if (hotkey) item->caption_ = StripHotkeys(item->caption_);
    waiting.push_back({item, item->caption_});
  }

  // Give each item the first free letter of its caption. Items that get none come first in the next try.
  std::vector<Candidate> best;
  std::size_t bestCount = 0;
  // Each try starts again with all free letters and works on copies of the captions. For "AB" and
  // "A", the first try gives A to "AB" and leaves "A" without one. "A" then moves to the front and
  // takes A, and "AB" gets B. The number of tries is limited to the number of waiting items, and
  // the best result is kept.
  for (std::size_t tries = waiting.size(); tries > 0; --tries) {
    String left = available;
    std::vector<Candidate> marked, unserved;
    for (const Candidate& candidate : waiting) {
      const auto at = std::ranges::find_if(candidate.Caption, [&](char16_t c) { return take(left, c); });
      if (at == candidate.Caption.end()) {
        unserved.push_back(candidate);
        continue;
      }
      Candidate served = candidate;
      // Puts the mark before the letter that was found: "Save" becomes "S&ave" if S is taken.
      served.Caption.insert(static_cast<std::size_t>(at - candidate.Caption.begin()), 1, u'&');
      marked.push_back(std::move(served));
    }
    if (marked.size() > bestCount) {
      best = marked;
      bestCount = marked.size();
    }
    if (unserved.empty()) break;
    std::stable_partition(waiting.begin(), waiting.end(), [&](const Candidate& c) {
      return std::ranges::find(unserved, c.Item, &Candidate::Item) != unserved.end();
    });
  }
  for (const Candidate& candidate : best) candidate.Item->caption_ = candidate.Caption;
  return !waiting.empty();
}

}  // namespace meshlo
