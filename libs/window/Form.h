#pragma once

#include "window/GlassFrame.h"
#include "window/ScrollingWinControl.h"

namespace meshlo {

class TControlCanvas;
class TCustomActionList;
class TIcon;
class TMainMenu;
class TMonitor;

enum TFormStyle : std::uint8_t { fsNormal, fsMDIChild, fsMDIForm, fsStayOnTop, fsMacPopupMenu, fsHidesOnDeactivate };
enum TWindowState : std::uint8_t { wsNormal, wsMinimized, wsMaximized };
enum TPosition : std::uint8_t {
  poDesigned,
  poDefault,
  poDefaultPosOnly,
  poDefaultSizeOnly,
  poScreenCenter,
  poDesktopCenter,
  poMainFormCenter,
  poOwnerFormCenter
};
enum TDefaultMonitor : std::uint8_t { dmDesktop, dmPrimary, dmMainForm, dmActiveForm };
enum TCloseAction : std::uint8_t { caNone, caHide, caFree, caMinimize };
enum TPopupMode : std::uint8_t { pmNone, pmAuto, pmExplicit };

/// A set of the flags below.
using TBorderIcons = std::uint8_t;
constexpr TBorderIcons biSystemMenu = 1, biMinimize = 2, biMaximize = 4, biHelp = 8;

constexpr int mrNone = 0, mrOk = 1, mrCancel = 2, mrAbort = 3, mrRetry = 4, mrIgnore = 5, mrYes = 6, mrNo = 7;

using TCloseEvent = Event<void(TObject* sender, TCloseAction& action)>;
using TShortCutEvent = Event<void(TWMKey& message, bool& handled)>;

/// A form without a parent has a native window, which can be embedded in a view of the host. A form with a parent is a
/// view inside that parent.
class TCustomForm : public TScrollingWinControl {
  MESHLO_CLASS(TCustomForm, TScrollingWinControl)
 public:
  TNotifyEvent OnActivate, OnDeactivate, OnCreate, OnDestroy, OnShow, OnHide, OnPaint;
  TCloseEvent OnClose;
  TCloseQueryEvent OnCloseQuery;
  TShortCutEvent OnShortCut;
  bool KeyPreview = false;  // the form receives keys before its active control
  TPopupMode PopupMode = pmNone;
  bool ActivatesWhenShown = true;  // false: showing the form leaves the keyboard focus where it is
  int PixelsPerInch = 96;
  bool ScreenSnap = false;      // for classes that move their window: it snaps to the edges of the screen
  int SnapBuffer = 10;          // the distance in pixels at which it snaps
  bool OldCreateOrder = false;  // call OnCreate in Create and OnDestroy in Destroy, instead of after and before them
  TGlassFrame GlassFrame;
  // Stored, but not used
  TDefaultMonitor DefaultMonitor = dmDesktop;
  bool Scaled = true;
  int TextHeight = 0;

  TCustomForm();
  ~TCustomForm() override;
  using Super::Create;
  /// Builds the form from the form definitions of its class and of all ancestors below TForm.
  void Create(TComponent* owner) override;
  /// Creates an empty form. Create calls this function before it reads the form definitions, so that derived classes
  /// can prepare themselves for the controls.
  virtual void CreateNew(TComponent* owner);
  void AfterConstruction() override;
  void BeforeDestruction() override;
  void Destroy() override;
  void Dispatch(TMessage& message) override;
  void Loaded() override;
  void Notification(TComponent* component, ComponentOperation operation) override;

  // Showing
  void SetVisible(bool value) override;
  void Show();
  /// Runs the form as a modal dialog. Returns the modal result when the form was closed.
  virtual int ShowModal();
  int ModalResult() const { return modalResult_; }
  /// A result other than mrNone closes a modal form. If the form refuses to close, the result becomes mrNone again.
  void SetModalResult(int value);
  void Close();
  bool CloseQuery();
  virtual void DoClose(TCloseAction& action) { OnClose(this, action); }
  /// Frees the form as soon as no message or event of the form or its controls is being handled. This can take a while,
  /// because a handler may run an event loop.
  virtual void Release();
  bool Released() const { return released_; }
  bool IsModal() const { return modalRun_ != nullptr; }

  // Properties
  TBorderIcons BorderIcons() const { return borderIcons_; }
  void SetBorderIcons(TBorderIcons value);
  TBorderStyle BorderStyle() const { return borderStyle_; }
  void SetBorderStyle(TBorderStyle value);
  TIcon* Icon() const { return icon_; }
  /// Stores a copy of the icon.
  void SetIcon(TIcon* value);
  TFormStyle FormStyle() const { return formStyle_; }
  void SetFormStyle(TFormStyle value);
  TWindowState WindowState() const { return windowState_; }
  void SetWindowState(TWindowState value);
  /// The state to which a minimized form returns.
  TWindowState StateBeforeMinimize() const { return stateBeforeMinimize_; }
  const TRect& RestoredBounds() const { return restoredBounds_; }
  void SetRestoredBounds(const TRect& value) { restoredBounds_ = value; }
  TPosition Position() const { return position_; }
  void SetPosition(TPosition value);
  bool AlphaBlend() const { return alphaBlend_; }
  void SetAlphaBlend(bool value);
  std::uint8_t AlphaBlendValue() const { return alphaBlendValue_; }
  void SetAlphaBlendValue(std::uint8_t value);
  TMainMenu* Menu() const { return menu_; }
  void SetMenu(TMainMenu* value);
  void SetIgnoreMouseEvents(bool value);
  TMonitor* GetMonitor();
  /// Returns the new state. With `onlyWhenOn`, nothing happens unless full screen was requested before.
  bool ToggleFullScreen(bool onlyWhenOn);
  /// Returns whether any form is in full screen.
  static bool FullScreenActive();
  /// Called when monitors were added, removed or changed.
  void DisplaysChanged();
  void SetParent(TWinControl* value) override;
  void SetParentWindow(BridgeHandle value) override;
  void SetZOrder(bool topMost) override;
  TPoint GetClientOrigin() override;

  // Focus
  bool Active() const { return active_; }
  /// Returns whether this form is active or contains the active form. The latter can be in a native view, as the editor
  /// of a plug-in is.
  bool HoldsActiveForm();
  /// Returns whether typed keys reach this form: the form and all forms around it are active, and each has the inner
  /// one as its active control.
  bool HasKeyboardFocus();
  TWinControl* ActiveControl() const { return activeControl_; }
  void SetActiveControl(TWinControl* value);
  void FocusControl(TWinControl* control);
  void DefocusControl(TWinControl* control, bool removing);
  void SetFocus() override;
  bool Floating() override { return Super::Floating() || (!HostDockSite() && FloatingDockSiteClass == &ClassType()); }
  bool Focused() override { return active_; }
  bool SetFocusedControl(TWinControl* control);
  /// Called when a control is destroyed, even if it is not in this form: the active control can be in a form inside
  /// this one.
  void ControlDestroyed(const TControl* control);
  /// Tells the active control that another control takes over, for example to open a menu.
  void CancelMode(TControl* sender);
  virtual bool HandleShortCut(TWMKey& message);
  void UpdateActions();

  void HandleKeyEvent(TEventData& event) override;
  /// Handles an event of the form's native window.
  void HandleWindowEvent(TEventData& event);
  void PaintWindow(TPaintContext* context) override;
  /// The native window; nullptr for a form inside another control.
  BridgeHandle NativeWindow() const { return nativeWindow_; }
  /// Takes ownership of a native window that was created elsewhere, and copies its appearance.
  void AdoptWindow(BridgeHandle window);

 protected:
  void Activate();
  void Deactivate();
  virtual void DoCreate();
  /// Called in a catch block when OnCreate failed. Returns whether the exception was handled; otherwise it is rethrown.
  bool HandleCreateException();
  virtual void DoDestroy();
  virtual void DoShow() { OnShow(this); }
  virtual void DoHide() { OnHide(this); }
  void Resizing(int state) override;
  void CreateWnd() override;
  BridgeHandle CreateControlHandle() override;
  void DisposeHandle() override;
  TRect GetViewBounds() override;
  void SetViewBounds(const TRect& rect) override;

 private:
  friend class TControlWatch;
  class ModalRun;

  void FreeLater();
  void FreeNow();
  bool CloseAndAct();
  void CloseNow();
  void CMShowingChanged();
  void ShowActive(bool active);
  void CMDialogNavKey(TMessage& message);
  void CMAction(TMessage& message);
  void WMNCCalcSize(TMessage& message);
  void PlaceByPosition();
  void FocusActiveControl();
  bool HasTitleBar() const { return borderStyle_ > bsSingle; }
  void ApplyWindowState();
  void NativeStateChanged();
  void FullScreenChanged(bool on);
  void RestoreBounds();
  void PushFormStyle();
  void PushOpacity();
  void UpdateMenu();
  void WindowMouseEvent(TEventData& event);
  void WindowGestureEvent(TEventData& event);
  int HitTestAt(TPoint screen, TPoint client);

  BridgeHandle nativeWindow_ = nullptr;
  BridgeHandle hostView_ = nullptr;  // the view of the host that contains the form's view
  TWinControl* activeControl_ = nullptr;
  TWinControl* focusedControl_ = nullptr;        // the last control that received CM_ENTER
  TMainMenu* menu_ = nullptr;                    // borrowed
  ModalRun* modalRun_ = nullptr;                 // exists during ShowModal
  TControlCanvas* formCanvas_ = nullptr;         // owned
  TIcon* icon_ = nullptr;                        // owned
  std::vector<TCustomActionList*> actionLists_;  // the action lists that the form owns
  TRect restoredBounds_;                         // the normal bounds of a maximized form; otherwise empty
  int modalResult_ = mrNone;
  float wheelRemainderX_ = 0, wheelRemainderY_ = 0;
  double rotationSum_ = 0;
  TBorderIcons borderIcons_ = biSystemMenu | biMinimize | biMaximize;
  TBorderStyle borderStyle_ = bsSizeable;
  TFormStyle formStyle_ = fsNormal;
  TPosition position_ = poDesigned;
  TWindowState windowState_ = wsNormal;
  TWindowState stateBeforeMinimize_ = wsNormal;
  TAlign alignBeforeMaximize_ = alNone;
  std::uint8_t alphaBlendValue_ = 255;
  bool alphaBlend_ = false;
  bool ignoresMouse_ = false;
  bool active_ = false;
  bool creating_ = false;
  bool visibleWhenCreated_ = false;  // what the form definition sets; applied when the form is complete
  bool released_ = false;
  bool freeOnClose_ = false;
};

/// The base of the program's forms.
class TForm : public TCustomForm {
  MESHLO_CLASS(TForm, TCustomForm)
};

}  // namespace meshlo
