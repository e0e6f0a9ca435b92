#pragma once

#include "toolkit/buttons/QuickBtn.h"
#include "toolkit/painting/QuickBorderedControl.h"

namespace meshlo {

/// The shape of tabs. Slanted tabs and arrows overlap their neighbors.
enum TTabSelectorStyle : std::uint8_t {
  tsNormal,
  tsRoundEnds,
  tsAltNormalLeft,   // the last tab ends in a slant
  tsAltNormalRight,  // the first tab begins with a slant
  tsItalic,
  tsAltItalic,
  tsClassic,
  tsClassicClipped,  // straight at both ends of the row
  tsAltClassic,
  tsHybridLeft,
  tsHybridRight,
  tsHybrid2Left,
  tsHybrid2Right,
  tsArrow,
  tsArrowEndless,  // the last tab has a tip, too
};

/// A set of TTabSelectorOption.
using TTabSelectorOptions = std::uint16_t;
enum TTabSelectorOption : TTabSelectorOptions {
  tsFixedWidth = 1 << 0,  // all tabs are as wide as the widest
  tsFillWidth = 1 << 1,   // tabs fill the selector or, with a MaxWidth, shrink to that width
  tsShowPressed = 1 << 2,
  tsLeftAlign = 1 << 3,
  tsRightAlign = 1 << 4,
  tsStayDown = 1 << 5,          // the active tab is down
  tsBottomUp = 1 << 6,          // tabs are upside down, for pages above them
  tsActiveUp = 1 << 7,          // the inactive tabs are down instead
  tsActiveNoBorder = 1 << 8,    // the active tab has no border, but keeps space for it
  tsInactiveNoBorder = 1 << 9,  // the inactive tabs have no border, but keep space for it
  tsConnectToPanel = 1 << 10,   // the active tab is open towards the panel below
  tsEnlargeActive = 1 << 11,
  tsAltZOrder = 1 << 12,     // each tab covers the previous one, not the next
  tsRoughHitTest = 1 << 13,  // tabs react to the mouse in their whole rectangles
  tsFadeAnim = 1 << 14,      // pages that are TVectorSheets slide and fade
};

/// Lays out a row of tabs and shows which one is active. Only the tabs react to the mouse.
class TQuickCustomTabSelector : public TQuickBorderedControl {
  MESHLO_CLASS(TQuickCustomTabSelector, TQuickBorderedControl)
 public:
  static constexpr TColor AutoColor = -1;

  TNotifyEvent OnChange;
  TNotifyEvent OnArrange;  // the layout of the tabs has changed

  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
  void Loaded() override;
  void ChangeScale(int m, int d) override;
  void Resize() override;
  bool DoMouseWheelDown(TShiftState, TPoint) override { return SelectRelative(1); }
  bool DoMouseWheelUp(TShiftState, TPoint) override { return SelectRelative(-1); }
  TColor GetBackgroundColor() override;
  void PaintBackground() override;

  // Tabs. Hidden tabs take no space.
  virtual int TabCount() const = 0;
  virtual TQuickBtn* GetTab(int index) const = 0;
  /// Returns -1 if no tab is active.
  virtual int GetActiveIndex() const = 0;
  virtual void SetActiveIndex(int index) = 0;
  /// Selects the next visible tab if `step` is 1, or the previous one if it is -1, and wraps around at the ends. Always
  /// returns true.
  bool SelectRelative(int step);

  // Looks
  TTabSelectorStyle Style() const { return style_; }
  void SetStyle(TTabSelectorStyle value) { Change(style_, value); }
  TTabSelectorOptions Options() const { return options_; }
  void SetOptions(TTabSelectorOptions value) { Change(options_, value); }
  TBtnFrameStyle BtnStyle() const { return btnStyle_; }
  void SetBtnStyle(TBtnFrameStyle value);
  TQuickBorderStyle BtnBorderStyle() const { return btnBorderStyle_; }
  void SetBtnBorderStyle(TQuickBorderStyle value) { Change(btnBorderStyle_, value); }
  /// The total space to the left and right of a caption.
  int TextSpacing() const { return textSpacing_; }
  void SetTextSpacing(int value) { Change(textSpacing_, value); }
  int BtnGap() const { return btnGap_; }
  void SetBtnGap(int value) { Change(btnGap_, value); }
  /// 0 means no limit.
  int MaxWidth() const { return maxWidth_; }
  void SetMaxWidth(int value) { Change(maxWidth_, value); }
  /// AutoColor stands for the selector's own color, and for a shade of it on the active tab.
  void SetBtnColor(TColor value) { Change(btnColor_, value); }
  void SetBtnPressedColor(TColor value) { Change(btnPressedColor_, value); }
  void SetTextPressedColor(TColor value) { Change(textPressedColor_, value); }

 protected:
  /// Updates the looks and the layout of the tabs.
  void Arrange();
  void UpdateTabs();

 private:
  struct TTabShape {
    TBtnCorners Corners{};
    int Slant = 0;    // width taken up by the corners
    int Overlap = 0;  // how far the next tab overlaps this one
  };

  bool Has(TTabSelectorOption option) const { return (options_ & option) != 0; }
  bool HasVectorTabs() const { return btnStyle_ >= FS_VectorTransparent; }
  template <class T>
  void Change(T& field, T value) {
    if (std::exchange(field, value) != value) Arrange();
  }
  TTabShape ShapeOf(bool first, bool last, float halfHeight) const;
  void UpdateTab(int index, bool active);

  TTabSelectorStyle style_ = tsNormal;
  TTabSelectorOptions options_ = tsShowPressed | tsStayDown;
  TBtnFrameStyle btnStyle_ = FS_QueskFlat2;
  TQuickBorderStyle btnBorderStyle_ = TQuickBorderStyle::bsNone;
  int textSpacing_ = 10, btnGap_ = 0, maxWidth_ = 0;
  TColor btnColor_ = AutoColor, btnPressedColor_ = AutoColor, textPressedColor_ = AutoColor;
  bool arranging_ = false;
};

}  // namespace meshlo
