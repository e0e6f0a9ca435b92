#pragma once

#include "editor/SceneItem.h"
#include "toolkit/scrolling/VectorPanel.h"

namespace meshlo {

class TPanZoomScene;

enum TMinimapCommand : std::uint8_t {
  mcTopLeft,
  mcTopRight,
  mcBottomRight,
  mcBottomLeft,
  mcTiny,
  mcMedium,
  mcLarge,
  mcNextSize,
  mcToggleShown,
};

/// The corner in which a minimap is docked. Projects store the numbers.
enum class TMinimapCorner : std::uint8_t { Free, TopLeft, TopRight, BottomRight, BottomLeft };
enum class TMinimapSize : std::uint8_t { ByHand = 1, Restored = 2, Tiny = 4, Medium = 5, Large = 6 };

/// A small overview that floats over a scene. It shows all items, the visible part of the scene, and the previous view.
/// The user scrolls the scene by dragging the visible part, moves the minimap by dragging it elsewhere, and resizes it
/// at its corners.
class TMinimap : public TVectorPanel {
  MESHLO_CLASS(TMinimap, TVectorPanel)
 public:
  struct TLook {
    TPixel Color;
    int Alpha;
  };

  TNotifyEvent OnChange;  // called after a command, or after a project was loaded
  /// Can change the look of an item. By default items are gray, and lighter under the mouse.
  Event<void(TSceneItem& item, TLook& look)> OnGetItemColor;

  using Super::Create;
  void Create(TPanZoomScene& scene);
  void Resize() override;

  void Command(TMinimapCommand command);
  TMinimapCorner Corner() const { return corner_; }
  void SetCorner(TMinimapCorner value);
  TMinimapSize SizeMode() const { return sizeMode_; }
  void SetSizeMode(TMinimapSize value);
  /// Restores what a project has saved.
  void Restore(const TRect& bounds, TMinimapSize size, TMinimapCorner corner, bool visible);
  /// Updates size and position after the size of the scene or of its content changed.
  void UpdateLayout();

  bool DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) override;
  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  void PaintBackground() override;
  TRect GetOpaqueRect() override { return {}; }

 private:
  enum class TDrag : std::uint8_t { None, Move, Resize, View };

  TRect ParkingArea() const;
  TRect ContentRect() const;
  /// Returns the size of a layout pixel on the minimap.
  TPointF Scale() const;
  TRect ToMinimap(const TRectF& sceneRect) const;
  TMinimapCorner HandleAt(TPoint point) const;
  TDrag DragAt(TPoint point) const;
  TMinimapCorner AnchoredCorner() const;
  void PlaceInCorner(TMinimapCorner corner);
  /// Moves the minimap, as far as it fits, and anchors it to the nearest edges.
  void Place(int left, int top);
  void SetSize(int width, int height);
  void DragSize(int dx, int dy);
  void DragView();
  void SnapToCorner();
  void HoverChanged(TObject*) { Invalidate(); }
  /// Returns a corner of what is being dragged, in coordinates of the scene's parent.
  TPoint DraggedPoint() const;

  TPanZoomScene* scene_ = nullptr;  // borrowed
  TMinimapSize sizeMode_ = TMinimapSize::Tiny;
  TMinimapCorner corner_ = TMinimapCorner::BottomRight;
  TDrag drag_ = TDrag::None;
  TMinimapCorner handle_ = TMinimapCorner::Free;  // the corner that the user drags
  // Pointer movement that is not applied yet because an edge stops the minimap. For the view, all movement since the
  // press.
  TPoint pendingMove_;
  TPoint viewStart_;  // scroll position at the press
  TPoint dragStart_;  // DraggedPoint at the press
  bool moved_ = false;
};

}  // namespace meshlo
