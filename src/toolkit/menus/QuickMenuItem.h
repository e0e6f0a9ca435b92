#pragma once

#include "platform/StringList.h"
#include "window/MenuItem.h"

namespace meshlo {

/// A set.
using TQuickMenuItemFlags = std::uint16_t;
constexpr TQuickMenuItemFlags qmfNormalCaption = 1;         // "&" and a leading "-" are characters like others
constexpr TQuickMenuItemFlags qmfStartEllipsis = 2;         // a title that is too long is cut at its start,
constexpr TQuickMenuItemFlags qmfEndEllipsis = 4;           // at its end; neither makes the menu wider
constexpr TQuickMenuItemFlags qmfClickIfInvisible = 8;      // its shortcut works while it is hidden
constexpr TQuickMenuItemFlags qmfNoAnim = 0x10;             // goes at once when it is clicked
constexpr TQuickMenuItemFlags qmfHideIfChild = 0x20;        // is shown only where the menu begins with its level
constexpr TQuickMenuItemFlags qmfDraggable = 0x40;          // can be dragged out of the menu
constexpr TQuickMenuItemFlags qmfNoClick = 0x80;            // the Return key does not choose it
constexpr TQuickMenuItemFlags qmfNoClose = 0x100;           // the right button clicks it without closing the menu
constexpr TQuickMenuItemFlags qmfCloseOnAutoCheck = 0x200;  // unlike other items with AutoCheck, which do the same

enum class TSeparatorKind : std::uint8_t { None, Line, Title };
/// "-" is a line, "-" with more text a title.
TSeparatorKind CaptionSeparatorKind(StringView caption);

/// An entry of a self-drawn menu. ImageIndex holds two characters of the glyph font, NoMenuGlyph for none: the low half
/// stands in the gutter, the high half before the caption.
class TQuickMenuItem : public TMenuItem {
  MESHLO_CLASS(TQuickMenuItem, TMenuItem)
 public:
  TQuickMenuItemFlags Flags = 0;

  static std::span<const Property> Published();

  void Click() override;
  bool IsLine() const override { return !(Flags & qmfNormalCaption) && Super::IsLine(); }
  bool IsTitle() const override;
  bool IsEffectivelyVisible() const override;

  // Nothing native is made for it
  BridgeHandle GetHandle() override { return nullptr; }
  void RebuildHandle() override {}
  void VerifyGroupIndex(int, std::uint8_t) override {}
};

constexpr char16_t NoMenuGlyph = 0xFFFF;
inline char16_t GutterGlyph(const TMenuItem* item) { return static_cast<char16_t>(item->ImageIndex()); }
inline char16_t CaptionGlyph(const TMenuItem* item) { return static_cast<char16_t>(item->ImageIndex() >> 16); }

TQuickMenuItemFlags GetQuickMenuItemFlags(const TMenuItem* item);
TSeparatorKind GetSeparatorKind(const TMenuItem* item);
/// It can be chosen, or its sub-menu opened.
bool IsSelectableItem(const TMenuItem* item);

/// A new item of the parent; a negative index appends it.
TQuickMenuItem* InsertQuickMenuItem(TMenuItem* parent, int index, const String& caption, const TNotifyEvent& onClick);

/// What AddQuickMenuItemsFromStrings makes of the folders in "Drums/Room/Large".
enum class TMenuPathStyle {
  SubMenus,        // a sub-menu each
  TitlesAndMenus,  // a title, below it a sub-menu, and so on
  Titles
};
/// A set.
using TMenuStringOptions = std::uint8_t;
constexpr TMenuStringOptions msTagFromObject = 1;  // the base tag plus the line's number object, not its index
constexpr TMenuStringOptions msSeparators = 2;     // lines that begin with "-" are separators
constexpr TMenuStringOptions msNoExtension = 4;
constexpr TMenuStringOptions msNoClose = 8;      // the items have qmfNoClose
constexpr TMenuStringOptions msCollapse = 0x10;  // no sub-menus with a single entry

using TMenuItemAddedEvent = Event<void(TQuickMenuItem* item, const String& line)>;

/// One item for each line, at the end of the parent. "default", in any case, is the one that stands out. Without a
/// separator the lines have no folders.
void AddQuickMenuItemsFromStrings(TMenuItem* parent, const TStringList& lines, TMenuPathStyle style, std::int64_t tag,
                                  const TNotifyEvent& onClick, const TMenuItemAddedEvent& onItemAdded = {},
                                  TMenuStringOptions options = 0, StringView separator = u"/");

}  // namespace meshlo
