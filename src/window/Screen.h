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

/// One display. Belongs to the screen until the displays change.
class TMonitor {
 public:
  TMonitor(BridgeHandle handle, int number) : MonitorNum(number), handle_(handle) {}
  ~TMonitor() { Cocoa.QNObjectDispose(handle_); }
  TMonitor(const TMonitor&) = delete;
  TMonitor& operator=(const TMonitor&) = delete;

  const int MonitorNum;

  BridgeHandle Handle() const { return handle_; }
  TRect BoundsRect() const { return ObjectGetPropRect(handle_, MonitorProp::Bounds); }
  /// Without docks and menu bars; all of it while a form is in full screen.
  TRect WorkAreaRect() const;
  int Left() const { return BoundsRect().Left; }
  int Top() const { return BoundsRect().Top; }
  int Width() const { return BoundsRect().Width(); }
  int Height() const { return BoundsRect().Height(); }
  bool IsMain() const { return ObjectGetPropBool(handle_, MonitorProp::Main); }

 private:
  BridgeHandle handle_;
};

/// The library's screen object: the forms, what has the focus, cursors, fonts and monitors.
class TScreen : public TComponent {
  MESHLO_CLASS(TScreen, TComponent)
 public:
  TNotifyEvent OnActiveControlChange, OnActiveFormChange;
  TWinControl* ActiveControl = nullptr;
  TCustomForm* ActiveCustomForm = nullptr;
  TForm* ActiveForm = nullptr;
  TCustomForm* FocusedForm = nullptr;         // the one that was told CM_ACTIVATE last
  std::vector<TCustomForm*> SaveFocusedList;  // what modal runs took the focus from

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;

  // Forms, the one that had the focus last in front
  const std::vector<TCustomForm*>& CustomForms() const { return customForms_; }
  const std::vector<TForm*>& Forms() const { return forms_; }
  void AddForm(TCustomForm* form);
  void RemoveForm(TCustomForm* form);
  /// Makes the form the active one and moves it to the front of the lists.
  void SetActiveForm(TCustomForm* form);
  void UpdateLastActive();
  /// Empties every reference to the control.
  void Forget(TControl* control);

  // Data modules, in the order of their creation
  const std::vector<TDataModule*>& DataModules() const { return dataModules_; }
  void AddDataModule(TDataModule* module) { dataModules_.push_back(module); }
  void RemoveDataModule(TDataModule* module) { std::erase(dataModules_, module); }

  // Cursors
  TCursor Cursor() const { return cursor_; }
  /// Activates the cursor; crDefault gives the choice back to the controls.
  void SetCursor(TCursor value);
  /// Cursor 0 for ids that do not exist.
  BridgeHandle GetCursors(int id);
  void SetCursors(int id, BridgeHandle cursor);
  /// The cursor stays the caller's.
  void AddCustomCursor(int id, BridgeHandle cursor);
  bool IsCustomCursor(int id) const;

  /// The system's font for a control of this size.
  TFont* GetSystemFont(int controlSize);
  /// Asks the system for its fonts again.
  void ResetFonts();
  /// The names of the fonts to choose from.
  std::vector<String> GetFonts() const { return {u"Default"}; }
  int PixelsPerInch() const { return pixelsPerInch_; }

  // Monitors
  int MonitorCount() { return static_cast<int>(AllMonitors().size()); }
  TMonitor* Monitors(int index) { return AllMonitors().at(static_cast<std::size_t>(index)).get(); }
  void RefreshMonitors();
  /// Also for a point that a panel covers. Monitor 0 for one that is on none.
  TMonitor* MonitorFromPoint(TPoint point);
  /// The one on which the rectangle begins, else one that shows some of it.
  TMonitor* MonitorFromRect(const TRect& rect);
  TMonitor* MonitorFromWindow(BridgeHandle window);
  /// The rectangle, moved into the work area of the monitor on which it begins, and away from its edges. What is too
  /// large begins at the upper left.
  TRect FitIntoWorkArea(const TRect& rect, int margin = 0);
  TMonitor* MainMonitor();
  /// Around all monitors and the origin.
  TRect DesktopRect();
  int DesktopHeight() { return DesktopRect().Height(); }
  // Of monitor 0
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
  std::array<TFont*, 3> fonts_{};  // owned; regular, small and mini controls
  TWinControl* lastActiveControl_ = nullptr;
  TCustomForm* lastActiveCustomForm_ = nullptr;
  BridgeHandle displayObserver_ = nullptr;
  int pixelsPerInch_ = 96;
  TCursor cursor_ = crDefault;
  bool cursorsMade_ = false;
};

/// Exists while the window framework runs.
extern TScreen* Screen;

/// Sends the message to the control. False when the focus changed meanwhile.
bool SendFocusMessage(TWinControl* control, std::uint32_t message);

}  // namespace meshlo
