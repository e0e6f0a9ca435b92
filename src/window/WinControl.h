#pragma once

#include <memory>
#include <vector>

#include "runtime/Scope.h"
#include "window/Control.h"

namespace meshlo {

class IDropTarget;
class TBrush;
class TCustomForm;
class TDockTree;
class TForm;

/// The key event that is being handled, or the last one.
struct TKeyInfo {
  std::int64_t NativeCode = 0;  // of a Mac keyboard
  std::uint8_t Character = 0;
  std::int32_t KeyData = 0;
};
extern TKeyInfo LastKey;

/// The children that are placed by one pass of an alignment, and which of them is being placed.
struct TAlignInfo {
  const std::vector<TControl*>* AlignList = nullptr;
  int ControlIndex = 0;
  TAlign Align = alNone;
};

/// How a control wants its view to be made. The bits are those of Windows.
struct TCreateParams {
  std::uint32_t Style = 0;
  std::uint32_t ExStyle = 0;
  std::uint32_t ClassStyle = 0;
};
constexpr std::uint32_t WS_BORDER = 0x800000, WS_EX_CLIENTEDGE = 0x200, CS_VREDRAW = 1, CS_HREDRAW = 2;

using TAlignInsertBeforeEvent = Event<bool(TWinControl* sender, TControl* first, TControl* second)>;
using TAlignPositionEvent = Event<void(TWinControl* sender, TControl* control, int& newLeft, int& newTop, int& newWidth,
                                       int& newHeight, TRect& alignRect, const TAlignInfo& info)>;

/// A key message: WParam holds the key code, LParam the key data (repeat, scan code, Shift, Control and Alt).
using TWMKey = TMessage;

/// A control with a view of its own and with children. Plain controls among the children have no view; a class that
/// holds such children paints them itself.
class TWinControl : public TControl {
  MESHLO_CLASS(TWinControl, TControl)
 public:
  TNotifyEvent OnEnter, OnExit;
  TKeyEvent OnKeyDown, OnKeyUp;
  TKeyPressEvent OnKeyPress;
  TAlignInsertBeforeEvent OnAlignInsertBefore;
  TAlignPositionEvent OnAlignPosition;
  TDockOverEvent OnDockOver;
  TDockDropEvent OnDockDrop;
  TGetSiteInfoEvent OnGetSiteInfo;
  TUnDockEvent OnUnDock;
  TPadding Padding{this};
  /// The client size for which the bounds of anchored children in a form definition are meant.
  TPoint DesignSize;
  // Kept for the classes that draw a frame
  TBevelEdges BevelEdges = beLeft | beTop | beRight | beBottom;
  TBevelCut BevelInner = bvRaised, BevelOuter = bvLowered;
  TBevelKind BevelKind = bkNone;
  int BevelWidth = 1;
  int BorderWidth = 0;

  TWinControl();
  ~TWinControl() override;
  using Super::Create;
  void Create(TComponent* owner) override;
  /// Inside a view that is not this library's.
  void CreateParented(BridgeHandle parentWindow);
  void Destroy() override;
  void Dispatch(TMessage& message) override;

  // Children: first those without a view, then those with one, each from back to front
  int ControlCount() const { return static_cast<int>(controls_.size() + winControls_.size()); }
  TControl* GetControl(int index) const;
  /// All of them, for loops whose steps may free or move any.
  StillThere<TControl> Children() const;
  const std::vector<TControl*>& ControlList() const { return controls_; }
  const std::vector<TWinControl*>& WinControlList() const { return winControls_; }
  bool ContainsControl(const TControl* control) const;
  /// The child at a client point, from the front; nullptr when none takes it.
  virtual TControl* ControlAtPos(TPoint point, bool allowDisabled, bool allowWinControls = true);
  /// To the children in order, until one leaves a result.
  void Broadcast(TMessage& message);
  void NotifyControls(std::uint32_t message);
  void ShowControl(TControl* control);
  void SetChildOrder(TComponent* child, int order) override;

  // Alignment
  void DisableAlign() { ++alignLevel_; }
  void EnableAlign();
  /// The same until the end of the scope: `const auto lock = LockAlign();`
  [[nodiscard]] auto LockAlign() {
    DisableAlign();
    return AtExit([self = TWatch(this)] {
      if (self) self->EnableAlign();
    });
  }
  bool AlignDisabled() const { return alignLevel_ > 0; }
  void Realign() { AlignControl(nullptr); }
  void AlignControl(TControl* control);
  virtual void AlignControls(TControl* control, TRect& rect);
  void ControlsAligned() {}
  virtual void AdjustClientRect(TRect& rect);
  bool CustomAlignInsertBefore(TControl* first, TControl* second);
  void CustomAlignPosition(TControl* control, int& newLeft, int& newTop, int& newWidth, int& newHeight,
                           TRect& alignRect, const TAlignInfo& info);
  TRect GetControlExtents();
  /// The client size against which an anchored child is anchored now.
  void UpdateControlOriginalParentSize(TControl* control, TPoint& size);
  void RequestAlign() override;
  bool CanAutoSize(int& newWidth, int& newHeight) override;
  void ConstrainedResize(int& minWidth, int& minHeight, int& maxWidth, int& maxHeight) override;
  /// Mirrors the children from left to right.
  void DoFlipChildren();

  // Bounds
  TRect GetClientRect() override;
  TPoint GetClientOrigin() override;
  void SetBounds(int left, int top, int width, int height) override;
  void ScaleBy(int m, int d);
  void ChangeScaleDpi(int m, int d, bool isDpiChange) override;
  void SetZOrderPosition(int position) override;
  void SetZOrder(bool topMost) override;

  /// Borrowed: who takes what is dropped on the control, also when it gets another view. nullptr for nobody.
  IDropTarget* DropTarget() const { return dropTarget_; }
  void SetDropTarget(IDropTarget* value);

  // Docking
  /// Controls can be docked here. With a dock manager they share the client area; else they stay where they are
  /// dropped.
  bool DockSite() const { return dockSite_; }
  void SetDockSite(bool value);
  bool UseDockManager() const { return useDockManager_; }
  void SetUseDockManager(bool value);
  /// nullptr unless both are set.
  TDockTree* DockManager() const { return dockManager_.get(); }
  const std::vector<TControl*>& DockClients() const { return dockClients_; }
  /// All of the library, the newest last.
  static const std::vector<TWinControl*>& DockSites() { return dockSites_; }
  virtual void GetSiteInfo(TControl* client, TRect& influenceRect, TPoint mousePos, bool& canDock);
  void DockOver(TDragDockObject* source, int x, int y, TDragState state, bool& accept);
  void DockDrop(TDragDockObject* source, int x, int y);
  virtual void DoAddDockClient(TControl* client, const TRect& rect);
  virtual void DoRemoveDockClient(TControl*) {}
  /// Whether the client may leave.
  bool DoUnDock(TWinControl* newTarget, TControl* client);
  virtual void DockClientVisibleChanged(TControl* client);
  /// The control that a stored layout means: one of this control's owner, or of its own.
  TControl* ReloadDockedControl(StringView name);

  // Properties
  TBrush* Brush() const { return brush_; }
  bool Showing() const { return showing_; }
  bool TabStop() const { return tabStop_; }
  void SetTabStop(bool value);
  int TabOrder() const;
  void SetTabOrder(int value);
  bool Ctl3D() const { return ctl3D_; }
  void SetCtl3D(bool value);
  bool ParentCtl3D() const { return parentCtl3D_; }
  void SetParentCtl3D(bool value);
  bool DoubleBuffered() const { return doubleBuffered_; }
  void SetDoubleBuffered(bool value);
  bool ParentDoubleBuffered() const { return parentDoubleBuffered_; }
  void SetParentDoubleBuffered(bool value);
  bool ParentBackground() const { return ControlStyle & csParentBackground; }
  void SetParentBackground(bool value);
  /// A view of the host that holds this control; nullptr for none.
  BridgeHandle ParentWindow() const { return parentWindow_; }
  virtual void SetParentWindow(BridgeHandle value);
  BridgeHandle GetParentHandle();

  // The view
  void DestroyHandle() override;
  void UpdateControlState();
  void UpdateShowing();
  /// The native view behind the handle.
  void* GetNSView();
  int GetBackingScaleFactor();
  /// Paints at once what is invalid, at most every 16 ms.
  void Update() override;

  // Mouse
  void HandleMouseEvent(TEventData& event, TPoint screenPoint, TPoint clientPoint, int hitTest) override;

  // Keys and focus
  virtual void HandleKeyEvent(TEventData& event);
  /// Both answer whether the key was consumed.
  bool DoKeyDown(TWMKey& message);
  bool DoKeyUp(TWMKey& message);
  /// A handler consumes the key by setting it to 0.
  virtual void KeyDown(std::uint16_t& key, TShiftState shift) { OnKeyDown(this, key, shift); }
  virtual void KeyUp(std::uint16_t& key, TShiftState shift) { OnKeyUp(this, key, shift); }
  virtual void KeyPress(char16_t& key) { OnKeyPress(this, key); }
  bool IsMenuKey(TWMKey& message);
  virtual bool CanFocus();
  virtual bool Focused();
  virtual void SetFocus();
  void RemoveFocus(bool removing);
  virtual void DoEnter() { OnEnter(this); }
  virtual void DoExit() { OnExit(this); }
  virtual void GetTabOrderList(std::vector<TWinControl*>& list);
  TWinControl* FindNextControl(TWinControl* current, bool goForward, bool checkTabStop, bool checkParent);
  void SelectNext(TWinControl* current, bool goForward, bool checkTabStop);
  void SelectFirst();

  // Forms
  void ReadState(FormReader& reader) override;
  void Loaded() override;

 protected:
  /// Asked whenever the view is made.
  virtual void CreateParams(TCreateParams&) {}
  void CreateWnd() override;
  void DisposeHandle() override;
  void SetViewBounds(const TRect& rect) override;
  /// Whether the child has a part in GetControlExtents and in the automatic size.
  virtual bool CountsForExtents(TControl* child) { return child->GetVisible(); }
  /// Whether DoFlipChildren moves the child.
  virtual bool FlipsChild(TControl* child) { return child->Owner() == Owner(); }

  BridgeHandle parentWindow_ = nullptr;

 private:
  friend class TControl;

  /// Controls that a running alignment still has to lay out. A control that is freed meanwhile leaves all of them.
  struct AlignQueue {
    std::vector<TWinControl*> Controls;
    AlignQueue* Older;

    AlignQueue() : Older(newest_) { newest_ = this; }
    ~AlignQueue() { newest_ = Older; }
    AlignQueue(const AlignQueue&) = delete;
    AlignQueue& operator=(const AlignQueue&) = delete;
  };

  void InsertControl(TControl* control);
  void RemoveControl(TControl* control);
  void Insert(TControl* control);
  void Remove(TControl* control);
  BridgeHandle ViewAbove(const TWinControl* child) const;
  void PaddingChanged(TObject*) { Realign(); }
  /// A line around the client area, which plain native views have.
  bool HasClientEdge() const;
  void AdjustSizeAfterAlign();
  void PlaceChildren(TControl* first, TAlign align, TRect& rect);
  void PlaceChild(TControl* child, TRect& rect, const TAlignInfo& info);
  static void ProcessAlignQueue(AlignQueue& queue);
  void WMSize(TMessage& message);
  /// The form that holds the control in a view of the host is as large as the control.
  void FitParentWindowHost(const TRect& rect);
  /// Shows the cursor for the mouse over this control, or over a child of it that has no view.
  void ShowCursorOver(const TControl* child);
  void CMRecreateWnd();
  void WMKeyDown(TMessage& message);
  void CNKeyDown(TMessage& message);
  void CNKeyUp(TMessage& message);
  void UpdateDockManager();

  static AlignQueue* newest_;
  static std::vector<TWinControl*> dockSites_;

  std::vector<TControl*> controls_;        // without a view; each child is freed with this control
  std::vector<TWinControl*> winControls_;  // with a view, back to front
  std::vector<TWinControl*> tabList_;      // the same in tab order
  AlignQueue* alignQueue_ = nullptr;       // of the running alignment pass
  TBrush* brush_ = nullptr;                // owned
  TCreateParams createParams_;             // of the view that is there
  TForm* parentWindowHost_ = nullptr;      // owned
  std::uint32_t lastUpdateTick_ = 0;
  int alignLevel_ = 0;
  bool updated_ = false;
  IDropTarget* dropTarget_ = nullptr;
  std::unique_ptr<TDockTree> dockManager_;
  std::vector<TControl*> dockClients_;
  bool dockSite_ = false, useDockManager_ = false;
  bool showing_ = false;
  bool tabStop_ = false;
  bool ctl3D_ = false, parentCtl3D_ = true;
  bool doubleBuffered_ = false, parentDoubleBuffered_ = true;
};

/// The nearest form around the control; a control without a parent is its own when it is a form.
TCustomForm* GetParentForm(TControl* control);

}  // namespace meshlo
