#pragma once

#include <vector>

#include "bindings/BridgeObjects.h"
#include "runtime/Component.h"
#include "runtime/Exceptions.h"
#include "window/ShortCut.h"

namespace meshlo {

class TBitmap;
class TCanvas;
class TChangeLink;
class TCustomAction;
class TCustomImageList;
class TMenu;
class TMenuItem;

MESHLO_EXCEPTION(EMenuError, Exception);

enum TMenuItemAutoFlag : std::uint8_t { maAutomatic, maManual, maParent };
using TMenuAutoFlag = TMenuItemAutoFlag;  // a menu's own is never maParent
enum TMenuBreak : std::uint8_t { mbNone, mbBreak, mbBarBreak };

/// `source` is the item that changed, nullptr for the root. With `rebuild` the items shown differ.
using TMenuChangeEvent = Event<void(TObject* sender, TMenuItem* source, bool rebuild)>;
using TMenuDrawItemEvent = Event<void(TObject* sender, TCanvas* canvas, const TRect& rect, bool selected)>;
using TAdvancedMenuDrawItemEvent =
    Event<void(TObject* sender, TCanvas* canvas, const TRect& rect, std::uint16_t state)>;
using TMenuMeasureItemEvent = Event<void(TObject* sender, TCanvas* canvas, int& width, int& height)>;

/// An entry of a menu, with the entries of its sub-menu.
class TMenuItem : public TComponent {
  MESHLO_CLASS(TMenuItem, TComponent)
 public:
  TNotifyEvent OnClick;
  TMenuDrawItemEvent OnDrawItem;
  TAdvancedMenuDrawItemEvent OnAdvancedDrawItem;
  TMenuMeasureItemEvent OnMeasureItem;
  String Hint;
  int HelpContext = 0;
  bool AutoCheck = false;  // a click toggles Checked

  static std::span<const Property> Published();

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Loaded() override;
  void Notification(TComponent* component, ComponentOperation operation) override;
  void SetParentComponent(TComponent* value) override;
  void AssignTo(TPersistent* target) override;

  // Sub-items; an item is freed with its parent
  int Count() const { return static_cast<int>(items_.size()); }
  /// Raises EMenuError for an index that does not exist.
  TMenuItem* Items(int index) const;
  TMenuItem* operator[](int index) const { return Items(index); }
  void Insert(int index, TMenuItem* item);
  void Add(TMenuItem* item) { Insert(Count(), item); }
  /// These take the item out without freeing it.
  void Delete(int index);
  void Remove(TMenuItem* item);
  /// Frees all sub-items.
  void Clear();
  int IndexOf(const TMenuItem* item) const;
  TMenuItem* Parent() const { return parent_; }
  int MenuIndex() const { return parent_ ? parent_->IndexOf(this) : -1; }
  void SetMenuIndex(int value);
  TMenu* GetParentMenu() const;
  /// Shows the entries of `menu` among this item's: a group of theirs takes the place of the one here with the same
  /// index. nullptr ends it. The entries stay `menu`'s.
  void MergeWith(TMenuItem* menu);
  /// The entries as they are shown.
  std::vector<TMenuItem*> MergedItems() const;

  // Properties
  const String& Caption() const { return caption_; }
  /// "&" marks the hotkey; a caption that begins with "-" is a separator.
  void SetCaption(const String& value);
  bool Checked() const { return checked_; }
  void SetChecked(bool value);
  bool Enabled() const { return enabled_; }
  void SetEnabled(bool value);
  bool Default() const { return default_; }
  void SetDefault(bool value);
  bool RadioItem() const { return radioItem_; }
  void SetRadioItem(bool value);
  bool Visible() const { return visible_; }
  void SetVisible(bool value);
  std::uint8_t GroupIndex() const { return groupIndex_; }
  /// Raises EMenuError when an item before this one has a greater one.
  void SetGroupIndex(std::uint8_t value);
  int ImageIndex() const { return imageIndex_; }
  int* GetImageIndexRef() { return &imageIndex_; }
  void SetImageIndex(int value);
  TShortCut ShortCut() const { return shortCut_; }
  void SetShortCut(TShortCut value);
  TMenuBreak Break() const { return break_; }
  void SetBreak(TMenuBreak value);
  TMenuItemAutoFlag AutoHotkeys() const { return autoHotkeys_; }
  void SetAutoHotkeys(TMenuItemAutoFlag value);
  TMenuItemAutoFlag AutoLineReduction() const { return autoLineReduction_; }
  void SetAutoLineReduction(TMenuItemAutoFlag value);
  TCustomAction* Action() const { return action_; }
  void SetAction(TCustomAction* value);
  /// Unique among the items that exist.
  std::uint16_t Command() const { return command_; }

  // For those who draw menus themselves: native ones show neither images nor what the events paint
  /// Made when it is first asked for.
  TBitmap* Bitmap();
  /// Takes a copy.
  void SetBitmap(TBitmap* value);
  TCustomImageList* SubMenuImages() const { return subMenuImages_; }
  void SetSubMenuImages(TCustomImageList* value);
  /// The list that ImageIndex refers to: of the nearest item above that has one, else the menu's.
  TCustomImageList* GetImageList() const;
  void DrawItem(TCanvas* canvas, const TRect& rect, bool selected) { OnDrawItem(this, canvas, rect, selected); }
  /// Bit 0 of `state` marks the selected item.
  void AdvancedDrawItem(TCanvas* canvas, const TRect& rect, std::uint16_t state);
  void MeasureItem(TCanvas* canvas, int& width, int& height) { OnMeasureItem(this, canvas, width, height); }

  virtual void Click();
  virtual bool IsLine() const { return !caption_.empty() && caption_[0] == u'-'; }
  /// A separator that shows a text: the heading of what follows.
  virtual bool IsTitle() const { return false; }
  virtual bool IsEffectivelyVisible() const;
  virtual void InitiateAction();
  void InitiateActions();
  virtual void MenuChanged(bool rebuild);
  virtual void VerifyGroupIndex(int position, std::uint8_t value);

  /// Hides separators at the ends and doubled ones, but no titles.
  void RethinkLines();
  /// As the menu's and item's settings say; both answer whether anything changed.
  bool InternalRethinkLines(bool force);
  bool InternalRethinkHotkeys(bool force);

  /// The native menu of the sub-items, made on first use.
  virtual BridgeHandle GetHandle();
  virtual void RebuildHandle();

 private:
  friend class TMenu;

  template <class T>
  void Store(T& field, const T& value, bool rebuild);
  void SubItemChanged(TObject* sender, TMenuItem* source, bool rebuild);
  void ImageListChanged(TObject*) { UpdateItems(); }
  /// Every level is made anew.
  void UpdateItems();
  bool HasNativeMenu() const { return handle_ || mergedWith_; }
  /// It is this item, or this one's entries are shown somewhere below it.
  bool LiesIn(const TMenuItem* item) const;
  void ActionChange(bool checkDefaults);
  void ActionExecuteChanged(const TNotifyEvent& execute);
  void TurnSiblingsOff();
  bool IsAutomatic(TMenuItemAutoFlag TMenuItem::*flag) const;
  BridgeHandle GetNativeItem();
  void UpdateNativeItem();
  void PopulateMenu();
  void HandleNativeEvent(TEventData& event);

  std::vector<TMenuItem*> items_;
  TMenuItem* parent_ = nullptr;
  TMenu* menu_ = nullptr;  // of the root item only
  TMenuChangeEvent onChange_;
  TMenuItem* merged_ = nullptr;                // the item whose entries are shown here too
  TMenuItem* mergedWith_ = nullptr;            // the item that shows this one's
  TCustomAction* action_ = nullptr;            // borrowed
  TCustomImageList* subMenuImages_ = nullptr;  // borrowed
  TChangeLink* imageChanges_ = nullptr;        // owned, with the images
  TBitmap* bitmap_ = nullptr;                  // owned
  BridgeHandle handle_ = nullptr;              // the native menu of the sub-items
  BridgeHandle nativeItem_ = nullptr;          // this item's entry in the parent's native menu
  String caption_;
  int imageIndex_ = -1;
  std::uint16_t command_ = 0;
  TShortCut shortCut_ = 0;
  TMenuBreak break_ = mbNone;
  TMenuItemAutoFlag autoHotkeys_ = maParent;
  TMenuItemAutoFlag autoLineReduction_ = maParent;
  std::uint8_t groupIndex_ = 0;
  bool checked_ = false;
  bool enabled_ = true;
  bool default_ = false;
  bool radioItem_ = false;
  bool visible_ = true;
  bool recreateNative_ = false;
  bool rebuildWhenRead_ = false;
};

}  // namespace meshlo
