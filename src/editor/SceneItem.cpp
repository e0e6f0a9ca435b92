/*
 * Lays out one item of a scene and connects it to the paint box that shows it. Moves, selection
 * changes and scene updates lead to UpdateScreenPositions, which turns the layout position into an
 * anchor, the item's rectangle, the control's rectangle and the extent, in that order. Painting
 * then shifts client rectangles into the paint box, and mouse events are shifted the other way and
 * handed to the scene.
 */
#include "editor/SceneItem.h"

#include <algorithm>

#include "bindings/abi/GlyphFont.h"
#include "editor/Scene.h"
#include "platform/Numbers.h"

namespace meshlo {
namespace {

constexpr int SelectionMargin = 8, FrameOutset = 5;  // around a selected item, in pixels at 96 per inch
constexpr TPixel SelectionColor = 0xFFFFB870;

}  // namespace

TSceneItem::TSceneItem(TScene& scene) : scene_(scene), paintBox_(New<TQuickPaintBox>(&scene)) {
  paintBox_->SetTransparent(true);
  paintBox_->SetShowHint(false);
  paintBox_->Tag = reinterpret_cast<std::int64_t>(this);
  // Needs a scene whose Create has run, because that is what makes the shared menu.
  paintBox_->SetPopupMenu(&ScenePopupMenu());
  paintBox_->OnPaint = On<&TSceneItem::PaintBoxPaint>(this);
  paintBox_->OnMouseDown = On<&TSceneItem::PaintBoxMouseDown>(this);
  paintBox_->OnMouseMove = On<&TSceneItem::PaintBoxMouseMove>(this);
  paintBox_->OnMouseUp = On<&TSceneItem::PaintBoxMouseUp>(this);
  paintBox_->SetParent(&scene);
}

// paintBox_ is already null here if TScene::Clear has freed the control.
TSceneItem::~TSceneItem() { FreeAndNil(paintBox_); }

void TSceneItem::SetPosition(float x, float y) {
  const TDispMetrics& metrics = scene_.DispMetrics();
  MoveTo(static_cast<float>(metrics.ScaleFloor(x)), static_cast<float>(metrics.ScaleFloor(y)));
}

// Reverses the zoom that UpdateScreenPositions applies: at zoom 2, a point 300 pixels from the
// origin is layout position 150.
void TSceneItem::SetZoomedPosition(float x, float y) { MoveTo(x / scene_.ZoomX(), y / scene_.ZoomY()); }

void TSceneItem::MoveTo(float x, float y, bool store) {
  const auto inside = [](float value, float half) {
    // Keeps the item's edges, not just its center, within the limit: with a width of 50, the
    // position stays between -8388582 and 8388582. The size comes from the previous layout.
    return std::max(half - TScene::Limit, std::min(value, TScene::Limit - half));
  };
  position_ = {inside(x, static_cast<float>(itemRect_.Width()) / 2),
               inside(y, static_cast<float>(itemRect_.Height()) / 2)};
  if (store) {
    const float scale = scene_.DispMetrics().Scale;
    scenePosition_ = {position_.X / scale, position_.Y / scale};
  }
  UpdateScreenPositions();
}

void TSceneItem::SetSelected(bool value) {
  selected_ = value;
  UpdateScreenPositions();
}

void TSceneItem::UpdateScreenPositions(bool keepControl) {
  const TPointF own = GetSize();
  TPointF center = position_;
  if (!scene_.Has(soCentreAnchor)) center = {center.X + own.X / 2, center.Y + own.Y / 2};
  const TPoint scroll = scene_.ScrollOffset();
  const bool margins = scene_.Has(soMargins);
  // The zoom spreads the centers but leaves sizes alone. With scroll -30, margin 15, position 100
  // and zoom 2, the anchor is -15 + 200 = 185, and an item 50 wide spans 160 to 210.
  anchor_ = {static_cast<float>(scroll.X + (margins ? scene_.MarginX : 0)) + center.X * scene_.ZoomX(),
             static_cast<float>(scroll.Y + (margins ? scene_.MarginY : 0)) + center.Y * scene_.ZoomY()};
  const TPoint at{RoundToInt(anchor_.X), RoundToInt(anchor_.Y)};
  itemRect_.Left = at.X - RoundToInt(own.X / 2);
  itemRect_.Top = at.Y - RoundToInt(own.Y / 2);
  // Adding the rounded size to the left edge, instead of rounding the right edge itself, keeps the
  // width constant while the item moves.
  itemRect_.Right = itemRect_.Left + RoundToInt(own.X);
  itemRect_.Bottom = itemRect_.Top + RoundToInt(own.Y);

  int left = itemRect_.Left, top = itemRect_.Top;
  TPointF size = own;
  captionRect_ = {};
  // Runs before the selection margin is added, so the frame surrounds the caption too.
  LayoutCaption(left, top, size);
  if (scene_.Has(soSelect) && selected_) {
    const int margin = scene_.DispMetrics().ScaleFloor(SelectionMargin);
    left -= margin;
    top -= margin;
    size.X += static_cast<float>(2 * margin);
    size.Y += static_cast<float>(2 * margin);
  }
  // A control that would start before the layout's origin is shifted and keeps its size.
  left = std::max(left, scroll.X);
  top = std::max(top, scroll.Y);
  controlRect_ = {left, top, left + RoundToInt(size.X), top + RoundToInt(size.Y)};
  // Carries the unzoomed pixel distance over to the layout position: with center 100, anchor 185
  // and left edge 160, the extent starts at 100 - 25 = 75.
  extent_.Left = center.X - static_cast<float>(at.X - left);  // does not depend on the zoom
  extent_.Top = center.Y - static_cast<float>(at.Y - top);
  extent_.Right = extent_.Left + size.X;
  extent_.Bottom = extent_.Top + size.Y;
  if (!keepControl) paintBox_->SetBoundsRect(controlRect_);
}

// Expects itemRect_ to be set. The arguments come in as the item's own rectangle and go out
// enlarged to hold the caption, or unchanged if there is none.
void TSceneItem::LayoutCaption(int& left, int& top, TPointF& size) {
  const String caption = GetCaption();
  if (caption.empty() || !scene_.Has(soCaptions)) return;
  const TDispMetrics& metrics = scene_.DispMetrics();
  double textWidth = 0, textHeight = 0;
  scene_.QuickFont()->TextExtentF(caption, textWidth, textHeight,
                                  TextNoAccelerator | TextReturnRect | TextReturnCovered);
  const int width = RoundToInt(textWidth) + metrics.ScaleFloor(1),
            height = RoundToInt(textHeight) + metrics.ScaleFloor(1);
  captionRect_.Left = itemRect_.Left + RoundToInt(itemRect_.Width() * 0.5) - RoundToInt(width * 0.5);
  captionRect_.Top = itemRect_.Bottom + RoundToInt(height * 0.5) - metrics.ScaleFloor(8);
  captionRect_.Right = captionRect_.Left + width + metrics.ScaleFloor(6);
  captionRect_.Bottom = captionRect_.Top + height + metrics.ScaleFloor(1);
  // The user cannot scroll to anything before the origin of the layout.
  captionRect_ = captionRect_.Moved(std::max(scene_.ScrollOffset().X - captionRect_.Left, 0), 0);
  // For an item from 160 to 210 with a caption from 145 to 231, left becomes 145 and the width 86.
  left = std::min(left, captionRect_.Left);
  size.X = std::max(size.X, static_cast<float>(captionRect_.Right - left));
  size.Y = std::max(size.Y, static_cast<float>(captionRect_.Bottom - top));
}

void TSceneItem::Paint(TDIB& image) {
  const String caption = scene_.Has(soCaptions) ? GetCaption() : String();
  if (!caption.empty()) {
    const TRect place = captionRect_.Moved(-controlRect_.Left, -controlRect_.Top);
    const auto draw = [&](int dx, int dy, TPixel color, int alpha) {
      TRect rect = place.Moved(dx, dy);
      image.DrawTextRect(*scene_.QuickFont(), caption, rect, TextNoAccelerator, color, alpha);
    };
    // Dark edges keep the text legible on any background.
    const int edge = scene_.DispMetrics().ScaleFloor(1);
    for (const TPoint at : {TPoint{-edge, 0}, TPoint{edge, 0}, TPoint{0, -edge}, TPoint{0, edge}})
      draw(at.X, at.Y, 0xFF000000, 112);
    // The white text comes last, so that the dark copies do not cover it.
    draw(0, 0, 0xFFFFFFFF, 256);
  }
}

void TSceneItem::PaintSelection(TDIB& image) {
  const TDispMetrics& metrics = scene_.DispMetrics();
  // At 96 per inch this is 8 - 5 = 3, which leaves the frame 5 pixels outside the item and its
  // caption. The image is the scene's own, so controlRect_ needs no shift.
  const int inset = metrics.ScaleFloor(SelectionMargin) - metrics.ScaleFloor(FrameOutset);
  image.VectorFillPillow(SelectionColor, 160, 4, 0.03125, ToRectD(Grown(controlRect_, -inset)));
}

TSceneHit TSceneItem::HitTest(TShiftState, float x, float y) {
  // Only the item's own rectangle reacts; the caption and the selection margin do not count as
  // hits.
  if (!itemRect_.Contains({RoundToInt(x), RoundToInt(y)})) return {};
  return {ItemPart, this, 0};
}

void TSceneItem::BringToFront() {
  if (paintBox_->Visible()) paintBox_->BringToFront();
}

void TSceneItem::PaintBoxPaint(TObject*) { Paint(*paintBox_->QuickCanvas().DIB); }

void TSceneItem::PaintBoxMouseDown(TObject*, TMouseButton button, TShiftState shift, int x, int y) {
  // The scene expects its own client coordinates: a press at 10 in a box whose left edge is 145
  // arrives as 155.
  scene_.MouseDown(button, shift, x + paintBox_->Left(), y + paintBox_->Top());
}

void TSceneItem::PaintBoxMouseMove(TObject*, TShiftState shift, int x, int y) {
  scene_.MouseMove(shift, x + paintBox_->Left(), y + paintBox_->Top());
}

void TSceneItem::PaintBoxMouseUp(TObject*, TMouseButton button, TShiftState shift, int x, int y) {
  // CanceledPress is a marker and not a place, so it is passed on unchanged; with the offset
  // added, the scene could no longer recognize it.
  const TPoint at = TPoint{x, y} == CanceledPress ? CanceledPress : TPoint{x + paintBox_->Left(), y + paintBox_->Top()};
  scene_.MouseUp(button, shift, at.X, at.Y);
}

}  // namespace meshlo
