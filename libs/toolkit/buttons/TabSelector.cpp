#include "toolkit/buttons/TabSelector.h"

#include <algorithm>
#include <numeric>

#include "platform/Numbers.h"
#include "raster/SystemColors.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickCustomTabSelector)

void TQuickCustomTabSelector::Create(TComponent* owner) {
  Super::Create(owner);
  QuickFont();
}

void TQuickCustomTabSelector::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case CM_HITTEST:
      message.Result = ControlAtPos(LParamToPoint(message.LParam), true) != nullptr;
      return;
    case CM_COLORCHANGED:
    case CM_CURSORCHANGED:
    case CM_FONTCHANGED:
      Super::Dispatch(message);
      return Arrange();
    default:
      return Super::Dispatch(message);
  }
}

void TQuickCustomTabSelector::Loaded() {
  Super::Loaded();
  Arrange();
}

void TQuickCustomTabSelector::ChangeScale(int m, int d) {
  const TControlWatch self(this);
  if (m != d) {
    const DeletionSafeDuring placed(this, arranging_, true);
    for (int* length : {&textSpacing_, &btnGap_, &maxWidth_}) *length = MulDiv(*length, m, d);
    Super::ChangeScale(m, d);
  }
  if (self) Arrange();
}

void TQuickCustomTabSelector::Resize() {
  const TControlWatch self(this);
  Super::Resize();
  if (self) Arrange();
}

bool TQuickCustomTabSelector::SelectRelative(int step) {
  const int count = TabCount();
  int index = GetActiveIndex();
  if (index < 0 && step < 0) index = 0;
  for (int i = 0; i < count; ++i) {
    index = (index + step + count) % count;
    if (!GetTab(index)->Visible()) continue;
    SetActiveIndex(index);
    break;
  }
  return true;
}

// --- Looks

void TQuickCustomTabSelector::SetBtnStyle(TBtnFrameStyle value) {
  SetTransparent(value >= FS_VectorTransparent);
  Change(btnStyle_, value);
}

TColor TQuickCustomTabSelector::GetBackgroundColor() {
  return Transparent() && Parent() ? GetParentBackgroundColor(this) : Color();
}

void TQuickCustomTabSelector::PaintBackground() {
  if (!Transparent()) {
    QuickCanvas().DIB->FillRectAlpha(GetLocalRect(this), PixelOf(HasVectorTabs() ? Color() : 0));
  }
  Super::PaintBackground();
}

void TQuickCustomTabSelector::UpdateTab(int index, bool active) {
  TQuickBtn& tab = *GetTab(index);
  const bool bordered = btnBorderStyle_ != TQuickBorderStyle::bsNone;
  TTransBtnOptions options = tbDirectClick | tbNoLostFocus;
  if (!Has(tsActiveUp)) options |= tbNoRelease;
  if (Has(tsShowPressed)) options |= tbShowPressed;
  if (bordered) options |= tbBorder;
  tab.SetOptions(options);
  tab.SetStyle(btnStyle_);
  tab.SetBorderStyle(Has(active ? tsActiveNoBorder : tsInactiveNoBorder) ? TQuickBorderStyle::bsRoomSingle
                                                                         : btnBorderStyle_);
  tab.SetStayDown(Has(tsStayDown));
  tab.SetDown(Has(tsStayDown) && active != Has(tsActiveUp));
  const bool aligned = Has(tsLeftAlign) || Has(tsRightAlign);
  tab.Spacing = aligned ? std::max(textSpacing_ / 2, 0) : 0;
  tab.TextAlign = Has(tsLeftAlign) ? ttaLeft : aligned ? ttaRight : ttaCenter;
  tab.SetCursor(Cursor());
  tab.OnMouseMove = OnMouseMove;

  const auto shade = [](TColor color, int amount) {
    return static_cast<TColor>(ColorAddBrightness(RGBOf(color), amount));
  };
  TColor color = btnColor_ == AutoColor ? Color() : btnColor_, textColor = QuickFont()->Color();
  if (active) {
    color = btnPressedColor_ != AutoColor ? btnPressedColor_ : shade(Color(), HasVectorTabs() ? -8 : -32);
    if (textPressedColor_ != AutoColor) {
      textColor = textPressedColor_;
    } else if (HasVectorTabs()) {
      textColor = shade(textColor, 24);
    }
  }
  tab.SetColor(color);
  tab.SetQuickFont(*QuickFont());
  tab.QuickFont()->SetColor(textColor);

  const int line = DispMetrics().LineWidth, edge = BorderLineCount(BorderStyle());
  const int top = edge + (!active && Has(tsEnlargeActive) ? 2 * line : 0);
  const int below = active && Has(tsConnectToPanel) ? line : 0;  // clips the lower edge, which leaves the tab open
  tab.SetBounds(tab.Left(), top, tab.Width(), ClientHeight() - edge - top + below);
}

void TQuickCustomTabSelector::UpdateTabs() {
  const int count = TabCount(), active = GetActiveIndex();
  for (int i = 0; i < count; ++i) {
    const int index = Has(tsAltZOrder) ? i : count - 1 - i;
    UpdateTab(index, index == active);
    GetTab(index)->BringToFront();
  }
  if (active >= 0) GetTab(active)->BringToFront();
}

// --- Layout

/// `halfHeight` is half the height of a tab inside its border.
TQuickCustomTabSelector::TTabShape TQuickCustomTabSelector::ShapeOf(bool first, bool last, float halfHeight) const {
  TTabShape shape;
  auto& [topLeft, topRight, bottomRight, bottomLeft] = shape.Corners;
  const auto whole = [](double length) { return std::max(0, static_cast<int>(length)); };
  TTabSelectorStyle style = style_;
  if (style == tsAltNormalLeft) style = last ? tsHybrid2Left : tsNormal;
  if (style == tsAltNormalRight) style = first ? tsHybrid2Right : tsNormal;
  switch (style) {
    case tsRoundEnds:
      if (first) topLeft = bottomLeft = BC_Rounded_Rel_Light;
      if (last) topRight = bottomRight = BC_Rounded_Rel_Light;
      break;
    case tsItalic:
    case tsAltItalic: {
      const TBtnCornerStyle outer = style == tsItalic ? BC_Skew_H : BC_AltSkew_H;
      const TBtnCornerStyle inner = btnGap_ < DispMetrics().ScaleFloor(5) ? BC_SharpSkew_H : outer;
      if (!first) bottomLeft = inner;
      topRight = last ? outer : inner;
      shape.Slant = RoundToInt((halfHeight * 0.6f + 1) * (first ? 1 : 2));
      if (!last) shape.Overlap = whole(halfHeight - DispMetrics().LineWidthF * 4 / 3);
      break;
    }
    case tsClassic:
    case tsClassicClipped:
    case tsAltClassic: {
      const TBtnCornerStyle corner = style == tsAltClassic ? BC_AltSkew_H : BC_Skew_H;
      const bool clipped = style == tsClassicClipped;
      if (!clipped || !first) topLeft = corner;
      if (!clipped || !last) topRight = corner;
      shape.Slant = RoundToInt(halfHeight * 4 / 3) + 2;
      break;
    }
    case tsHybridLeft:
    case tsHybrid2Left:
      topRight = BC_AltSkew_H;
      if (style == tsHybridLeft) topLeft = BC_Rounded_Medium;
      shape.Slant = RoundToInt(whole(halfHeight) * 0.6) + 1;
      break;
    case tsHybridRight:
    case tsHybrid2Right:
      topLeft = BC_Skew_H;
      if (style == tsHybridRight) topRight = BC_Rounded_Medium;
      shape.Slant = RoundToInt(whole(halfHeight) * 0.6) + 1;
      break;
    case tsArrow:
    case tsArrowEndless: {
      const float tip = halfHeight / 4;
      float slant = 0;
      if (!first) {
        topLeft = bottomLeft = BC_Arrow_In_H;
        slant = halfHeight * 0.371f;
      }
      if (!last || style == tsArrowEndless) {
        topRight = bottomRight = BC_Arrow_Out_H;
        slant += tip;
      }
      if (!last) shape.Overlap = RoundToInt(tip);
      shape.Slant = RoundToInt(slant);
      break;
    }
    default:
      break;
  }
  if (Has(tsBottomUp)) {
    std::swap(topLeft, bottomLeft);
    std::swap(topRight, bottomRight);
  }
  return shape;
}

void TQuickCustomTabSelector::Arrange() {
  if (arranging_ || IsLoading() || IsDestroying()) return;
  const TControlWatch self(this);
  const DeletionSafeDuring arranging(this, arranging_, true);
  UpdateTabs();
  std::vector<TQuickBtn*> tabs;
  for (int i = 0; i < TabCount(); ++i) {
    if (GetTab(i)->Visible()) tabs.push_back(GetTab(i));
  }
  const int count = static_cast<int>(tabs.size()), line = DispMetrics().LineWidth;
  const int edge = BorderLineCount(BorderStyle());
  const int height = ClientHeight() - 2 * edge + (Has(tsConnectToPanel) ? line : 0);
  // The borders of neighboring vector tabs overlap.
  const int lines = BorderLineCount(btnBorderStyle_), border = HasVectorTabs() ? lines * line : lines;
  const int gap = HasVectorTabs() ? btnGap_ - border : btnGap_ + 1;

  std::vector<int> widths, overlaps;
  for (int i = 0; i < count; ++i) {
    const TTabShape shape = ShapeOf(i == 0, i == count - 1, static_cast<float>(height - 2 * border) / 2);
    tabs[i]->Corners = shape.Corners;
    tabs[i]->SetPreciseHitTest(style_ >= tsItalic && !Has(tsRoughHitTest));
    widths.push_back(std::max(tabs[i]->GetCaptionWidth() + textSpacing_ + 2 * border, 3 * height / 4) + shape.Slant);
    overlaps.push_back(shape.Overlap);
  }
  if (Has(tsFixedWidth) && count > 0) std::ranges::fill(widths, std::ranges::max(widths));
  int total = std::reduce(widths.begin(), widths.end()) - std::reduce(overlaps.begin(), overlaps.end()) +
              gap * std::max(count - 1, 0);
  if (Has(tsFillWidth) && count > 0) {
    const int free = maxWidth_ > 0 ? std::min(maxWidth_ - total, 0) : ClientWidth() - 2 * edge - total;
    for (int i = 0; i < count; ++i) widths[i] = std::max(0, widths[i] + (i + 1) * free / count - i * free / count);
    total += free;
  }
  int x = edge;
  for (int i = 0; i < count; ++i) {
    tabs[i]->SetBounds(x, tabs[i]->Top(), widths[i], tabs[i]->Height());
    tabs[i]->Invalidate();
    x += widths[i] - overlaps[i] + gap;
  }
  const bool setsOwnWidth = Align() == alNone || Align() == alLeft || Align() == alRight || Align() == alCustom;
  if (setsOwnWidth && (maxWidth_ > 0 || !Has(tsFillWidth)) && total > 0) {
    SetBoundsAligning(this, Left(), Top(), total + 2 * edge, Height());
  }
  if (self) OnArrange(this);
}

}  // namespace meshlo
