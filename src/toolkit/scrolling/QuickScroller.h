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

/// A set.
using TNumBarOptions = std::uint32_t;
enum TNumBarOption : TNumBarOptions {
  nbInteger = 1u << 0,      // whole positions only
  nbCanSelect = 1u << 1,    // the knob is a part of the range, whose ends can be dragged
  nbEndless = 1u << 2,      // behind one end comes the other
  nbPages = 1u << 3,        // a dot for each page; the arrows take the rest
  nbSnapToPage = 1u << 4,   // comes to rest at multiples of PageSize
  nbElastic = 1u << 5,      // can be stretched beyond its ends and springs back
  nbAutoElastic = 1u << 6,  // SetRange makes the room for that
  nbHideArrows = 1u << 7,
  nbArrowsOnly = 1u << 8,
  nbShowNumber = 1u << 9,  // the knob shows the position
  nbNoGrip = 1u << 10,
  nbNotPressed = 1u << 11,      // the knob looks the same while it is dragged
  nbSlideKnob = 1u << 12,       // the knob is dragged where it was taken, else by its centre
  nbSlideKnobOnly = 1u << 13,   // the same for a press beside it: it does not jump there
  nbUpdateOnChange = 1u << 14,  // paints each change at once
  nbSnapKnobWidth = 1u << 15,
  nb1To1KnobWidth = 1u << 16,  // the knob moves a pixel for each unit, as far as there is room
  nbPaint_Arrows = 1u << 17,   // what OnPaintKnob paints
  nbPaint_Handle = 1u << 18,
  nbPaint_Background = 1u << 19,
  nbIncrementalScroll = 1u << 20,  // a press beside the knob steps there; Shift exchanges the two ways
  nbReversed = 1u << 21,           // a drag moves the content: against the mouse, a unit for each pixel
};

/// How MoveTo moves. A set.
enum TScrollMove : int {
  smAnimate = 1,      // glides there, when the bar has a SmoothingTime
  smDrag = 2,         // goes with the hand, whose speed the release will take over
  smInertia = 4,      // a step of that
  smRelease = 8,      // the last step of a gesture
  smKeepInside = 16,  // does not stretch
};

/// `what` is -1 for the track, -2 for the knob and 0 to 3 for the arrow to the left, right, top and bottom; `state` is
/// 1 when the track is focused or the part is pressed.
using TOnPaintEvent = Event<void(TObject* sender, TCanvas* canvas, const TRect& rect, int what, int state)>;
using TSetKnobWidth = Event<void(TObject* sender, int& knobWidth)>;

/// The scroll bar, and any other knob on a range. It glides, coasts after a flick, stretches beyond its ends and
/// springs back; content follows GetElasticPosition. The range in which it rests can be smaller than the whole.
class TQuickScroller : public TQuickBorderedControl {
  MESHLO_CLASS(TQuickScroller, TQuickBorderedControl)
 public:
  double LineSize = 1, PageSize = 10;
  float MoveSpeed = 1;           // of drags with a hidden pointer
  TNotifyEvent OnChange;         // at each step of a glide
  TNotifyEvent OnRelease;        // a gesture has ended
  TSetKnobWidth OnSetKnobWidth;  // may correct the length of the knob
  TOnPaintEvent OnPaintKnob;     // paints the parts that the options name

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
  /// The bar is enabled while its range is not empty.
  void SetRange(double min, double max, double selMin);
  void SetMinMax(double min, double max) { SetRange(min, max, selMin_); }
  void SetMin(double value);
  void SetMax(double value);
  void SetMoveRange(double min, double max);
  void SetMoveMin(double value) { SetMoveRange(value, moveMax_); }
  void SetMoveMax(double value) { SetMoveRange(moveMin_, value); }
  /// The shortest selection.
  void SetSelMin(double value);

  // Position: where the bar is going
  double Position() const { return position_; }
  /// At once and without an event.
  void SetPosition(double value);
  double SelLength() const { return selLength_; }
  void SetSelLength(double value) { SetSelection(true, smAnimate, position_, position_ + value); }
  /// Everything that moves the bar goes through here. `moves` is a set of TScrollMove.
  void MoveTo(bool notify, int moves, double position, double length);
  void MoveToPos(bool notify, int moves, double position) { MoveTo(notify, moves, position, selLength_); }
  void SetSelection(bool notify, int moves, double a, double b);
  /// Where it is now, as content shows it.
  double GetElasticPosition() const;
  /// Ends a gesture: the bar coasts, springs back and comes to rest at a page.
  void Change();

  /// 0 for none. A negative time lets the length glide, too.
  int SmoothingTime() const { return smoothingTime_; }
  void SetSmoothingTime(int value);
  void StopSmoothing(bool notify);
  /// Milliseconds until a flick has lost nearly all of its speed; 0 for no inertia.
  int InertiaTime() const { return inertiaTime_; }
  void SetInertiaTime(int value);
  void StopInertia();

  /// A drag with a hidden pointer moves this one, too, by the movement across.
  TQuickScroller* LinkedScroller() const { return linkedScroller_; }
  void SetLinkedScroller(TQuickScroller* value);

  // Looks
  TTrackBarOrientation Orientation() const { return orientation_; }
  void SetOrientation(TTrackBarOrientation value);
  TNumBarOptions Options() const { return options_; }
  virtual void SetOptions(TNumBarOptions value);
  TQuickScrollerStyle Style() const { return style_; }
  void SetStyle(TQuickScrollerStyle value);
  /// Of the knob and the arrows.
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
  enum class TZone : std::uint8_t { Middle, Start, End };  // of the knob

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
  /// A difference that nobody sees.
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
  /// From one pixel along the bar to another, over its whole thickness.
  TRect Stretch(int from, int to) const;
  TRect PartRect(TPart part) const;
  TRect TrackRect() const;
  TPart PartAt(TPoint point) const;

  // Parts
  void SetOver(TPart part);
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
  void BeginEndlessDrag(TShiftState shift);
  void Drag(int way);
  void DragEndlessly(TShiftState shift);
  void Zoom(TShiftState shift, int along, int across);
  void EndDrag();
  void PressArrow(TPart arrow);
  void RepeatStep(TObject*);
  /// Unlike a drag, a step never stretches.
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
  /// Of what is drawn on a part.
  TPixel PartColor(TPart part);
  void PaintKnob();
  void PaintBar(TDIB& image, const TRect& rect);
  void PaintGrip(TDIB& image, const TRect& rect);
  void PaintArrow(TPart arrow);

  double min_ = 0, max_ = 100, moveMin_ = 0, moveMax_ = 100, selMin_ = 0;
  double position_ = 0, selLength_ = 0;

  int smoothingTime_ = 0;
  double smoothingFrames_ = 0;  // for which smoothing_ was made
  TSmoothingCoefs smoothing_;
  TSmoothingState positionFollower_, lengthFollower_;
  std::optional<double> shownPosition_, shownLength_;  // while they glide

  int inertiaTime_ = 0;
  double velocity_ = 0;  // units per millisecond
  double coasting_ = 0;  // the position in full precision
  std::optional<TSample> lastSample_;
  TSample olderSample_{};

  TTrackBarOrientation orientation_ = trHorizontal;
  TNumBarOptions options_ = nbHideArrows | nbSlideKnob;
  TQuickScrollerStyle style_ = ssDefault;
  TBtnFrameStyle btnStyle_ = FS_QueskFlat2;
  ShadeBase shade_;  // of the colour
  int arrowsWidth_ = 23;

  // In pixels along the bar. The border lines of the knob lie over those of the track.
  int arrowLength_ = 0;  // 0 while there are none
  int trackStart_ = 0, trackLength_ = 0;
  int knobStart_ = 0, knobExtent_ = 0;  // with its border
  int knobLength_ = 0;                  // without it; 0 when the selection is the knob
  int cellSize_ = 0;                    // of a page's dot; 0 for none
  bool knobShown_ = false;
  std::array<TPartLook, 3> looks_;

  TDrag drag_ = TDrag::None;
  TPart pressedArrow_ = FirstArrow;
  int pressPixel_ = 0;   // along the bar
  double dragged_ = 0;   // what the mouse took hold of, as it was then; an endless drag goes on from here
  double fixedEnd_ = 0;  // of a selection whose other end is dragged
  double zoomedLength_ = 0;
  double wheelRest_ = 0;  // notches that did not move anything yet
  bool keyScrolling_ = false;
  TQuickScroller* linkedScroller_ = nullptr;  // borrowed
};

}  // namespace meshlo
