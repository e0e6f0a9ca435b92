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
using TMenuAutoFlag = TMenuItemAutoFlag;  // never maParent for a whole menu
enum TMenuBreak : std::uint8_t { mbNone, mbBreak, mbBarBreak };

/// `source` is the item that changed, or nullptr for the root. With `rebuild`, the shown items must be created again.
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
  /// Throws EMenuError for an index that does not exist.
  TMenuItem* Items(int index) const;
  TMenuItem* operator[](int index) const { return Items(index); }
  void Insert(int index, TMenuItem* item);
  void Add(TMenuItem* item) { Insert(Count(), item); }
  /// Delete and Remove take the item out of the menu without freeing it.
  void Delete(int index);
  void Remove(TMenuItem* item);
  /// Frees all sub-items.
  void Clear();
  int IndexOf(const TMenuItem* item) const;
  TMenuItem* Parent() const { return parent_; }
  int MenuIndex() const { return parent_ ? parent_->IndexOf(this) : -1; }
  void SetMenuIndex(int value);
  TMenu* GetParentMenu() const;
  /// Also shows the entries of `menu` in this menu. If both have entries with the same GroupIndex, only those of `menu`
  /// are shown. The entries still belong to `menu`. nullptr ends the merge.
  void MergeWith(TMenuItem* menu);
  /// Returns the entries that are shown, including those of a merged menu.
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
  /// Throws EMenuError if an item before this one has a greater index.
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
  /// Unique among all existing items.
  std::uint16_t Command() const { return command_; }

  // For menus that draw themselves. Native menus show neither images nor what the events draw
  /// Created on first use.
  TBitmap* Bitmap();
  /// Stores a copy of the bitmap.
  void SetBitmap(TBitmap* value);
  TCustomImageList* SubMenuImages() const { return subMenuImages_; }
  void SetSubMenuImages(TCustomImageList* value);
  /// Returns the list that ImageIndex refers to: the SubMenuImages of the nearest parent that has them, or else the
  /// images of the menu.
  TCustomImageList* GetImageList() const;
  void DrawItem(TCanvas* canvas, const TRect& rect, bool selected) { OnDrawItem(this, canvas, rect, selected); }
  /// Bit 0 of `state` marks the selected item.
  void AdvancedDrawItem(TCanvas* canvas, const TRect& rect, std::uint16_t state);
  void MeasureItem(TCanvas* canvas, int& width, int& height) { OnMeasureItem(this, canvas, width, height); }

  virtual void Click();
  virtual bool IsLine() const { return !caption_.empty() && caption_[0] == u'-'; }
  /// Returns whether the item is a separator with a caption, which is a heading for the items below it.
  virtual bool IsTitle() const { return false; }
  virtual bool IsEffectivelyVisible() const;
  virtual void InitiateAction();
  void InitiateActions();
  virtual void MenuChanged(bool rebuild);
  virtual void VerifyGroupIndex(int position, std::uint8_t value);

  /// Hides separators at both ends, and all but one of several in a row. Titles stay visible.
  void RethinkLines();
  /// Update the separators or hotkeys, if `force` is set or the settings of the item and menu allow it. Return whether
  /// anything has changed.
  bool InternalRethinkLines(bool force);
  bool InternalRethinkHotkeys(bool force);

  /// Returns the native menu of the sub-items, which is created on first use.
  virtual BridgeHandle GetHandle();
  virtual void RebuildHandle();

 private:
  friend class TMenu;

  template <class T>
  void Store(T& field, const T& value, bool rebuild);
  void SubItemChanged(TObject* sender, TMenuItem* source, bool rebuild);
  void ImageListChanged(TObject*) { UpdateItems(); }
  /// Rebuilds the menus on all levels below this item.
  void UpdateItems();
  bool HasNativeMenu() const { return handle_ || mergedWith_; }
  /// Returns whether this is `item`, or is shown anywhere below it.
  bool IsInside(const TMenuItem* item) const;
  void ActionChange(bool checkDefaults);
  void ActionExecuteChanged(const TNotifyEvent& execute);
  void UncheckSiblings();
  bool IsAutomatic(TMenuItemAutoFlag TMenuItem::*flag) const;
  BridgeHandle GetNativeItem();
  void UpdateNativeItem();
  void PopulateMenu();
  void HandleNativeEvent(TEventData& event);

  std::vector<TMenuItem*> items_;
  TMenuItem* parent_ = nullptr;
  TMenu* menu_ = nullptr;  // set for the root item only
  TMenuChangeEvent onChange_;
  TMenuItem* merged_ = nullptr;                // the item whose entries are also shown here
  TMenuItem* mergedWith_ = nullptr;            // the item that also shows the entries of this one
  TCustomAction* action_ = nullptr;            // borrowed
  TCustomImageList* subMenuImages_ = nullptr;  // borrowed
  TChangeLink* imageChanges_ = nullptr;        // owned; nullptr without images
  TBitmap* bitmap_ = nullptr;                  // owned
  BridgeHandle handle_ = nullptr;              // the native menu of the sub-items
  BridgeHandle nativeItem_ = nullptr;          // the entry of this item in the parent's native menu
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
