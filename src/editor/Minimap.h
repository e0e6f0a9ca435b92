#pragma once

#include "editor/Scene.h"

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

/// Where a minimap stands; projects keep the numbers.
enum class TMinimapCorner : std::uint8_t { Free, TopLeft, TopRight, BottomRight, BottomLeft };
enum class TMinimapSize : std::uint8_t { ByHand = 1, Restored = 2, Tiny = 4, Medium = 5, Large = 6 };

/// Floats over a scene and shows all of its items, what is visible of them and the view before. It is dragged by its
/// inside and resized by its corners; dragging the visible part scrolls the scene.
class TMinimap : public TVectorPanel {
  MESHLO_CLASS(TMinimap, TVectorPanel)
 public:
  struct TLook {
    TPixel Color;
    int Alpha;
  };

  TNotifyEvent OnChange;  // by a command or a project
  /// May change the look of an item, which is grey, lighter under the mouse.
  Event<void(TSceneItem& item, TLook& look)> OnGetItemColor;

  using Super::Create;
  void Create(TPanZoomScene& scene);
  void Resize() override;

  void Command(TMinimapCommand command);
  TMinimapCorner Corner() const { return corner_; }
  void SetCorner(TMinimapCorner value);
  TMinimapSize SizeMode() const { return sizeMode_; }
  void SetSizeMode(TMinimapSize value);
  /// To what a project says.
  void Restore(const TRect& bounds, TMinimapSize size, TMinimapCorner corner, bool visible);
  /// The content or the scene has another size.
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
  /// Of a layout pixel.
  TPointF Scale() const;
  TRect ToMinimap(const TRectF& sceneRect) const;
  TMinimapCorner HandleAt(TPoint point) const;
  TDrag DragAt(TPoint point) const;
  TMinimapCorner NearestCorner() const;
  void PlaceInCorner(TMinimapCorner corner);
  void Place(int left, int top);
  void SetSize(int width, int height);
  void DragSize(int dx, int dy);
  void DragView();
  void SnapToCorner();
  /// Where the dragged thing is on the scene's parent.
  TPoint DraggedPoint() const;

  TPanZoomScene* scene_ = nullptr;  // borrowed
  TMinimapSize sizeMode_ = TMinimapSize::Tiny;
  TMinimapCorner corner_ = TMinimapCorner::BottomRight;
  TDrag drag_ = TDrag::None;
  TMinimapCorner handle_ = TMinimapCorner::Free;  // that resizes
  TPoint held_;                                   // movement that the edge of the area holds back; all that of a view
  TPoint viewStart_;                              // where the scene was scrolled to at the press
  TPoint dragStart_;                              // the first DraggedPoint
  bool moved_ = false;
};

}  // namespace meshlo
