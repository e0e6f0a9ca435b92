#pragma once

#include <optional>
#include <vector>

#include "runtime/FunctionRef.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "toolkit/scrolling/VectorPanel.h"
#include "toolkit/text/MemoStrings.h"

namespace meshlo {

enum TQuickMemoAccessMode : std::uint8_t {
  qmFull,
  qmReadOnly,  // text can be selected and copied
  qmViewOnly,
};

/// A set of the flags below.
using TQuickMemoOptions = std::uint16_t;
constexpr TQuickMemoOptions qmSingleLine = 1u << 0;
constexpr TQuickMemoOptions qmWordBreak = 1u << 1;    // wraps long lines between words
constexpr TQuickMemoOptions qmCharBreak = 1u << 2;    // wraps long lines at any character
constexpr TQuickMemoOptions qmFillWidth = 1u << 3;    // justifies wrapped text, unless it can be edited
constexpr TQuickMemoOptions qmAutoYOffset = 1u << 4;  // centers capitals in their lines
constexpr TQuickMemoOptions qmPassword = 1u << 5;
constexpr TQuickMemoOptions qmNumerical = 1u << 6;
constexpr TQuickMemoOptions qmNoZoom = 1u << 7;
constexpr TQuickMemoOptions qmUseTab = 1u << 8;              // the Tab key inserts a tab
constexpr TQuickMemoOptions qmNoUnfocus = 1u << 9;           // Escape and Return are left to the form
constexpr TQuickMemoOptions qmNoUnfocusOnAccept = 1u << 10;  // Return calls OnClick instead of leaving the editor
constexpr TQuickMemoOptions qmVFadeOut = 1u << 11;           // the text fades out in the upper and lower margin
constexpr TQuickMemoOptions qmHFadeOut = 1u << 12;           // no effect

using TGetDisplayTextEvent = Event<void(TObject* sender, String& text)>;

/// An editor for a line or a page of text. Undo reverts the last change, and the next undo restores it.
class TQuickCustomMemo : public TVectorPanel {
  MESHLO_CLASS(TQuickCustomMemo, TVectorPanel)
 public:
  TNotifyEvent OnChange;
  TNotifyEvent OnAccept;                  // called when Return is pressed in a single-line editor
  TGetDisplayTextEvent OnGetDisplayText;  // may change the text that is shown; must keep its length if it can be edited
  int MaxLength = MaxInt;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Loaded() override;
  void Dispatch(TMessage& message) override;
  void ChangeScale(int m, int d) override;

  const String& Text() const { return text_.Text; }
  void SetText(const String& value);
  const TQuickMemoStrings& State() const { return text_; }
  void Select(int start, int end);
  void SelectAll() { Select(0, text_.Length()); }

  TQuickMemoOptions Options() const { return options_; }
  void SetOptions(TQuickMemoOptions value);
  TAlignment Alignment() const { return alignment_; }
  void SetAlignment(TAlignment value);
  TQuickMemoAccessMode AccessMode() const { return accessMode_; }
  void SetAccessMode(TQuickMemoAccessMode value);
  /// Returns the mode in effect. In the context menu, the user can make an editable text read-only for a while.
  TQuickMemoAccessMode EffectiveAccess() const { return access_; }
  /// Sets the distances between the text and the edges.
  void SetTextMargins(int x, int y);
  /// The color and opacity of the selection.
  TPixel SelColor() const { return selColor_; }
  void SetSelColor(TPixel value);

  // User commands. Each does nothing if the access mode forbids it.
  void Undo() { Perform(UndoEdit); }
  void Cut() { Perform(CutText); }
  void Copy() { Perform(CopyText); }
  void Paste() { Perform(PasteClipboard); }
  void PasteText(StringView text);
  void Clear() { Perform(ClearText); }

  void KeyDown(std::uint16_t& key, TShiftState shift) override;
  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  bool DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) override;
  void DoGesture(const TGestureEventInfo& info, bool& handled) override;
  TPopupMenu* GetPopupMenu() override;

  void UpdateScrollers() override;
  void ScrollerChanged(TObject* sender) override;
  void PaintBackground() override;
  /// Returns the index at which a click at this point of the control puts the caret.
  int CharIndexAtPoint(int x, int y) const;
  /// Returns where the control currently shows a caret at this index.
  TRect CaretRect(int index) const;

 private:
  enum class MouseMode { None, Characters, Words, Lines };
  enum TCommand {
    Nothing,
    UndoEdit,
    CutText,
    CopyText,
    PasteClipboard,
    ClearText,
    SelectText,
    ShowCharacters,
    LockText,
    ZoomTitle,
    ZoomIn,
    ZoomOut
  };
  struct TMenuEntry;
  struct TLine {
    int First;            // index of the first character
    float Top;            // in the content
    char16_t Formats[2];  // format codes in force at the start of the line; 0 for none
  };

  bool Has(TQuickMemoOptions option) const { return (options_ & option) != 0; }
  bool CanEdit() const { return access_ == qmFull; }
  bool Wraps() const { return !Has(qmSingleLine) && Has(qmWordBreak | qmCharBreak); }

  // Editing
  /// Changes the text. If it is then different, the previous state can be restored by Undo.
  void Edit(FunctionRef<void(TQuickMemoStrings&)> change);
  void TextChanged();
  void DeletePart(int start, int end);
  void InsertCharacter(char32_t character);
  /// Returns the text with the editor's line breaks, cut to `room` code units.
  String FitText(StringView text, int room) const;
  void MoveCaret(int index, bool selecting);
  void MoveByLines(int lines, bool selecting);
  void ShowState(TQuickMemoStrings::TSpan selectedBefore);

  // Keys and commands
  void WMChar(TMessage& message);
  void CMDialogKey(TMessage& message);
  /// Returns the command that a window message requests, or Nothing.
  static TCommand CommandOf(const TMessage& message);
  void Perform(TCommand command);
  bool CanPerform(TCommand command) const;
  void SetEffectiveAccess(TQuickMemoAccessMode value);
  TQuickPopupMenu* ContextMenu();
  void UpdateContextMenu(TObject*);
  void MenuClick(TObject* sender);
  void CheckShortCut(TObject* sender, TMessage& message, TBeforeShortcutResult& result);

  // Mouse
  void BeginSelecting(TShiftState shift, int index);
  void SelectTo(int index);
  void ZoomTo(float height, TPoint point);

  // Layout
  /// Returns the text as it is drawn, or without `decorated` as it is laid out.
  String GetDisplayText(bool decorated);
  void UpdateTextFlags();
  void FontChanged();
  void Relayout();
  TRectD LayoutRect(bool besideBar);
  void IndexLines(StringView text);
  const TQFCharPos& CharPos(int index) const;
  /// Returns the last line that begins at or above this height of the content.
  int LineAtHeight(double y) const;

  // Painting
  void PaintSelection(TDIB& image);
  void PaintText(TDIB& image);
  void PaintFades(TDIB& image);

  // Caret
  void ScrollToCaret();
  void RestartBlink();
  void BlinkStep();
  static void AnimateCaret(void* self) { static_cast<TQuickCustomMemo*>(self)->BlinkStep(); }

  TQuickMemoStrings text_;
  std::optional<TQuickMemoStrings> undo_;
  TQuickMemoOptions options_ = qmSingleLine;
  TAlignment alignment_ = taLeftJustify;
  TQuickMemoAccessMode accessMode_ = qmFull, access_ = qmFull;
  TPixel selColor_ = 0xFF0080FF;
  int marginX_ = 4, marginY_ = 1;
  TQuickPopupMenu* menu_ = nullptr;  // owned as a component

  std::uint32_t textFlags_ = 0;
  int lineHeight_ = 1;
  std::vector<TQFCharPos> positions_;  // positions of all characters, of the end of the text, and of the line below it
  std::vector<TLine> lines_;
  TRectD layoutRect_;  // the rectangle used for the last layout
  bool layingOut_ = false;

  double desiredX_ = 0;  // horizontal position that the caret keeps when it moves up or down
  std::uint32_t lastActivity_ = 0;
  int caretAlpha_ = 0;
  MouseMode mouseMode_ = MouseMode::None;
  TQuickMemoStrings::TSpan pressed_;  // the word or line in which the mouse was pressed
  int panOrigin_ = 0;                 // the height in the content at which a pan gesture began
  float pinchUnit_ = 1;               // finger distance per pixel of the font height
};

/// An editor without scroll bars, for fields in forms.
class TQuickEdit : public TQuickCustomMemo {
  MESHLO_CLASS(TQuickEdit, TQuickCustomMemo)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;
};

}  // namespace meshlo
