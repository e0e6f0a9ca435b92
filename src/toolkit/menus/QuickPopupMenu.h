#pragma once

#include <optional>

#include "toolkit/menus/PopupAlign.h"
#include "toolkit/menus/QuickPopupMenuWindow.h"
#include "toolkit/painting/QuickTimers.h"
#include "window/DropFiles.h"

namespace meshlo {

/// A set.
using TQuickPopupOptions = std::uint8_t;
constexpr TQuickPopupOptions poHideGutter = 1;           // no room for checks where there are none
constexpr TQuickPopupOptions poHideSubArrows = 2;        // nor for the arrows of sub-menus
constexpr TQuickPopupOptions poMultiAlphaBlend = 4;      // levels behind the one under the mouse fade
constexpr TQuickPopupOptions poSingleColumn = 8;         // shows one column, which scrolls to the others
constexpr TQuickPopupOptions poScrollOnMouseWheel = 16;  // the wheel scrolls, or walks through the entries
constexpr TQuickPopupOptions poClickAnyOutside = 32;     // gestures outside of the menu close it; else nobody gets them

enum class TMenuClick {
  Normal,
  KeepOpen,  // with the right button: items that can leave the menu open
  Double,    // chooses the default entry of the sub-menu
};

enum TBeforeIsShortcutResult : std::uint8_t { bsrIsNotShortcut, bsrIsShortcut, bsrStopCheckingForShortcut };

using TQuickMenuWindowEvent = Event<void(TObject* sender, TQuickPopupMenuWindow* window)>;
using TQuickMenuItemEvent = Event<void(TObject* sender, TMenuItem* item)>;

/// A popup menu in windows of the toolkit, one for each level that is open. One such menu is open at a time in the
/// whole program. The chosen item is clicked after the menu has closed.
class TQuickPopupMenu : public TPopupMenu {
  MESHLO_CLASS(TQuickPopupMenu, TPopupMenu)
 public:
  int ColumnWidth = 0;  // at least, with poSingleColumn
  TPopupAlign PopupAlign = Popup_Normal;
  TQuickMenuWindowEvent OnOpenWindow;  // its look may be changed
  TQuickMenuWindowEvent OnCloseWindow;
  TNotifyEvent OnCloseMenu;
  TQuickMenuItemEvent OnSelectItem;  // nullptr when the menu closes
  Event<void(TObject* sender, TWMKey& message, TBeforeIsShortcutResult& result)> OnBeforeIsShortCut;
  Event<void(TObject* sender, TWMKey& message, bool& result)> OnIsShortCut;

  void Destroy() override;

  TQuickPopupOptions Options() const { return options_; }
  void SetOptions(TQuickPopupOptions value);

  /// These return when the menu has closed. Nothing happens while this menu is open.
  void Popup(int x, int y) override { PopupEx(x, y, nullptr, nullptr); }
  /// For a control, if given, and with the entries of one item in place of all.
  void PopupEx(int x, int y, TComponent* component, TMenuItem* item);
  void DoPopup(TObject* sender) override;
  bool IsShortCut(TWMKey& message) override;

  // Dragging an item out of the menu clicks it with Dragging set; its handler then starts the drag.
  bool Dragging = false;
  Owned<TDIBmp> DragImage;  // of the item
  TPoint DragHotSpot;       // the pointer in it
  TDragResult DoDragDrop(TDropFileSource& source);

  // The open menu
  /// Whose entries the first window shows; nullptr while the menu is closed.
  TMenuItem* RootItem() const { return rootItem_; }
  const std::vector<TQuickPopupMenuWindow*>& Windows() const { return windows_; }
  /// With all above it; without a window the whole menu.
  void CloseWindow(TQuickPopupMenuWindow* window);
  void CloseWindowsAbove(const TQuickPopupMenuWindow* window);
  void SetHotWindow(TQuickPopupMenuWindow* window);
  /// Chooses an entry or opens its sub-menu.
  void ItemAction(TQuickPopupMenuWindow* window, int index, TMenuClick click = TMenuClick::Normal);

  // Input. Whichever window gets the mouse passes it on; points are those of the screen.
  void MenuMouseMove(TPoint point);
  void MenuMouseDown(TMouseButton button, TPoint point);
  void MenuMouseUp(TMouseButton button, TPoint point);
  void MenuDoubleClick();
  void MenuMouseWheel(int delta);
  /// True when the menu has a use for the key.
  bool HandleKey(TWMKey& message);
  /// A command of the host's navigation controls; false when it means nothing to menus.
  bool HandleNavigation(int code, int amount);

 protected:
  TMenuItem* CreateMenuItem() override { return New<TQuickMenuItem>(nullptr); }

 private:
  // Windows
  bool PrepareRoot(TMenuItem* item);
  bool PrepareItems(TMenuItem* item, int level);
  /// nullptr when there is nothing to show.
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

  std::vector<TQuickPopupMenuWindow*> windows_;  // borrowed; the first one at the bottom
  TQuickPopupMenuWindow* hotWindow_ = nullptr;   // that the mouse or a key was in last
  TWatch<TMenuItem> rootItem_;
  TQuickTimer* subMenuTimer_ = nullptr;             // owned
  TQuickPopupMenuWindow* waitingWindow_ = nullptr;  // what the timer waits for
  int waitingIndex_ = -1;
  std::uint16_t chosenCommand_ = 0;
  const TMenuItem* chosen_ = nullptr;  // only compared
  TQuickPopupOptions options_ = poMultiAlphaBlend | poScrollOnMouseWheel;

  bool ignoreMouseUp_ = false;  // it is the end of the press that opened the menu
  // When the menu opened
  bool hadComponent_ = false;
  bool applicationWasActive_ = false;
  // Of the window with the component, as it was last seen
  bool formWasActive_ = false;
  std::optional<TPoint> windowOrigin_;

  std::optional<TPoint> lastPoint_, dragStart_;

  // A name that is being typed
  String typed_;                // its letters and digits
  double lastTyped_ = 0;        // when, in seconds
  std::size_t typedLevel_ = 0;  // of the window that it was looked for in
};

/// The self-drawn menu of this library that is open; nullptr for none.
extern TQuickPopupMenu* ActiveQuickMenu;
inline bool IsQuickMenuActive() { return ActiveQuickMenu != nullptr; }
/// False when none was open.
bool CloseActiveQuickMenu();
/// Only one with poClickAnyOutside.
bool CloseActiveQuickMenuOnOutsideClick();
/// For the host's navigation controls. False when no menu is open or the code means nothing to it.
bool QuickMenuNavigate(int code, int amount);

/// The menu bar whose menu opens next. It gets the mouse that is over it and the arrow keys that leave the menu.
TControl* GetQuickMenuOwner();
void SetQuickMenuOwner(TControl* control);

}  // namespace meshlo
