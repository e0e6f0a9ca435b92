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

/// The current or the last key event.
struct TKeyInfo {
  std::int64_t NativeCode = 0;  // Mac key code
  std::uint8_t Character = 0;
  std::int32_t KeyData = 0;
};
extern TKeyInfo LastKey;

/// The children that one alignment pass places, and the index of the current one.
struct TAlignInfo {
  const std::vector<TControl*>* AlignList = nullptr;
  int ControlIndex = 0;
  TAlign Align = alNone;
};

/// Options for creating a control's view. The flags are those of Windows.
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

/// A control that can have a native view and children. Children without a view are painted by the class that contains
/// them.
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
  /// The client size that the bounds of anchored children in a form definition refer to.
  TPoint DesignSize;
  // Stored for derived classes that draw a frame
  TBevelEdges BevelEdges = beLeft | beTop | beRight | beBottom;
  TBevelCut BevelInner = bvRaised, BevelOuter = bvLowered;
  TBevelKind BevelKind = bkNone;
  int BevelWidth = 1;
  int BorderWidth = 0;

  TWinControl();
  ~TWinControl() override;
  using Super::Create;
  void Create(TComponent* owner) override;
  /// Creates the control inside a native view, such as one of the host.
  void CreateParented(BridgeHandle parentWindow);
  void Destroy() override;
  void Dispatch(TMessage& message) override;

  // Children: first those without a view, then those with one, each from back to front
  int ControlCount() const { return static_cast<int>(controls_.size() + winControls_.size()); }
  TControl* GetControl(int index) const;
  /// Returns all children, for loops that may free or move any of them.
  DeletionSafeList<TControl> Children() const;
  const std::vector<TControl*>& ControlList() const { return controls_; }
  const std::vector<TWinControl*>& WinControlList() const { return winControls_; }
  bool ContainsControl(const TControl* control) const;
  /// Returns the frontmost child that accepts the mouse at a client point, or nullptr.
  virtual TControl* ControlAtPos(TPoint point, bool allowDisabled, bool allowWinControls = true);
  /// Sends the message to the children in order until one of them sets a result.
  void Broadcast(TMessage& message);
  void NotifyControls(std::uint32_t message);
  void ShowControl(TControl* control);
  void SetChildOrder(TComponent* child, int order) override;

  // Alignment
  void DisableAlign() { ++alignLevel_; }
  void EnableAlign();
  /// Disables alignment until the end of the scope: `const auto lock = LockAlign();`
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
  virtual void ControlsAligned() {}
  virtual void AdjustClientRect(TRect& rect);
  bool CustomAlignInsertBefore(TControl* first, TControl* second);
  void CustomAlignPosition(TControl* control, int& newLeft, int& newTop, int& newWidth, int& newHeight,
                           TRect& alignRect, const TAlignInfo& info);
  TRect GetControlExtents();
  /// Sets `size` to the client size that the anchors of a child refer to.
  void UpdateControlOriginalParentSize(TControl* control, TPoint& size);
  void RequestAlign() override;
  bool CanAutoSize(int& newWidth, int& newHeight) override;
  void ConstrainedResize(int& minWidth, int& minHeight, int& maxWidth, int& maxHeight) override;
  /// Mirrors the positions of the children horizontally.
  void DoFlipChildren();

  // Bounds
  TRect GetClientRect() override;
  TPoint GetClientOrigin() override;
  void SetBounds(int left, int top, int width, int height) override;
  void ScaleBy(int m, int d);
  void ChangeScaleDpi(int m, int d, bool isDpiChange) override;
  void SetZOrderPosition(int position) override;
  void SetZOrder(bool topMost) override;

  /// Receives drops on the control, even after its view was recreated. Borrowed; nullptr for none.
  IDropTarget* DropTarget() const { return dropTarget_; }
  void SetDropTarget(IDropTarget* value);

  // Docking
  /// Whether controls can be docked here. With a dock manager they share the client area; otherwise they stay where
  /// they are dropped.
  bool DockSite() const { return dockSite_; }
  void SetDockSite(bool value);
  bool UseDockManager() const { return useDockManager_; }
  void SetUseDockManager(bool value);
  /// nullptr unless DockSite and UseDockManager are both set.
  TDockTree* DockManager() const { return dockManager_.get(); }
  /// Returns the dock manager, after creating it if both are set and there is none. A site with a manager is double
  /// buffered.
  TDockTree* CreateDockManager();
  const std::vector<TControl*>& DockClients() const { return dockClients_; }
  /// Returns all dock sites of this library, the newest last.
  static const std::vector<TWinControl*>& DockSites() { return dockSites_; }
  virtual void GetSiteInfo(TControl* client, TRect& influenceRect, TPoint mousePos, bool& canDock);
  void DockOver(TDragDockObject* source, int x, int y, TDragState state, bool& accept);
  void DockDrop(TDragDockObject* source, int x, int y);
  virtual void DoAddDockClient(TControl* client, const TRect& rect);
  virtual void DoRemoveDockClient(TControl*) {}
  /// Returns whether the client may leave the site.
  bool DoUnDock(TWinControl* newTarget, TControl* client);
  virtual void DockClientVisibleChanged(TControl* client);
  /// Returns the control with a name from a stored layout. Searches the owner's components first, then this control's
  /// own.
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
  /// The native view that the control was placed in, or nullptr.
  BridgeHandle ParentWindow() const { return parentWindow_; }
  virtual void SetParentWindow(BridgeHandle value);
  BridgeHandle GetParentHandle();

  // The view
  void DestroyHandle() override;
  void UpdateControlState();
  void UpdateShowing();
  /// Returns the native view behind the handle.
  void* GetNSView();
  int GetBackingScaleFactor();
  /// Paints invalid areas immediately, but at most every 16 ms.
  void Update() override;

  // Mouse
  void HandleMouseEvent(TEventData& event, TPoint screenPoint, TPoint clientPoint, int hitTest) override;

  // Keys and focus
  virtual void HandleKeyEvent(TEventData& event);
  /// DoKeyDown and DoKeyUp return whether the key was consumed.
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
  /// Called whenever the view is created.
  virtual void CreateParams(TCreateParams&) {}
  void CreateWnd() override;
  void DisposeHandle() override;
  void SetViewBounds(const TRect& rect) override;
  /// Returns whether the child counts for GetControlExtents and the automatic size.
  virtual bool CountsForExtents(TControl* child) { return child->Visible(); }
  /// Returns whether DoFlipChildren moves the child.
  virtual bool FlipsChild(TControl* child) { return child->Owner() == Owner(); }

  BridgeHandle parentWindow_ = nullptr;

 private:
  friend class TControl;

  /// Controls that a running alignment still has to lay out. All queues are linked, because a freed control is removed
  /// from each of them.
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
  /// Returns whether the view draws a line around its client area, which only plain native views do.
  bool HasClientEdge() const;
  void AdjustSizeAfterAlign();
  void PlaceChildren(TControl* first, TAlign align, TRect& rect);
  void PlaceChild(TControl* child, TRect& rect, const TAlignInfo& info);
  static void ProcessAlignQueue(AlignQueue& queue);
  void WMSize(TMessage& message);
  /// Resizes the form that holds the control in a foreign view to the size of the control.
  void FitParentWindowHost(const TRect& rect);
  /// Activates the cursor for the mouse over this control, or over `child`, which has no view.
  void ShowCursorOver(const TControl* child);
  void CMRecreateWnd();
  void WMKeyDown(TMessage& message);
  void CNKeyDown(TMessage& message);
  void CNKeyUp(TMessage& message);
  void UpdateDockManager();

  static AlignQueue* newest_;
  static std::vector<TWinControl*> dockSites_;

  std::vector<TControl*> controls_;        // children without a view; freed with this control, like all children
  std::vector<TWinControl*> winControls_;  // children with a view, back to front
  std::vector<TWinControl*> tabList_;      // the same children in tab order
  AlignQueue* alignQueue_ = nullptr;       // used by the running alignment pass
  TBrush* brush_ = nullptr;                // owned
  TCreateParams createParams_;             // the options that the current view was created with
  TForm* parentWindowHost_ = nullptr;      // owned; holds the control in a foreign view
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

/// Returns the nearest form that contains the control, or the control itself if it is a form without a parent.
TCustomForm* GetParentForm(TControl* control);

}  // namespace meshlo
