/*
 * Connects trees of menu items to their surroundings: changes in a tree go out through OnChange,
 * while commands and shortcuts come in and become clicks on items. Popup menus also enter
 * themselves in a shared list, through which a WM_COMMAND message finds the menu that has the
 * item. Clicks run handlers that may rebuild the items or free the menu, so HandleShortCut and
 * Popup watch their objects and check them again afterwards.
 */
#include "window/Menu.h"

#include <algorithm>

#include "window/Application.h"
#include "window/ImageList.h"
#include "window/KeyCodes.h"
#include "window/MessageWindow.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TMenu)
MESHLO_DEFINE_CLASS(TMainMenu)
MESHLO_DEFINE_CLASS(TPopupMenu)

namespace {

using HiddenItems = std::vector<TWatch<TMenuItem>>;

/// Returns the first matching item below `parent`, depth first.
template <class Matches>
TMenuItem* Find(const TMenuItem* parent, Matches matches) {
  for (TMenuItem* item : parent->MergedItems()) {
    if (matches(item)) return item;
    if (TMenuItem* found = Find(item, matches)) return found;
  }
  return nullptr;
}

// Passes over the items in `hidden`, so that another item with the same shortcut gets its turn.
TMenuItem* FindShortCut(TMenuItem* root, TShortCut shortCut, const HiddenItems& hidden) {
  return Find(root, [&](TMenuItem* item) {
    return item->ShortCut() == shortCut && std::ranges::find(hidden, item, &TWatch<TMenuItem>::Get) == hidden.end();
  });
}

/// Returns the root of the item's own menu, even if the item is merged into another menu.
TMenuItem* RootOf(TMenuItem* item) {
  while (item->Parent()) item = item->Parent();
  return item;
}

/// Returns the child of `ancestor` that is or contains the item, or nullptr if the item is elsewhere.
TMenuItem* StepToward(const TMenuItem* ancestor, TMenuItem* item) {
  while (item && item->Parent() != ancestor) item = item->Parent();
  // This is nullptr if the climb went past the top without meeting `ancestor`.
  return item;
}

/// Returns false if the item is disabled.
bool ClickForShortCut(TMenuItem* item) {
  if (!item->Enabled()) return false;
  // InitiateActions may run code that frees the item, so it is checked again before the click.
  const TWatch watch(item);
  try {
    item->InitiateActions();
    if (watch) item->Click();
  } catch (...) {
    // With an Application, the error is reported and the click counts as done, so HandleShortCut
    // continues. Without one, the caller gets the exception.
    if (!Application) throw;
    Application->HandleException(Application);
  }
  return true;
}

// The existing popup menus and the window that receives their commands. A menu is listed from
// Create to Destroy.
struct PopupList {
  std::vector<TPopupMenu*> Menus;
  BridgeHandle Window = nullptr;

  void HandleMessage(TMessage& message) {
    if (message.Msg != WM_COMMAND) return;
    // This pointer is only compared, never followed, so the item may have been freed since the
    // message was posted.
    const auto* item = reinterpret_cast<const TMenuItem*>(message.LParam);
    for (TPopupMenu* const menu : std::vector(Menus)) {
      if (menu->DispatchCommand(LowWord(message.WParam), item)) return;
    }
  }
};

PopupList& Popups() {
  static PopupList list;
  return list;
}

}  // namespace

void TMenu::Create(TComponent* owner) {
  Super::Create(owner);
  items_ = CreateMenuItem();
  items_->menu_ = this;
  items_->onChange_ = On<&TMenu::MenuChanged>(this);
  items_->SetAutoHotkeys(maAutomatic);
  items_->SetAutoLineReduction(maAutomatic);
  SetParentBiDiMode(true);
}

void TMenu::Destroy() {
  // The link goes first, because ImageListChanged uses items_ without checking it.
  FreeAndNil(imageChanges_);
  FreeAndNil(items_);
  Super::Destroy();
}

void TMenu::Loaded() {
  Super::Loaded();
  // MenuChanged holds back reports during loading, so one report for the whole menu follows here.
  OnChange(this, nullptr, false);
}

void TMenu::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  if (operation == ComponentOperation::Remove && component == images_) SetImages(nullptr);
}

void TMenu::SetImages(TCustomImageList* value) {
  if (images_) RemoveFreeNotification(images_);
  images_ = value;
  FreeNotification(value);
  WatchImages(imageChanges_, value, On<&TMenu::ImageListChanged>(this));
  // Destroy clears items_ before Super::Destroy, so a call from there has no items to update.
  if (items_) items_->UpdateItems();
}

void TMenu::SetOwnerDraw(bool value) {
  if (ownerDraw_ == value) return;
  ownerDraw_ = value;
  items_->UpdateItems();
}

void TMenu::SetBiDiMode(TBiDiMode value) {
  biDiMode_ = value;
  parentBiDiMode_ = false;
}

void TMenu::SetParentBiDiMode(bool value) {
  // The flag is stored even if the owner is no TWinControl; biDiMode_ then keeps its value.
  parentBiDiMode_ = value;
  if (const auto* control = dynamic_cast<TWinControl*>(Owner()); value && control) biDiMode_ = control->BiDiMode();
}

TMenuItem* TMenu::CreateMenuItem() { return New<TMenuItem>(nullptr); }

void TMenu::MenuChanged(TObject*, TMenuItem* source, bool rebuild) {
  if (!IsLoading() && !IsDestroying()) OnChange(this, source, rebuild);
}

TMenuItem* TMenu::FindItem(std::uint16_t command) const {
  return Find(items_, [command](const TMenuItem* item) { return item->Command() == command; });
}

TMenuItem* TMenu::FindItemOfMenu(BridgeHandle menu) const {
  // A null handle would match the first item whose handle_ is null, so it is refused.
  return menu ? Find(items_, [menu](const TMenuItem* item) { return item->handle_ == menu; }) : nullptr;
}

bool TMenu::DispatchCommand(std::uint16_t command, const TMenuItem* item) {
  TMenuItem* found = FindItem(command);
  if (!found || (item && item != found)) return false;
  found->Click();
  return true;
}

bool TMenu::HandleShortCut(TWMKey& message) {
  const TShortCut wanted = meshlo::ShortCut(message.WParam & 0xFF, KeyDataToShiftState(message.LParam));
  // The low byte is the key. Modifiers alone match nothing.
  if ((wanted & 0xFF) == 0) return false;
  // Click all items from the root down to the found one, as if the menus were opened. Each click may recreate the items
  // below, so search for the item again after it.
  constexpr int MaxAttempts = 16;
  const TWatch root(items_);
  HiddenItems hidden;
  bool found = false;
  for (int attempt = 0; attempt < MaxAttempts && root; ++attempt) {
    TWatch<TMenuItem> target(FindShortCut(root, wanted, hidden));
    if (!target) break;
    found = true;
    // For Open in a File menu, the root, File and Open are clicked in this order.
    TWatch<TMenuItem> clicked(RootOf(target));
    for (;;) {
      if (!clicked->IsEffectivelyVisible()) {
        // Something on the way to the target is not visible, so the next attempt looks for another
        // item with this shortcut.
        hidden.emplace_back(target);
        break;
      }
      const bool last = clicked == target;
      // A disabled item ends the search, but the shortcut still counts as handled.
      if (!ClickForShortCut(clicked) || last || !root) return true;
      // The click may have freed the target or changed its shortcut.
      if (!target || target->ShortCut() != wanted) target = FindShortCut(root, wanted, hidden);
      if (!target) return true;
      TMenuItem* next = clicked ? StepToward(clicked, target) : nullptr;
      // The target no longer lies below the clicked item, so a new attempt starts from the
      // target's root. MaxAttempts ends this if handlers keep moving items.
      if (!next) break;
      clicked = next;
    }
  }
  return found;
}

TPopupMenu* GetSharedPopupWindow() { return GlobalState().PopupMenu; }
void SetSharedPopupWindow(TPopupMenu* value) { GlobalState().PopupMenu = value; }

void TPopupMenu::Create(TComponent* owner) {
  Super::Create(owner);
  // HandleShortCut clicks the root first, so OnPopup also runs before a shortcut is carried out
  // and can update the items.
  Items()->OnClick = On<&TPopupMenu::DoPopup>(this);
  Popups().Menus.push_back(this);
}

void TPopupMenu::Destroy() {
  std::erase(Popups().Menus, this);
  if (GetSharedPopupWindow() == this) SetSharedPopupWindow(nullptr);
  Super::Destroy();
}

void TPopupMenu::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  if (operation == ComponentOperation::Remove && component == popupComponent_) popupComponent_ = nullptr;
}

void TPopupMenu::SetPopupComponent(TComponent* value) {
  if (popupComponent_ == value) return;
  if (popupComponent_) RemoveFreeNotification(popupComponent_);
  popupComponent_ = value;
  FreeNotification(value);
}

void TPopupMenu::Popup(int x, int y) {
  SetCaptureControl(nullptr);
  popupPoint_ = {x, y};
  const TWatch alive(this);
  // OnPopup may change the items, so hotkeys, lines and the native menu are prepared after it. It
  // may also free the menu, and then nothing is opened.
  DoPopup(this);
  if (!alive) return;
  Items()->InternalRethinkHotkeys(false);
  Items()->InternalRethinkLines(false);
  Items()->RebuildHandle();
  // The chosen item may free the menu, so nothing can follow this call.
  Cocoa.QNMenuPopup(Items()->GetHandle(), x, y);
}

BridgeHandle GetPopupListWindow() {
  PopupList& list = Popups();
  if (!list.Window) list.Window = AllocateHWnd(On<&PopupList::HandleMessage>(&list));
  return list.Window;
}

// Window becomes nullptr, so a later GetPopupListWindow would create a new one.
void EndMenus() { DeallocateHWnd(std::exchange(Popups().Window, nullptr)); }

}  // namespace meshlo
