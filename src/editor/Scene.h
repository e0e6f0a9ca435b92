#pragma once

#include <memory>
#include <vector>

#include "editor/SceneItem.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "toolkit/scrolling/VectorPanel.h"

namespace meshlo {

/// The options of a scene, as a set. Projects store soCaptions.
using TSceneOptions = std::uint8_t;
constexpr TSceneOptions soCaptions = 1;
constexpr TSceneOptions soSelect = 2;
constexpr TSceneOptions soMargins = 8;
constexpr TSceneOptions soClickToFront = 16;
constexpr TSceneOptions soCentreAnchor = 64;  // an item's position is its center, not its top left corner
constexpr TSceneOptions soPanInertia = 128;

/// What the user is dragging. Derived scenes use numbers from 100.
enum TSceneDragMode : int {
  dmNone,
  dmMoveItems,
  dmRubberBand,
  dmClicked,  // the press has changed the selection, and no drag follows
  dmZoomRect,
};

/// Is notified of changes to the items of a scene. The scene borrows it.
class TSceneListener {
 public:
  virtual ~TSceneListener() = default;
  virtual void SelectionChanged(TScene&) {}
  virtual void ItemAdded(TScene&, TSceneItem&) {}
  virtual void ItemRemoved(TScene&, TSceneItem&) {}
  virtual void ItemMovedToFront(TScene&, TSceneItem&) {}
};

/// An area with items that the user selects and moves with the mouse. The scale of the display applies to positions and
/// sizes, the zoom only to positions: items have the same size at every zoom.
class TScene : public TVectorPanel {
  MESHLO_CLASS(TScene, TVectorPanel)
 public:
  static constexpr int Limit = 8388607;  // layout positions are between -Limit and Limit

  TNotifyEvent OnSelectionChanged;
  std::vector<TSceneListener*> Listeners;
  int MarginX = 0, MarginY = 0;  // on both sides of the content

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Resize() override;
  void ScrollerChanged(TObject* sender) override;
  void UpdateScrollers() override;
  void ChangeScale(int m, int d) override;

  TSceneOptions Options() const { return options_; }
  virtual void SetOptions(TSceneOptions value);
  bool Has(TSceneOptions option) const { return (options_ & option) != 0; }
  /// True while the scene's page is shown.
  bool ViewActive() const { return viewActive_; }
  virtual void SetViewActive(bool value) { viewActive_ = value; }

  // Items, from front to back
  const std::vector<std::unique_ptr<TSceneItem>>& Items() const { return items_; }
  /// Adds the item behind all others.
  TSceneItem& AddItem(std::unique_ptr<TSceneItem> item);
  /// Returns the item, which then belongs to the caller.
  std::unique_ptr<TSceneItem> RemoveItem(TSceneItem& item);
  void Clear();
  void BringItemToFront(TSceneItem& item);
  void UpdateAllItems(bool keepControls = false);

  // Selection. Listeners are notified only of changes by the user.
  const std::vector<TSceneItem*>& Selection() const { return selection_; }
  void SelectItem(TSceneItem& item);
  void DeselectItem(TSceneItem& item);
  void ToggleItemSelection(TSceneItem& item);
  void ClearSelection();
  void SelectInRect(const TRect& rect);
  enum class TAlignment { Top, Left, Bottom, Right, CenterX, CenterY };
  /// Moves the selected items to an edge or the center of `reference`.
  void AlignSelection(TAlignment alignment, const TSceneItem& reference);

  /// Locks or unlocks the scene. While it is locked, as when a project is loaded, nothing is painted or measured. Locks
  /// nest.
  void ChangeUpdateLock(bool lock);
  bool UpdateLocked() const { return updateLock_ > 0; }
  /// Updates the bounds of the content after many items changed, and repaints the scene.
  void RefreshContent();

  // Coordinates
  TPoint ScrollOffset() const { return scrollOffset_; }
  int EdgeMargin() const { return DispMetrics().ScaleFloor(15); }
  float ZoomX() const { return zoomX_; }
  float ZoomY() const { return zoomY_; }
  /// Ignores values that are negative, nearly 0 or extremely large.
  void SetZoom(float x, float y);
  /// Returns the bounds of all items, in layout pixels.
  const TRect& ContentBounds() const { return contentBounds_; }
  void UpdateContentBounds();

  // Mouse
  virtual TSceneHit HitTest(TShiftState shift, float x, float y);
  const TSceneHit& Hover() const { return hover_; }
  void SetHover(const TSceneHit& hit);
  /// Updates the hint after the object under the mouse was renamed or removed.
  void UpdateHoverHint();
  int DragMode() const { return dragMode_; }
  TPointF DragPoint() const { return dragPoint_; }
  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  /// Escape cancels a drag and undoes its changes.
  void KeyDown(std::uint16_t& key, TShiftState shift) override;
  /// Passes the hint for the object under the mouse to the application. Called on every tick of the interface.
  virtual void UpdateHint();

  /// Fills the menu that opens over the empty scene.
  virtual void BuildPopupMenu(TQuickPopupMenu&) {}

  void PaintBackground() override;

 protected:
  /// The items to paint. During a drag, the items that do not move are painted only once.
  enum class TPart { All, Unmoved, Moved };
  virtual void ComputeContentBounds();
  virtual void PaintContent(TDIB&) {}

  // Derived scenes override these for their own parts.
  virtual TCursor GetPartCursor(const TSceneHit& hit) { return hit.Part == ItemPart ? crHandPoint : crDefault; }
  virtual String GetPartHint(const TSceneHit&) { return u"|^d"; }
  /// Returns the part that is highlighted under the mouse.
  virtual TSceneHit GetHoverTarget(const TSceneHit& hit) { return hit.Part == ItemPart ? hit : TSceneHit(); }
  virtual void HoverEnter(const TSceneHit&) {}
  virtual void HoverLeave(const TSceneHit&) {}

  // Drags. `grabOffset` is the position of the pointer relative to the item's anchor.
  virtual bool StartInteraction(int x, int y, TShiftState shift, const TSceneHit& hit);
  void BeginDrag(int mode, TShiftState shift, TSceneItem* item, TPointF start, TPointF grabOffset = {});
  virtual void DragBy(float dx, float dy, TShiftState shift);
  virtual void DragFinished(TShiftState, TPointF) {}
  /// Undoes the changes of a drag that the user cancels.
  virtual void UndoDrag();
  /// Returns whether the pointer may reappear on the dragged object instead of where the drag began.
  virtual bool CanRestoreCursor(TShiftState) { return true; }
  void DragMouseMove(TShiftState shift, TPoint at);
  /// Repaints what a step of the drag has changed.
  virtual void InvalidateDrag() { Invalidate(); }
  void EndDrag(TShiftState shift);
  void DoSelectionChanged();

  TPart paintedPart_ = TPart::All;
  TSceneItem* dragItem_ = nullptr;
  TPointF dragPoint_, grabOffset_;
  TPointF movedBy_;   // total movement of the items, in layout pixels
  TPoint dragStart_;  // where the button was pressed
  TRect dragRect_;    // rubber band or zoom rectangle, in client pixels
  int dragMode_ = dmNone;
  TSceneOptions options_ = soCaptions | soSelect | soMargins | soClickToFront | soCentreAnchor;

 private:
  template <class Notify>
  void NotifyListeners(Notify notify);
  void UpdateMetrics();
  void UpdateScrollOffset();
  void MoveDraggedItems(float dx, float dy);

  std::vector<std::unique_ptr<TSceneItem>> items_;
  std::vector<TSceneItem*> selection_;
  TRect contentBounds_;
  TPoint scrollOffset_;
  float zoomX_ = 1, zoomY_ = 1;
  int updateLock_ = 0;
  TSceneHit hover_;
  String lastHint_;
  std::uint32_t lastDragEnd_ = 0;
  bool viewActive_ = false;
};

/// The context menu that all scenes and their items share. It exists as long as there is a scene.
TQuickPopupMenu& ScenePopupMenu();
/// The screen position at which the context menu was last opened.
TPoint ScenePopupPoint();

}  // namespace meshlo
