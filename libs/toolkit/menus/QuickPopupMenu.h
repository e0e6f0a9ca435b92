#pragma once

#include <optional>

#include "toolkit/menus/PopupAlign.h"
#include "toolkit/menus/QuickPopupMenuWindow.h"
#include "toolkit/painting/QuickTimers.h"
#include "window/DropFiles.h"

namespace meshlo {

/// A set of the flags below.
using TQuickPopupOptions = std::uint8_t;
constexpr TQuickPopupOptions poHideGutter = 1;           // no space for check marks if the menu has none
constexpr TQuickPopupOptions poHideSubArrows = 2;        // no space for sub-menu arrows if the menu has none
constexpr TQuickPopupOptions poMultiAlphaBlend = 4;      // levels behind the one in use are more translucent
constexpr TQuickPopupOptions poSingleColumn = 8;         // shows one column at a time and scrolls to the others
constexpr TQuickPopupOptions poScrollOnMouseWheel = 16;  // the wheel scrolls the menu or moves the selection
constexpr TQuickPopupOptions poClickAnyOutside = 32;     // gestures outside close the menu instead of being ignored

enum class TMenuClick {
  Normal,
  KeepOpen,  // right button: the menu stays open if the item allows it
  Double,    // chooses the default item of the sub-menu
};

enum TBeforeShortcutResult : std::uint8_t { bsrIsNotShortcut, bsrIsShortcut, bsrStopCheckingForShortcut };

using TQuickMenuWindowEvent = Event<void(TObject* sender, TQuickPopupMenuWindow* window)>;
using TQuickMenuItemEvent = Event<void(TObject* sender, TMenuItem* item)>;

/// A self-drawn popup menu with one window for each open level. Only one such menu can be open: opening another closes
/// it. The chosen item is clicked after the menu has closed.
class TQuickPopupMenu : public TPopupMenu {
  MESHLO_CLASS(TQuickPopupMenu, TPopupMenu)
 public:
  int ColumnWidth = 0;  // minimum for the first level with poSingleColumn
  TPopupAlign PopupAlign = Popup_Normal;
  TQuickMenuWindowEvent OnOpenWindow;  // may change the look, `window->Prop`
  TQuickMenuWindowEvent OnCloseWindow;
  TNotifyEvent OnCloseMenu;
  TQuickMenuItemEvent OnSelectItem;  // `item` is nullptr if none is selected, and when the menu closes
  Event<void(TObject* sender, TWMKey& message, TBeforeShortcutResult& result)> OnBeforeShortCut;
  Event<void(TObject* sender, TWMKey& message, bool& result)> OnOtherShortCut;

  void Destroy() override;

  TQuickPopupOptions Options() const { return options_; }
  void SetOptions(TQuickPopupOptions value);

  /// Opens the menu and returns when it has closed. Does nothing if this menu is already open.
  void Popup(int x, int y) override { PopupEx(x, y, nullptr, nullptr); }
  /// Like Popup. `component` is the control that the menu belongs to, or nullptr. If `item` is given, the menu shows
  /// only its sub-items.
  void PopupEx(int x, int y, TComponent* component, TMenuItem* item);
  void DoPopup(TObject* sender) override;
  bool HandleShortCut(TWMKey& message) override;

  // An item that is dragged out of the menu is clicked with Dragging set. Its OnClick handler then starts the drag.
  bool Dragging = false;
  Owned<TDIBmp> DragImage;  // the item as shown in the menu
  TPoint DragHotSpot;       // position of the pointer in DragImage
  TDragResult DoDragDrop(TDropFileSource& source);

  /// Returns the chosen item while OnCloseMenu is called, or nullptr if the menu was closed without a choice.
  const TMenuItem* ChosenItem() const { return chosen_; }

  // The open menu
  /// Returns the item whose sub-items the first window shows, or nullptr while the menu is closed.
  TMenuItem* RootItem() const { return rootItem_; }
  const std::vector<TQuickPopupMenuWindow*>& Windows() const { return windows_; }
  /// Closes the window and all deeper levels. nullptr closes the whole menu.
  void CloseWindow(TQuickPopupMenuWindow* window);
  void CloseWindowsAbove(const TQuickPopupMenuWindow* window);
  void SetHotWindow(TQuickPopupMenuWindow* window);
  /// Chooses an item or opens its sub-menu.
  void ItemAction(TQuickPopupMenuWindow* window, int index, TMenuClick click = TMenuClick::Normal);

  // Input. Menu windows pass all their mouse events on to these functions. Points are in screen coordinates.
  void MenuMouseMove(TPoint point);
  void MenuMouseDown(TMouseButton button, TPoint point);
  void MenuMouseUp(TMouseButton button, TPoint point);
  void MenuDoubleClick();
  void MenuMouseWheel(TShiftState shift, int delta);
  /// Returns whether the menu has used the key.
  bool HandleKey(TWMKey& message);
  /// Handles a command of the host's navigation controls. Returns false for commands that have no meaning in menus.
  bool HandleNavigation(int code, int amount);

 protected:
  TMenuItem* CreateMenuItem() override { return New<TQuickMenuItem>(nullptr); }

 private:
  // Windows
  bool PrepareRoot(TMenuItem* item);
  bool PrepareItems(TMenuItem* item, int level);
  /// Returns nullptr if there is nothing to show, or if a handler has closed the menu.
  TQuickPopupMenuWindow* OpenWindow(TMenuItem* item, const TQuickPopupMenuWindow* parent);
  void ShowWindow(TQuickPopupMenuWindow* window);
  void OpenSubMenu(TQuickPopupMenuWindow* window, int index);
  void PlaceSubMenu(TQuickPopupMenuWindow* window, TQuickPopupMenuWindow* parent, int index);
  void SelectInitially(TQuickPopupMenuWindow* window);
  void UpdateWindowAlphas();
  void UpdateWindows();
  TQuickPopupMenuWindow* WindowAt(TPoint point) const;
  void Run(TPoint point);
  void RunUntilClosed();
  bool MustClose();

  // Choosing
  void Choose(TMenuItem* item);
  void PostChosen();
  void ClickAndStay(TQuickPopupMenuWindow* window, int index);
  bool DragOut(TPoint point);
  void StartSubMenuTimer(TQuickPopupMenuWindow* window, int index);
  void StopSubMenuTimer();
  void SubMenuTimerTick(TObject*);

  // Keys
  void StepSelection(TQuickPopupMenuWindow* window, int from, int direction, int count = 1);
  void OpenByKey(TQuickPopupMenuWindow* window, int index);
  void MoveLeft(TQuickPopupMenuWindow* window, const TWMKey& message);
  void MoveRight(TQuickPopupMenuWindow* window, const TWMKey& message);
  void MoveToColumn(TQuickPopupMenuWindow* window, int direction, bool atEdge, const TWMKey& message);
  int NextColumnIndex(const TQuickPopupMenuWindow* window, int direction) const;
  bool TypeAhead(const String& name, int key);
  static void CountTypingPause(void* self);

  std::vector<TQuickPopupMenuWindow*> windows_;  // borrowed; the first level comes first
  TQuickPopupMenuWindow* hotWindow_ = nullptr;   // last used with the mouse or a key
  TWatch<TMenuItem> rootItem_;
  TQuickTimer* subMenuTimer_ = nullptr;           // owned
  TQuickPopupMenuWindow* timerWindow_ = nullptr;  // the item that the timer was started for
  int timerIndex_ = -1;
  std::uint16_t chosenCommand_ = 0;
  const TMenuItem* chosen_ = nullptr;  // only compared, because the item may have been freed
  TQuickPopupOptions options_ = poMultiAlphaBlend | poScrollOnMouseWheel;

  bool ignoreMouseUp_ = false;  // the next release belongs to the click or double-click that opened the menu
  // State when the menu opened
  bool hadComponent_ = false;
  bool applicationWasActive_ = false;
  // Last known state of the form with the popup component
  bool formWasActive_ = false;
  std::optional<TPoint> windowOrigin_;

  std::optional<TPoint> lastPoint_, dragStart_;
  TWatch<TQuickPopupMenuWindow> dragWindow_;  // the window out of which an item is dragged

  // Search for an item by typing its name
  String typed_;                // letters and digits so far
  double typingPause_ = 0;      // since the last character, in milliseconds
  std::size_t typedLevel_ = 0;  // level of the window with the last match
};

/// The open self-drawn menu of this library, or nullptr.
extern TQuickPopupMenu* ActiveQuickMenu;
inline bool IsQuickMenuActive() { return ActiveQuickMenu != nullptr; }
/// Returns whether a menu was open.
bool CloseActiveQuickMenu();
/// Closes the open menu only if it has poClickAnyOutside. Returns whether it was closed.
bool CloseActiveQuickMenuOnOutsideClick();
/// Passes a command of the host's navigation controls to the open menu. Returns false if no menu is open or the command
/// has no meaning in menus.
bool QuickMenuNavigate(int code, int amount);

/// The menu bar whose menus are open, or nullptr. The open menu passes on mouse moves over the bar, and the left and
/// right arrow keys at its edges.
TControl* GetQuickMenuOwner();
void SetQuickMenuOwner(TControl* control);

}  // namespace meshlo
