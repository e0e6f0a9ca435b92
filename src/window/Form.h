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

/// A set.
using TBorderIcons = std::uint8_t;
constexpr TBorderIcons biSystemMenu = 1, biMinimize = 2, biMaximize = 4, biHelp = 8;

constexpr int mrNone = 0, mrOk = 1, mrCancel = 2, mrAbort = 3, mrRetry = 4, mrIgnore = 5, mrYes = 6, mrNo = 7;

using TCloseEvent = Event<void(TObject* sender, TCloseAction& action)>;
using TShortCutEvent = Event<void(TWMKey& message, bool& handled)>;

/// A window of its own when it has no parent, else a view inside the parent or inside a view of the host.
class TCustomForm : public TScrollingWinControl {
  MESHLO_CLASS(TCustomForm, TScrollingWinControl)
 public:
  TNotifyEvent OnActivate, OnDeactivate, OnCreate, OnDestroy, OnShow, OnHide, OnPaint;
  TCloseEvent OnClose;
  TCloseQueryEvent OnCloseQuery;
  TShortCutEvent OnShortCut;
  bool KeyPreview = false;  // the form sees the keys before its active control
  TPopupMode PopupMode = pmNone;
  bool ActivatesWhenShown = true;  // false: the window that has the keys keeps them
  int PixelsPerInch = 96;
  bool ScreenSnap = false;      // for classes that move their window: it sticks to the edges of the screen,
  int SnapBuffer = 10;          // from this distance on
  bool OldCreateOrder = false;  // OnCreate comes before the object is complete, OnDestroy after it began to go
  TGlassFrame GlassFrame;
  // Kept only
  TDefaultMonitor DefaultMonitor = dmDesktop;
  bool Scaled = true;
  int TextHeight = 0;

  TCustomForm();
  ~TCustomForm() override;
  using Super::Create;
  /// Builds the form from the definitions of its class and of the ancestors below TForm.
  void Create(TComponent* owner) override;
  /// An empty form. Create calls this before it reads the definitions, so a class can prepare itself here for the
  /// controls that come.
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
  /// Returns the modal result when the form was closed.
  virtual int ShowModal();
  int ModalResult() const { return modalResult_; }
  /// A value other than 0 ends a modal run, unless the form refuses to close: then it is 0 again.
  void SetModalResult(int value);
  void Close();
  bool CloseQuery();
  virtual void DoClose(TCloseAction& action) { OnClose(this, action); }
  /// Frees the form once nobody handles a message or event of it or its controls; a handler may run a loop of its own.
  virtual void Release();
  bool Released() const { return released_; }
  bool IsModal() const { return modalRun_ != nullptr; }

  // Properties
  TBorderIcons BorderIcons() const { return borderIcons_; }
  void SetBorderIcons(TBorderIcons value);
  TBorderStyle BorderStyle() const { return borderStyle_; }
  void SetBorderStyle(TBorderStyle value);
  TIcon* Icon() const { return icon_; }
  /// Takes a copy.
  void SetIcon(TIcon* value);
  TFormStyle FormStyle() const { return formStyle_; }
  void SetFormStyle(TFormStyle value);
  TWindowState WindowState() const { return windowState_; }
  void SetWindowState(TWindowState value);
  /// The state to which a minimised form comes back.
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
  /// The new state. With `onlyWhenOn` nothing happens unless full screen was asked for before.
  bool ToggleFullScreen(bool onlyWhenOn);
  /// One form fills its screen.
  static bool FullScreenActive();
  /// Displays came or went.
  void DisplaysChanged();
  void SetParent(TWinControl* value) override;
  void SetParentWindow(BridgeHandle value) override;
  void SetZOrder(bool topMost) override;
  TPoint GetClientOrigin() override;

  // Focus
  bool Active() const { return active_; }
  /// It is active, or a form in one of its views is, as the editor of a plug-in.
  bool HoldsActiveForm();
  /// What is typed comes here: the form is active, and so are those around it, with this one as their active control.
  bool HasKeys();
  TWinControl* ActiveControl() const { return activeControl_; }
  void SetActiveControl(TWinControl* value);
  void FocusControl(TWinControl* control);
  void DefocusControl(TWinControl* control, bool removing);
  void SetFocus() override;
  bool Focused() override { return active_; }
  bool SetFocusedControl(TWinControl* control);
  /// The control is on its way out. It need not lie in this form: one of a form inside can be the active one.
  void ControlDestroyed(const TControl* control);
  /// Tells the active control that `sender` takes over, as when it opens a menu.
  void CancelMode(TControl* sender);
  virtual bool IsShortCut(TWMKey& message);
  void UpdateActions();

  void HandleKeyEvent(TEventData& event) override;
  /// Events of the window library for the form's window.
  void HandleWindowEvent(TEventData& event);
  void PaintWindow(TPaintContext* context) override;
  /// The native window; nullptr for a form inside another control.
  BridgeHandle NativeWindow() const { return nativeWindow_; }
  /// Takes over a window that somebody else made: the form looks as that does, and owns it.
  void AdoptWindow(BridgeHandle window);

 protected:
  void Activate();
  void Deactivate();
  virtual void DoCreate();
  /// Called in a catch block, when OnCreate failed. False raises the exception further.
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
  BridgeHandle hostView_ = nullptr;  // the view of the host that holds the form's
  TWinControl* activeControl_ = nullptr;
  TWinControl* focusedControl_ = nullptr;        // the last one that was told CM_ENTER
  TMainMenu* menu_ = nullptr;                    // borrowed
  ModalRun* modalRun_ = nullptr;                 // lives in ShowModal
  TControlCanvas* formCanvas_ = nullptr;         // owned
  TIcon* icon_ = nullptr;                        // owned
  std::vector<TCustomActionList*> actionLists_;  // those of the form's components
  TRect restoredBounds_;                         // to return to from maximised; empty otherwise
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
  bool visibleWanted_ = false;  // what the definition says, for when the form is complete
  bool released_ = false;
  bool freeOnClose_ = false;
};

/// The base of the program's forms.
class TForm : public TCustomForm {
  MESHLO_CLASS(TForm, TCustomForm)
};

}  // namespace meshlo
