#pragma once

#include <optional>
#include <vector>

#include "raster/QuickFont.h"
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

/// A set.
using TQuickMemoOptions = std::uint16_t;
constexpr TQuickMemoOptions qmSingleLine = 1u << 0;
constexpr TQuickMemoOptions qmWordBreak = 1u << 1;    // lines that are too long go on below, from a word on
constexpr TQuickMemoOptions qmCharBreak = 1u << 2;    // or from any character on
constexpr TQuickMemoOptions qmFillWidth = 1u << 3;    // what is broken fills its lines, unless it can be edited
constexpr TQuickMemoOptions qmAutoYOffset = 1u << 4;  // centres capitals in their lines
constexpr TQuickMemoOptions qmPassword = 1u << 5;
constexpr TQuickMemoOptions qmNumerical = 1u << 6;
constexpr TQuickMemoOptions qmNoZoom = 1u << 7;
constexpr TQuickMemoOptions qmUseTab = 1u << 8;              // the Tab key is a character
constexpr TQuickMemoOptions qmNoUnfocus = 1u << 9;           // Escape and Return are left to the form
constexpr TQuickMemoOptions qmNoUnfocusOnAccept = 1u << 10;  // Return clicks instead of going to the next control
constexpr TQuickMemoOptions qmVFadeOut = 1u << 11;           // text fades in the upper and lower margin
constexpr TQuickMemoOptions qmHFadeOut = 1u << 12;           // no effect

using TGetDisplayTextEvent = Event<void(TObject* sender, String& text)>;

/// An editor for a line or a page of text. It takes back one step, and the step after that again.
class TQuickCustomMemo : public TVectorPanel {
  MESHLO_CLASS(TQuickCustomMemo, TVectorPanel)
 public:
  TNotifyEvent OnChange;
  TNotifyEvent OnAccept;                  // Return in a single line
  TGetDisplayTextEvent OnGetDisplayText;  // what is shown in place of the text; as long as that, if it is to be edited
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
  /// What the user chose in the menu: one who may edit can lock the text for a while.
  TQuickMemoAccessMode EffectiveAccess() const { return access_; }
  /// Between the text and the edges.
  void SetTextMargins(int x, int y);
  /// A pixel; its alpha counts, too.
  TPixel SelColor() const { return selColor_; }
  void SetSelColor(TPixel value);

  // Commands of the user; each does nothing where the access mode forbids it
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
  /// The place in the text that a click at a point of the control means.
  int CharIndexAtPoint(int x, int y) const;
  /// Of the caret at a place in the text, where the control shows it now.
  TRect CaretRect(int place) const;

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
    int First;            // character
    float Top;            // in the content
    char16_t Formats[2];  // codes that are in force here; 0 for none
  };

  bool Has(TQuickMemoOptions option) const { return (options_ & option) != 0; }
  bool CanEdit() const { return access_ == qmFull; }
  bool Wraps() const { return !Has(qmSingleLine) && Has(qmWordBreak | qmCharBreak); }

  // Editing
  /// With one step to undo, if that changes anything.
  void Edit(FunctionRef<void(TQuickMemoStrings&)> change);
  void TextChanged();
  void DeletePart(int start, int end);
  void InsertCharacter(char32_t character);
  /// The text as the editor keeps it, cut to the room that there is.
  String Fitting(StringView text, int room) const;
  void MoveCaret(int place, bool selecting);
  void MoveByLines(int lines, bool selecting);
  void ShowState(TQuickMemoStrings::TSpan selectedBefore);

  // Keys and commands
  void WMChar(TMessage& message);
  void CMDialogKey(TMessage& message);
  /// What a message from elsewhere asks for.
  static TCommand CommandOf(const TMessage& message);
  void Perform(TCommand command);
  bool CanPerform(TCommand command) const;
  void SetEffectiveAccess(TQuickMemoAccessMode value);
  TQuickPopupMenu* ContextMenu();
  void UpdateContextMenu(TObject*);
  void MenuClick(TObject* sender);
  void CheckShortCut(TObject* sender, TMessage& message, TBeforeIsShortcutResult& result);

  // Mouse
  void BeginSelecting(TShiftState shift, int place);
  void SelectTo(int place);
  void ZoomTo(float height, TPoint point);

  // Layout
  /// With `decorated` as it is drawn, else as it is laid out.
  String GetDisplayText(bool decorated);
  void UpdateTextFlags();
  void FontChanged();
  void Relayout();
  TRectD LayoutRect(bool besideBar);
  void IndexLines(StringView text);
  const TQFCharPos& CharPos(int place) const;
  /// The last line that begins above a height in the content.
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
  std::vector<TQFCharPos> positions_;  // of each character, the break after the last one, and the line after that
  std::vector<TLine> lines_;
  TRectD layoutRect_;  // what the text was laid out in
  bool layingOut_ = false;

  double desiredX_ = 0;  // that the caret keeps on its way up and down
  std::uint32_t lastActivity_ = 0;
  int caretAlpha_ = 0;
  MouseMode mouseMode_ = MouseMode::None;
  TQuickMemoStrings::TSpan pressed_;  // the word or line at which a selection began
  int panOrigin_ = 0;                 // the height in the content that a finger took
  float pinchUnit_ = 1;               // distance of two fingers for a pixel of the font's height
};

/// Without scroll bars, as fields in forms are.
class TQuickEdit : public TQuickCustomMemo {
  MESHLO_CLASS(TQuickEdit, TQuickCustomMemo)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;
};

}  // namespace meshlo
