/*
 * Implements menu items that carry extra flags, and builds whole menus from lines of text with
 * folder paths. AddQuickMenuItemsFromStrings splits each line into path and name, asks
 * FolderItems.Enter for the position that belongs to the path, and inserts the item there. Folders
 * become sub-menus, titles or both in turn, depending on the style. Collapsing comes last, because
 * only then is it known which sub-menus kept a single item.
 */
#include "toolkit/menus/QuickMenuItem.h"

#include <algorithm>

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickMenuItem)

TSeparatorKind CaptionSeparatorKind(StringView caption) {
  if (!caption.starts_with(u'-')) return TSeparatorKind::None;
  return caption.size() == 1 ? TSeparatorKind::Line : TSeparatorKind::Title;
}

std::span<const Property> TQuickMenuItem::Published() {
  static constexpr Property list[] = {
      PublishedField<&TQuickMenuItem::Flags>("Flags"),
      PublishedProperty<&TQuickMenuItem::ImageIndex, &TQuickMenuItem::SetImageIndex>("ImageIndex"),
  };
  return list;
}

void TQuickMenuItem::Click() {
  // Choosing the radio item that is already checked does nothing, so its handler does not run
  // again.
  if (!RadioItem() || !Checked()) Super::Click();
}

// IsLine is false with qmfNormalCaption, so an item named "-12 dB" with that flag is not taken for
// a title.
bool TQuickMenuItem::IsTitle() const { return IsLine() && CaptionSeparatorKind(Caption()) == TSeparatorKind::Title; }

bool TQuickMenuItem::IsEffectivelyVisible() const {
  return (Flags & qmfClickIfInvisible) || Super::IsEffectivelyVisible();
}

TQuickMenuItemFlags GetQuickMenuItemFlags(const TMenuItem* item) {
  // Other kinds of menu items, and null, yield no flags.
  const auto* quick = dynamic_cast<const TQuickMenuItem*>(item);
  return quick ? quick->Flags : 0;
}

TSeparatorKind GetSeparatorKind(const TMenuItem* item) {
  return item->IsLine() ? CaptionSeparatorKind(item->Caption()) : TSeparatorKind::None;
}

bool IsSelectableItem(const TMenuItem* item) { return item->Visible() && item->Enabled() && !item->IsLine(); }

TQuickMenuItem* InsertQuickMenuItem(TMenuItem* parent, int index, const String& caption, const TNotifyEvent& onClick) {
  auto* item = New<TQuickMenuItem>(nullptr);
  item->SetCaption(caption);
  item->OnClick = onClick;
  parent->Insert(index < 0 ? parent->Count() : index, item);
  return item;
}

namespace {

/// The position at which a line's item is inserted.
struct Place {
  TMenuItem* Parent;
  int Index;
};

/// Builds sub-menus and titles for folders. The parent may have other items, before `first_`.
class FolderItems {
 public:
  // Items that are in the parent at this moment stay in front of first_. They are not searched for
  // matching folders and not collapsed.
  FolderItems(TMenuItem* parent, TMenuPathStyle style, StringView separator)
      : parent_(parent), first_(parent->Count()), style_(style), separator_(separator) {}

  int First() const { return first_; }

  /// Creates the folders that do not exist yet, and returns the position for their next item. `folders` ends with a
  /// separator unless it is empty.
  Place Enter(StringView folders) const {
    // Example with TitlesAndMenus: "Drums/Room/" first finds or adds the title "-Drums", then the
    // sub-menu "Room" below it, and returns a place inside that sub-menu.
    Place at{parent_, first_};
    bool subMenu = style_ == TMenuPathStyle::SubMenus;
    while (!folders.empty()) {
      const auto end = folders.find(separator_);
      const String name(folders.substr(0, end));
      // Relies on the final separator: without it, find would return npos and the prefix to remove
      // would be wrong.
      folders.remove_prefix(end + separator_.size());
      at = subMenu ? EnterSubMenu(at, name) : EnterTitle(at, name);
      if (style_ == TMenuPathStyle::TitlesAndMenus) subMenu = !subMenu;
    }
    // After the items that already exist under the same title.
    const int count = at.Parent->Count();
    if (style_ == TMenuPathStyle::SubMenus) return {at.Parent, count};
    while (at.Index < count && !at.Parent->Items(at.Index)->IsTitle()) ++at.Index;
    return at;
  }

 private:
  // Searches the unbroken run of items that have children, and adds a missing folder at the end of
  // that run. A new folder is recognized next time only because the caller puts an item into it
  // before the next Enter.
  static Place EnterSubMenu(const Place& at, const String& name) {
    int index = at.Index;
    // Sub-menus come first, before the other items.
    for (; index < at.Parent->Count() && at.Parent->Items(index)->Count() > 0; ++index) {
      if (at.Parent->Items(index)->Caption() == name) return {at.Parent->Items(index), 0};
    }
    TQuickMenuItem* item = InsertQuickMenuItem(at.Parent, index, name, {});
    item->Flags = qmfNormalCaption;
    return {item, 0};
  }

  static Place EnterTitle(const Place& at, const String& name) {
    // The leading "-" makes the item a title. Titles do not get qmfNormalCaption, so an "&" in the
    // name has to be escaped to be shown.
    const String caption = u'-' + EscapeHotkeys(name);
    int index = at.Index;
    for (; index < at.Parent->Count(); ++index) {
      const TMenuItem* item = at.Parent->Items(index);
      if (item->IsTitle() && item->Caption() == caption) return {at.Parent, index + 1};
    }
    InsertQuickMenuItem(at.Parent, index, caption, {});
    return {at.Parent, index + 1};
  }

  TMenuItem* const parent_;
  const int first_;
  const TMenuPathStyle style_;
  const StringView separator_;
};

/// Replaces each sub-menu that has a single item by that item, which is inserted in the order of the captions.
void CollapseSubMenus(TMenuItem* parent, int first) {
  std::vector<TMenuItem*> alone;
  // Runs backwards so that removing a folder does not shift the items still to be visited.
  for (int i = parent->Count() - 1; i >= first; --i) {
    TMenuItem* folder = parent->Items(i);
    if (folder->Count() != 1 || folder->Items(0)->Count() > 0) continue;
    alone.push_back(folder->Items(0));
    // The item is taken out before its folder is freed, because it is inserted again below.
    folder->Delete(0);
    folder->Free();
  }
  std::ranges::reverse(alone);
  for (TMenuItem* item : alone) {
    // Moves up from the end until a smaller caption is found: "Pad" lands between "Kick" and
    // "Snare".
    int index = parent->Count();
    while (index > first && parent->Items(index - 1)->Caption() >= item->Caption()) --index;
    parent->Insert(index, item);
  }
}

}  // namespace

void AddQuickMenuItemsFromStrings(TMenuItem* parent, const TStringList& lines, TMenuPathStyle style, std::int64_t tag,
                                  const TNotifyEvent& onClick, const TMenuItemAddedEvent& onItemAdded,
                                  TMenuStringOptions options, StringView separator) {
  const FolderItems folders(parent, style, separator);
  StringView current;
  Place place{parent, folders.First()};
  for (int i = 0; i < lines.Count(); ++i) {
    const StringView line = lines[i];
    // For "Drums/Room/Large.wav" the last separator is at 10, so the path is "Drums/Room/" and the
    // name "Large.wav". An empty separator must not reach rfind, which would find it at the end of
    // the line.
    const auto last = separator.empty() ? StringView::npos : line.rfind(separator);
    const StringView path = last == StringView::npos ? StringView() : line.substr(0, last + separator.size());
    StringView name = line.substr(path.size());
    // Cuts at the last dot only, so "a.b.c" becomes "a.b". A name without a dot stays whole, since
    // npos selects everything.
    if (options & msNoExtension) name = name.substr(0, name.rfind(u'.'));

    Owned<TQuickMenuItem> item(New<TQuickMenuItem>(nullptr));
    item->SetCaption(String(name));
    item->SetDefault(SameText(name, u"default"));
    if (!(options & msSeparators) || !item->IsLine()) item->Flags |= qmfNormalCaption;
    if (options & msNoClose) item->Flags |= qmfNoClose;
    item->Tag = tag + (options & msTagFromObject ? reinterpret_cast<std::intptr_t>(lines.GetObject(i)) : i);
    item->OnClick = onClick;
    // The callback runs before the item is inserted, so the item has no parent yet.
    onItemAdded(item.get(), lines[i]);

    // Successive lines of one folder continue at the stored place. If a folder comes back later,
    // as in A/x, B/y, A/z, Enter finds it again and z follows x.
    if (path != current) {
      place = folders.Enter(path);
      current = path;
    }
    place.Parent->Insert(std::min(place.Parent->Count(), place.Index++), item.get());
    // Until the insertion has succeeded, `item` owns the object and frees it if something throws.
    item.release();
  }
  if (options & msCollapse) CollapseSubMenus(parent, folders.First());
}

}  // namespace meshlo
