#include <algorithm>
#include <cmath>

#include "raster/SystemColors.h"
#include "runtime/Scope.h"
#include "toolkit/buttons/QuickBtn.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "window/WindowApi.h"

// Menus of buttons. Any handler may free the button or the menu.

namespace meshlo {
namespace {

/// Gives the windows of a menu the colors of its button.
struct MenuColors {
  TColor32 Base, Highlight;
  bool Faded;
  TQuickMenuWindowEvent Next;  // the menu's previous handler

  void Apply(TObject* sender, TQuickPopupMenuWindow* window) {
    window->Prop.SetColorScheme(Base, Highlight);
    if (Faded) window->Prop.BlendTowards(160);
    Next(sender, window);
  }
};

MenuColors ColorsOf(TCustomQuickBtn* button) {
  const TColor32 color = RGBOf(button->Color());
  float h = 0, l = 0, s = 0;
  ColorToHSL(ColorAddBrightness(ExchangeRedBlue(button->QuickFont()->GetPixelColor()), -48), h, l, s);
  return {ColorAddBrightness(color, 128), HSLToColor(h, std::min(2 * l, 1.f), s), button->ShowDisabled(), {}};
}

/// Squares the corners next to the menu, which would otherwise leave a gap.
void FlattenCorners(TBtnCorners& corners, TPopupAlign align) {
  constexpr std::size_t topLeft = 0, topRight = 1, bottomRight = 2, bottomLeft = 3;
  const auto flatten = [&](std::size_t corner) {
    TBtnCornerStyle& style = corners[corner];
    if (style != BC_Bulge_H && style != BC_Arrow_Out_H) style = BC_Square;
  };
  if (align != Popup_Right && align != Popup_Bottom && align != Popup_Top) return;
  flatten(align == Popup_Top ? topLeft : bottomRight);
  flatten(align == Popup_Bottom ? bottomLeft : topRight);
}

}  // namespace

/// Returns the point at which the menu opens, in the button's coordinates. `span` receives the length of the straight
/// part of that edge.
TPoint TCustomQuickBtn::GetPopupPoint(TPopupAlign align, TPopupAlignment alignment, int& span) {
  int border = GetBorderWidth(), start = std::max(border - 1, 0);
  span = (align == Popup_Right ? Height() : Width()) - 2 * start;
  if (style_ > FS_VectorTransparent) {
    const int line = DispMetrics().LineWidth;
    border = std::max(border, line);
    float first = 0, last = 0;
    GetFrameInnerSpan(GetFrameInfo(GetLocalRect(this)), align == Popup_Right, first, last);
    const int inside = border - line;
    start = inside + static_cast<int>(std::floor(first));
    span = static_cast<int>(std::ceil(last)) - inside - start;
  }
  if (align == Popup_Right) return {Width() - border, start};
  const int x = alignment == paRight ? Width() - 1 : alignment == paCenter ? Width() / 2 : start;
  return {x, align == Popup_Top ? border : Height() - border};
}

void TCustomQuickBtn::DoPopup(TPopupMenu* menu, TPopupAlign align, bool matchWidth) {
  const TControlWatch self(this);
  const AtExit closed([&, corners = Corners, wasDown = down_, fxWhen = FXWhen, fxBlink = FXBlink] {
    if (!self) return;
    Corners = corners;
    if (fxWhen == FX_OnOver) {
      FXWhen = fxWhen;
      FXBlink = fxBlink;
      const TPoint mouse = ScreenToClient(GetCursorPos());
      mouseOver_ = true;  // the button is still lit, as if the mouse was over it
      SetMouseOver(PtInClientRect(mouse.X, mouse.Y));
    }
    Invalidate();
    SetDown(wasDown);
  });
  if (options_ & tbFlatCornersOnPopup) FlattenCorners(Corners, align);
  if (!(Options2 & tbKeepStateOnPopup)) SetDown(true);
  if (!self) return;
  Invalidate();

  int span = 0;
  TPoint point = GetPopupPoint(align, menu ? menu->Alignment : paLeft, span);
  // The button stays lit while the mouse is in the menu.
  if (FXWhen == FX_OnOver) {
    FXWhen = FX_OnPress;
    FXBlink = FX_NoBlink;
    StartFX(true, false);
  }
  const bool own = !menu || menu == PopupMenu();
  BeforePopup(this, point);
  if (!self) return;
  if (own) menu = PopupMenu();
  int& minWidth = DefaultMenuProp->MinWidth;
  const During widened(minWidth, matchWidth ? span : minWidth);
  PopupMenuAt(menu, ClientToScreen(point), align);
}

void TCustomQuickBtn::PopupMenuAt(TPopupMenu* menu, TPoint point, TPopupAlign align) {
  if (!menu) return;
  menu->SetPopupComponent(this);
  auto* quick = dynamic_cast<TQuickPopupMenu*>(menu);
  if (!quick) return menu->Popup(point.X, point.Y);
  quick->PopupAlign = align;
  if (!(options_ & tbOwnPopupProp)) return quick->Popup(point.X, point.Y);
  MenuColors colors = ColorsOf(this);
  const TWatch alive(menu);
  colors.Next = std::exchange(quick->OnOpenWindow, On<&MenuColors::Apply>(&colors));
  const AtExit closed([&] {
    if (alive) quick->OnOpenWindow = colors.Next;
  });
  quick->Popup(point.X, point.Y);
}

void TCustomQuickBtn::OpenPopup(bool keyboard) {
  if ((!PopupMenu() && !BeforePopup) || IsQuickMenuActive()) return;
  if (!keyboard) return MouseDown(mbLeft, 0, 0, 0);
  const TControlWatch self(this);
  TPoint point = ScreenToClient(GetCursorPos());
  BeforePopup(this, point);
  if (self) PopupMenuAt(PopupMenu(), ClientToScreen(point), Popup_Normal);
}

}  // namespace meshlo
