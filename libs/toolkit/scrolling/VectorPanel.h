#pragma once

#include <array>

#include "toolkit/scrolling/NumBar.h"

namespace meshlo {

/// A set of options for the content, the caption and the colors of a panel.
using TQuickScrollBoxOptions = std::uint32_t;
enum TQuickScrollBoxOption : TQuickScrollBoxOptions {
  sbScrollChildren = 1u << 0,  // children move with the content
  sbInvalidate = 1u << 1,      // scrolling repaints everything
  sbPan = 1u << 2,             // the middle button drags the content
  sbAutoHMax = 1u << 3,        // the children determine the size of the content
  sbAutoVMax = 1u << 4,
  sbDisableChildrenOnScroll = 1u << 5,  // while scrolling, and for half a second afterwards
  sbPages = 1u << 6,                    // scrolls one page at a time
  sbEndless = 1u << 7,                  // with sbPages: the first page comes after the last one
  sbElastic = 1u << 8,
  sbInertia = 1u << 9,
  sbCollapsible = 1u << 10,
  sbCollapseArrowOnly = 1u << 11,       // only the arrow opens a collapsed panel, not its whole caption
  sbCollapseNoMoveChildren = 1u << 12,  // otherwise the children slide under the caption
  sbCollapseNoHideChildren = 1u << 13,  // no effect
  sbFullCaption = 1u << 14,             // the caption is as wide as the panel, not a tab
  sbCollapseOtherPanels = 1u << 15,     // opening the panel collapses its siblings
  sbAutoPadding = 1u << 16,             // aligned children leave room for the caption and the scroll bars
  sbFormSizer = 1u << 17,               // the lower right corner resizes the form
  sbCaptionParentCol = 1u << 18,        // the caption has the background color of the parent
  sbParentAlpha = 1u << 19,             // no effect: forms are opaque
  sbParentAlphaAlt = 1u << 20,          // the panel is opaque, regardless of Alpha
  sbSolidBorder = 1u << 21,             // the caption also has a line along its outer sides
  sbForwardKeys = 1u << 22,             // the panel never takes the focus, and the parent receives keys first
  sbReversedPosition = 1u << 23,  // the scroll bars are on the left and at the top, where the content must leave room
};

enum TVectorPanelStyle : std::uint8_t {
  psDefault,     // only a background
  psSober,       // with a border and a caption
  psSoberFocus,  // like psSober, and the border glows while the panel has the focus
  psNoPaint,
  psPaintBg,  // the same as psDefault
};

enum TScrollAxis : std::uint8_t { HorizontalAxis, VerticalAxis };

using TOnAdjustScroller = Event<void(TObject* sender, TNumBar* scroller)>;

/// A panel with scrolling content and a caption, to which it can collapse. Each axis on which the content has a size
/// has a scroll bar. The bar holds the target position; HPos and VPos are what the panel shows on the way there. The
/// border is outside the panel's bounds.
class TCustomVectorPanel : public TExtraQuickCustomControl {
  MESHLO_CLASS(TCustomVectorPanel, TExtraQuickCustomControl)
 public:
  TNotifyEvent OnControlsAligned;
  TNotifyEvent OnExpanded;  // called at each step while the panel opens
  TOnAdjustScroller OnAdjustScroller;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Loaded() override;
  void Dispatch(TMessage& message) override;
  void ChangeScale(int m, int d) override;
  void Resize() override;
  bool CanAutoSize(int& newWidth, int& newHeight) override;
  void AlignControls(TControl* control, TRect& rect) override;
  TControl* ControlAtPos(TPoint point, bool allowDisabled, bool allowWinControls = true) override;
  void GetTabOrderList(std::vector<TWinControl*>& list) override;
  void SetFocus() override {
    if (!Has(sbForwardKeys)) Super::SetFocus();
  }

  TQuickScrollBoxOptions ScrollOptions() const { return options_; }
  void SetScrollOptions(TQuickScrollBoxOptions value);

  // Scrolling
  /// The size of the content; -1 for no scroll bar.
  int HMax() const { return axes_[HorizontalAxis].Max; }
  int VMax() const { return axes_[VerticalAxis].Max; }
  void SetScrollMax(TScrollAxis axis, int value);
  int HPos() const { return axes_[HorizontalAxis].Pos; }
  int VPos() const { return axes_[VerticalAxis].Pos; }
  void SetScrollPos(TScrollAxis axis, int value) { ScrollTo(axis, value, smAnimate | smKeepInside); }
  /// `moves` is a set of TScrollMove.
  void ScrollTo(TScrollAxis axis, int value, int moves);
  void ScrollToXY(int x, int y);
  void ScrollRectIntoView(const TRect& rect);
  /// Returns nullptr if the axis has no scroll bar.
  TNumBar* ScrollBar(TScrollAxis axis) const { return axes_[axis].Bar; }
  /// Returns whether the content is longer than the view.
  bool Scrolls(TScrollAxis axis) const { return axes_[axis].Bar && axes_[axis].Bar->MoveMax() > 0; }
  void StopSmoothing();
  void StopInertia();
  virtual void ScrollerChanged(TObject* sender);
  virtual void UpdateScrollers();
  /// Returns the part of the panel that shows the content.
  TRect GetViewRect();
  void InvalidateView() { InvalidateRect(GetViewRect()); }

  int ScrollerSize(TScrollAxis axis) const { return axes_[axis].Size; }
  void SetScrollerSize(TScrollAxis axis, int value);
  void SetScrollerColor(TColor value);
  void SetScrollerBtnStyle(TBtnFrameStyle value);
  void SetScrollerStyle(TQuickScrollerStyle value);

  // Looks
  TVectorPanelStyle Style() const { return style_; }
  void SetStyle(TVectorPanelStyle value);
  TQuickBorderStyle BorderStyle() const { return borderStyle_; }
  void SetBorderStyle(TQuickBorderStyle value);
  /// The opacity of the background; 256 is opaque.
  int Alpha() const { return alpha_; }
  void SetAlpha(int value);
  /// The color at the bottom of the background; clNone for a plain background.
  TColor GradColor() const { return gradColor_; }
  void SetGradColor(TColor value);
  /// How much darker the caption and the border are than the panel, in 1/256. The value for the caption is negative.
  void SetCaptionDarken(int value);
  void SetBorderDarken(int value);
  /// The color of the glow; clNone is white.
  void SetFocusColor(TColor value);
  void SetKeepFocusLook(bool value);
  TColor GetBackgroundColor() override;
  TRect GetRepaintRect() override;
  TRect GetOpaqueRect() override;
  void PaintBackground() override;

  // Caption
  const TRect& CaptionRect() const { return captionRect_; }
  int TextLeft() const { return textLeft_; }
  void SetTextLeft(int value);
  /// 0 derives the height from the font.
  int CaptionHeight() const { return captionHeight_; }
  void SetCaptionHeight(int value);
  /// A short text after the caption.
  const String& Badge() const { return badge_; }
  void SetBadge(const String& value);
  bool Collapsed() const { return collapsed_; }
  void SetCollapsed(bool value);

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  bool DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) override;

 protected:
  /// Updates the caption after a change of its text, font or size.
  virtual void UpdateTextMetrics();

 private:
  struct TAxis {
    TQuickScrollBoxScroller* Bar = nullptr;  // owned as a component
    int Size = 17;                           // thickness of the bar
    int Pos = 0, Max = -1;
  };

  bool Has(TQuickScrollBoxOption option) const { return (options_ & option) != 0; }
  /// The height of the open panel, for which the content is laid out.
  int FullHeight() const { return collapse_ > 0 ? expandedHeight_ : Height(); }

  // Scroll bars
  bool BarsCoverContent() const;
  /// Returns the part of the rectangle beside the visible bars.
  TRect WithoutBars(TRect rect) const;
  void UpdateBar(TScrollAxis axis);
  void AddBar(TScrollAxis axis);
  void RemoveBar(TScrollAxis axis);
  void ShowVisiblePart(TObject* sender, int& knobWidth);
  void PlaceBar(TScrollAxis axis, int range, const TRect& rect);
  void ApplyScrollerLook();
  void UpdatePadding();
  void HideContentUnderCaption();
  void FitContent();
  void DisableChildrenWhileScrolling();
  void EnableChildrenStep();
  static void WatchScrolling(void* self) { static_cast<TCustomVectorPanel*>(self)->EnableChildrenStep(); }

  // Mouse
  void BeginPan(int x, int y);
  void EndPan();
  bool IsOnCollapseZone(TPoint point) const;
  bool IsOnFormSizer(TPoint point) const;
  void ShowOwnCursor(TCursor value);

  // Caption and collapse
  TQuickFont* BadgeFont();
  void CollapseSiblings();
  void CollapseStep();
  void ApplyCollapse();
  void SlideChildren(int distance);
  static void AnimateCollapse(void* self) { static_cast<TCustomVectorPanel*>(self)->CollapseStep(); }

  // Looks
  void UpdateBorderWidth();
  void UpdateTransparency();
  void FocusChanged();
  void FocusStep();
  static void AnimateFocus(void* self) { static_cast<TCustomVectorPanel*>(self)->FocusStep(); }
  void PaintBorder(TDIB& image, TPixel color);
  void PaintCaption(TDIB& image, TPixel borderColor);
  void PaintTab(TDIB& image, const TRectD& rect, TPixel borderColor);
  void PaintBadge(TDIB& image, int left);

  std::array<TAxis, 2> axes_;
  TQuickScrollBoxOptions options_ = sbScrollChildren;
  TColor scrollerColor_ = clNone;
  TBtnFrameStyle scrollerBtnStyle_ = FS_VectorTransparent;
  TQuickScrollerStyle scrollerStyle_ = ssSimple;
  std::vector<TControl*> disabledChildren_;  // enabled again when scrolling has ended
  std::uint32_t lastScroll_ = 0;             // milliseconds
  TPoint panOrigin_;                         // the point of the content that the mouse drags
  bool panning_ = false;
  TCursor cursor_ = crDefault;  // shown except over the collapse arrow and the form sizer
  bool showsOwnCursor_ = false;

  TVectorPanelStyle style_ = psDefault;
  TQuickBorderStyle borderStyle_ = TQuickBorderStyle::bsSingle;
  int borderWidth_ = 0;
  int alpha_ = 256;
  TColor gradColor_ = clNone, focusColor_ = clNone;
  int captionDarken_ = -23, borderDarken_ = 60;
  float focus_ = 0;  // 0 to 1
  bool keepFocusLook_ = false;

  TRect captionRect_;
  int textLeft_ = 3, captionHeight_ = 0;
  String badge_;
  Owned<TQuickFont> badgeFont_;
  bool collapsed_ = false;
  float collapse_ = 0;  // 0: open, 1: collapsed
  int expandedHeight_ = 0;
  int slid_ = 0;  // how far the children have slid under the caption
};

using TVectorPanel = TCustomVectorPanel;

}  // namespace meshlo
