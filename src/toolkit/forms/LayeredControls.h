#pragma once

#include "raster/DIB.h"
#include "toolkit/look/AnimationTimer.h"

namespace meshlo {

class TLayerHelperForm;

/// A picture that floats on the screen, above all windows, and that the mouse does not notice. Subclasses draw it into
/// Layer.
class TLightweightLayeredControl : public TComponent {
  MESHLO_CLASS(TLightweightLayeredControl, TComponent)
 public:
  int Alpha = 255;  // of the whole picture, from the next Redraw on

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;

  /// On the screen.
  const TRect& Bounds() const { return bounds_; }
  /// The picture becomes 1 x 1 at least, and shows there with the next Redraw.
  void SetBoundsRect(const TRect& rect);
  /// An invisible picture stays where it is.
  void MoveToCursor(TPoint offset);

  /// Shows the picture.
  virtual void StartRendering();
  bool Shown() const { return shown_; }
  virtual void Redraw();
  /// Frees the control soon, but not before the caller has returned to the run loop.
  void Close();

 protected:
  virtual void Paint() {}
  void Present();
  /// 32 bits, as large as the bounds.
  TDIB& Layer() const { return *layer_; }
  /// Fills the layer with a picture that is drawn into a quadrangle of it, and with nothing around that.
  void DrawIntoQuad(TDIB& picture, const TQuad& corners, int interpolation);

 private:
  TRect bounds_;
  Owned<TDIB> layer_;
  TLayerHelperForm* form_ = nullptr;  // owned as a component
  bool shown_ = false;
  bool closing_ = false;
};

/// One that moves: it draws a frame at each tick of the animation timer.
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
  ZoomSteep,   // gone sooner
  TiltTop,     // both edges draw in, the upper one further
  TiltBottom,  // the lower one
};

/// One that comes and goes with an effect. When it has gone it closes itself.
class TThreadedLayeredControlEx : public TThreadedLayeredControl {
  MESHLO_CLASS(TThreadedLayeredControlEx, TThreadedLayeredControl)
 public:
  TLayerEffect AnimStyle = TLayerEffect::Zoom;
  float FadeSpeed = 1;  // of the next change: to come takes 200 ms at 1, to go 400 ms
  TPointD ZoomAnchor;   // from the middle of the picture; what lies there stays

  bool Visible_Anim() const { return visible_; }
  /// From where the picture is on its way. Before StartRendering it begins with the whole way; without this call it is
  /// there at once.
  void SetVisible_Anim(bool value);
  /// 0 shown to 1 gone.
  float FadePos() const { return fadePos_; }
  void Redraw() override;

 protected:
  void RenderFrame() override { AdvanceFade(GetAnimationFrameTime()); }
  void AdvanceFade(double milliseconds);
  /// The picture has gone. False keeps the control, which is asked again until it shall show.
  virtual bool RequestClose();

 private:
  void DrawFaded();
  TQuad FadedCorners(const TRectD& picture) const;

  bool visible_ = true;
  float fadePos_ = 0;
  float fadeStep_ = 0;  // per millisecond; 0 when it has arrived
};

}  // namespace meshlo
