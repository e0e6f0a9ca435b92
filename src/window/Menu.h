#pragma once

#include "window/MenuItem.h"
#include "window/WinControl.h"

namespace meshlo {

/// A tree of menu items under a root that is not shown itself.
class TMenu : public TComponent {
  MESHLO_CLASS(TMenu, TComponent)
 public:
  TMenuChangeEvent OnChange;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Loaded() override;
  void Notification(TComponent* component, ComponentOperation operation) override;

  TMenuItem* Items() const { return items_; }
  TMenuAutoFlag AutoHotkeys() const { return Items()->AutoHotkeys() == maManual ? maManual : maAutomatic; }
  void SetAutoHotkeys(TMenuAutoFlag value) { items_->SetAutoHotkeys(value); }
  TMenuAutoFlag AutoLineReduction() const { return Items()->AutoLineReduction() == maManual ? maManual : maAutomatic; }
  void SetAutoLineReduction(TMenuAutoFlag value) { items_->SetAutoLineReduction(value); }

  /// What the items' ImageIndex refers to.
  TCustomImageList* Images() const { return images_; }
  void SetImages(TCustomImageList* value);
  bool OwnerDraw() const { return ownerDraw_; }
  void SetOwnerDraw(bool value);
  /// For those who draw menus themselves. With ParentBiDiMode it is the owner's.
  TBiDiMode BiDiMode() const { return biDiMode_; }
  void SetBiDiMode(TBiDiMode value);
  bool ParentBiDiMode() const { return parentBiDiMode_; }
  void SetParentBiDiMode(bool value);

  /// The first item, depth first; nullptr when there is none.
  TMenuItem* FindItem(std::uint16_t command) const;
  /// The item whose sub-items a native menu shows.
  TMenuItem* FindItemOfMenu(BridgeHandle menu) const;
  /// Clicks the item that has the key as its shortcut, after all that it lies in. False when there is none.
  virtual bool IsShortCut(TWMKey& message);
  /// Clicks the item with the command, unless `item` is given and is another.
  bool DispatchCommand(std::uint16_t command, const TMenuItem* item = nullptr);
  virtual void MenuChanged(TObject* sender, TMenuItem* source, bool rebuild);

 protected:
  virtual TMenuItem* CreateMenuItem();

 private:
  void ImageListChanged(TObject*) { items_->UpdateItems(); }

  TMenuItem* items_ = nullptr;           // owned
  TCustomImageList* images_ = nullptr;   // borrowed
  TChangeLink* imageChanges_ = nullptr;  // owned, with the images
  TBiDiMode biDiMode_ = bdLeftToRight;
  bool parentBiDiMode_ = true;
  bool ownerDraw_ = false;
};

class TMainMenu : public TMenu {
  MESHLO_CLASS(TMainMenu, TMenu)
 public:
  bool AutoMerge = false;  // kept only: MergeWith merges
};

enum TPopupAlignment : std::uint8_t { paLeft, paRight, paCenter };
enum TTrackButton : std::uint8_t { tbRightButton, tbLeftButton };
/// A set.
using TMenuAnimation = std::uint8_t;

/// A menu that opens at a point of the screen.
class TPopupMenu : public TMenu {
  MESHLO_CLASS(TPopupMenu, TMenu)
 public:
  TNotifyEvent OnPopup;
  TPopupAlignment Alignment = paLeft;  // for menus that show themselves, as the next two
  TTrackButton TrackButton = tbRightButton;
  TMenuAnimation MenuAnimation = 0;
  bool AutoPopup = true;  // opens for the context menu of its controls

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Notification(TComponent* component, ComponentOperation operation) override;

  /// Returns when the menu has closed; the chosen item was clicked by then.
  virtual void Popup(int x, int y);
  virtual void DoPopup(TObject*) { OnPopup(this); }
  int HelpContext() const { return Items()->HelpContext; }
  void SetHelpContext(int value) { Items()->HelpContext = value; }
  TPoint PopupPoint() const { return popupPoint_; }
  void SetPopupPoint(TPoint value) { popupPoint_ = value; }
  /// The control that the menu opened for.
  TComponent* PopupComponent() const { return popupComponent_; }
  void SetPopupComponent(TComponent* value);

 private:
  TPoint popupPoint_{-1, -1};
  TComponent* popupComponent_ = nullptr;
};

/// WM_COMMAND with a command and its item, sent or posted here, clicks the item if it still exists.
BridgeHandle GetPopupListWindow();
constexpr std::uint32_t WM_COMMAND = 0x0111;

void EndMenus();

/// The self-drawn menu that is open, nullptr for none. All modules over the same application share it.
TPopupMenu* GetSharedPopupWindow();
void SetSharedPopupWindow(TPopupMenu* value);

}  // namespace meshlo
