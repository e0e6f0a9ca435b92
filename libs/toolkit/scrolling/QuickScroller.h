#pragma once

#include <array>
#include <optional>

#include "dsp/Smoothing.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/painting/QuickBorderedControl.h"

namespace meshlo {

/// How the track is painted.
enum TQuickScrollerStyle : std::uint8_t {
  ssDefault,
  ssSimple,  // a plain strip, nearly opaque
  ssSimpleOpaque,
  ssSimpleTransparent,  // no strip at all
  ssSober,
  ssSoberOpaque,
  ssArrowEnds,
  ssRoundedEnds,
};

/// A set of TNumBarOption flags.
using TNumBarOptions = std::uint32_t;
enum TNumBarOption : TNumBarOptions {
  nbInteger = 1u << 0,      // whole positions only
  nbCanSelect = 1u << 1,    // the knob is a selected part of the range; its ends can be dragged
  nbEndless = 1u << 2,      // wraps around at the ends
  nbPages = 1u << 3,        // shows a dot for each page; the arrows fill the rest
  nbSnapToPage = 1u << 4,   // comes to rest at multiples of PageSize
  nbElastic = 1u << 5,      // can be stretched beyond its ends, and springs back
  nbAutoElastic = 1u << 6,  // SetRange adds the room for stretching
  nbHideArrows = 1u << 7,
  nbArrowsOnly = 1u << 8,
  nbShowNumber = 1u << 9,  // the knob shows the position
  nbNoGrip = 1u << 10,
  nbNotPressed = 1u << 11,      // the knob looks the same while it is dragged
  nbSlideKnob = 1u << 12,       // drags the knob by the point that was pressed, not by its center
  nbSlideKnobOnly = 1u << 13,   // a press beside the knob does not make the knob jump there
  nbUpdateOnChange = 1u << 14,  // repaints immediately after each change
  nbSnapKnobWidth = 1u << 15,
  nb1To1KnobWidth = 1u << 16,  // sizes the knob to move one pixel per unit, if there is room
  nbPaint_Arrows = 1u << 17,   // nbPaint_: the parts that OnPaintKnob paints
  nbPaint_Handle = 1u << 18,
  nbPaint_Background = 1u << 19,
  nbIncrementalScroll = 1u << 20,  // a press beside the knob scrolls one step instead of jumping; Shift inverts this
  // Dragging moves the content: the position changes against the mouse, by one unit per pixel.
  nbReversed = 1u << 21,
};

/// A set of flags for MoveTo.
enum TScrollMove : int {
  smAnimate = 1,      // glides to the new position, if SmoothingTime is set
  smDrag = 2,         // a step of a drag, whose speed is measured for the inertia after the release
  smInertia = 4,      // a step of the inertia
  smRelease = 8,      // the last step of a gesture
  smKeepInside = 16,  // does not stretch the bar beyond its ends
};

/// `what` is -1 for the track, -2 for the knob and 0 to 3 for the arrow to the left, right, top and bottom; `state` is
/// 1 when the track is focused or the part is pressed.
using TOnPaintEvent = Event<void(TObject* sender, TCanvas* canvas, const TRect& rect, int what, int state)>;
using TSetKnobWidth = Event<void(TObject* sender, int& knobWidth)>;

/// A scroll bar, or another control with a knob on a range. It glides, coasts after a flick, stretches beyond its ends
/// and springs back; the content follows GetElasticPosition. It comes to rest between MoveMin and MoveMax, which can be
/// a smaller range than Min to Max.
class TQuickScroller : public TQuickBorderedControl {
  MESHLO_CLASS(TQuickScroller, TQuickBorderedControl)
 public:
  double LineSize = 1, PageSize = 10;
  float MoveSpeed = 1;           // for drags with a hidden pointer
  TNotifyEvent OnChange;         // also at each step of a glide
  TNotifyEvent OnRelease;        // at the end of a gesture
  TSetKnobWidth OnSetKnobWidth;  // may change the length of the knob
  TOnPaintEvent OnPaintKnob;     // paints the parts that the nbPaint_ options select

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Loaded() override;
  void Dispatch(TMessage& message) override;
  void Notification(TComponent* component, ComponentOperation operation) override;
  void ChangeScale(int m, int d) override;
  TColor GetBackgroundColor() override;

  // Range
  double Min() const { return min_; }
  double Max() const { return max_; }
  double SelMin() const { return selMin_; }
  double MoveMin() const { return moveMin_; }
  double MoveMax() const { return moveMax_; }
  /// Also enables the bar, or disables it if the range is empty.
  void SetRange(double min, double max, double selMin);
  void SetMinMax(double min, double max) { SetRange(min, max, selMin_); }
  void SetMin(double value);
  void SetMax(double value);
  void SetMoveRange(double min, double max);
  void SetMoveMin(double value) { SetMoveRange(value, moveMax_); }
  void SetMoveMax(double value) { SetMoveRange(moveMin_, value); }
  /// Sets the minimum length of the selection.
  void SetSelMin(double value);

  // Position. During a glide, this is the target.
  double Position() const { return position_; }
  /// Sets the position without a glide and without OnChange.
  void SetPosition(double value);
  double SelLength() const { return selLength_; }
  void SetSelLength(double value) { SetSelection(true, smAnimate, position_, position_ + value); }
  /// Moves the bar. Everything except SetPosition goes through this function. `moves` is a set of TScrollMove.
  void MoveTo(bool notify, int moves, double position, double length);
  void MoveToPos(bool notify, int moves, double position) { MoveTo(notify, moves, position, selLength_); }
  void SetSelection(bool notify, int moves, double a, double b);
  /// Returns the position that the content must show now, while the bar glides or is stretched.
  double GetElasticPosition() const;
  /// Must be called at the end of a gesture: the bar coasts, springs back or moves to the nearest page.
  void EndGesture();

  /// The duration of a glide, or 0 for none. The unit is a millisecond at a SmoothingFactor of 256, and half of that at
  /// the default of 128. With a negative value, the length of the selection glides, too.
  int SmoothingTime() const { return smoothingTime_; }
  void SetSmoothingTime(int value);
  void StopSmoothing(bool notify);
  /// Milliseconds until a flick has lost nearly all of its speed; 0 for no inertia.
  int InertiaTime() const { return inertiaTime_; }
  void SetInertiaTime(int value);
  void StopInertia();
  /// Stops the bar where it is now, even if it is stretched. Begins a gesture, so EndGesture must be called at its end.
  void HoldStill();

  /// A second bar, which also moves when this one is dragged with a hidden pointer. It follows the movement
  /// perpendicular to this bar.
  TQuickScroller* LinkedScroller() const { return linkedScroller_; }
  void SetLinkedScroller(TQuickScroller* value);

  // Looks
  TTrackBarOrientation Orientation() const { return orientation_; }
  void SetOrientation(TTrackBarOrientation value);
  TNumBarOptions Options() const { return options_; }
  virtual void SetOptions(TNumBarOptions value);
  TQuickScrollerStyle Style() const { return style_; }
  void SetStyle(TQuickScrollerStyle value);
  /// The frame style of the knob and the arrows.
  TBtnFrameStyle BtnStyle() const { return btnStyle_; }
  void SetBtnStyle(TBtnFrameStyle value);
  int ArrowsWidth() const { return arrowsWidth_; }
  void SetArrowsWidth(int value);

  // Pixels along the bar
  int TrackLength() const { return trackLength_; }
  int PosToPixel(double position) const;
  double PixelToPos(int pixel) const { return (pixel - trackStart_) * UnitsPerPixel() + moveMin_; }

  void PaintBackground() override;
  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  bool DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) override;
  void KeyDown(std::uint16_t& key, TShiftState shift) override;
  void KeyUp(std::uint16_t& key, TShiftState shift) override;

 private:
  enum TPart { FirstArrow, SecondArrow, Knob, Track };  // the first arrow leads towards Min
  enum class TDrag : std::uint8_t { None, Arrow, Knob, Endless, NewSelection, SelectionStart, SelectionEnd };
  enum class TZone : std::uint8_t { Middle, Start, End };  // parts of the knob

  struct TPartLook {
    bool Over = false, Down = false;
    float Glow = 0;  // 0 to 1, follows the mouse
  };
  struct TSample {
    double Position;
    std::uint32_t Time;
  };

  bool Has(TNumBarOptions option) const { return (options_ & option) != 0; }
  bool Vertical() const { return orientation_ == trVertical; }
  int Along(TPoint point) const { return Vertical() ? point.Y : point.X; }

  // Movement
  void ClampPosition(double& position) const;
  double LongestSelection() const { return Has(nbCanSelect) ? double{MaxInt} : 0; }
  /// Returns the largest difference between positions that is not visible.
  double Precision() const;
  bool Stretched() const { return Has(nbElastic) && (position_ < moveMin_ || position_ > moveMax_); }
  void InitSmoothing();
  bool StartSmoothing(double position, double length);
  void SmoothingStep();
  void TakeSample();
  bool StartInertia();
  void EndInertia();
  void InertiaStep();
  void SnapBack();
  void SnapToPage();
  static void AnimateSmoothing(void* self) { static_cast<TQuickScroller*>(self)->SmoothingStep(); }
  static void AnimateInertia(void* self) { static_cast<TQuickScroller*>(self)->InertiaStep(); }

  // Layout
  double UnitsPerPixel() const;
  void UpdateLayout();
  void UpdateKnobSize();
  void PlaceKnob();
  int PageCount() const;
  /// Returns the rectangle between two pixels along the bar, over its whole thickness.
  TRect Section(int from, int to) const;
  TRect PartRect(TPart part) const;
  TRect TrackRect() const;
  TPart PartAt(TPoint point) const;

  // Parts
  /// `part` is the part under the mouse, or nothing if the mouse is elsewhere. The knob lights up for all parts.
  void SetOver(std::optional<TPart> part);
  void SetDown(TPart part, bool value);
  bool IsLit(TPart part) const { return looks_[part].Over || HighVisibilityEnabled; }
  void InvalidatePart(TPart part) { InvalidateRect(PartRect(part)); }
  void Glow(TPart part);
  void Blink(TPart part);
  void GlowStep();
  static void AnimateGlow(void* self) { static_cast<TQuickScroller*>(self)->GlowStep(); }

  // Input
  TZone ZoneAt(TPoint point, TShiftState shift) const;
  void ShowZoneCursor(TPart part, TPoint point, TShiftState shift);
  void BeginDrag(TShiftState shift, TPoint point, bool onKnob);
  void BeginEndlessDrag();
  void Drag(int distance);
  void DragEndlessly(TShiftState shift);
  void Zoom(TShiftState shift, int along, int across);
  void EndDrag();
  void PressArrow(TPart arrow);
  /// Moves by one line, and again after the delay.
  void MakeStep(int delay);
  void RepeatStep(TObject*) { MakeStep(30); }
  /// Unlike a drag, a step never stretches the bar.
  void StepTo(double position);

  // Painting
  bool PaintByEvent(TNumBarOptions option, const TRect& rect, int what, bool state);
  void PaintTrack();
  void PaintPageDots(TDIB& image, const TRect& track) const;
  void PaintHatchedTrack(TDIB& image, bool focused);
  /// The track before and after the knob.
  std::vector<TRect> TrackAroundKnob() const;
  TQuickBorderStyle PartBorder() const;
  TBtnFrameInfo PartFrame(TPart part);
  void PaintPartFrame(TPart part);
  TPoint PressedOffset(TPart part) const;
  TColor32 ColorBehind(TPart part);
  /// Returns the color for what is drawn on a part.
  TPixel PartColor(TPart part);
  void PaintKnob();
  void PaintBar(TDIB& image, const TRect& rect);
  void PaintGrip(TDIB& image, const TRect& rect);
  void PaintArrow(TPart arrow);

  double min_ = 0, max_ = 100, moveMin_ = 0, moveMax_ = 100, selMin_ = 0;
  double position_ = 0, selLength_ = 0;

  int smoothingTime_ = 0;
  double smoothingFrames_ = 0;  // the time constant, in frames, for which smoothing_ was computed
  TSmoothingCoefs smoothing_;
  TSmoothingState positionFollower_, lengthFollower_;
  std::optional<double> shownPosition_, shownLength_;  // only set during a glide

  int inertiaTime_ = 0;
  double velocity_ = 0;          // units per millisecond
  double coastingPosition_ = 0;  // the position during inertia, in full precision
  std::optional<TSample> lastSample_;
  TSample olderSample_{};

  TTrackBarOrientation orientation_ = trHorizontal;
  TNumBarOptions options_ = nbHideArrows | nbSlideKnob;
  TQuickScrollerStyle style_ = ssDefault;
  TBtnFrameStyle btnStyle_ = FS_QueskFlat2;
  ShadeBase shade_;  // computed from Color()
  int arrowsWidth_ = 23;

  // In pixels along the bar. The border of the knob overlaps that of the track.
  int arrowLength_ = 0;  // 0 without arrows
  int trackStart_ = 0, trackLength_ = 0;
  int knobStart_ = 0, knobExtent_ = 0;  // with the border
  int knobLength_ = 0;                  // without the border; 0 if the knob is a selection
  int cellSize_ = 0;                    // room for the dot of a page; 0 without dots
  bool knobShown_ = false;
  std::array<TPartLook, 3> looks_;

  TDrag drag_ = TDrag::None;
  TPart pressedArrow_ = FirstArrow;
  int pressPixel_ = 0;   // along the bar
  double dragged_ = 0;   // the dragged value at the start of the drag; an endless drag updates it
  double fixedEnd_ = 0;  // the end of the selection that is not dragged
  double zoomedLength_ = 0;
  double wheelRemainder_ = 0;  // wheel movement that was too small to move the bar, in notches
  bool keyScrolling_ = false;
  TQuickScroller* linkedScroller_ = nullptr;  // borrowed
};

}  // namespace meshlo
