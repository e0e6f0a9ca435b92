#pragma once

#include <array>
#include <memory>
#include <vector>

#include "bindings/BridgeObjects.h"
#include "runtime/Component.h"
#include "window/ControlTypes.h"

namespace meshlo {

class TCustomForm;
class TDataModule;
class TFont;
class TForm;

/// A monitor. Owned by TScreen, and deleted when the monitors change.
class TMonitor {
 public:
  TMonitor(BridgeHandle handle, int number) : MonitorNum(number), handle_(handle) {}
  ~TMonitor() { Cocoa.QNObjectDispose(handle_); }
  TMonitor(const TMonitor&) = delete;
  TMonitor& operator=(const TMonitor&) = delete;

  const int MonitorNum;

  BridgeHandle Handle() const { return handle_; }
  TRect BoundsRect() const { return ObjectGetPropRect(handle_, MonitorProp::Bounds); }
  /// Returns the area without docks and menu bars, or the whole monitor while a form is in full screen.
  TRect WorkAreaRect() const;
  int Left() const { return BoundsRect().Left; }
  int Top() const { return BoundsRect().Top; }
  int Width() const { return BoundsRect().Width(); }
  int Height() const { return BoundsRect().Height(); }
  bool IsMain() const { return ObjectGetPropBool(handle_, MonitorProp::Main); }

 private:
  BridgeHandle handle_;
};

/// Keeps the library's forms, focus state, cursors, fonts and monitors.
class TScreen : public TComponent {
  MESHLO_CLASS(TScreen, TComponent)
 public:
  TNotifyEvent OnActiveControlChange, OnActiveFormChange;
  TWinControl* ActiveControl = nullptr;
  TCustomForm* ActiveCustomForm = nullptr;
  TForm* ActiveForm = nullptr;
  TCustomForm* FocusedForm = nullptr;         // the last form that received CM_ACTIVATE
  std::vector<TCustomForm*> SaveFocusedList;  // the forms that lost the focus to modal forms, newest first

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;

  // Forms, most recently focused first
  const std::vector<TCustomForm*>& CustomForms() const { return customForms_; }
  const std::vector<TForm*>& Forms() const { return forms_; }
  void AddForm(TCustomForm* form);
  void RemoveForm(TCustomForm* form);
  /// Makes the form the active one and moves it to the front of the lists.
  void SetActiveForm(TCustomForm* form);
  void UpdateLastActive();
  /// Clears all references to the control.
  void Forget(TControl* control);

  // Data modules, in the order of their creation
  const std::vector<TDataModule*>& DataModules() const { return dataModules_; }
  void AddDataModule(TDataModule* module) { dataModules_.push_back(module); }
  void RemoveDataModule(TDataModule* module) { std::erase(dataModules_, module); }

  // Cursors
  TCursor Cursor() const { return cursor_; }
  /// Shows the cursor over all controls. With crDefault, the controls choose the cursor again.
  void SetCursor(TCursor value);
  /// Returns cursor 0 for ids that are out of range.
  BridgeHandle GetCursors(int id);
  void SetCursors(int id, BridgeHandle cursor);
  /// Like SetCursors, but the caller still owns the cursor.
  void AddCustomCursor(int id, BridgeHandle cursor);
  bool IsCustomCursor(int id) const;

  /// Returns the system's font for controls of this size.
  TFont* GetSystemFont(int controlSize);
  /// Reads the fonts from the system again.
  void ResetFonts();
  /// Returns the names of the fonts that users can choose from.
  std::vector<String> GetFonts() const { return {u"Default"}; }
  int PixelsPerInch() const { return pixelsPerInch_; }

  // Monitors
  int MonitorCount() { return static_cast<int>(AllMonitors().size()); }
  TMonitor* Monitors(int index) { return AllMonitors().at(static_cast<std::size_t>(index)).get(); }
  void RefreshMonitors();
  /// Returns the monitor at this point, even if a panel covers the point. Returns monitor 0 if the point is on none.
  TMonitor* MonitorFromPoint(TPoint point);
  /// Returns the monitor that contains the upper left corner of the rectangle, or else one that shows part of it.
  TMonitor* MonitorFromRect(const TRect& rect);
  TMonitor* MonitorFromWindow(BridgeHandle window);
  /// Returns the rectangle, moved into the work area of its monitor and at least `margin` away from the edges. A
  /// rectangle that is too large starts at the upper left.
  TRect FitIntoWorkArea(const TRect& rect, int margin = 0);
  TMonitor* MainMonitor();
  /// Returns the smallest rectangle that contains the origin and all monitors.
  TRect DesktopRect();
  int DesktopHeight() { return DesktopRect().Height(); }
  // The values of monitor 0
  TRect WorkAreaRect() { return Monitors(0)->WorkAreaRect(); }
  int WorkAreaLeft() { return WorkAreaRect().Left; }
  int WorkAreaTop() { return WorkAreaRect().Top; }
  int WorkAreaWidth() { return WorkAreaRect().Width(); }
  int WorkAreaHeight() { return WorkAreaRect().Height(); }
  int Width() { return Monitors(0)->Width(); }
  int Height() { return Monitors(0)->Height(); }

 private:
  static constexpr int FirstCursor = -25, LastCursor = 250;

  void DisplaysChanged(TEventData& event);

  const std::vector<std::unique_ptr<TMonitor>>& AllMonitors();
  void CreateCursors();

  std::vector<TCustomForm*> customForms_;  // borrowed
  std::vector<TForm*> forms_;              // borrowed
  std::vector<TDataModule*> dataModules_;  // borrowed
  std::vector<std::unique_ptr<TMonitor>> monitors_;
  std::array<BridgeHandle, LastCursor - FirstCursor + 1> cursors_{};
  std::vector<int> customCursors_;
  std::array<TFont*, 3> fonts_{};  // owned; for regular, small and mini controls
  TWinControl* lastActiveControl_ = nullptr;
  TCustomForm* lastActiveCustomForm_ = nullptr;
  BridgeHandle displayObserver_ = nullptr;
  int pixelsPerInch_ = 96;
  TCursor cursor_ = crDefault;
  bool cursorsMade_ = false;
};

/// Exists while the window framework runs.
extern TScreen* Screen;

/// Sends the message to the control. Returns false if a handler changed the focus.
bool SendFocusMessage(TWinControl* control, std::uint32_t message);

}  // namespace meshlo
