#pragma once

#include <optional>
#include <span>

#include "editor/Minimap.h"
#include "editor/ZoomStack.h"

namespace meshlo {

/// A scene to move about in: the wheel zooms with Shift, Control or Alt, the middle button pans, the right button with
/// Control draws a rectangle to zoom to, a double click shows everything and goes back.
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

  /// Its sibling; goes with the scene.
  TMinimap* Minimap() const { return minimap_; }
  /// Tiny, in the lower right corner.
  void ResetMinimap();

  // The view as projects keep it
  static constexpr std::size_t ViewStateSize = 324;
  std::vector<std::byte> GetViewState();
  /// What shows as soon as the scene does: without a record of its kind all content.
  void SetViewState(std::span<const std::byte> state);

  /// Keeps what lies under a client point in its place.
  void ZoomAt(TPointF point, TPointF factor);
  TRectF ClientRectToScene(const TRectF& rect) const;
  TRectF VisibleSceneRect();
  void ShowRect(bool animate, const TRectF& rect);
  void ZoomToContent(bool animate);
  /// The same, but the zoom changes no more than that takes, and never draws items so close together that they cover
  /// each other: the rest is left to the scroll bars.
  void BringContentIntoView();
  /// Draws items apart that cover each other only because of the zoom, or because they have grown.
  void KeepItemsApart();
  /// To all content, or back to the view before.
  void ToggleZoomAll(bool toAll);
  /// Repeated, it alternates between the last two views.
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
  /// 1 to 4 place the minimap, M shows it, or with Shift makes it larger.
  void KeyDown(std::uint16_t& key, TShiftState shift) override;
  void PaintBackground() override;

 protected:
  void ComputeContentBounds() override;
  void DragBy(float dx, float dy, TShiftState shift) override;
  /// The content scrolled, zoomed or changed its size.
  void ViewChanged();
  void HoverEnter(const TSceneHit&) override { minimap_->Invalidate(); }
  void HoverLeave(const TSceneHit&) override { minimap_->Invalidate(); }
  /// Scrolls until the dragged point lies inside the margins. It stays on its content.
  void AutoScrollToDragPoint();
  void RecordView();
  /// The client area inside the margins of the content.
  TRect GetContentClientRect();

  TZoomStack history_;  // the top one follows the view

 private:
  struct TZoomRange {
    float Least, Fitting;  // the second is the largest that shows all content
  };
  struct TZoomRanges {
    TZoomRange X, Y;
  };
  TZoomRanges ZoomRanges();
  TPointF LeastZoomApart() const;
  void ApplyVisibleRect(const TRectF& rect);
  void UpdateScrollRanges();
  /// The view scrolls when something is dragged out of it.
  TRect DragArea();
  void ScrollInto(const TRectF& rect);
  void DragZoomRect();
  void PaintZoomRect(TDIB& image);
  void ShowWishedView();
  void AnimationStep();
  static void Animate(void* self) { static_cast<TPanZoomScene*>(self)->AnimationStep(); }

  bool zoomsX_ = false, zoomsY_ = false;  // the middle button, or two fingers
  bool drawsRect_ = false;                // the right button, which then opens no menu
  TPointF zoomAnchor_, lastZoomPoint_;
  float lastPinchDistance_ = 0;
  TPoint panScroll_, panPoint_;  // when a pan began
  TRectF animateFrom_, animateTo_;
  float animateStep_ = 1, animatePos_ = 0;
  bool animating_ = false;
  TMinimap* minimap_ = nullptr;                       // owned, unless their parent is faster
  bool hoverOutdated_ = false;                        // the content moved under the pointer
  std::optional<std::vector<std::byte>> wishedView_;  // until the scene has shown it in its final size
  TPoint wishedViewSize_;                             // of the scene when it showed it last
};

}  // namespace meshlo
