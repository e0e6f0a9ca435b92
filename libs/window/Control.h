#pragma once

#include "bindings/BridgeObjects.h"
#include "runtime/Component.h"
#include "runtime/Relaxed.h"
#include "runtime/Scope.h"
#include "window/ControlGeometry.h"
#include "window/ControlTypes.h"
#include "window/Messages.h"

namespace meshlo {

class TCanvas;
class TCustomAction;
class TFont;
class TPopupMenu;

/// The base class of all visible controls. A plain TControl has no native view: its windowed parent paints it and
/// passes mouse events to it. Main thread only, except Invalidate and InvalidateViewRect.
class TControl : public TComponent {
  MESHLO_CLASS(TControl, TComponent)
 public:
  TControlStyle ControlStyle = DefaultControlStyle;
  TControlState ControlState = 0;
  int Opacity = 256;             // with 256 or more, a control with csOpaque hides what is behind it
  bool IsForm = false;           // set by forms only
  bool IsWindowed = false;       // set by TWinControl only: the control can have a native view
  bool UsesControlView = false;  // whether this control paints its view; otherwise the view is a plain native one
  bool AligningBounds = false;   // changes of the bounds do not update the anchor rules
  TTouchManager Touch;
  int HelpContext = 0;
  String HelpKeyword;
  THelpType HelpType = htKeyword;
  bool ParentCustomHint = true;   // stored, but not used
  TDragKind DragKind = dkDrag;    // dkDock: dragging docks the control
  TDragMode DragMode = dmManual;  // dmAutomatic: a left press starts a drag instead of a click
  TCursor DragCursor = crDrag;    // shown over a target that accepts the control
  TCanvas* Canvas = nullptr;      // created and owned by the derived classes that paint
  TSizeConstraints Constraints{this};
  TMargins Margins{this};
  bool AlignWithMargins = false;

  Event<void(TMessage&)> WindowProc;  // initially WndProc

  TNotifyEvent OnClick, OnDblClick, OnResize, OnMouseEnter, OnMouseLeave, OnTouch, OnHint, OnHandleDestroy;
  TCanResizeEvent OnCanResize;
  TConstrainedResizeEvent OnConstrainedResize;
  TContextPopupEvent OnContextPopup;
  TMouseEvent OnMouseDown, OnMouseUp;
  TMouseMoveEvent OnMouseMove;
  TMouseWheelEvent OnMouseWheel, OnMouseWheelHorz;
  TMouseWheelStepEvent OnMouseWheelDown, OnMouseWheelUp;
  TMouseActivateEvent OnMouseActivate;
  TGestureEvent OnGesture;
  TStartDragEvent OnStartDrag;
  TDragOverEvent OnDragOver;
  TDragDropEvent OnDragDrop;  // only controls with this handler accept drops
  TEndDragEvent OnEndDrag;
  TStartDockEvent OnStartDock;
  TEndDragEvent OnEndDock;
  /// The class of the window that holds the control while it floats; nullptr for none. A form that sets its own class
  /// here floats without such a window.
  const Class* FloatingDockSiteClass;
  TDockOrientation DockOrientation = doNone;  // how this control and its docked neighbors are arranged

  static std::span<const Property> Published();

  /// Sets flags of ControlState until the end of the scope: `const auto focusing = control->HoldState(csFocusing);`
  [[nodiscard]] auto HoldState(TControlState flags) {
    ControlState |= flags;
    return AtExit([self = TWatch(this), flags] {
      if (self) self->ControlState &= ~flags;
    });
  }

  TControl();
  ~TControl() override;
  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;

  // Messages
  /// Sends a message to this control and returns its result.
  std::int64_t Perform(std::uint32_t message, std::uint64_t wParam = 0, std::int64_t lParam = 0);
  /// Like Perform, but returns whether the control still exists afterwards: a handler may free it.
  [[nodiscard]] bool SurvivesMessage(std::uint32_t message, std::uint64_t wParam = 0, std::int64_t lParam = 0);
  virtual void WndProc(TMessage& message);
  void Dispatch(TMessage& message) override;
  void DefaultHandler(TMessage& message) override;

  // Bounds, relative to the parent's client area
  int Left() const { return left_; }
  int Top() const { return top_; }
  int Width() const { return width_; }
  int Height() const { return height_; }
  void SetLeft(int value);
  void SetTop(int value);
  void SetWidth(int value);
  void SetHeight(int value);
  virtual void SetBounds(int left, int top, int width, int height);
  TRect BoundsRect() const { return {left_, top_, left_ + width_, top_ + height_}; }
  void SetBoundsRect(const TRect& rect) { SetBounds(rect.Left, rect.Top, rect.Width(), rect.Height()); }
  /// Stores the bounds without checking them, for example after the view itself has moved.
  void StoreBounds(const TRect& rect);
  int ExplicitLeft() const { return explicit_.X; }
  int ExplicitTop() const { return explicit_.Y; }
  int ExplicitWidth() const { return explicitSize_.X; }
  int ExplicitHeight() const { return explicitSize_.Y; }
  void AdjustSize() { SetBounds(left_, top_, width_, height_); }
  /// CanResize and CanAutoSize may correct the size, and return whether it is accepted.
  virtual bool CanResize(int& newWidth, int& newHeight);
  virtual bool CanAutoSize(int& newWidth, int& newHeight);
  virtual void ConstrainedResize(int& minWidth, int& minHeight, int& maxWidth, int& maxHeight);
  /// Applies CanResize, the constraints and the automatic size to the new size. Returns whether the result is accepted.
  bool CheckNewSize(int& newWidth, int& newHeight);
  bool DoCanResize(int& newWidth, int& newHeight);
  virtual void Resize() { OnResize(this); }
  virtual void ChangeScale(int m, int d) { ChangeScaleDpi(m, d, false); }
  virtual void ChangeScaleDpi(int m, int d, bool isDpiChange);

  TAlign Align() const { return align_; }
  void SetAlign(TAlign value);
  TAnchors Anchors() const { return anchors_; }
  void SetAnchors(TAnchors value);
  bool AutoSize() const { return autoSize_; }
  virtual void SetAutoSize(bool value) { autoSize_ = value; }
  virtual void RequestAlign();
  void UpdateExplicitBounds();
  void UpdateAnchorRules();

  virtual TRect GetClientRect() { return {0, 0, width_, height_}; }
  int ClientWidth() { return GetClientRect().Right; }
  int ClientHeight() { return GetClientRect().Bottom; }
  void SetClientWidth(int value) { SetWidth(width_ - ClientWidth() + value); }
  void SetClientHeight(int value) { SetHeight(height_ - ClientHeight() + value); }
  /// Returns the upper left corner of the client area in screen coordinates.
  virtual TPoint GetClientOrigin();
  TPoint ClientToScreen(TPoint point);
  TPoint ScreenToClient(TPoint point);

  // Order among the siblings: the last one is in front
  virtual void SetZOrderPosition(int position);
  virtual void SetZOrder(bool topMost);
  void BringToFront();
  void SendToBack() { SetZOrder(false); }

  // Properties. Setters do nothing when the value is unchanged, except SetAction, which copies the action again.
  TWinControl* Parent() const { return parent_; }
  /// Returns the parent. For a form that was placed in a native view instead, returns the control that owns the view.
  TControl* EnclosingControl() const;
  virtual void SetParent(TWinControl* value);
  void SetParentComponent(TComponent* value) override;
  bool Visible() const { return visible_; }
  virtual void SetVisible(bool value);
  void Show();
  void Hide() { SetVisible(false); }
  bool Enabled() const { return enabled_; }
  void SetEnabled(bool value);
  TColor Color() const { return color_; }
  void SetColor(TColor value);
  bool ParentColor() const { return parentColor_; }
  void SetParentColor(bool value);
  /// The color behind the control's children.
  virtual TColor GetBackgroundColor() { return color_; }
  TFont* Font() const { return font_; }
  void SetFont(TFont* value);
  bool ParentFont() const { return parentFont_; }
  void SetParentFont(bool value);
  const String& Caption() const { return text_; }
  void SetCaption(const String& value);
  /// A short and a long hint, separated by a bar.
  const String& Hint() const { return hint_; }
  void SetHint(const String& value);
  bool ShowHint() const { return showHint_; }
  void SetShowHint(bool value);
  bool ParentShowHint() const { return parentShowHint_; }
  void SetParentShowHint(bool value);
  TCursor Cursor() const { return cursor_; }
  void SetCursor(TCursor value);
  TBiDiMode BiDiMode() const { return biDiMode_; }
  void SetBiDiMode(TBiDiMode value);
  bool ParentBiDiMode() const { return parentBiDiMode_; }
  void SetParentBiDiMode(bool value);
  /// Selects the system font and the native size: 0 regular, 1 small, 2 mini.
  int ControlSize() const { return controlSize_; }
  void SetControlSize(int value);
  bool ParentControlSize() const { return parentControlSize_; }
  TCustomAction* Action() const { return action_; }
  /// Copies the action's caption, hint, state and handler to the control.
  void SetAction(TCustomAction* value);
  virtual void InitiateAction();
  // A form offers these two the actions that have no handler. They return whether the control has handled the action.
  virtual bool ExecuteAction(TCustomAction*) { return false; }
  virtual bool UpdateAction(TCustomAction*) { return false; }
  TPopupMenu* PopupMenu() const { return popupMenu_; }
  void SetPopupMenu(TPopupMenu* value);
  /// The context menu.
  virtual TPopupMenu* GetPopupMenu() { return popupMenu_; }

  // The view
  bool HandleAllocated() const { return handle_ != nullptr; }
  /// Returns the view's handle, and creates the view first if there is none. Throws if the control is not windowed.
  BridgeHandle GetHandle();
  BridgeHandle Handle() const { return handle_; }
  void HandleNeeded();
  virtual void CreateHandle();
  virtual void DestroyHandle();
  void RecreateWnd();
  TRect GetViewUpdateRect() const;

  // Painting
  /// May be called on any thread.
  virtual void Invalidate();
  /// May be called on any thread. The rectangle is in client coordinates.
  void InvalidateViewRect(const TRect& rect);
  virtual void Update();
  void Repaint();
  /// Invalidates the control's rectangle in its parent's view.
  virtual void InvalidateControl(bool isVisible, bool isOpaque);
  /// Returns the part of the control that hides everything behind it, or an empty rectangle.
  virtual TRect GetOpaqueRect();
  virtual TRect GetRepaintRect() { return {0, 0, width_, height_}; }
  /// Returns a new region, which the caller deletes with DeleteRgn.
  RegionHandle GetRepaintRegion();
  void PaintHandler(TPaintContext* context);
  virtual void PaintWindow(TPaintContext*) {}
  /// Paints a self-drawn control.
  virtual void PaintBackground() {}
  void MakeTransparent(BridgeHandle view = nullptr);

  // Mouse
  bool MouseInControl() const { return mouseInControl_; }
  bool MouseCapture() const;
  void SetMouseCapture(bool value);
  virtual void Click() { OnClick(this); }
  virtual void DblClick() { OnDblClick(this); }
  virtual void MouseDown(TMouseButton button, TShiftState shift, int x, int y);
  virtual void MouseUp(TMouseButton button, TShiftState shift, int x, int y);
  virtual void MouseMove(TShiftState shift, int x, int y);
  TMouseActivate MouseActivate(TMouseButton button, TShiftState shift, int x, int y, int hitTest);
  // These functions return whether the wheel event was handled.
  virtual bool DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos);
  virtual bool DoMouseWheelDown(TShiftState shift, TPoint mousePos);
  virtual bool DoMouseWheelUp(TShiftState shift, TPoint mousePos);
  bool DoMouseWheelHorz(TShiftState shift, int wheelDelta, TPoint mousePos);
  virtual void MouseWheelHandler(TMessage& message);
  virtual void DoContextPopup(TPoint mousePos, bool& handled);
  void HandleGestureEvent(bool& handled, TGestureEventInfo& info);
  virtual void DoGesture(const TGestureEventInfo&, bool&) {}
  void DoGetGestureOptions(std::uint8_t& gestures, std::uint8_t& options);
  virtual void DoTouch() { OnTouch(this); }
  void SendCancelMode(TControl* sender);

  // Dragging onto other controls, while the mouse button is down
  /// Starts a drag immediately, or once the mouse has moved `threshold` pixels on one axis. -1 is the default distance.
  void BeginDrag(bool immediate, int threshold = -1);
  void BeginAutoDrag() { BeginDrag(false); }
  void DoStartDrag(TDragObject*& dragObject) { OnStartDrag(this, dragObject); }
  virtual void DragOver(TObject* source, int x, int y, TDragState state, bool& accept);
  void DragDrop(TObject* source, int x, int y) { OnDragDrop(this, source, x, y); }
  void DoEndDrag(TControl* target, int x, int y) { OnEndDrag(this, target, x, y); }

  // Docking: a control with DragKind dkDock can be dragged into dock sites, and out of them into a window of its own
  TWinControl* HostDockSite() const { return hostDockSite_; }
  /// Returns whether the control is docked in a floating window, or is one itself.
  virtual bool Floating();
  /// Docks the control in the site, on the given side of `dropControl` or of all docked controls. In a site without a
  /// dock manager, the control stays where it is on the screen. Without a site, the control floats. Returns false if
  /// the current site does not release the control.
  bool ManualDock(TWinControl* site, TControl* dropControl = nullptr, TAlign side = alNone);
  bool ManualFloat(const TRect& screenRect);
  /// Like ManualDock and ManualFloat, but without asking the current site for permission. `rect` is in the site's
  /// client coordinates. If `site` is nullptr, Dock leaves the control without a parent.
  void Dock(TWinControl* site, const TRect& rect);
  void FloatAt(const TRect& screenRect);
  /// The size that the control last had outside of dock sites.
  int UndockWidth() const { return undockSize_.X > 0 ? undockSize_.X : width_; }
  int UndockHeight() const { return undockSize_.Y > 0 ? undockSize_.Y : height_; }
  int LRDockWidth = 0;   // last width in a dock site at the left or right
  int TBDockHeight = 0;  // last height in a dock site at the top or bottom
  /// Stores the current size for the place where the control is: as the undocked size, LRDockWidth or TBDockHeight.
  /// Called whenever the control is dragged or docked.
  void StoreDockSize();
  /// Returns the edge of the control that is nearest to a client point.
  TAlign GetDockEdge(TPoint point);
  void DoStartDock(TDragDockObject*& dragObject) { OnStartDock(this, dragObject); }
  void DoEndDock(TControl* target, int x, int y) { OnEndDock(this, target, x, y); }

  /// Handles an event of this control's native view.
  void HandleEvent(TEventData& event);
  virtual void HandleViewEvent(TEventData& event);
  virtual void HandleMouseEvent(TEventData& event, TPoint screenPoint, TPoint clientPoint, int hitTest);

  // Forms
  void ReadState(FormReader& reader) override;
  void Loaded() override;
  void Notification(TComponent* component, ComponentOperation operation) override;

 protected:
  friend class TWinControl;

  virtual void VisibleChanging() {}
  virtual void CreateWnd();
  virtual BridgeHandle CreateControlHandle();
  void DestroyWnd() { DestroyWindowHandle(); }
  void DestroyWindowHandle();
  virtual void DisposeHandle();
  virtual TRect GetViewBounds();
  virtual void SetViewBounds(const TRect& rect);
  /// Copies the action's properties to the control. With `checkDefaults`, only properties with their default value
  /// change.
  void ActionChange(TCustomAction* sender, bool checkDefaults);
  void SetHandle(BridgeHandle value);
  void UpdateBoundsFromView();
  /// Stores the caption without sending CM_TEXTCHANGED.
  void StoreCaption(String value) { text_ = std::move(value); }
  /// Sets a property, which the control then no longer inherits from its parent, and sends the message. Does nothing if
  /// the value is unchanged.
  template <class T>
  void SetOwnValue(T& property, T value, bool& inherited, std::uint32_t message) {
    if (property == value) return;
    property = value;
    inherited = false;
    Perform(message);
  }
  /// Sets whether the control inherits a property. If this changes, sends the message that takes the parent's value.
  void SetInherited(bool& inherited, bool value, std::uint32_t message);

 private:
  struct MouseDelivery;

  void LeaveDockSite();
  void ActionExecuteChanged(const TNotifyEvent& execute);
  String GetToolTip();
  void HandleDragEvent(TEventData& event);
  void FontChanged(TObject*);
  void MarginsChanged(TObject*) { RequestAlign(); }
  /// Sends a mouse message to the control. Returns whether it was consumed.
  bool PerformMouse(std::uint32_t message, std::uint64_t wParam, TPoint point);

  void WMMouse(TMessage& message);
  void WMMouseWheel(TMessage& message);
  void WMCancelMode(TMessage& message);
  void WMContextMenu(TMessage& message);
  void CMMouseWheel(TMessage& message);
  void CMFontChanged();

  static MouseDelivery* currentDelivery_;

  Relaxed<BridgeHandle> handle_;  // also read by Invalidate on other threads
  TWinControl* parent_ = nullptr;
  TFont* font_ = nullptr;            // owned
  TCustomAction* action_ = nullptr;  // borrowed
  TPopupMenu* popupMenu_ = nullptr;  // borrowed
  TWinControl* hostDockSite_ = nullptr;
  TPoint undockSize_;
  int left_ = 0, top_ = 0, width_ = 0, height_ = 0;
  TPoint explicit_, explicitSize_;
  TPoint lastClientSize_;  // as last sent with WM_SIZE
  TPoint anchorRules_, anchorParentSize_;
  String text_, hint_;
  TColor color_ = clWindow;
  int scaledFontHeight_ = 0;
  int wheelAccumulator_ = 0;
  int controlSize_ = 0;
  TCursor cursor_ = crDefault;
  TAlign align_ = alNone;
  TAnchors anchors_ = akLeft | akTop;
  TBiDiMode biDiMode_ = bdLeftToRight;
  TScalingFlags scalingFlags_ = 0;
  bool autoSize_ = false;
  bool enabled_ = true;
  bool visible_ = true;
  bool showHint_ = false;
  bool mouseInControl_ = false;
  bool parentBiDiMode_ = true, parentColor_ = true, parentControlSize_ = true, parentFont_ = true,
       parentShowHint_ = true;
};

/// A TWatch for code that calls event handlers. Must live on the stack: while it exists, no released form that contains
/// the control is freed.
class TControlWatch : public TWatch<TControl> {
 public:
  explicit TControlWatch(TControl* control) : TWatch(control), older_(std::exchange(newest_, this)) {}
  ~TControlWatch() {
    newest_ = older_;
    if (!newest_ && hasWaitingForms_) FreeWaitingForms();
  }
  TControlWatch(const TControlWatch&) = delete;
  TControlWatch& operator=(const TControlWatch&) = delete;

  /// Returns whether the container or a control inside it is being watched. If so, released forms are freed when the
  /// last watch ends.
  static bool AnyIn(const TWinControl* container);

 private:
  static void FreeWaitingForms();

  TControlWatch* older_;
  static TControlWatch* newest_;
  static bool hasWaitingForms_;
};

/// A mouse message while it passes through a control's WindowProc.
struct TControl::MouseDelivery {
  TControlWatch Target;
  TMessage Message;
  bool Consumed = true;  // the message has not reached DefaultHandler

  bool Matches(const TControl* control, const TMessage& m) const {
    return Target == control && m.Msg == Message.Msg && m.WParam == Message.WParam && m.LParam == Message.LParam &&
           m.Result == Message.Result;
  }
};

/// Returns the control behind the handle of a view or window, or nullptr.
TControl* FindControl(BridgeHandle handle);
/// Returns the innermost control at a point of the screen, or nullptr if there is none or its form is translucent.
TControl* FindDragTarget(TPoint screenPoint, bool allowDisabled);

/// The control that receives every mouse event, or nullptr. Shared by all modules that use the same native application.
TControl* GetCaptureControl();
void SetCaptureControl(TControl* control);

/// How far the mouse has to move before it drags a control, in pixels.
extern int DragThreshold;
/// 256 is the normal speed.
extern int HorizontalWheelSpeed, VerticalWheelSpeed;

// A hint can have a short and a long text, separated by a bar.
String GetShortHint(StringView hint);
String GetLongHint(StringView hint);

TShiftState KeysToShiftState(std::uint64_t keys);
/// Returns the anchors that a control gets with this alignment.
TAnchors AnchorsOfAlign(TAlign align);

}  // namespace meshlo
