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

/// The base of everything visible. A plain TControl has no view of its own: its windowed parent hands it the mouse and
/// paints it. Main thread only, except Invalidate and InvalidateViewRect.
class TControl : public TComponent {
  MESHLO_CLASS(TControl, TComponent)
 public:
  TControlStyle ControlStyle = DefaultControlStyle;
  TControlState ControlState = 0;
  int Opacity = 256;             // from 256 up an opaque control hides what is behind it
  bool IsForm = false;           // set by forms only
  bool IsWindowed = false;       // set by TWinControl only: the control has a view
  bool UsesControlView = false;  // the view paints through this control; else it is a plain native view
  bool AligningBounds = false;   // new bounds leave the anchors alone
  TTouchManager Touch;
  int HelpContext = 0;
  String HelpKeyword;
  THelpType HelpType = htKeyword;
  bool ParentCustomHint = true;   // kept only
  TDragKind DragKind = dkDrag;    // dkDock: a form that can stand inside others
  TDragMode DragMode = dmManual;  // dmAutomatic: pressing the left button begins a drag, and clicks nothing
  TCursor DragCursor = crDrag;    // over a target that takes the control
  TCanvas* Canvas = nullptr;      // made and owned by the classes that paint
  TSizeConstraints Constraints{this};
  TMargins Margins{this};
  bool AlignWithMargins = false;

  Event<void(TMessage&)> WindowProc;  // at first WndProc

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
  TDragDropEvent OnDragDrop;  // only a control with this handler is a target
  TEndDragEvent OnEndDrag;
  TStartDockEvent OnStartDock;
  TEndDragEvent OnEndDock;
  /// The window that the control gets when it floats; nullptr: none. A form can name its own class, to float as itself.
  const Class* FloatingDockSiteClass;
  TDockOrientation DockOrientation = doNone;  // among the controls that are docked beside it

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
  /// The same for callers that go on with the control: false when somebody who heard of the message freed it.
  [[nodiscard]] bool Outlives(std::uint32_t message, std::uint64_t wParam = 0, std::int64_t lParam = 0);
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
  /// Takes over bounds without any check, as after the view moved by itself.
  void StoreBounds(const TRect& rect);
  int ExplicitLeft() const { return explicit_.X; }
  int ExplicitTop() const { return explicit_.Y; }
  int ExplicitWidth() const { return explicitSize_.X; }
  int ExplicitHeight() const { return explicitSize_.Y; }
  void AdjustSize() { SetBounds(left_, top_, width_, height_); }
  /// Both may correct the size; false refuses it.
  virtual bool CanResize(int& newWidth, int& newHeight);
  virtual bool CanAutoSize(int& newWidth, int& newHeight);
  virtual void ConstrainedResize(int& minWidth, int& minHeight, int& maxWidth, int& maxHeight);
  /// CanResize, the constraints and the automatic size in one; false when the size is refused.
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
  /// Where the client area begins on the screen.
  virtual TPoint GetClientOrigin();
  TPoint ClientToScreen(TPoint point);
  TPoint ScreenToClient(TPoint point);

  // Order among the siblings: the last one is in front
  virtual void SetZOrderPosition(int position);
  virtual void SetZOrder(bool topMost);
  void BringToFront();
  void SendToBack() { SetZOrder(false); }

  // Properties; a setter does nothing when the value is unchanged
  TWinControl* Parent() const { return parent_; }
  /// The parent, or for a form in a foreign view the control that the view belongs to.
  TControl* ControlAround() const;
  virtual void SetParent(TWinControl* value);
  void SetParentComponent(TComponent* value) override;
  bool Visible() const { return visible_; }
  bool GetVisible() const { return visible_; }
  virtual void SetVisible(bool value);
  void Show();
  void Hide() { SetVisible(false); }
  bool Enabled() const { return enabled_; }
  void SetEnabled(bool value);
  TColor Color() const { return color_; }
  void SetColor(TColor value);
  bool ParentColor() const { return parentColor_; }
  void SetParentColor(bool value);
  /// The colour that children with ParentColor take.
  virtual TColor GetBackgroundColor() { return color_; }
  TFont* Font() const { return font_; }
  void SetFont(TFont* value);
  bool ParentFont() const { return parentFont_; }
  void SetParentFont(bool value);
  const String& Caption() const { return text_; }
  void SetCaption(const String& value);
  /// A short and a long text, separated by a bar.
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
  /// 0 regular, 1 small, 2 mini: which system font the control uses.
  int ControlSize() const { return controlSize_; }
  void SetControlSize(int value);
  bool ParentControlSize() const { return parentControlSize_; }
  TCustomAction* Action() const { return action_; }
  /// The control takes the action's texts, state and handler.
  void SetAction(TCustomAction* value);
  virtual void InitiateAction();
  /// For controls that know actions themselves; true when the action was meant for this one.
  bool ExecuteAction(TCustomAction*) { return false; }
  bool UpdateAction(TCustomAction*) { return false; }
  TPopupMenu* PopupMenu() const { return popupMenu_; }
  void SetPopupMenu(TPopupMenu* value);
  /// The menu that the right button opens.
  virtual TPopupMenu* GetPopupMenu() { return popupMenu_; }

  // The view
  bool HandleAllocated() const { return handle_ != nullptr; }
  /// Creates the view when there is none. Raises when the control is not windowed.
  BridgeHandle GetHandle();
  BridgeHandle Handle() const { return handle_; }
  void HandleNeeded();
  virtual void CreateHandle();
  virtual void DestroyHandle();
  void RecreateWnd();
  TRect GetViewUpdateRect() const;

  // Painting
  /// Any thread.
  virtual void Invalidate();
  /// Any thread. The rectangle is in client coordinates.
  void InvalidateViewRect(const TRect& rect);
  virtual void Update();
  void Repaint();
  /// Invalidates the control's rectangle in its parent's view.
  virtual void InvalidateControl(bool isVisible, bool isOpaque);
  /// Empty unless the control hides what is behind it.
  virtual TRect GetOpaqueRect();
  virtual TRect GetRepaintRect() { return {0, 0, width_, height_}; }
  /// A new region, which the caller deletes with DeleteRgn.
  RegionHandle GetRepaintRegion();
  void PaintHandler(TPaintContext* context);
  virtual void PaintWindow(TPaintContext*) {}
  /// The paint operation of self-drawn controls.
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
  /// The answers tell whether the wheel was used.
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
  /// At once, or when the mouse went further than the threshold; -1 is the usual one.
  void BeginDrag(bool immediate, int threshold = -1);
  void BeginAutoDrag() { BeginDrag(false); }
  void DoStartDrag(TDragObject*& dragObject) { OnStartDrag(this, dragObject); }
  virtual void DragOver(TObject* source, int x, int y, TDragState state, bool& accept);
  void DragDrop(TObject* source, int x, int y) { OnDragDrop(this, source, x, y); }
  void DoEndDrag(TControl* target, int x, int y) { OnEndDrag(this, target, x, y); }

  // Docking: with DragKind dkDock a control is dragged into dock sites, and out of them into a window of its own
  TWinControl* HostDockSite() const { return hostDockSite_; }
  /// The control is docked in a window of its own.
  bool Floating();
  /// Beside a control that is docked there, or where it is when the site has no dock manager. Without a site it floats.
  /// False when the site that it is in keeps it.
  bool ManualDock(TWinControl* site, TControl* dropControl = nullptr, TAlign side = alNone);
  bool ManualFloat(const TRect& screenRect);
  /// The same without asking anybody. The rectangle is in the site's client coordinates; without a site the control
  /// has no parent afterwards.
  void Dock(TWinControl* site, const TRect& rect);
  void FloatAt(const TRect& screenRect);
  /// The size that it had outside of dock sites.
  int UndockWidth() const { return undockSize_.X > 0 ? undockSize_.X : width_; }
  int UndockHeight() const { return undockSize_.Y > 0 ? undockSize_.Y : height_; }
  int LRDockWidth = 0;   // the width that it last had in a site at the left or right
  int TBDockHeight = 0;  // the height in one at the top or bottom
  /// Remembers the size for the place where the control is. Done whenever it is dragged or docked.
  void CalcDockSizes();
  /// The edge that is nearest to a client point.
  TAlign GetDockEdge(TPoint point);
  void DoStartDock(TDragDockObject*& dragObject) { OnStartDock(this, dragObject); }
  void DoEndDock(TControl* target, int x, int y) { OnEndDock(this, target, x, y); }

  /// Events of the window library for this control's view.
  void HandleEvent(TEventData& event);
  virtual void HandleViewEvent(TEventData& event);
  virtual void HandleMouseEvent(TEventData& event, TPoint screenPoint, TPoint clientPoint, int hitTest);

  // Forms
  void ReadState(FormReader& reader) override;
  void Loaded() override;
  void Notification(TComponent* component, ComponentOperation operation) override;

 protected:
  friend class TWinControl;

  void VisibleChanging() {}
  virtual void CreateWnd();
  virtual BridgeHandle CreateControlHandle();
  void DestroyWnd() { DestroyWindowHandle(); }
  void DestroyWindowHandle();
  virtual void DisposeHandle();
  virtual TRect GetViewBounds();
  virtual void SetViewBounds(const TRect& rect);
  /// With `checkDefaults` only properties that still have their default take the action's value.
  void ActionChange(TCustomAction* sender, bool checkDefaults);
  void SetHandle(BridgeHandle value);
  void UpdateBoundsFromView();
  /// Without telling anybody.
  void StoreCaption(String value) { text_ = std::move(value); }

 private:
  struct MouseDelivery;

  void LeaveDockSite();
  void ActionExecuteChanged(const TNotifyEvent& execute);
  String GetToolTip();
  void HandleDragEvent(TEventData& event);
  void FontChanged(TObject*);
  void MarginsChanged(TObject*) { RequestAlign(); }
  /// True when the message was consumed.
  bool PerformMouse(std::uint32_t message, std::uint64_t wParam, TPoint point);

  void WMMouse(TMessage& message);
  void WMMouseWheel(TMessage& message);
  void WMCancelMode(TMessage& message);
  void WMContextMenu(TMessage& message);
  void CMMouseWheel(TMessage& message);
  void CMFontChanged();

  static MouseDelivery* currentDelivery_;

  Relaxed<BridgeHandle> handle_;  // Invalidate looks at it from other threads
  TWinControl* parent_ = nullptr;
  TFont* font_ = nullptr;            // owned
  TCustomAction* action_ = nullptr;  // borrowed
  TPopupMenu* popupMenu_ = nullptr;  // borrowed
  TWinControl* hostDockSite_ = nullptr;
  TPoint undockSize_;
  int left_ = 0, top_ = 0, width_ = 0, height_ = 0;
  TPoint explicit_, explicitSize_;
  TPoint lastClientSize_;  // as last told by WM_SIZE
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

/// A TWatch for the time that somebody's handler runs. Lives on the stack. While there is one, a released form around
/// the control is not freed.
class TControlWatch : public TWatch<TControl> {
 public:
  explicit TControlWatch(TControl* control) : TWatch(control), older_(std::exchange(newest_, this)) {}
  ~TControlWatch() {
    newest_ = older_;
    if (!newest_ && formsWait_) FreeWaitingForms();
  }
  TControlWatch(const TControlWatch&) = delete;
  TControlWatch& operator=(const TControlWatch&) = delete;

  /// If so, the forms that were released are tried again when the last watch has ended.
  static bool AnyIn(const TWinControl* container);

 private:
  static void FreeWaitingForms();

  TControlWatch* older_;
  static TControlWatch* newest_;
  static bool formsWait_;
};

/// A mouse message on its way through a control's WindowProc.
struct TControl::MouseDelivery {
  TControlWatch Target;
  TMessage Message;
  bool Consumed = true;  // no handler passed it on to DefaultHandler

  bool Carries(const TControl* control, const TMessage& m) const {
    return Target == control && m.Msg == Message.Msg && m.WParam == Message.WParam && m.LParam == Message.LParam &&
           m.Result == Message.Result;
  }
};

/// The control behind a view's handle; nullptr for none.
TControl* FindControl(BridgeHandle handle);
/// The deepest control under a point of the screen, translucent forms left out.
TControl* FindDragTarget(TPoint screenPoint, bool allowDisabled);

/// The control that gets every mouse event; shared by all modules over the same application.
TControl* GetCaptureControl();
void SetCaptureControl(TControl* control);

/// 256 is the normal speed.
extern int HorizontalWheelSpeed, VerticalWheelSpeed;

/// The text before and after the bar, with "Ctrl+" shown as "Cmd+" and "Alt+" as "Opt+".
String GetShortHint(StringView hint);
String GetLongHint(StringView hint);

TShiftState KeysToShiftState(std::uint64_t keys);
/// The anchors that an alignment gives a control.
TAnchors AnchorsOfAlign(TAlign align);

}  // namespace meshlo
