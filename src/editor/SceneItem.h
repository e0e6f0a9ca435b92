#pragma once

#include "raster/FloatGeometry.h"
#include "toolkit/painting/QuickPaintBox.h"

namespace meshlo {

class TQuickPopupMenu;
class TScene;

struct TPointF {
  float X = 0;
  float Y = 0;
  bool operator==(const TPointF&) const = default;
};

/// The part of a scene that is a TSceneItem. Derived scenes define further parts.
constexpr int ItemPart = 0;

/// The object under a point of a scene. Part is -1 for nothing.
struct TSceneHit {
  int Part = -1;
  void* Object = nullptr;
  float Distance = 0;  // the hit with the smallest distance wins

  explicit operator bool() const { return Part >= 0; }
  bool operator==(const TSceneHit& other) const { return Part == other.Part && Object == other.Object; }
};

/// An object of a scene, with the control that shows it.
class TSceneItem {
 public:
  explicit TSceneItem(TScene& scene);
  virtual ~TSceneItem();
  TSceneItem(const TSceneItem&) = delete;
  TSceneItem& operator=(const TSceneItem&) = delete;

  TScene& Scene() const { return scene_; }
  TQuickPaintBox* PaintBox() const { return paintBox_; }

  // Position. Projects store scene units, which are pixels at 96 per inch. Layout pixels are pixels of the display,
  // before the zoom.
  TPointF Position() const { return position_; }
  TPointF ScenePosition() const { return scenePosition_; }
  /// Takes scene units.
  void SetPosition(float x, float y);
  /// Takes client pixels from the origin of the layout.
  void SetZoomedPosition(float x, float y);
  /// Takes layout pixels. With `store` false, the position that projects store does not change.
  virtual void MoveTo(float x, float y, bool store = true);
  /// Called after the scale of the display changed.
  virtual void Rescale() { SetPosition(scenePosition_.X, scenePosition_.Y); }

  bool Selected() const { return selected_; }
  void SetSelected(bool value);

  // In client pixels of the scene
  TPointF Anchor() const { return anchor_; }
  const TRect& ItemRect() const { return itemRect_; }
  /// The item with its caption and selection frame.
  const TRect& ControlRect() const { return controlRect_; }
  /// The same in layout pixels.
  const TRectF& Extent() const { return extent_; }

  virtual TPointF GetSize() { return {50, 50}; }
  virtual String GetCaption() { return {}; }
  virtual TSceneHit HitTest(TShiftState shift, float x, float y);
  virtual void BuildPopupMenu(TQuickPopupMenu&) {}
  virtual void BringToFront();
  /// Paints the selection frame, which is behind everything else that the scene and its items show.
  void PaintSelection(TDIB& image);
  /// `keepControl` is true if the panel has already moved the control.
  void UpdateScreenPositions(bool keepControl = false);

 protected:
  /// Paints the item, in coordinates of the paint box.
  virtual void Paint(TDIB& image);
  virtual void LayoutCaption(int& left, int& top, TPointF& size);
  /// The item's own rectangle in the paint box.
  TRect LocalItemRect() const { return itemRect_.Moved(-controlRect_.Left, -controlRect_.Top); }

  TRect captionRect_;  // in client pixels

 private:
  friend class TScene;
  void PaintBoxPaint(TObject*);
  void PaintBoxMouseDown(TObject*, TMouseButton button, TShiftState shift, int x, int y);
  void PaintBoxMouseMove(TObject*, TShiftState shift, int x, int y);
  void PaintBoxMouseUp(TObject*, TMouseButton button, TShiftState shift, int x, int y);

  TScene& scene_;
  TQuickPaintBox* paintBox_;  // owned
  TPointF position_, scenePosition_;
  TPointF anchor_;
  TRect itemRect_, controlRect_;
  TRectF extent_;
  bool selected_ = false;
};

}  // namespace meshlo
