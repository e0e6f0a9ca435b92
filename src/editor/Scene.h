#pragma once

#include <memory>
#include <vector>

#include "editor/SceneItem.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "toolkit/scrolling/VectorPanel.h"

namespace meshlo {

/// What a scene shows and allows. A set; projects keep the first one.
using TSceneOptions = std::uint8_t;
constexpr TSceneOptions soCaptions = 1;
constexpr TSceneOptions soSelect = 2;
constexpr TSceneOptions soMargins = 8;
constexpr TSceneOptions soClickToFront = 16;
constexpr TSceneOptions soCentreAnchor = 64;  // an item's position is its centre, not its top left corner
constexpr TSceneOptions soPanInertia = 128;

/// What the mouse does. Derived scenes go on from 100.
enum TSceneDragMode : int {
  dmNone,
  dmMoveItems,
  dmRubberBand,
  dmClicked,  // the press was all
  dmZoomRect,
};

/// Hears of a scene's items. Borrowed by the scene.
class TSceneListener {
 public:
  virtual ~TSceneListener() = default;
  virtual void SelectionChanged(TScene&) {}
  virtual void ItemAdded(TScene&, TSceneItem&) {}
  virtual void ItemRemoved(TScene&, TSceneItem&) {}
  virtual void ItemMovedToFront(TScene&, TSceneItem&) {}
};

/// An area with items that are moved and selected with the mouse. Positions are scaled by the display and by the zoom,
/// sizes only by the display: an item is as large at every zoom.
class TScene : public TVectorPanel {
  MESHLO_CLASS(TScene, TVectorPanel)
 public:
  static constexpr int Limit = 8388607;  // of layout positions, both ways

  TNotifyEvent OnSelectionChanged;
  std::vector<TSceneListener*> Listeners;
  int MarginX = 0, MarginY = 0;  // before and behind the content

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
  /// While the scene's page is the one that is shown.
  bool ViewActive() const { return viewActive_; }
  virtual void SetViewActive(bool value) { viewActive_ = value; }

  // Items, the front-most first
  const std::vector<std::unique_ptr<TSceneItem>>& Items() const { return items_; }
  TSceneItem& AddItem(std::unique_ptr<TSceneItem> item);
  /// The caller gets the item back.
  std::unique_ptr<TSceneItem> RemoveItem(TSceneItem& item);
  void Clear();
  void BringItemToFront(TSceneItem& item);
  void UpdateAllItems(bool keepControls = false);

  // Selection. Only the user's own changes are told to listeners.
  const std::vector<TSceneItem*>& Selection() const { return selection_; }
  void SelectItem(TSceneItem& item);
  void DeselectItem(TSceneItem& item);
  void ToggleItemSelection(TSceneItem& item);
  void ClearSelection();
  void SelectInRect(const TRect& rect);
  enum class TAlignment { Top, Left, Bottom, Right, CentreX, CentreY };
  /// To the edge or centre of one item.
  void AlignSelection(TAlignment alignment, const TSceneItem& reference);

  /// Nothing is painted or measured while a lock is held, as when a project is loaded. Locks nest.
  void ChangeUpdateLock(bool lock);
  bool UpdateLocked() const { return updateLock_ > 0; }
  /// After many items changed.
  void RefreshContent();

  // Coordinates
  TPoint ScrollOffset() const { return scrollOffset_; }
  int EdgeMargin() const { return DispMetrics().ScaleFloor(15); }
  float ZoomX() const { return zoomX_; }
  float ZoomY() const { return zoomY_; }
  /// Nearly 0 is ignored.
  void SetZoom(float x, float y);
  /// Around all items, in layout pixels.
  const TRect& ContentBounds() const { return contentBounds_; }
  void UpdateContentBounds();

  // Mouse
  virtual TSceneHit HitTest(TShiftState shift, float x, float y);
  const TSceneHit& Hover() const { return hover_; }
  void SetHover(const TSceneHit& hit);
  /// After what the mouse is over has got another text, or is gone.
  void HintAtHover();
  int DragMode() const { return dragMode_; }
  TPointF DragPoint() const { return dragPoint_; }
  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  /// Escape ends a drag and leaves everything as it was.
  void KeyDown(std::uint16_t& key, TShiftState shift) override;
  /// Tells the application the text for what the mouse is over. Called on every tick of the interface.
  virtual void UpdateHint();

  /// Fills the menu that opens over the empty scene.
  virtual void BuildPopupMenu(TQuickPopupMenu&) {}

  void PaintBackground() override;

 protected:
  /// Which items are painted. While some are dragged, the others are painted once.
  enum class TPart { All, Standing, Moved };
  virtual void ComputeContentBounds();
  virtual void PaintContent(TDIB&) {}

  // Answers of derived scenes for their own parts
  virtual TCursor GetPartCursor(const TSceneHit& hit) { return hit.Part == 0 ? crHandPoint : crDefault; }
  virtual String GetPartHint(const TSceneHit&) { return u"|^d"; }
  /// Which of it lights up under the mouse.
  virtual TSceneHit GetHoverTarget(const TSceneHit& hit) { return hit.Part == 0 ? hit : TSceneHit(); }
  virtual void HoverEnter(const TSceneHit&) {}
  virtual void HoverLeave(const TSceneHit&) {}

  // Drags. `grabOffset` is the pointer's place in the item.
  virtual bool StartInteraction(int x, int y, TShiftState shift, const TSceneHit& hit);
  void BeginDrag(int mode, TShiftState shift, TSceneItem* item, TPointF start, TPointF grabOffset = {});
  virtual void DragBy(float dx, float dy, TShiftState shift);
  virtual void DragFinished(TShiftState, TPointF) {}
  /// Takes back what the drag has changed, before it ends.
  virtual void UndoDrag();
  /// Whether the pointer may come back at another place than where it began.
  virtual bool CanRestoreCursor(TShiftState) { return true; }
  void DragMouseMove(TShiftState shift);
  /// Has painted what a step of the drag has changed.
  virtual void InvalidateDrag() { Invalidate(); }
  void EndDrag(TShiftState shift);
  void DoSelectionChanged();

  TPart paintedPart_ = TPart::All;
  TSceneItem* dragItem_ = nullptr;
  TPointF dragPoint_, grabOffset_;
  TPointF movedBy_;   // the items, in layout pixels
  TPoint dragStart_;  // where the button went down
  TRect dragRect_;    // of a rubber band, in client pixels
  int dragMode_ = dmNone;
  TSceneOptions options_ = soCaptions | soSelect | soMargins | soClickToFront | soCentreAnchor;

 private:
  template <class Notify>
  void NotifyListeners(Notify notify);
  void UpdateMetrics();
  void UpdateScrollOffset();
  void MoveDraggedItems(float dx, float dy);
  void DragToRelease(TShiftState shift, TPoint release);

  std::vector<std::unique_ptr<TSceneItem>> items_;
  std::vector<TSceneItem*> selection_;
  TRect contentBounds_;
  TPoint scrollOffset_;
  float zoomX_ = 1, zoomY_ = 1;
  int updateLock_ = 0;
  TSceneHit hover_;
  TPoint unheard_;  // the way that the pointer went between an event of the drag and the time when it was heard
  String lastHint_;
  std::uint32_t lastDragEnd_ = 0;
  bool viewActive_ = false;
};

/// The menu that all scenes and their items share. It lives while there is a scene.
TQuickPopupMenu& ScenePopupMenu();
/// Where on the screen it opened last.
TPoint ScenePopupPoint();

}  // namespace meshlo
