#pragma once

#include "window/WinControl.h"

namespace meshlo {

class TScrollingWinControl;

enum TScrollBarStyle : std::uint8_t { ssRegular, ssFlat, ssHotTrack };
using TScrollBarInc = std::uint16_t;

/// The range and position of a scrollable area on one axis. Does not draw anything: self-drawn controls show their own
/// scroll bars.
class TControlScrollBar {
 public:
  TControlScrollBar(TScrollingWinControl* control, bool vertical) : control_(control), vertical_(vertical) {}

  TScrollBarInc Increment = 8;
  std::uint16_t PageIncrement = 80;
  std::uint16_t Margin = 0;  // added to the computed range
  bool Visible = true;
  // Stored, but not used
  bool Smooth = false, Tracking = false;
  int ButtonSize = 0, Size = 0, ThumbSize = 0;
  TScrollBarStyle Style = ssRegular;

  /// Copies the visibility, range, position and increment.
  void Assign(const TControlScrollBar& source);
  int Position() const { return position_; }
  /// Always sets 0, except while a form definition is read.
  void SetPosition(int value);
  int Range() const { return range_; }
  /// Also turns off the control's AutoScroll.
  void SetRange(int value);
  TColor Color() const { return color_; }
  void SetColor(TColor value);
  bool ParentColor() const { return parentColor_; }
  /// `true` restores the default color.
  void SetParentColor(bool value);

 private:
  friend class TScrollingWinControl;

  void DoSetRange(int value) { range_ = value > 0 ? value : 0; }
  void CalcAutoRange();

  TScrollingWinControl* control_;
  int position_ = 0;
  int range_ = 0;
  TColor color_ = clBtnHighlight;
  bool parentColor_ = true;
  bool vertical_;
  bool scaled_ = false;
};

/// Aligns its children inside an area that can be larger than the control.
class TScrollingWinControl : public TWinControl {
  MESHLO_CLASS(TScrollingWinControl, TWinControl)
 public:
  TControlScrollBar HorzScrollBar{this, false};
  TControlScrollBar VertScrollBar{this, true};

  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;

  bool AutoScroll() const { return autoScroll_; }
  void SetAutoScroll(bool value);
  bool AutoScrollEnabled() { return !AutoSize() && !DockManager(); }
  void AutoScrollInView(TControl* control);
  void ScrollInView(TControl* control);

  void AdjustClientRect(TRect& rect) override;
  void AlignControls(TControl* control, TRect& rect) override;
  void ChangeScaleDpi(int m, int d, bool isDpiChange) override;

 protected:
  static constexpr int OnlySize = 255;  // only the size has changed
  /// `state` is 0 for normal, 1 for minimized, 2 for maximized, or OnlySize.
  virtual void Resizing(int) {}
  void CreateParams(TCreateParams& params) override;
  BridgeHandle CreateControlHandle() override;
  bool FlipsChild(TControl*) override { return true; }

 private:
  friend class TControlScrollBar;

  void CalcAutoRange();
  void WMSize(TMessage& message);

  int autoRangeLevel_ = 0;
  bool autoScroll_ = false;
};

/// A scrollable area inside a form.
class TScrollBox : public TScrollingWinControl {
  MESHLO_CLASS(TScrollBox, TScrollingWinControl)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
  /// bsNone or bsSingle.
  TBorderStyle BorderStyle() const { return borderStyle_; }
  void SetBorderStyle(TBorderStyle value);

 protected:
  void CreateParams(TCreateParams& params) override;

 private:
  TBorderStyle borderStyle_ = bsSingle;
};

}  // namespace meshlo
