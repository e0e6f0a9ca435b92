#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "bindings/Clipboard.h"
#include "bindings/ShellExecute.h"
#include "platform/Files.h"
#include "platform/Numbers.h"
#include "settings/Translation.h"
#include "toolkit/text/QuickMemo.h"
#include "window/KeyCodes.h"
#include "window/WindowApi.h"

// Keyboard, mouse and context menu of the text editor.

namespace meshlo {

struct TQuickCustomMemo::TMenuEntry {
  const char16_t* Caption;
  const char16_t* ShortCut;
  TCommand Command;

  static const TMenuEntry All[];
};

constexpr TQuickCustomMemo::TMenuEntry TQuickCustomMemo::TMenuEntry::All[] = {
    {u"Undo", u"Ctrl+Z", UndoEdit},
    {u"-", u"", Nothing},
    {u"Cut", u"Ctrl+X", CutText},
    {u"Copy", u"Ctrl+C", CopyText},
    {u"Paste", u"Ctrl+V", PasteClipboard},
    {u"Clear", u"Ctrl+Del", ClearText},
    {u"-", u"", Nothing},
    {u"Select all", u"Ctrl+A", SelectText},
    {u"-", u"", Nothing},
    {u"Character map", u"Ctrl+M", ShowCharacters},
    {u"-", u"", Nothing},
    {u"Edit", u"Ctrl+E", LockText},
    {u"-View", u"", ZoomTitle},
    {u"Zoom in", u"Ctrl+Up", ZoomIn},
    {u"Zoom out", u"Ctrl+Down", ZoomOut},
};

namespace {

/// Returns the path of the desktop's character map, or an empty string if none is installed.
String FindCharacterMap() {
  const char* path = std::getenv("PATH");
  for (const StringView program : {u"gucharmap", u"gnome-characters", u"kcharselect"}) {
    for (const String& folder : Split(ToUtf16(path ? path : ""), u':')) {
      String file = folder + u"/" + String(program);
      if (FileExistsNotDir(file)) return file;
    }
  }
  return {};
}

bool IsNumerical(char32_t character) {
  return character < 0x80 && StringView(u" +,-.0123456789").find(static_cast<char16_t>(character)) != StringView::npos;
}

}  // namespace

// --- Keys

void TQuickCustomMemo::KeyDown(std::uint16_t& key, TShiftState shift) {
  const TControlWatch self(this);
  Super::KeyDown(key, shift);
  if (!self || key == 0 || access_ == qmViewOnly) return;
  const bool selecting = shift & ssShift, further = shift & ssCtrl;
  const int caret = text_.Caret;
  const int page = std::max(1, GetViewRect().Height() / lineHeight_);
  const std::uint16_t pressed = std::exchange(key, std::uint16_t{0});
  switch (pressed) {
    case VK_BACK:
      if (CanEdit()) DeletePart(further ? text_.PreviousWord(caret) : text_.PreviousCharacter(caret), caret);
      return;
    case VK_DELETE:
      if (CanEdit()) DeletePart(caret, further ? text_.NextWord(caret) : text_.NextCharacter(caret));
      return;
    case VK_LEFT:
      return MoveCaret(further ? text_.PreviousWord(caret) : text_.PreviousCharacter(caret), selecting);
    case VK_RIGHT:
      return MoveCaret(further ? text_.NextWord(caret) : text_.NextCharacter(caret), selecting);
    case VK_HOME:
      return MoveCaret(further ? 0 : text_.LineStart(caret), selecting);
    case VK_END:
      return MoveCaret(further ? text_.Length() : text_.LineEnd(caret), selecting);
    case VK_UP:
      return MoveByLines(-1, selecting);
    case VK_DOWN:
      return MoveByLines(1, selecting);
    case VK_PRIOR:
      return MoveByLines(-page, selecting);
    case VK_NEXT:
      return MoveByLines(page, selecting);
    case VK_SPACE:
      if (CanEdit()) {
        return InsertCharacter(!(shift & ssAlt) ? U' ' : further ? U'\u2000' : selecting ? U'\u2006' : U' ');
      }
      break;
    case VK_TAB:
      if (CanEdit() && !(shift & (ssShift | ssAlt))) return InsertCharacter(U'\t');
      break;
    case VK_RETURN:
      if (CanEdit() && !Has(qmSingleLine)) return InsertCharacter(U'\r');
      break;
    default:
      // If the control has been given another menu, the shortcuts of the default menu still work.
      if (further && PopupMenu()) {
        TWMKey message{WM_KEYDOWN, 0, pressed, ShiftStateToKeyData(shift), 0};
        if (ContextMenu()->HandleShortCut(message)) return;
      }
  }
  if (self) key = pressed;
}

void TQuickCustomMemo::MoveByLines(int lines, bool selecting) {
  const double x = desiredX_;
  const int y = CaretRect(text_.Caret).Top + lineHeight_ / 2 + lines * lineHeight_;
  MoveCaret(CharIndexAtPoint(RoundToInt(x) - HPos(), y), selecting);
  desiredX_ = x;
}

/// Keeps typed characters from the form, which would take them for accelerators of its buttons. Return and Escape are
/// passed on, but not the control characters that Ctrl and a letter produce.
void TQuickCustomMemo::WMChar(TMessage& message) {
  const auto character = static_cast<char32_t>(message.WParam);
  if (!CanEdit() || character < U' ' || character == 127) {
    if (!(KeyDataToShiftState(message.LParam) & ssCtrl)) Super::Dispatch(message);
    return;
  }
  if (!Has(qmNumerical) || IsNumerical(character)) InsertCharacter(character);
  message.Result = 1;
}

void TQuickCustomMemo::CMDialogKey(TMessage& message) {
  const int key = LowWord(message.WParam);
  const bool accepts = key == VK_RETURN && Has(qmSingleLine);
  if (Has(qmNoUnfocus) || !(accepts || key == VK_ESCAPE) || !Focused()) return Super::Dispatch(message);
  message.Result = 1;
  if (!accepts) return ReleaseFocusToForm(this);
  if (OnAccept) return OnAccept(this);
  if (Has(qmNoUnfocusOnAccept)) return OnClick(this);
  const TControlWatch self(this);
  TControl::Perform(CN_KEYDOWN, VK_TAB);
  if (self) ReleaseFocusToForm(this);
}

// --- Commands

bool TQuickCustomMemo::CanPerform(TCommand command) const {
  const bool selected = !text_.Selection.Empty();
  switch (command) {
    case UndoEdit:
      return CanEdit() && undo_;
    case CutText:
      return CanEdit() && selected && !Has(qmPassword);
    case CopyText:
      return access_ != qmViewOnly && selected && !Has(qmPassword);
    case PasteClipboard:
      return CanEdit() && Clipboard().HasFormat(CF_TEXT);
    case ClearText:
      return CanEdit() && selected;
    case SelectText:
      return access_ != qmViewOnly;
    case LockText:
      return accessMode_ == qmFull && !Has(qmSingleLine);
    case ZoomTitle:
    case ZoomIn:
    case ZoomOut:
      return !Has(qmSingleLine | qmNoZoom);
    default:
      return CanEdit();
  }
}

TQuickCustomMemo::TCommand TQuickCustomMemo::CommandOf(const TMessage& message) {
  constexpr int deviceBits = 0xF000;  // the device that sent an application command
  constexpr std::size_t firstCommand = 34;
  constexpr TCommand commands[] = {UndoEdit, UndoEdit /* redo */, CopyText, CutText, PasteClipboard};
  switch (message.Msg) {
    case WM_UNDO:
      return UndoEdit;
    case WM_CUT:
      return CutText;
    case WM_COPY:
      return CopyText;
    case WM_PASTE:
      return PasteClipboard;
    case WM_CLEAR:
      return ClearText;
    default: {
      const std::size_t index = static_cast<std::size_t>(HighWord(message.LParam) & ~deviceBits) - firstCommand;
      return index < std::size(commands) ? commands[index] : Nothing;
    }
  }
}

void TQuickCustomMemo::Perform(TCommand command) {
  if (command == CutText && access_ == qmReadOnly) command = CopyText;
  if (!CanPerform(command)) return;
  const TPoint caret{CaretRect(text_.Caret).Left, CaretRect(text_.Caret).Top};
  switch (command) {
    case UndoEdit:
      std::swap(text_, *undo_);
      InvalidateView();
      return TextChanged();
    case CutText:
    case CopyText:
      Clipboard().SetAsText(ReplaceAll(text_.SelectedText(), u"\r", u"\n"));
      if (command == CopyText) return;
      [[fallthrough]];
    case ClearText:
      return DeletePart(0, 0);
    case PasteClipboard:
      return PasteText(Clipboard().AsText());
    case SelectText:
      return SelectAll();
    case ShowCharacters:
      OpenWithShell(FindCharacterMap());
      return;
    case LockText:
      SetEffectiveAccess(CanEdit() ? qmReadOnly : qmFull);
      return SetFocus();
    case ZoomIn:
    case ZoomOut:
      return ZoomTo(QuickFont()->Height() + (command == ZoomIn ? 1.f : -1.f), caret);
    default:
      return;
  }
}

TPopupMenu* TQuickCustomMemo::GetPopupMenu() {
  if (PopupMenu() || access_ == qmViewOnly) return PopupMenu();
  return ContextMenu();
}

TQuickPopupMenu* TQuickCustomMemo::ContextMenu() {
  if (menu_) return menu_;
  menu_ = New<TQuickPopupMenu>(this);
  menu_->OnPopup = On<&TQuickCustomMemo::UpdateContextMenu>(this);
  menu_->OnBeforeShortCut = On<&TQuickCustomMemo::CheckShortCut>(this);
  for (const TMenuEntry& entry : TMenuEntry::All) {
    const StringView caption = entry.Caption;
    const bool title = caption.size() > 1 && caption[0] == u'-';
    TQuickMenuItem* item = InsertQuickMenuItem(menu_->Items(), -1,
                                               title ? u"-" + TranslateText(caption.substr(1)) : TranslateText(caption),
                                               On<&TQuickCustomMemo::MenuClick>(this));
    item->SetShortCut(TextToShortCut(entry.ShortCut));
    item->Tag = entry.Command;
  }
  return menu_;
}

void TQuickCustomMemo::UpdateContextMenu(TObject*) {
  for (int i = 0; i < menu_->Items()->Count(); ++i) {
    TMenuItem* item = menu_->Items()->Items(i);
    const auto command = static_cast<TCommand>(item->Tag);
    const bool can = CanPerform(command);
    if (command == ShowCharacters) {
      item->SetVisible(can && !FindCharacterMap().empty());
    } else if (command >= LockText) {
      item->SetVisible(can);
    } else if (command != Nothing) {
      item->SetEnabled(can);
    }
    if (command == LockText) item->SetChecked(CanEdit());
  }
}

void TQuickCustomMemo::MenuClick(TObject* sender) {
  Perform(static_cast<TCommand>(static_cast<TMenuItem*>(sender)->Tag));
}

/// Ctrl+Delete is the shortcut for Clear only if there is a selection. Otherwise it deletes the next word.
void TQuickCustomMemo::CheckShortCut(TObject*, TMessage& message, TBeforeShortcutResult& result) {
  if (LowWord(message.WParam) == VK_DELETE && text_.Selection.Empty()) result = bsrStopCheckingForShortcut;
}

// --- The mouse

void TQuickCustomMemo::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  Super::MouseDown(button, shift, x, y);
  if (!self || access_ == qmViewOnly || button > mbRight || !GetViewRect().Contains({x, y})) return;
  if (!Focused()) {
    SetFocus();
    // A click that focuses the editor keeps the selection.
    if (!self || (CanEdit() && !text_.Selection.Empty())) return;
  }
  if (button == mbLeft) BeginSelecting(shift, CharIndexAtPoint(x, y));
}

void TQuickCustomMemo::BeginSelecting(TShiftState shift, int index) {
  mouseMode_ = MouseMode::Characters;
  if (shift & ssShift) return MoveCaret(index, true);
  pressed_ = {index, index};
  if (shift & ssCtrl) {
    mouseMode_ = MouseMode::Lines;
    pressed_ = text_.LineAt(index);
  } else if (shift & ssDouble) {
    mouseMode_ = MouseMode::Words;
    pressed_ = text_.WordAt(index);
  }
  Select(pressed_.Start, pressed_.End);
}

void TQuickCustomMemo::SelectTo(int index) {
  if (mouseMode_ == MouseMode::Characters) return MoveCaret(index, true);
  const TQuickMemoStrings::TSpan reached = mouseMode_ == MouseMode::Lines ? text_.LineAt(index) : text_.WordAt(index);
  if (index < pressed_.Start) {
    Select(pressed_.End, reached.Start);
  } else {
    Select(pressed_.Start, std::max(pressed_.End, reached.End));
  }
}

void TQuickCustomMemo::MouseMove(TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  Super::MouseMove(shift, x, y);
  if (self && mouseMode_ != MouseMode::None) SelectTo(CharIndexAtPoint(x, y));
}

void TQuickCustomMemo::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  mouseMode_ = MouseMode::None;
  Super::MouseUp(button, shift, x, y);
}

// --- Zoom

void TQuickCustomMemo::ZoomTo(float height, TPoint point) {
  if (Has(qmSingleLine | qmNoZoom)) return;
  const int index = CharIndexAtPoint(point.X, point.Y), top = CaretRect(index).Top;
  QuickFont()->SetHeight(std::clamp(height, 8.f, static_cast<float>(DispMetrics().ScaleFloor(32))));
  StopSmoothing();
  ScrollTo(VerticalAxis, VPos() + CaretRect(index).Top - top, smKeepInside);
}

bool TQuickCustomMemo::DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) {
  if (!(shift & ssCtrl) || Has(qmSingleLine | qmNoZoom)) return Super::DoMouseWheel(shift, wheelDelta, mousePos);
  const int step = DispMetrics().LineWidth;
  ZoomTo(QuickFont()->Height() + static_cast<float>(wheelDelta < 0 ? -step : step), ScreenToClient(mousePos));
  return true;
}

void TQuickCustomMemo::DoGesture(const TGestureEventInfo& info, bool& handled) {
  if (info.GestureID == GestureZoom) {
    const auto distance = static_cast<float>(std::max(1, std::abs(info.Distance)));
    if (info.Flags & gfBegin) pinchUnit_ = distance / QuickFont()->Height();
    ZoomTo(std::round(distance / pinchUnit_), info.Location);
  } else if (info.GestureID == GesturePan) {
    if (info.Flags & gfBegin) panOrigin_ = info.Location.Y + VPos();
    ScrollTo(VerticalAxis, panOrigin_ - info.Location.Y, smAnimate | smDrag);
    if ((info.Flags & gfEnd) && ScrollBar(VerticalAxis)) ScrollBar(VerticalAxis)->EndGesture();
  } else {
    return;
  }
  handled = true;
}

}  // namespace meshlo
