/*
 * Holds the state that forms and controls share: the form lists, the active control, cursors,
 * system fonts and monitors. Cursors, fonts and monitors are loaded on first use, and the monitors
 * again when the display observer reports a change. The form lists are borrowed, so forms have to
 * be removed with RemoveForm and Forget before they are gone. Changes of the active form or
 * control are reported by UpdateLastActive, which compares them with the values it reported last.
 */
#include "window/Screen.h"

#include <algorithm>
#include <cmath>

#include "raster/GraphicsObjects.h"
#include "window/Application.h"
#include "window/Form.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TScreen)

TScreen* Screen = nullptr;

TRect TMonitor::WorkAreaRect() const {
  return TCustomForm::FullScreenActive() ? BoundsRect() : ObjectGetPropRect(handle_, MonitorProp::WorkArea);
}

void TScreen::Create(TComponent* owner) {
  Super::Create(owner);
  const int ppi = static_cast<int>(std::lrint(96 * Cocoa.QNBackingscale()));
  // One high-resolution screen is enough for 192. A backing scale of 1 gives 96, which is raised
  // to 192 if such a screen is attached.
  pixelsPerInch_ = std::max(ppi, Cocoa.QNHasRetinaScreen() ? 192 : 96);
  displayObserver_ = Cocoa.QNDisplayObserverCreate();
  ObjectSetEventHandler(displayObserver_, On<&TScreen::DisplaysChanged>(this));
}

void TScreen::DisplaysChanged(TEventData& event) {
  if (event.Kind != FiredEvent) return;
  // The monitors are replaced before the forms are told, so that the forms read the new ones.
  // Pointers to the old TMonitor objects are invalid from here on.
  RefreshMonitors();
  // The handler of a form may close or delete forms, which changes the list during the loop.
  for (TCustomForm* form : DeletionSafeList(customForms_)) form->DisplaysChanged();
}

void TScreen::Destroy() {
  Cocoa.QNObjectDispose(displayObserver_);
  for (int id = FirstCursor; id <= LastCursor; ++id) {
    // Cursors from AddCustomCursor belong to their callers and are left alone.
    if (!IsCustomCursor(id)) DestroyCursor(cursors_[static_cast<std::size_t>(id - FirstCursor)]);
  }
  for (TFont*& font : fonts_) FreeAndNil(font);
  monitors_.clear();
  Super::Destroy();
}

void TScreen::AddForm(TCustomForm* form) {
  customForms_.push_back(form);
  if (form->Is(TForm::Info)) forms_.push_back(static_cast<TForm*>(form));
}

void TScreen::RemoveForm(TCustomForm* form) {
  std::erase(customForms_, form);
  std::erase(forms_, form);
}

void TScreen::SetActiveForm(TCustomForm* form) {
  const auto toFront = [form](auto& list) {
    if (const auto found = std::ranges::find(list, form); found != list.end())
      std::rotate(list.begin(), found, found + 1);
  };
  ActiveCustomForm = form;
  ActiveForm = form->Is(TForm::Info) ? static_cast<TForm*>(form) : nullptr;
  toFront(customForms_);
  toFront(forms_);
}

void TScreen::UpdateLastActive() {
  if (ActiveCustomForm != lastActiveCustomForm_) {
    // Stored before the event, so that a handler that calls this method again doesn't cause the
    // same event twice.
    lastActiveCustomForm_ = ActiveCustomForm;
    OnActiveFormChange(this);
  }
  if (ActiveControl != lastActiveControl_) {
    lastActiveControl_ = ActiveControl;
    OnActiveControlChange(this);
  }
}

void TScreen::Forget(TControl* control) {
  if (ActiveControl == control) ActiveControl = nullptr;
  if (ActiveCustomForm == control) {
    ActiveCustomForm = nullptr;
    ActiveForm = nullptr;
  }
  if (FocusedForm == control) FocusedForm = nullptr;
  std::erase(SaveFocusedList, control);
  // Replaces the last reported values too, which may still point to the control. This can fire
  // both events.
  UpdateLastActive();
}

void TScreen::CreateCursors() {
  if (cursorsMade_) return;
  // Set before the loop, because SetCursors calls this method again and would otherwise recurse
  // without end.
  cursorsMade_ = true;
  for (int id = FirstCursor; id <= 0; ++id) SetCursors(id, Cocoa.QNCursorCreateStandard(id));
}

BridgeHandle TScreen::GetCursors(int id) {
  CreateCursors();
  if (id < FirstCursor || id > LastCursor) id = 0;
  // Ids start at -25, so that id is at index 0, id 0 at 25 and id 250 at 275.
  return cursors_[static_cast<std::size_t>(id - FirstCursor)];
}

// Takes ownership of the cursor, unless the id is a custom one, and destroys the cursor it
// replaces.
void TScreen::SetCursors(int id, BridgeHandle cursor) {
  CreateCursors();
  if (id < FirstCursor || id > LastCursor) return;
  BridgeHandle& place = cursors_[static_cast<std::size_t>(id - FirstCursor)];
  // Setting the same cursor again must not destroy it.
  if (place == cursor) return;
  if (!IsCustomCursor(id)) DestroyCursor(place);
  place = cursor;
}

void TScreen::AddCustomCursor(int id, BridgeHandle cursor) {
  // Called before the id is marked as custom, so that the cursor it replaces is still destroyed if
  // the screen owned it.
  SetCursors(id, cursor);
  if (!IsCustomCursor(id)) customCursors_.push_back(id);
}

bool TScreen::IsCustomCursor(int id) const { return std::ranges::find(customCursors_, id) != customCursors_.end(); }

void TScreen::SetCursor(TCursor value) {
  if (cursor_ == value) return;
  cursor_ = value;
  meshlo::SetCursor(GetCursors(value));
}

TFont* TScreen::GetSystemFont(int controlSize) {
  if (!fonts_[0]) ResetFonts();
  return fonts_[controlSize == 1 || controlSize == 2 ? static_cast<std::size_t>(controlSize) : 0];
}

void TScreen::ResetFonts() {
  for (std::size_t i = 0; i < fonts_.size(); ++i) {
    // Existing font objects are updated in place, so pointers from GetSystemFont stay valid. A
    // missing name or size leaves the old value.
    if (!fonts_[i]) fonts_[i] = New<TFont>();
    BridgeString* name = nullptr;
    std::int32_t size = 0;
    Cocoa.QNScreenGetFont(static_cast<std::int64_t>(i), &name, &size);
    if (name) fonts_[i]->SetName(CFStringToString(name));
    if (size > 0) fonts_[i]->SetSize(size);
  }
}

const std::vector<std::unique_ptr<TMonitor>>& TScreen::AllMonitors() {
  if (monitors_.empty()) RefreshMonitors();
  return monitors_;
}

void TScreen::RefreshMonitors() {
  monitors_.clear();
  const TBridgeList all(Cocoa.QNMonitorCreateAll());
  for (std::int32_t i = 0; all && i < all->Count; ++i)
    monitors_.push_back(std::make_unique<TMonitor>(all->HandleAt(i), i));
}

TMonitor* TScreen::MonitorFromPoint(TPoint point) {
  // One pixel in size, because an empty rectangle would intersect no monitor.
  return MonitorFromRect({point.X, point.Y, point.X + 1, point.Y + 1});
}

TMonitor* TScreen::MonitorFromRect(const TRect& rect) {
  auto found = std::ranges::find_if(AllMonitors(), [&](auto& m) {
    return m->BoundsRect().Contains({rect.Left, rect.Top});
  });
  const auto touches = [&](auto& m) { return !Intersection(m->BoundsRect(), rect).Empty(); };
  // Takes the first monitor in the list that shows a part, not the one that shows the largest.
  if (found == monitors_.end()) found = std::ranges::find_if(monitors_, touches);
  return found == monitors_.end() ? Monitors(0) : found->get();
}

TMonitor* TScreen::MonitorFromWindow(BridgeHandle window) {
  const TControl* control = FindControl(window);
  return control ? MonitorFromPoint({control->Left(), control->Top()}) : Monitors(0);
}

TRect TScreen::FitIntoWorkArea(const TRect& rect, int margin) {
  const TRect area = MonitorFromRect(rect)->WorkAreaRect();
  const auto inside = [margin](int low, int size, int areaLow, int areaHigh) {
    // The upper left limit is applied last and wins. With an area from 0 to 1000 and a margin of
    // 10, a size of 300 at 800 moves to 690. A size of 1200 gives -210 at first and then 10.
    return std::max(std::min(low, areaHigh - margin - size), areaLow + margin);
  };
  const int left = inside(rect.Left, rect.Width(), area.Left, area.Right);
  const int top = inside(rect.Top, rect.Height(), area.Top, area.Bottom);
  return rect.Moved(left - rect.Left, top - rect.Top);
}

TMonitor* TScreen::MainMonitor() {
  const auto found = std::ranges::find_if(AllMonitors(), &TMonitor::IsMain);
  return found == monitors_.end() ? Monitors(0) : found->get();
}

TRect TScreen::DesktopRect() {
  TRect desktop;
  for (const auto& monitor : AllMonitors()) desktop = Union(desktop, monitor->BoundsRect());
  return desktop;
}

bool SendFocusMessage(TWinControl* control, std::uint32_t message) {
  // Compares a count instead of the focused control, and doesn't use the control after the
  // message, whose handler may have deleted it.
  const unsigned before = FocusChangeCount;
  control->Perform(message);
  return FocusChangeCount == before;
}

}  // namespace meshlo
