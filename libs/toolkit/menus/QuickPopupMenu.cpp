/*
 * Runs a self-drawn popup menu as a modal loop over a stack of windows, one for each open level,
 * the deepest last. PopupEx lets the application fill the items, opens the first window and pumps
 * messages until the stack is empty. Input arrives during that loop and reaches ItemAction, which
 * opens a further level or records the chosen item and closes the windows. PostChosen then posts
 * the choice as a command, so that its click comes after the windows have gone. Handlers called on
 * the way can close or free the menu, which is why watches are checked after such calls.
 */
#include "toolkit/menus/QuickPopupMenu.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "runtime/Scope.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/menus/FadingMenuItem.h"
#include "window/Application.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickPopupMenu)

TQuickPopupMenu* ActiveQuickMenu = nullptr;

namespace {

TControl* menuOwner = nullptr;

/// Copies captions to empty hints. With high visibility, the status display thus shows the item under the mouse.
void CaptionsToHints(TMenuItem* parent) {
  for (int i = 0; i < parent->Count(); ++i) {
    TMenuItem* item = parent->Items(i);
    // This also leaves out the sub-items of a hidden or disabled item.
    if (!item->Visible() || !item->Enabled()) continue;
    const String& caption = item->Caption();
    if (item->Hint.empty() && caption.size() > 1 && !caption.starts_with(u'-')) item->Hint = StripHotkeys(caption);
    CaptionsToHints(item);
  }
}

bool IsApplicationActive() { return ObjectGetPropBool(Application->Handle(), ApplicationProp::Active); }

bool Overlap(const TRect& a, const TRect& b) { return !Intersection(a, b).Empty(); }

}  // namespace

bool CloseActiveQuickMenu() {
  if (!ActiveQuickMenu) return false;
  ActiveQuickMenu->CloseWindow(nullptr);
  return true;
}

bool CloseActiveQuickMenuOnOutsideClick() {
  return ActiveQuickMenu && (ActiveQuickMenu->Options() & poClickAnyOutside) && CloseActiveQuickMenu();
}

bool QuickMenuNavigate(int code, int amount) {
  return ActiveQuickMenu && ActiveQuickMenu->HandleNavigation(code, amount);
}

TControl* GetQuickMenuOwner() { return menuOwner; }
void SetQuickMenuOwner(TControl* control) { menuOwner = control; }

void TQuickPopupMenu::Destroy() {
  // The close handlers run here, while the members still exist. PopupEx skips its own cleanup once
  // the menu is freed, so the global pointer is cleared below.
  CloseWindow(nullptr);
  if (dragWindow_) dragWindow_->Release();
  if (ActiveQuickMenu == this) ActiveQuickMenu = nullptr;
  // CountTypingPause is registered with a raw pointer to this menu and must not be called after
  // this point.
  RemoveAnimationsOf(this);
  Super::Destroy();
}

void TQuickPopupMenu::SetOptions(TQuickPopupOptions value) {
  options_ = value;
  // A change of poMultiAlphaBlend thus shows in windows that are already open.
  UpdateWindowAlphas();
}

void TQuickPopupMenu::DoPopup(TObject* sender) {
  Dragging = false;
  Super::DoPopup(sender);
}

bool TQuickPopupMenu::HandleShortCut(TWMKey& message) {
  TBeforeShortcutResult before = bsrIsNotShortcut;
  OnBeforeShortCut(this, message, before);
  // bsrStopCheckingForShortcut ends up here as false: the key is not used, and neither the items
  // nor OnOtherShortCut are asked.
  if (before != bsrIsNotShortcut) return before == bsrIsShortcut;
  if (Super::HandleShortCut(message)) return true;
  bool result = false;
  OnOtherShortCut(this, message, result);
  return result;
}

// --- While the menu is open. Any handler may free the menu. This detaches the windows, whose Menu() is then nullptr. A
// TControlWatch delays the deletion of a window until the function no longer needs it.

void TQuickPopupMenu::PopupEx(int x, int y, TComponent* component, TMenuItem* item) {
  if (!windows_.empty()) return;
  const TWatch alive(this);
  // The loop of the other menu may still be on the call stack. It ends after this one returns, and
  // its cleanup then leaves ActiveQuickMenu alone unless it still points to that menu.
  CloseActiveQuickMenu();
  if (!alive) return;
  if (component) SetPopupComponent(component);
  SetPopupPoint({x, y});
  if (!PrepareRoot(item ? item : Items()) || !alive) return;

  ActiveQuickMenu = this;
  SetSharedPopupWindow(this);
  const AtExit closed([&] {
    if (!alive) return;
    rootItem_ = nullptr;
    if (ActiveQuickMenu != this) return;
    ActiveQuickMenu = nullptr;
    SetSharedPopupWindow(nullptr);
  });
  // The capture reads the old cursor at this point, so this line has to stay before the call that
  // sets the arrow.
  const AtExit pointer([cursor = Screen->Cursor()] { Screen->SetCursor(cursor); });
  Screen->SetCursor(crArrow);
  try {
    Run({x, y});
  } catch (...) {
    Application->HandleException(Application);
  }
  if (alive) CloseWindow(nullptr);  // after an exception
}

void TQuickPopupMenu::Run(TPoint point) {
  hadComponent_ = PopupComponent() != nullptr;
  applicationWasActive_ = IsApplicationActive();
  formWasActive_ = false;
  windowOrigin_.reset();
  lastPoint_.reset();
  dragStart_.reset();
  typed_.clear();
  PostChosen();  // if the menu opens again before its previous loop has ended
  TQuickPopupMenuWindow* window = OpenWindow(rootItem_, nullptr);
  if (!window) return;
  // The menu's own alignment applies to the full menu. If just the sub-items of one item are
  // shown, the window opens like a sub-menu to the right.
  window->PlaceAt(point, rootItem_ == Items() ? Alignment : paLeft);
  ShowWindow(window);
  // Releasing the button that opened the menu must not choose an item. If the menu opens beside the pointer, however,
  // the user can move to an item and release the left button there.
  ignoreMouseUp_ = IsKeyDown(VK_RBUTTON) || (IsKeyDown(VK_LBUTTON) && WindowAt(GetCursorPos()));
  SelectInitially(window);
  RunUntilClosed();
}

/// Lets the application fill the menu. Returns false if the menu must not open.
bool TQuickPopupMenu::PrepareRoot(TMenuItem* item) {
  const TWatch alive(this);
  const TWatch root(item);
  if (item == Items()) {
    DoPopup(this);
  } else {
    // The item may belong to another menu, whose handlers fill it and expect the popup component
    // there. They may also replace the items, hence the watch on the item and the check of Enabled
    // afterwards.
    if (auto* owner = dynamic_cast<TQuickPopupMenu*>(item->GetParentMenu())) {
      owner->SetPopupComponent(PopupComponent());
      owner->DoPopup(owner);
    }
    if (!alive || !root || !item->Enabled()) return false;
    OnSelectItem(this, item);
  }
  if (!alive || !root) return false;
  // This follows the handlers above, so that captions they have just set are copied too.
  if (HighVisibilityEnabled) CaptionsToHints(item);
  rootItem_ = item;
  return true;
}

void TQuickPopupMenu::RunUntilClosed() {
  constexpr int roundsUntilRaised = 500;
  const TWatch alive(this);
  // The menu receives the keys, even if it was opened by a key that another menu or a dragged control has received.
  const During keys(GlobalState().KeyDispatchDepth, 0);
  for (int round = 0; alive && !windows_.empty(); ++round) {
    if (MustClose()) {
      CloseWindow(nullptr);
      break;
    }
    // The first raise comes in round 499, then in 999 and so on. With at least 1 ms of sleep per
    // round, raises are half a second or more apart.
    if (round % roundsUntilRaised == roundsUntilRaised - 1) windows_.back()->BringToFront();
    if (!GetCaptureControl()) SetCaptureControl(windows_.back());
    // Windows rebuild their entries before messages are processed, because painting or input would
    // otherwise meet entries whose items are gone.
    if (std::ranges::any_of(windows_, &TQuickPopupMenuWindow::HasFreedItems)) UpdateWindows();
    Application->ProcessMessages();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  if (alive) PostChosen();
}

void TQuickPopupMenu::PostChosen() {
  if (dragWindow_) dragWindow_->Release();  // frees it after the click, and after the drag that it starts
  if (!chosen_) return;
  // Posting instead of calling lets PopupEx return before the click is handled. The exchange
  // clears the choice, so a second call posts nothing.
  PostMessage(GetPopupListWindow(), WM_COMMAND, chosenCommand_,
              reinterpret_cast<std::int64_t>(std::exchange(chosen_, nullptr)));
}

/// Returns whether the menu must close: the application or the component's form became inactive, the form moved, or the
/// component, a menu window or the shown item was hidden or freed.
bool TQuickPopupMenu::MustClose() {
  if (applicationWasActive_ && !IsApplicationActive()) return true;
  if (!windows_.front()->ParentItem() || !windows_.back()->Visible()) return true;
  auto* control = dynamic_cast<TControl*>(PopupComponent());
  // A component that is not a control cannot be hidden or moved, so the menu closes just when it
  // had one that has since been freed.
  if (!control) return hadComponent_ && !PopupComponent();
  const TCustomForm* form = GetParentForm(control);
  const bool active = form && form->Active();
  // This reacts to the change from active to inactive. A form that was inactive from the start
  // does not close the menu.
  if (std::exchange(formWasActive_, active) && !active) return true;
  // The loop leaves `control` at the outermost parent, whose position stands for that of the whole
  // form.
  for (; control->Parent(); control = control->Parent()) {
    if (!control->Visible()) return true;
  }
  const TPoint origin = control->ClientToScreen({0, 0});
  // In the first round there is no stored origin, so value_or compares the origin with itself and
  // nothing closes. If it is (100, 100) then and (100, 120) in the next round, the menu closes.
  return !control->Visible() || std::exchange(windowOrigin_, origin).value_or(origin) != origin;
}

// --- Windows

/// Updates which sub-items are visible, and returns whether any are.
bool TQuickPopupMenu::PrepareItems(TMenuItem* item, int level) {
  for (int i = 0; i < item->Count(); ++i) {
    TMenuItem* entry = item->Items(i);
    // Visibility is set both ways, because the same item can appear on the first level in one
    // popup and deeper in another.
    if (GetQuickMenuItemFlags(entry) & qmfHideIfChild) entry->SetVisible(level == 0);
  }
  item->InternalRethinkLines(false);
  for (int i = 0; i < item->Count(); ++i) {
    if (item->Items(i)->Visible()) return true;
  }
  return false;
}

TQuickPopupMenuWindow* TQuickPopupMenu::OpenWindow(TMenuItem* item, const TQuickPopupMenuWindow* parent) {
  const TWatch alive(this);
  const TWatch opened(item);
  // The root of the full menu is not clicked, since PrepareRoot has already called DoPopup for it.
  if (item != Items()) item->Click();  // the application may fill the sub-menu now
  if (!alive || !opened || (parent && !parent->Menu())) return nullptr;
  const int level = parent ? parent->Level() + 1 : 0;
  if (!PrepareItems(item, level)) return nullptr;

  auto* window = New<TQuickPopupMenuWindow>(Application);
  window->Attach(this, item, level);
  // A sub-menu inherits the look of its parent as changed by OnOpenWindow, including the side to
  // which it opens.
  window->Prop.Assign(parent ? parent->Prop : *DefaultMenuProp);
  // The window joins the stack before the event, so that a handler which closes the menu also
  // dismisses this window. Color and layout come after the event because the handler may change
  // Prop.
  windows_.push_back(window);
  const TControlWatch kept(window);
  OnOpenWindow(this, window);
  if (!window->Menu()) return nullptr;
  window->SetColor(static_cast<TColor>(window->Prop.BackgroundColor));
  window->ArrangeItems();
  return window;
}

void TQuickPopupMenu::ShowWindow(TQuickPopupMenuWindow* window) {
  UpdateWindowAlphas();
  window->ShowNoActivate();
  SetCaptureControl(window);
}

void TQuickPopupMenu::SelectInitially(TQuickPopupMenuWindow* window) {
  const int index = window->FindInitialSelection();
  if (index < 0) return;
  const TControlWatch kept(window);
  window->SelectIndex(index);
  const TMenuItem* item = window->Menu() ? window->SelectedItem() : nullptr;
  // OpenSubMenu calls this method again for the new window, so a chain of initial selections opens
  // several levels at once.
  if (item && item->Count() > 0) OpenSubMenu(window, index);
}

void TQuickPopupMenu::OpenSubMenu(TQuickPopupMenuWindow* parent, int index) {
  // The sub-menu of this item is already open. CloseWindow resets OpenIndex to -1 when the level
  // above goes away, so the index is not left over from a closed one.
  if (parent->OpenIndex == index && parent != windows_.back()) return;
  const TControlWatch kept(parent);
  CloseWindowsAbove(parent);
  TMenuItem* item = parent->Entry(index).Item();
  TQuickPopupMenuWindow* window = item && parent->Menu() ? OpenWindow(item, parent) : nullptr;
  if (!window) return;
  parent->OpenIndex = index;
  PlaceSubMenu(window, parent, index);
  ShowWindow(window);
  parent->PulseArrow(index);
  SelectInitially(window);
}

void TQuickPopupMenu::PlaceSubMenu(TQuickPopupMenuWindow* window, TQuickPopupMenuWindow* parent, int index) {
  const TRect item = parent->ItemRectOnScreen(index);
  TQuickMenuProp& prop = window->Prop;
  // Moves the window beside the item and returns whether the item stays uncovered. With the item's
  // top at 200, a border of 1 and a top padding of 3, the window starts at 196 and its content at
  // 200. The borders may overlap the item, so they are left out of the test.
  const auto place = [&] {
    const int x = prop.OpenLeft ? item.Left - prop.Padding.Left : item.Right + prop.Padding.Right;
    window->PlaceAt({x, item.Top - prop.BorderWidth - prop.Padding.Top}, prop.OpenLeft ? paRight : paLeft);
    return !Overlap(item, Grown(window->BoundsRect(), -prop.BorderWidth));
  };
  if (place()) return;
  // There is no room on this side. Use the other side, also for deeper levels.
  prop.OpenLeft = !prop.OpenLeft;
  if (place()) return;
  window->FitBeside(item);
  place();
}

void TQuickPopupMenu::CloseWindow(TQuickPopupMenuWindow* window) {
  if (windows_.empty()) return;
  const TWatch alive(this);
  const auto from = window ? std::ranges::find(windows_, window) : windows_.begin();
  // The number of windows that stay open. With three levels, closing the second gives 1, and the
  // third is closed before the second.
  const auto left = static_cast<std::size_t>(from - windows_.begin());
  while (windows_.size() > left) {
    TQuickPopupMenuWindow* top = windows_.back();
    const TControlWatch kept(top);
    bool closed = false;
    {
      // The window leaves the stack even if the handler throws. Menu() is nullptr if the handler
      // has closed the window or freed the menu. Then `closed` stays false and no member is
      // touched.
      const AtExit dismiss([&] {
        if (!top->Menu()) return;
        windows_.pop_back();
        top->Dismiss(top == dragWindow_);
        closed = true;
      });
      OnCloseWindow(this, top);
    }
    if (!closed) return;  // the handler has closed the windows itself
  }
  // The timer keeps a plain pointer to its window, which must not outlive the window's place in
  // the stack.
  if (timerWindow_ && std::ranges::find(windows_, timerWindow_) == windows_.end()) StopSubMenuTimer();
  if (!windows_.empty()) {
    windows_.back()->OpenIndex = -1;
    SetCaptureControl(windows_.back());
    return SetHotWindow(windows_.back());
  }
  hotWindow_ = nullptr;
  // The choice is still stored here, so handlers of both events can read ChosenItem. PostChosen
  // clears it later.
  OnSelectItem(this, nullptr);
  if (alive) OnCloseMenu(this);
}

void TQuickPopupMenu::CloseWindowsAbove(const TQuickPopupMenuWindow* window) {
  const auto at = std::ranges::find(windows_, window);
  if (at != windows_.end() && at + 1 != windows_.end()) CloseWindow(*(at + 1));
}

void TQuickPopupMenu::SetHotWindow(TQuickPopupMenuWindow* window) {
  if (hotWindow_ == window) return;
  hotWindow_ = window;
  if (timerWindow_ != window) StopSubMenuTimer();
  // On its way to this window, the mouse may have selected other items of the parent menus. Select those with open
  // sub-menus again.
  const TControlWatch kept(window);
  // The loop has no other bound, so an open window passed here must be in the stack. Menu() is
  // checked before each access because selecting an item can run handlers that close windows.
  for (std::size_t i = 0; window->Menu() && windows_[i] != window; ++i) {
    if (windows_[i]->OpenIndex >= 0) windows_[i]->SelectIndex(windows_[i]->OpenIndex, false);
  }
  if (window->Menu()) UpdateWindowAlphas();
}

void TQuickPopupMenu::UpdateWindowAlphas() {
  int alpha = 255;
  bool dimming = false;
  // Goes from the deepest level to the first. With Alpha 230, AlphaStep 30 and the deepest of
  // three levels hot, the windows get 230, 200 and 170. Levels deeper than the hot one keep their
  // own Alpha, and the dimmed value does not fall below AlphaStep.
  for (std::size_t i = windows_.size(); i-- > 0;) {
    TQuickPopupMenuWindow* window = windows_[i];
    if (MenuAnimationMode && !dimming) alpha = window->Prop.Alpha;
    window->SetTargetAlpha(alpha);
    dimming |= MenuAnimationMode && window == hotWindow_ && (options_ & poMultiAlphaBlend);
    if (dimming) alpha = std::max(alpha - window->Prop.AlphaStep, window->Prop.AlphaStep);
  }
}

TQuickPopupMenuWindow* TQuickPopupMenu::WindowAt(TPoint point) const {
  // The search starts at the deepest level, because a sub-menu can cover part of its parents.
  const auto found = std::find_if(windows_.rbegin(), windows_.rend(),
                                  [point](TQuickPopupMenuWindow* w) { return w->BoundsRect().Contains(point); });
  return found == windows_.rend() ? nullptr : *found;
}

// --- Choosing

void TQuickPopupMenu::ItemAction(TQuickPopupMenuWindow* window, int index, TMenuClick click) {
  const TMenuInfo& info = window->Entry(index);
  TMenuItem* item = info.Item();
  if (!item || !IsSelectableItem(item)) return;
  if (item->Count() > 0) {
    if (click != TMenuClick::Double) return OpenSubMenu(window, index);
    // A double-click on an item with a sub-menu chooses the first selectable default entry that
    // has no sub-menu itself. Without one, nothing happens.
    for (int i = 0; i < item->Count(); ++i) {
      TMenuItem* entry = item->Items(i);
      if (entry->Default() && IsSelectableItem(entry) && entry->Count() == 0) return Choose(entry);
    }
    return;
  }
  if (click == TMenuClick::Double) return;  // the first click has already chosen the item
  // qmfNoClose wins over everything else. An AutoCheck item stays open too, unless
  // qmfCloseOnAutoCheck is set. Both matter just for KeepOpen: a normal click closes the menu.
  const bool stays = (info.Flags & qmfNoClose) || (item->AutoCheck && !(info.Flags & qmfCloseOnAutoCheck));
  if (click == TMenuClick::KeepOpen && stays) return ClickAndStay(window, index);
  // The fade needs the window, so it has to run before Choose closes it.
  if (!(info.Flags & qmfNoAnim) && !Dragging) FadeMenuItem(*window, index);
  Choose(item);
}

void TQuickPopupMenu::Choose(TMenuItem* item) {
  // Both values are stored before closing, because OnCloseMenu handlers read the choice and may
  // free the item.
  chosen_ = item;
  chosenCommand_ = item->Command();
  CloseWindow(nullptr);
}

void TQuickPopupMenu::ClickAndStay(TQuickPopupMenuWindow* window, int index) {
  const TWatch alive(this);
  const TControlWatch kept(window);
  window->Entry(index).Item()->Click();
  if (window->Menu()) window->RestartHighlight(index);
  // The click may have changed check marks, captions or visibility on any level, so all windows
  // are refreshed.
  if (alive) UpdateWindows();
}

void TQuickPopupMenu::UpdateWindows() {
  const TWatch alive(this);
  // An index is used because an update may shorten the stack, which would invalidate iterators.
  for (std::size_t i = 0; alive && i < windows_.size(); ++i) windows_[i]->UpdateItems();
}

bool TQuickPopupMenu::DragOut(TPoint point) {
  constexpr int threshold = 8;
  if (!dragStart_) return false;
  const TPoint start = *dragStart_;
  TQuickPopupMenuWindow* window = WindowAt(start);
  const int index = window ? window->IndexAt(start) : -1;
  const TRect rect = index < 0 ? TRect() : window->ItemRectOnScreen(index);
  // A slip on the item must not drop it on what is behind the menu.
  if (Grown(rect, threshold).Contains(point)) return false;
  // Each press gets one attempt, whether or not the item can be dragged.
  dragStart_.reset();
  if (index < 0 || !window->Entry(index).Selectable()) return false;
  DragImage = window->RenderItemImage(index);
  // For an item from (100, 40) to (300, 60), the drag starts outside (92, 32) to (308, 68). At
  // (310, 50) the hot spot is (210, 10), which lies outside the image.
  DragHotSpot = {point.X - rect.Left, point.Y - rect.Top};
  // Image, Dragging and dragWindow_ must be set before ItemAction, which closes the menu: the fade
  // is then skipped, and Dismiss learns that this window is the source of the drag.
  Dragging = true;
  dragWindow_ = window;
  ItemAction(window, index);
  return true;
}

TDragResult TQuickPopupMenu::DoDragDrop(TDropFileSource& source) {
  const TWatch alive(this);
  const TControlWatch kept(dragWindow_);
  // The image is dropped after success, cancellation or an exception, provided that the drag has
  // not freed the menu.
  const AtExit done([&] {
    if (alive) DragImage.reset();
  });
  try {
    return source.Execute();
  } catch (...) {
    Application->HandleException(Application);
    return drCancel;
  }
}

// --- Opening sub-menus when the mouse rests on an item

void TQuickPopupMenu::StartSubMenuTimer(TQuickPopupMenuWindow* window, int index) {
  constexpr int openDelay = 300, closeDelay = 450;
  const TMenuInfo& info = window->Entry(index);
  if (!subMenuTimer_) {
    subMenuTimer_ = New<TQuickTimer>(this);
    subMenuTimer_->SetOnTimer(On<&TQuickPopupMenu::SubMenuTimerTick>(this));
  }
  timerWindow_ = window;
  timerIndex_ = index;
  // An item without a sub-menu waits longer, since its tick closes the deeper levels. A pointer
  // that crosses it on the way to an open sub-menu has 450 ms to arrive, where SetHotWindow stops
  // the timer.
  subMenuTimer_->SetInterval(info.OpensMenu() ? openDelay : closeDelay);
  subMenuTimer_->SetEnabled(true);
}

void TQuickPopupMenu::StopSubMenuTimer() {
  timerWindow_ = nullptr;
  if (subMenuTimer_) subMenuTimer_->SetEnabled(false);
}

void TQuickPopupMenu::SubMenuTimerTick(TObject*) {
  // The values are copied first because StopSubMenuTimer clears the window. Stopping makes each
  // start good for one tick.
  TQuickPopupMenuWindow* window = timerWindow_;
  const int index = timerIndex_;
  StopSubMenuTimer();
  // The selection has moved on since the timer started, for example by a key, so the tick no
  // longer applies.
  if (!window || index != window->SelectedIndex()) return;
  const TMenuInfo& info = window->Entry(index);
  if (info.OpensMenu()) return OpenSubMenu(window, index);
  CloseWindowsAbove(window);
}

}  // namespace meshlo
