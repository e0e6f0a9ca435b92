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

  /// The images that the items' ImageIndex refers to.
  TCustomImageList* Images() const { return images_; }
  void SetImages(TCustomImageList* value);
  bool OwnerDraw() const { return ownerDraw_; }
  void SetOwnerDraw(bool value);
  /// For menus that draw themselves. ParentBiDiMode copies the owner's mode.
  TBiDiMode BiDiMode() const { return biDiMode_; }
  void SetBiDiMode(TBiDiMode value);
  bool ParentBiDiMode() const { return parentBiDiMode_; }
  void SetParentBiDiMode(bool value);

  /// Returns the item with this command, or nullptr.
  TMenuItem* FindItem(std::uint16_t command) const;
  /// Returns the item whose sub-items this native menu shows.
  TMenuItem* FindItemOfMenu(BridgeHandle menu) const;
  /// Clicks the item with this shortcut, after all items that contain it. Returns whether there is such an item.
  virtual bool HandleShortCut(TWMKey& message);
  /// Clicks the item with this command, and returns whether it did. If `item` is given, no other item is clicked.
  bool DispatchCommand(std::uint16_t command, const TMenuItem* item = nullptr);
  virtual void MenuChanged(TObject* sender, TMenuItem* source, bool rebuild);

 protected:
  virtual TMenuItem* CreateMenuItem();

 private:
  void ImageListChanged(TObject*) { items_->UpdateItems(); }

  TMenuItem* items_ = nullptr;           // owned
  TCustomImageList* images_ = nullptr;   // borrowed
  TChangeLink* imageChanges_ = nullptr;  // owned; nullptr without images
  TBiDiMode biDiMode_ = bdLeftToRight;
  bool parentBiDiMode_ = true;
  bool ownerDraw_ = false;
};

class TMainMenu : public TMenu {
  MESHLO_CLASS(TMainMenu, TMenu)
 public:
  bool AutoMerge = false;  // stored, but not used: MergeWith merges menus
};

enum TPopupAlignment : std::uint8_t { paLeft, paRight, paCenter };
enum TTrackButton : std::uint8_t { tbRightButton, tbLeftButton };
/// A set of flags.
using TMenuAnimation = std::uint8_t;

/// A menu that opens at a point of the screen.
class TPopupMenu : public TMenu {
  MESHLO_CLASS(TPopupMenu, TMenu)
 public:
  TNotifyEvent OnPopup;
  // These three fields are for menus that draw themselves.
  TPopupAlignment Alignment = paLeft;
  TTrackButton TrackButton = tbRightButton;
  TMenuAnimation MenuAnimation = 0;
  bool AutoPopup = true;  // opens when the user requests the context menu of a control

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Notification(TComponent* component, ComponentOperation operation) override;

  /// Opens the menu. Returns when it has closed and the chosen item was clicked.
  virtual void Popup(int x, int y);
  virtual void DoPopup(TObject*) { OnPopup(this); }
  int HelpContext() const { return Items()->HelpContext; }
  void SetHelpContext(int value) { Items()->HelpContext = value; }
  TPoint PopupPoint() const { return popupPoint_; }
  void SetPopupPoint(TPoint value) { popupPoint_ = value; }
  /// The control for which the menu was opened.
  TComponent* PopupComponent() const { return popupComponent_; }
  void SetPopupComponent(TComponent* value);

 private:
  TPoint popupPoint_{-1, -1};
  TComponent* popupComponent_ = nullptr;
};

/// Returns a handle to which WM_COMMAND can be posted, with the command in WParam and its item in LParam. The item is
/// clicked if it still exists.
BridgeHandle GetPopupListWindow();
constexpr std::uint32_t WM_COMMAND = 0x0111;

void EndMenus();

/// The self-drawn menu that is open, or nullptr. Shared by all modules that use the same native application.
TPopupMenu* GetSharedPopupWindow();
void SetSharedPopupWindow(TPopupMenu* value);

}  // namespace meshlo
