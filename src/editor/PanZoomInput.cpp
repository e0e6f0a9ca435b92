/*
 * Turns wheel, touch, mouse and keyboard input into zooming, scrolling and minimap commands.
 * Zooming by wheel, pinch or middle button ends in ZoomAt with a factor for each axis, while a
 * rectangle drawn with the right button goes through the view history to ShowRect. A mouse drag
 * keeps its state between events: MouseDown sets it up, MouseMove or DragBy advances it and
 * MouseUp ends it.
 */
#include <algorithm>
#include <cmath>

#include "editor/PanZoomScene.h"
#include "platform/Numbers.h"

namespace meshlo {

// A movement of 20 pixels changes the zoom by a factor of 1.1.
constexpr float ZoomPerPixel = 0.005f;

bool TPanZoomScene::DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) {
  if (shift & (ssShift | ssAlt | ssCtrl)) {
    const TPoint at = ScreenToClient(mousePos);
    const float factor = wheelDelta < 0 ? 0.9f : 1.1f;
    // Ctrl leaves the horizontal zoom alone and Alt the vertical one; Shift by itself zooms both
    // axes.
    ZoomAt({static_cast<float>(at.X), static_cast<float>(at.Y)},
           {shift & ssCtrl ? 1 : factor, shift & ssAlt ? 1 : factor});
  } else if (TNumBar* bar = ScrollBar(shift & ssDouble ? HorizontalAxis : VerticalAxis); bar && bar->MoveMax() > 0) {
    bar->DoMouseWheel(shift, wheelDelta, mousePos);
  }
  // The wheel counts as handled even if no bar can move, so it is not passed on.
  return true;
}

void TPanZoomScene::DoGesture(const TGestureEventInfo& info, bool& handled) {
  const auto distance = static_cast<float>(info.Distance);
  if (info.GestureID == GestureZoom) {
    handled = true;
    if (info.Flags & gfBegin) {
      zoomAnchor_ = {static_cast<float>(info.Location.X), static_cast<float>(info.Location.Y)};
      lastPinchDistance_ = distance;
    } else if (!(info.Flags & gfEnd) && distance > 0) {
      // Each event contributes the change since the one before: from 200 to 220 the factor is 1 +
      // 20 * 0.005 = 1.1.
      const float factor = 1 + (distance - std::exchange(lastPinchDistance_, distance)) * ZoomPerPixel;
      ZoomAt(zoomAnchor_, {factor, factor});
    }
  } else if (info.GestureID == GesturePan) {
    handled = true;
    if (info.Flags & gfBegin) {
      // A scene that is still gliding must stop first, or the stored start position would be
      // outdated at once.
      StopInertia();
      panScroll_ = {HPos(), VPos()};
      panPoint_ = info.Location;
    } else if (info.Flags & gfEnd) {
      for (const TScrollAxis axis : {HorizontalAxis, VerticalAxis}) {
        if (TNumBar* bar = ScrollBar(axis)) bar->EndGesture();
      }
    } else {
      // The target is computed from the start of the gesture and not from the last event, so
      // rounding and skipped events do not add up. Moving 30 pixels to the left scrolls 30 pixels
      // to the right.
      ScrollTo(HorizontalAxis, panScroll_.X + panPoint_.X - info.Location.X, smAnimate | smDrag);
      ScrollTo(VerticalAxis, panScroll_.Y + panPoint_.Y - info.Location.Y, smAnimate | smDrag);
    }
  } else {
    Super::DoGesture(info, handled);
  }
}

void TPanZoomScene::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  const TPointF point{static_cast<float>(x), static_cast<float>(y)};
  // Set anew by every press, so a mark left by an earlier rectangle cannot suppress a later
  // context menu.
  drawsRect_ = button == mbRight && (shift & ssCtrl) && dragMode_ == dmNone;
  if (button == mbLeft && (shift & ssDouble) && !(shift & (ssShift | ssCtrl))) {
    ToggleZoomAll(!IsFitAllOnTop());
  } else if (button == mbMiddle && (shift & (ssAlt | ssCtrl)) && !GetCaptureControl()) {
    zoomsX_ = shift & ssAlt;
    zoomsY_ = shift & ssCtrl;
    // zoomAnchor_ stays where the button was pressed, while lastZoomPoint_ follows the mouse.
    zoomAnchor_ = lastZoomPoint_ = point;
    return SetQuickCapture(this);
  } else if (drawsRect_) {
    dragStart_ = {x, y};
    dragRect_ = {x, y, x, y};
    BeginDrag(dmZoomRect, shift, nullptr, point);
    return SetQuickCapture(this);
  }
  Super::MouseDown(button, shift, x, y);
}

void TPanZoomScene::MouseMove(TShiftState shift, int x, int y) {
  if (!zoomsX_ && !zoomsY_) return Super::MouseMove(shift, x, y);
  // The difference is last minus current, so moving left or up enlarges.
  const float dx = lastZoomPoint_.X - static_cast<float>(x), dy = lastZoomPoint_.Y - static_cast<float>(y);
  lastZoomPoint_ = {static_cast<float>(x), static_cast<float>(y)};
  // If both axes are zoomed, the whole distance counts for each.
  const float way = std::hypot(dx, dy);
  const auto factor = [&](bool zooms, float d) {
    if (!zooms || d == 0) return 1.f;
    // Each axis keeps its own sign. If both zoom, differences of 3 and 4 pixels count as 5 for
    // each, which gives 1.025 twice.
    return 1 + (zoomsX_ && zoomsY_ ? std::copysign(way, d) : d) * ZoomPerPixel;
  };
  ZoomAt(zoomAnchor_, {factor(zoomsX_, dx), factor(zoomsY_, dy)});
}

void TPanZoomScene::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  zoomsX_ = zoomsY_ = false;
  if (dragMode_ == dmZoomRect) {
    constexpr int smallest = 10;
    // Copied so that the result does not depend on what EndDrag resets.
    const TRect r = dragRect_;
    EndDrag(shift);
    if (r.Width() >= smallest && r.Height() >= smallest) {
      // Must be converted before ShowRect changes zoom and scroll position.
      const TRectF wanted = ClientRectToScene(ToRectF(r));
      // The new view replaces an entry for the whole content instead of being stacked on it.
      if (IsFitAllOnTop()) history_.Pop();
      history_.Push(wanted);
      ShowRect(true, wanted);
    } else {
      // A rectangle below 10 pixels in either direction counts as a click and returns to the
      // previous view.
      ZoomBack();
    }
  }
  Super::MouseUp(button, shift, x, y);
  ReleaseQuickCapture(this);
}

void TPanZoomScene::DoContextPopup(TPoint mousePos, bool& handled) {
  // Releasing the right button after drawing a rectangle must not open the menu. The flag is used
  // up here.
  handled = std::exchange(drawsRect_, false);
  if (!handled) Super::DoContextPopup(mousePos, handled);
}

void TPanZoomScene::DragBy(float dx, float dy, TShiftState shift) {
  if (dragMode_ == dmZoomRect) return DragZoomRect();
  Super::DragBy(dx, dy, shift);
}

void TPanZoomScene::DragZoomRect() {
  // Scrolling shifts dragStart_ and dragPoint_, so it has to happen before the corners are
  // computed.
  AutoScrollToDragPoint();
  const TRect view = DragArea();
  // std::clamp requires that the upper limit is not below the lower one, which the inner max
  // ensures even for an empty view.
  const int x = std::clamp(RoundToInt(dragPoint_.X), view.Left, std::max(view.Left, view.Right - 1));
  const int y = std::clamp(RoundToInt(dragPoint_.Y), view.Top, std::max(view.Top, view.Bottom - 1));
  dragRect_ = {std::min(dragStart_.X, x), std::min(dragStart_.Y, y), std::max(dragStart_.X, x),
               std::max(dragStart_.Y, y)};
}

void TPanZoomScene::PaintBackground() {
  Super::PaintBackground();
  if (dragMode_ == dmZoomRect) PaintZoomRect(*QuickCanvas().DIB);
}

void TPanZoomScene::PaintZoomRect(TDIB& image) {
  constexpr TPixel color = 0xFF70B8FF;
  const TDispMetrics& metrics = DispMetrics();
  const int line = RoundUpToInt(metrics.ScaleFloat(7 / 3.f));
  const TRect& r = dragRect_;
  // A quarter of the shorter side, at most the scaled 6 and at least the line width. With a line
  // of 3 and a limit of 6, a side of 16 gives 4 and a side of 4 gives 3.
  const int radius =
      std::max(line, std::min(RoundToInt(std::min(r.Width(), r.Height()) * 0.25), metrics.ScaleFloor(6)));
  const TRect inner = Grown(r, -line);
  image.SetDrawMode(TDIBPixelMode::pmAdd);
  // Ties the hatching to the corner of the rectangle. Origin and draw mode belong to the image, so
  // both are reset for whatever is painted next.
  image.SetPatternOrigin(static_cast<std::uint8_t>(inner.Left), static_cast<std::uint8_t>(inner.Top));
  image.FillHatchRect(inner, ColorScaleARGB(color, 26), ColorScaleARGB(color, 18), ColorScaleARGB(color, 22), 1);
  image.ClearPatternOrigin();
  image.SetDrawMode(TDIBPixelMode::pmNormal);
  image.FrameRoundRect(r, radius, line, color, 256);
}

void TPanZoomScene::KeyDown(std::uint16_t& key, TShiftState shift) {
  // In the order of the keys 1 to 4, which is clockwise from the top left: key 3 selects index 2,
  // the bottom right.
  constexpr TMinimapCommand places[] = {mcTopLeft, mcTopRight, mcBottomRight, mcBottomLeft};
  if (key >= u'1' && key <= u'4') {
    minimap_->Command(places[key - u'1']);
  } else if (key == u'M') {
    minimap_->Command(shift == ssShift ? mcNextSize : mcToggleShown);
  } else {
    return Super::KeyDown(key, shift);
  }
  // A key of 0 tells the caller that the key has been used.
  key = 0;
}

}  // namespace meshlo
