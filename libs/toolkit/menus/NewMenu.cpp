/*
 * Lays out and paints a bar of captions taken from a popup menu, and runs the sub-menus behind
 * them. SetMirrorMenu fills labels_, UpdateLayout gives each label its horizontal span, and both
 * painting and hit testing read these spans. A left click enters the loop in RunMenus. While a
 * menu is open, mouse moves and arrow keys only store the wanted item in nextIndex_ and close the
 * menu, and the loop then opens the next one. hotIndex_ is the open item, or -1 when the loop is
 * not running.
 */
#include "toolkit/menus/NewMenu.h"

#include "bindings/abi/VectorRenderer.h"
#include "platform/Numbers.h"
#include "raster/Kernels.h"
#include "raster/SystemColors.h"
#include "runtime/Scope.h"
#include "window/Application.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TNewMenu)

void TNewMenu::Create(TComponent* owner) {
  Super::Create(owner);
  ControlStyle &= ~csDoubleClicks;
  QuickFont();
}

void TNewMenu::Destroy() {
  // The global menu owner must not keep pointing to a bar that is gone.
  if (GetQuickMenuOwner() == this) SetQuickMenuOwner(nullptr);
  Super::Destroy();
}

void TNewMenu::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_KEYDOWN: {
      const int key = LowWord(message.WParam);
      // The arrow keys belong to the bar only while one of its menus is open. Otherwise they take
      // the normal route.
      if (hotIndex_ < 0 || (key != VK_LEFT && key != VK_RIGHT)) return Super::Dispatch(message);
      Step(key == VK_LEFT ? -1 : 1);
      message.Result = 1;
      return;
    }
    case CM_FONTCHANGED:
      Super::Dispatch(message);
      return UpdateLayout();
    default:
      return Super::Dispatch(message);
  }
}

void TNewMenu::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  // The menu is borrowed and may be destroyed first. Dropping it here also empties the labels.
  if (operation == ComponentOperation::Remove && component == mirrorMenu_) SetMirrorMenu(nullptr);
}

void TNewMenu::SetMirrorMenu(TQuickPopupMenu* value) {
  if (mirrorMenu_ != value) {
    if (mirrorMenu_) RemoveFreeNotification(mirrorMenu_);
    mirrorMenu_ = value;
    FreeNotification(value);
  }
  labels_.clear();
  hotIndex_ = -1;
  for (int i = 0; value && i < value->Items()->Count(); ++i) {
    TMenuItem* item = value->Items()->Items(i);
    // Hidden items get no label, so a label index can differ from the menu index: of A, hidden B
    // and C, label 1 is C. Ref leads back to the menu item.
    if (!item->Visible()) continue;
    TLabel& label = labels_.emplace_back();
    label.Ref = item;
    label.Caption = UpperCase(StripHotkeys(item->Caption()));
    label.Line = item->IsLine();
  }
  UpdateLayout();
}

void TNewMenu::Resize() {
  // The inherited method may run code that destroys this control, so the watch is checked before
  // members are touched again.
  const TControlWatch self(this);
  Super::Resize();
  if (self) UpdateLayout();
}

/// Distributes the width that is left evenly among the items.
void TNewMenu::UpdateLayout() {
  if (labels_.empty()) return Invalidate();
  const auto widthOf = [this](const TLabel& label) {
    double width = 0, height = 0;
    if (!label.Line) QuickFont()->TextExtentF(label.Caption, width, height, TextNoAccelerator);
    return width;
  };
  double sum = 0;
  for (const TLabel& label : labels_) sum += widthOf(label);
  // The space is negative if the captions are wider than the bar. Example: a bar of 300 with
  // captions of 40, 60 and 50 leaves 150, thus 50 for each label, and the right edges are 90, 200
  // and 300.
  const double spare = (Width() - sum) / static_cast<double>(labels_.size());
  double right = 0;
  int left = 0;
  for (TLabel& label : labels_) {
    right += widthOf(label) + spare;
    label.Left = left;
    // Rounding the running sum instead of each width keeps the errors from adding up, and each
    // label starts exactly where the previous one ends.
    label.Right = left = RoundToInt(right);
  }
  // Move the captions of the first and the last item away from the edges of the bar.
  const int edge = DispMetrics().ScaleFloor(3);
  if (labels_.size() > 1) {
    // With an edge of 3, the spans 0-90, 90-200 and 200-300 become 0-93, 93-200 and 200-297. The
    // centered captions at both ends thereby move inwards.
    labels_[0].Right = labels_[1].Left = labels_[0].Right + edge;
    labels_.back().Right -= edge;
  }
  Invalidate();
}

TRect TNewMenu::LabelRect(int index) const {
  const TLabel& label = labels_[static_cast<std::size_t>(index)];
  return {label.Left, 0, label.Right, Height()};
}

int TNewMenu::LabelAt(int x, int y) const {
  for (int i = 0; i < static_cast<int>(labels_.size()); ++i) {
    if (LabelRect(i).Contains({x, y})) return i;
  }
  return -1;
}

bool TNewMenu::CanOpen(int index) const {
  if (index < 0 || index >= static_cast<int>(labels_.size()) || !mirrorMenu_) return false;
  const TLabel& label = labels_[static_cast<std::size_t>(index)];
  // Ref is a watch, so a label whose menu item is gone cannot be opened.
  return label.Ref && !label.Line && label.Ref->Enabled();
}

void TNewMenu::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  Super::MouseDown(button, shift, x, y);
  // A click while a menu is open must not start a second loop.
  if (!self || button != mbLeft || hotIndex_ >= 0) return;
  OnPopup(this);
  // The label is looked up after OnPopup, since the handler may have rebuilt the labels. It may
  // also have destroyed the bar.
  if (self) RunMenus(LabelAt(x, y));
}

void TNewMenu::MouseMove(TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  Super::MouseMove(shift, x, y);
  if (!self) return;
  const int index = LabelAt(x, y);
  if (index < 0) return;
  if (hotIndex_ >= 0) return SwitchTo(index);
  const TMenuItem* item = labels_[static_cast<std::size_t>(index)].Ref;
  if (item && !item->Hint.empty()) Application->BroadcastHint(GetLongHint(item->Hint));
}

void TNewMenu::Step(int direction) {
  const int count = static_cast<int>(labels_.size());
  int index = hotIndex_;
  // Adding the count keeps the remainder from going negative: with 4 labels, a step of -1 from 0
  // gives 3. Separators and disabled items are skipped. If nothing else can open, the search ends
  // back at hotIndex_, and SwitchTo ignores that index.
  do index = (index + direction + count) % count;
  while (!CanOpen(index) && index != hotIndex_);
  SwitchTo(index);
}

void TNewMenu::SwitchTo(int index) {
  if (index == hotIndex_ || !CanOpen(index)) return;
  // Must be stored before the menu closes, because RunMenus reads it as soon as PopupEx returns.
  nextIndex_ = index;
  CloseActiveQuickMenu();
}

void TNewMenu::RunMenus(int index) {
  const TControlWatch self(this);
  // Runs on each way out of the loop and resets the state, unless the bar itself was destroyed in
  // the meantime.
  const AtExit closed([&] {
    if (!self) return;
    SetQuickMenuOwner(nullptr);
    hotIndex_ = nextIndex_ = -1;
    Invalidate();
  });
  SetQuickMenuOwner(this);
  for (nextIndex_ = index; self && CanOpen(nextIndex_);) {
    // Clearing nextIndex_ makes the loop end by default. After a click on item 1, the Right key
    // sets it to 2 and another round follows. If the menu closes without such a request, it is
    // still -1, which CanOpen rejects.
    hotIndex_ = std::exchange(nextIndex_, -1);
    Invalidate();
    const bool upwards = mirrorMenu_->PopupAlign == Popup_Top;
    const int line = DispMetrics().LineWidth;
    const TRect label = LabelRect(hotIndex_);
    // The menu overlaps the bar by one line. With a height of 24 and a line of 1, it is anchored
    // at 23 when it opens downwards and at 1 when it opens upwards.
    const TPoint point = ClientToScreen({label.Left, upwards ? line : Height() - line});
    mirrorMenu_->PopupEx(point.X, point.Y, this, labels_[static_cast<std::size_t>(hotIndex_)].Ref);
  }
}

void TNewMenu::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  const TColor32 color = RGBOf(Color());
  const TPixel line = SwapRedBlueOpaque(ColorAddBrightness(color, -ColorLuma(color) * 72 / 256));
  if (!Transparent())
    image.FramedFillRect(GetLocalRect(this), line, SwapRedBlueOpaque(color), 256, DispMetrics().LineWidth);
  for (int i = 0; i < static_cast<int>(labels_.size()); ++i) {
    const TLabel& label = labels_[static_cast<std::size_t>(i)];
    TRect rect = LabelRect(i);
    if (label.Line) {
      // The separator covers the middle third: with a height of 24 it runs from 8 to 16.
      const int x = (label.Left + label.Right) / 2, margin = RoundToInt(Height() / 3.0);
      image.FillRectAlpha({x, margin, x + 1, Height() - margin}, line);
      continue;
    }
    if (i == hotIndex_) PaintOpenLabel(image, i);
    const TPixel text = i == hotIndex_ ? PixelOf(ExtraColor) : QuickFont()->GetPixelColor();
    image.DrawTextRect(*QuickFont(), label.Caption, rect, TextHCenter | TextVCenterCapitals | TextNoAccelerator, text);
  }
}

/// Paints the open item so that it looks like a part of its menu.
void TNewMenu::PaintOpenLabel(TDIB& image, int index) {
  constexpr TColor32 opaque = 0xFF000000;
  const TRect rect = LabelRect(index);
  // The alpha bits are cleared so that the gradients can add their own. Without any, the color is
  // the fully transparent end of a fade.
  const TColor32 border = DefaultMenuProp->BorderColor & ~opaque;
  VectorRenderer* engine = image.GetVectorEngine();
  // Paints a gradient from `bottom` at the lower edge to `top` at the height y.
  const auto fade = [&](const TRect& area, TColor32 bottom, TColor32 top, double y, float curve, int flags) {
    // Without a vector engine the gradients are left out, while the flat fills below still appear.
    if (!engine) return;
    image.ResetVectorPath();
    engine->NoLine();
    image.SetVectorGradient(bottom, top, curve, flags, 1);
    engine->SetLinearGradient(0, rect.Bottom, 0, y, 1);
    engine->FillRectangle(area.Left, area.Top, area.Right, area.Bottom);
  };
  const double middle = rect.Height() / 2.0;
  if (Transparent()) {
    // On a transparent bar there is no fill, only a glow that rises from the lower edge to
    // mid-height, with a stronger line on each side.
    constexpr TColor32 glow = 175u << 24;
    constexpr int both = RampEased | RampExponential;
    fade(rect, border | glow, border, middle, -0.25f, both);
    for (const int x : {rect.Left, rect.Right - 1})
      fade({x, rect.Top, x + 1, rect.Bottom}, border | opaque, border, middle, -1.5f, both);
    return;
  }
  const TColor32 color = RGBOf(Color());
  const TColor32 fill = ColorAddBrightness(color, -ColorLuma(color) * 88 / 256) & ~opaque;
  const TColor32 edge = BlendColors(fill, border, 128) & ~opaque;
  const int line = DispMetrics().LineWidth, width = DefaultMenuProp->BorderWidth;
  image.FillRectAlpha(rect, SwapRedBlueOpaque(fill));
  image.FillRectAlpha({rect.Left, rect.Top, rect.Right, rect.Top + line}, SwapRedBlueOpaque(edge));
  image.FillRectAlpha({rect.Left, rect.Bottom - line, rect.Right, rect.Bottom}, SwapRedBlueOpaque(border));
  // The outer side of the first and last label fades to the edge color, the other sides to the
  // fill. An end of -middle lies above the bar, at -12 for a height of 24, so that gradient is
  // still under way at the top.
  const bool first = index == 0, last = index == static_cast<int>(labels_.size()) - 1;
  fade({rect.Left, rect.Top + line, rect.Left + width, rect.Bottom}, border | opaque, (first ? edge : fill) | opaque,
       first ? 0 : -middle, 0, 0);
  fade({rect.Right - width, rect.Top + line, rect.Right, rect.Bottom}, border | opaque, (last ? edge : fill) | opaque,
       0, -1, RampExponential);
}

}  // namespace meshlo
