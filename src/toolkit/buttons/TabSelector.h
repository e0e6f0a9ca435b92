#pragma once

#include "toolkit/buttons/QuickBtn.h"
#include "toolkit/painting/QuickBorderedControl.h"

namespace meshlo {

/// The shape of tabs. Slanted ones and arrows reach into their neighbours.
enum TTabSelectorStyle : std::uint8_t {
  tsNormal,
  tsRoundEnds,
  tsAltNormalLeft,   // the last tab ends in a slant
  tsAltNormalRight,  // the first one begins with one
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
  tsArrowEndless,  // the last tab points on, too
};

/// A set.
using TTabSelectorOptions = std::uint16_t;
enum TTabSelectorOption : TTabSelectorOptions {
  tsFixedWidth = 1 << 0,  // all are as wide as the widest
  tsFillWidth = 1 << 1,   // they share the width of the selector, or with a MaxWidth shrink to that
  tsShowPressed = 1 << 2,
  tsLeftAlign = 1 << 3,
  tsRightAlign = 1 << 4,
  tsStayDown = 1 << 5,          // the active tab does
  tsBottomUp = 1 << 6,          // they hang below what they select
  tsActiveUp = 1 << 7,          // the others are down
  tsActiveNoBorder = 1 << 8,    // but the room for one
  tsInactiveNoBorder = 1 << 9,  // the same
  tsConnectToPanel = 1 << 10,   // tabs are open towards the panel below
  tsEnlargeActive = 1 << 11,
  tsAltZOrder = 1 << 12,     // tabs lie above those before them, not below
  tsRoughHitTest = 1 << 13,  // the mouse takes their rectangles for their shapes
  tsFadeAnim = 1 << 14,      // vector sheets slide and fade into each other
};

/// Lays out a row of tabs and shows which one is active. Only the tabs take the mouse.
class TQuickCustomTabSelector : public TQuickBorderedControl {
  MESHLO_CLASS(TQuickCustomTabSelector, TQuickBorderedControl)
 public:
  static constexpr TColor AutoColor = -1;

  TNotifyEvent OnChange;
  TNotifyEvent OnArrange;  // the tabs have got new places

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

  // Tabs. A hidden one takes no room.
  virtual int TabCount() const = 0;
  virtual TQuickBtn* GetTab(int index) const = 0;
  /// -1 for none.
  virtual int GetActiveIndex() const = 0;
  virtual void SetActiveIndex(int index) = 0;
  /// To the next tab in this direction, 1 or -1, and from either end to the other. Always true.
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
  /// What the captions have beside them, in all.
  int TextSpacing() const { return textSpacing_; }
  void SetTextSpacing(int value) { Change(textSpacing_, value); }
  int BtnGap() const { return btnGap_; }
  void SetBtnGap(int value) { Change(btnGap_, value); }
  /// 0 for no limit.
  int MaxWidth() const { return maxWidth_; }
  void SetMaxWidth(int value) { Change(maxWidth_, value); }
  /// AutoColor takes the selector's own, and for the active tab a shade of it.
  void SetBtnColor(TColor value) { Change(btnColor_, value); }
  void SetBtnPressedColor(TColor value) { Change(btnPressedColor_, value); }
  void SetTextPressedColor(TColor value) { Change(textPressedColor_, value); }

 protected:
  /// Gives the tabs their looks and places.
  void Arrange();
  void UpdateTabs();

 private:
  struct TTabShape {
    TBtnCorners Corners{};
    int Slant = 0;    // what the corners take of the width
    int Overlap = 0;  // how far the next tab reaches into this one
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
