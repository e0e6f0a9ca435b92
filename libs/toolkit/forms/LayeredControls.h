#pragma once

#include "raster/DIB.h"
#include "toolkit/look/AnimationTimer.h"

namespace meshlo {

class TLayerHelperForm;

/// An image that floats above all windows and ignores the mouse. Subclasses draw it into Layer.
class TLightweightLayeredControl : public TComponent {
  MESHLO_CLASS(TLightweightLayeredControl, TComponent)
 public:
  int Alpha = 255;  // opacity of the whole image; takes effect with the next Redraw

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;

  /// In screen coordinates.
  const TRect& Bounds() const { return bounds_; }
  /// The image gets a size of at least 1 x 1, and appears at its new place with the next Redraw.
  void SetBoundsRect(const TRect& rect);
  /// Moves the image to the mouse pointer, plus `offset`, and redraws it. If Alpha is 0, the image stays where it is.
  void MoveToCursor(TPoint offset);

  /// Shows the image.
  virtual void StartRendering();
  bool Shown() const { return shown_; }
  virtual void Redraw();
  /// Frees the control after the caller has returned to the main loop.
  void Close();

 protected:
  virtual void Paint() {}
  void Present();
  /// The image, with 32 bits per pixel and the size of the bounds.
  TDIB& Layer() const { return *layer_; }
  /// Draws an image into a quadrangle of the layer, and clears the rest.
  void DrawIntoQuad(TDIB& image, const TQuad& corners, int interpolation);

 private:
  TRect bounds_;
  Owned<TDIB> layer_;
  TLayerHelperForm* form_ = nullptr;  // owned as a component
  bool shown_ = false;
  bool closing_ = false;
};

/// A layered control that moves: it draws a frame at each tick of the animation timer.
class TThreadedLayeredControl : public TLightweightLayeredControl {
  MESHLO_CLASS(TThreadedLayeredControl, TLightweightLayeredControl)
 public:
  void Destroy() override;
  void StartRendering() override;

 protected:
  virtual void RenderFrame() {}

 private:
  static void Animate(void* self) { static_cast<TThreadedLayeredControl*>(self)->RenderFrame(); }
};

enum class TLayerEffect : std::uint8_t {
  Fade,
  Zoom,
  ZoomSteep,   // like Zoom, but fades faster
  TiltTop,     // both edges get shorter, the upper one more
  TiltBottom,  // both edges get shorter, the lower one more
};

/// A layered control that appears and disappears with an effect. When it has disappeared, it closes itself.
class TThreadedLayeredControlEx : public TThreadedLayeredControl {
  MESHLO_CLASS(TThreadedLayeredControlEx, TThreadedLayeredControl)
 public:
  TLayerEffect AnimStyle = TLayerEffect::Zoom;
  float FadeSpeed = 1;  // for the next change; at 1, it takes 200 ms to appear and 400 ms to disappear
  TPointD ZoomAnchor;   // fixed point of the zoom, relative to the middle of the image

  bool Visible_Anim() const { return visible_; }
  /// Starts the effect from the current state, or from the opposite state if called before StartRendering. Without this
  /// call, the image appears immediately.
  void SetVisible_Anim(bool value);
  /// 0 when fully shown, 1 when invisible.
  float FadePos() const { return fadePos_; }
  void Redraw() override;

 protected:
  void RenderFrame() override { AdvanceFade(GetAnimationFrameTime()); }
  void AdvanceFade(double milliseconds);
  /// Called when the image has disappeared. If it returns false, the control stays, and the function is called again in
  /// each frame until the control becomes visible.
  virtual bool RequestClose();

 private:
  void DrawFaded();
  TQuad FadedCorners(const TRectD& image) const;

  bool visible_ = true;
  float fadePos_ = 0;
  float fadeStep_ = 0;  // per millisecond; 0 when the effect is complete
};

}  // namespace meshlo
