#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "editor/Minimap.h"
#include "editor/Scene.h"
#include "editor/ZoomStack.h"

namespace meshlo {

/// A scene that the user can scroll and zoom: the wheel zooms with Shift, Control or Alt, the middle button pans, the
/// right button with Control draws a rectangle to zoom to, and a double click switches between all content and the
/// previous view.
class TPanZoomScene : public TScene {
  MESHLO_CLASS(TPanZoomScene, TScene)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Notification(TComponent* component, ComponentOperation operation) override;
  void SetParent(TWinControl* value) override;
  void Resize() override;
  void SetViewActive(bool value) override;
  void ScrollerChanged(TObject* sender) override;
  void SetOptions(TSceneOptions value) override;
  void UpdateHint() override;

  /// A sibling of the scene, which is deleted with the scene.
  TMinimap* Minimap() const { return minimap_; }
  /// Makes the minimap tiny and puts it in the lower right corner.
  void ResetMinimap();

  // The view as projects store it
  static constexpr std::size_t ViewStateSize = 324;
  std::vector<std::byte> GetViewState();
  /// Sets the view that the scene has when it is next shown. If the state is of another kind or empty, all content is
  /// shown. A hidden scene gets its zoom immediately.
  void SetViewState(std::span<const std::byte> state);

  /// Multiplies the zoom by `factor`. What is under `point`, in client pixels, stays there.
  void ZoomAt(TPointF point, TPointF factor);
  TRectF ClientRectToScene(const TRectF& rect) const;
  TRectF VisibleSceneRect();
  void ShowRect(bool animate, const TRectF& rect);
  void ZoomToContent(bool animate);
  /// Shows all content with as little change of the zoom as possible, but never so small that items cover each other.
  /// If the content does not fit then, the user can scroll.
  void BringContentIntoView();
  /// Zooms in if items cover each other only because of the zoom, or because they have grown.
  void SeparateItems();
  /// Shows all content, or goes back to the previous view.
  void ToggleZoomAll(bool toAll);
  /// Shows the previous view. Repeated calls alternate between the last two views.
  void ZoomBack();
  bool CanZoomBack() const { return history_.Count() >= 2; }
  bool IsFitAllOnTop() const { return IsFitAll(history_.Peek()); }
  struct TViews {
    TRectF Current, Previous;
  };
  TViews GetZoomRects() const;

  bool DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) override;
  void DoGesture(const TGestureEventInfo& info, bool& handled) override;
  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  void DoContextPopup(TPoint mousePos, bool& handled) override;
  /// The keys 1 to 4 place the minimap, M shows or hides it, and Shift+M changes its size.
  void KeyDown(std::uint16_t& key, TShiftState shift) override;
  void PaintBackground() override;

 protected:
  void ComputeContentBounds() override;
  void DragBy(float dx, float dy, TShiftState shift) override;
  /// Called after the content was scrolled, zoomed or resized.
  void ViewChanged();
  void HoverEnter(const TSceneHit&) override { minimap_->Invalidate(); }
  void HoverLeave(const TSceneHit&) override { minimap_->Invalidate(); }
  /// Scrolls until the dragged point is inside the margins. The point moves with the content.
  void AutoScrollToDragPoint();
  void RecordView();
  /// Returns the client area inside the margins of the content.
  TRect GetContentClientRect();

  TZoomStack history_;  // the top entry follows the current view

 private:
  struct TZoomRange {
    float Min, Fitting;  // Fitting is the largest zoom that shows all content
  };
  struct TZoomRanges {
    TZoomRange X, Y;
  };
  TZoomRanges ZoomRanges();
  TPointF MinZoomWithoutOverlap() const;
  void ApplyVisibleRect(const TRectF& rect);
  void UpdateScrollRanges();
  /// Returns the area outside which a drag scrolls the view.
  TRect DragArea();
  void ScrollInto(const TRectF& rect);
  void DragZoomRect();
  void PaintZoomRect(TDIB& image);
  void ApplyPendingView();
  bool ShowsAll(const TRectF& view) const;
  void AnimationStep();
  static void Animate(void* self) { static_cast<TPanZoomScene*>(self)->AnimationStep(); }

  bool zoomsX_ = false, zoomsY_ = false;  // axes that the middle button is zooming
  bool drawsRect_ = false;                // the right button draws a rectangle, and opens no menu
  TPointF zoomAnchor_, lastZoomPoint_;
  float lastPinchDistance_ = 0;
  TPoint panScroll_, panPoint_;  // at the start of a pan gesture
  TRectF animateFrom_, animateTo_;
  float animateStep_ = 1, animatePos_ = 0;
  bool animating_ = false;
  TMinimap* minimap_ = nullptr;  // owned; nullptr if the common parent has deleted it
  bool hoverOutdated_ = false;   // the view has changed since the highlight was updated
  /// Set until the scene has applied it in its final size. An array, because memory that another thread may be saving
  /// must not be freed.
  std::optional<std::array<std::byte, ViewStateSize>> pendingView_;
  TPoint pendingViewSize_;    // size of the scene when the view was last applied
  int pendingViewTicks_ = 0;  // ticks since the size last changed
  TPointF appliedZoom_;       // zoom after the view was last applied
  TPoint appliedScroll_;      // scroll position after the view was last applied
};

}  // namespace meshlo
