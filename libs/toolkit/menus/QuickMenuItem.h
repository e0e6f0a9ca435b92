#pragma once

#include "platform/StringList.h"
#include "window/MenuItem.h"

namespace meshlo {

/// A set of the flags below.
using TQuickMenuItemFlags = std::uint16_t;
constexpr TQuickMenuItemFlags qmfNormalCaption = 1;         // "&" and a leading "-" are ordinary characters
constexpr TQuickMenuItemFlags qmfStartEllipsis = 2;         // long titles are cut at the start, do not widen the menu
constexpr TQuickMenuItemFlags qmfEndEllipsis = 4;           // long titles are cut at the end, do not widen the menu
constexpr TQuickMenuItemFlags qmfClickIfInvisible = 8;      // the shortcut works even while the item is hidden
constexpr TQuickMenuItemFlags qmfNoAnim = 0x10;             // does not fade out after a click
constexpr TQuickMenuItemFlags qmfHideIfChild = 0x20;        // hidden when its menu opens as a sub-menu
constexpr TQuickMenuItemFlags qmfDraggable = 0x40;          // can be dragged out of the menu
constexpr TQuickMenuItemFlags qmfNoClick = 0x80;            // the Return key does not choose it
constexpr TQuickMenuItemFlags qmfNoClose = 0x100;           // a right click chooses it and leaves the menu open
constexpr TQuickMenuItemFlags qmfCloseOnAutoCheck = 0x200;  // AutoCheck does not keep the menu open on a right click

enum class TSeparatorKind : std::uint8_t { None, Line, Title };
/// Returns the kind for a caption: "-" is a line, "-" followed by text a title.
TSeparatorKind CaptionSeparatorKind(StringView caption);

/// An item of a self-drawn menu. ImageIndex holds two characters of the glyph font: the low half is drawn in the gutter
/// left of the caption, the high half directly before the caption. NoMenuGlyph stands for no glyph.
class TQuickMenuItem : public TMenuItem {
  MESHLO_CLASS(TQuickMenuItem, TMenuItem)
 public:
  TQuickMenuItemFlags Flags = 0;

  static std::span<const Property> Published();

  void Click() override;
  bool IsLine() const override { return !(Flags & qmfNormalCaption) && Super::IsLine(); }
  bool IsTitle() const override;
  bool IsEffectivelyVisible() const override;

  // Self-drawn items have no native counterpart.
  BridgeHandle GetHandle() override { return nullptr; }
  void RebuildHandle() override {}
  void VerifyGroupIndex(int, std::uint8_t) override {}
};

constexpr char16_t NoMenuGlyph = 0xFFFF;
inline char16_t GutterGlyph(const TMenuItem* item) { return static_cast<char16_t>(item->ImageIndex()); }
inline char16_t CaptionGlyph(const TMenuItem* item) { return static_cast<char16_t>(item->ImageIndex() >> 16); }

TQuickMenuItemFlags GetQuickMenuItemFlags(const TMenuItem* item);
TSeparatorKind GetSeparatorKind(const TMenuItem* item);
/// Returns whether the item can be chosen or its sub-menu opened.
bool IsSelectableItem(const TMenuItem* item);

/// Creates an item and inserts it into the parent. A negative index appends it.
TQuickMenuItem* InsertQuickMenuItem(TMenuItem* parent, int index, const String& caption, const TNotifyEvent& onClick);

/// How AddQuickMenuItemsFromStrings shows the folders of a line such as "Drums/Room/Large".
enum class TMenuPathStyle {
  SubMenus,        // one for each folder
  TitlesAndMenus,  // a title, a sub-menu below it, and so on
  Titles
};
/// A set of the flags below.
using TMenuStringOptions = std::uint8_t;
constexpr TMenuStringOptions msTagFromObject = 1;  // adds the line's object, a number, to the tag instead of the index
constexpr TMenuStringOptions msSeparators = 2;     // lines that begin with "-" are separators
constexpr TMenuStringOptions msNoExtension = 4;
constexpr TMenuStringOptions msNoClose = 8;      // sets qmfNoClose on the items
constexpr TMenuStringOptions msCollapse = 0x10;  // replaces a sub-menu with a single item by that item

using TMenuItemAddedEvent = Event<void(TQuickMenuItem* item, const String& line)>;

/// Appends an item to the parent for each line. The tag of an item is `tag` plus the index of its line. A line named
/// "default", in upper or lower case, becomes the default item. With an empty separator, lines have no folders.
void AddQuickMenuItemsFromStrings(TMenuItem* parent, const TStringList& lines, TMenuPathStyle style, std::int64_t tag,
                                  const TNotifyEvent& onClick, const TMenuItemAddedEvent& onItemAdded = {},
                                  TMenuStringOptions options = 0, StringView separator = u"/");

}  // namespace meshlo
