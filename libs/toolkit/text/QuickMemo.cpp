#include "toolkit/text/QuickMemo.h"

#include <algorithm>

#include "raster/SystemColors.h"
#include "toolkit/look/AnimationTimer.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickCustomMemo)
MESHLO_DEFINE_CLASS(TQuickEdit)

void TQuickCustomMemo::Create(TComponent* owner) {
  Super::Create(owner);
  ControlStyle |= csAltKeysToControl;
  SetQuickOption(qoTouchTarget, true);
  SetScrollOptions(sbPan);
  SetTabStop(true);
  SetCursor(crIBeam);
  SetSelColor(selColor_);
  SetEffectiveAccess(access_);
}

void TQuickEdit::Create(TComponent* owner) {
  Super::Create(owner);
  SetScrollerSize(HorizontalAxis, 0);
  SetScrollerSize(VerticalAxis, 0);
}

void TQuickCustomMemo::Loaded() {
  Super::Loaded();
  FontChanged();
}

void TQuickCustomMemo::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_SETFOCUS:
    case WM_KILLFOCUS: {
      const TControlWatch self(this);
      Super::Dispatch(message);
      if (!self) return;
      RestartBlink();
      InvalidateView();
      if (message.Msg == WM_SETFOCUS) RegisterAnimation(AnimateCaret, this, true);
      return;
    }
    case WM_GETDLGCODE:
      message.Result = Has(qmUseTab) ? DLGC_WANTARROWS | DLGC_WANTTAB : DLGC_WANTARROWS;
      return;
    case WM_CHAR:
      return WMChar(message);
    case CM_DIALOGKEY:
      return CMDialogKey(message);
    case WM_UNDO:
    case WM_CUT:
    case WM_COPY:
    case WM_PASTE:
    case WM_CLEAR:
    case WM_APPCOMMAND: {
      const TCommand command = CommandOf(message);
      if (command == Nothing) return Super::Dispatch(message);
      message.Result = 1;
      return Perform(command);
    }
    case CM_FONTCHANGED:
      Super::Dispatch(message);
      return FontChanged();
    case CM_COLORCHANGED:
      Super::Dispatch(message);
      return SetSelColor(selColor_);
    default:
      return Super::Dispatch(message);
  }
}

void TQuickCustomMemo::ChangeScale(int m, int d) {
  marginX_ = MulDiv(marginX_, m, d);
  marginY_ = MulDiv(marginY_, m, d);
  const TControlWatch self(this);
  Super::ChangeScale(m, d);
  if (self) FontChanged();
}

void TQuickCustomMemo::SetOptions(TQuickMemoOptions value) {
  options_ = value;
  UpdateTextFlags();
}

void TQuickCustomMemo::SetAlignment(TAlignment value) {
  alignment_ = value;
  UpdateTextFlags();
}

void TQuickCustomMemo::SetTextMargins(int x, int y) {
  marginX_ = x;
  marginY_ = y;
  FontChanged();
}

void TQuickCustomMemo::SetSelColor(TPixel value) {
  selColor_ = value;
  const TColor32 own = RGBOf(Color());
  SetFocusColor(static_cast<TColor>(BlendColors(ExchangeRedBlue(value), own, 160) & 0xFFFFFF));
  InvalidateView();
}

void TQuickCustomMemo::SetAccessMode(TQuickMemoAccessMode value) {
  accessMode_ = value;
  if (value != access_) SetEffectiveAccess(value);
}

void TQuickCustomMemo::SetEffectiveAccess(TQuickMemoAccessMode value) {
  const bool isViewOnly = value == qmViewOnly, wasViewOnly = std::exchange(access_, value) == qmViewOnly;
  if (isViewOnly) ReleaseFocusToForm(this);
  if (isViewOnly != wasViewOnly) SetTabStop(!isViewOnly);
  SetCursor(isViewOnly ? crDefault : crIBeam);
  Touch.InteractiveGestures = igZoom | igPan;
  Touch.InteractiveGestureOptions = isViewOnly ? igoPanSingleFingerVertical : 0;
  Touch.TabletOptions = toPressAndHold;
  UpdateTextFlags();
}

// --- Editing

String TQuickCustomMemo::FitText(StringView text, int room) const {
  String result = ReplaceAll(ReplaceAll(text, u"\r\n", u"\r"), u"\n", u"\r");
  if (Has(qmSingleLine)) std::ranges::replace(result, u'\r', u' ');
  std::erase(result, u'\0');
  if (static_cast<int>(result.size()) <= room) return result;
  TQuickMemoStrings cut;
  cut.Text = std::move(result);
  cut.MoveCaret(std::max(room, 0), false);
  cut.Text.resize(static_cast<std::size_t>(cut.Caret));
  return std::move(cut.Text);
}

void TQuickCustomMemo::SetText(const String& value) {
  const int caret = text_.Caret;
  text_ = {};
  text_.Text = FitText(value, MaxLength);
  text_.MoveCaret(Has(qmSingleLine) ? text_.Length() : caret, false);
  undo_.reset();
  Relayout();
  if (Focused()) ScrollToCaret();
  OnChange(this);
}

void TQuickCustomMemo::Edit(FunctionRef<void(TQuickMemoStrings&)> change) {
  TQuickMemoStrings before = text_;
  change(text_);
  if (text_.Text == before.Text) return ShowState(before.Selection);
  undo_ = std::move(before);
  TextChanged();
}

void TQuickCustomMemo::TextChanged() {
  RestartBlink();
  Relayout();
  ScrollToCaret();
  OnChange(this);
}

void TQuickCustomMemo::DeletePart(int start, int end) {
  const TQuickMemoStrings::TSpan part{start, end};
  Edit([&](TQuickMemoStrings& text) { text.Delete(text.Selection.Empty() ? part : text.Selection); });
}

void TQuickCustomMemo::InsertCharacter(char32_t character) {
  String text(1, static_cast<char16_t>(character));
  if (character > 0xFFFF) {
    text = {static_cast<char16_t>(0xD7C0 + (character >> 10)), static_cast<char16_t>(0xDC00 + (character & 0x3FF))};
  }
  const int room = MaxLength - text_.Length() + text_.Selection.End - text_.Selection.Start;
  if (static_cast<int>(text.size()) <= room) Edit([&](TQuickMemoStrings& all) { all.Insert(text); });
}

void TQuickCustomMemo::PasteText(StringView text) {
  if (!CanEdit() || text.empty()) return;
  const int room = MaxLength - text_.Length() + text_.Selection.End - text_.Selection.Start;
  Edit([&](TQuickMemoStrings& all) { all.Insert(FitText(text, room)); });
}

void TQuickCustomMemo::Select(int start, int end) {
  const TQuickMemoStrings::TSpan before = text_.Selection;
  text_.MoveCaret(start, false);
  text_.MoveCaret(end, true);
  ShowState(before);
}

void TQuickCustomMemo::MoveCaret(int index, bool selecting) {
  const TQuickMemoStrings::TSpan before = text_.Selection;
  InvalidateRect(CaretRect(text_.Caret));
  text_.MoveCaret(index, selecting);
  ShowState(before);
}

void TQuickCustomMemo::ShowState(TQuickMemoStrings::TSpan selectedBefore) {
  if (text_.Selection != selectedBefore) InvalidateView();
  RestartBlink();
  ScrollToCaret();
}

}  // namespace meshlo
