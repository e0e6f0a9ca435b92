/*
 * Builds and runs a small modal dialog for one line of text, optionally with a color or a choice
 * of unit. The entry functions at the end pack their arguments into a TRequest, create a form for
 * that one call and copy the results back. Form builds the controls and Create styles them; Edit
 * then fills them, lays them out, places the window and waits for the user. The handlers work on
 * request_, the form's own copy, while text and color stay in their controls until the dialog is
 * accepted.
 */
#include "controls/NameEdit.h"

#include <algorithm>

#include "bindings/Clipboard.h"
#include "controls/BaseVectorWheel.h"
#include "controls/PaletteEditor.h"
#include "platform/Numbers.h"
#include "settings/Translation.h"
#include "toolkit/forms/NewCaption.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TNameEditForm)

namespace {

constexpr TColor Background = 0x2B2721, Text = 0xF5F0E7, ButtonColor = 0x6F6B65;

// Label is the caption of the unit button, and Name completes its hint.
struct ValueKind {
  const char16_t *Label, *Name;
};
/// The index is the number of the kind. The first one is the plain number.
constexpr ValueKind ValueKinds[] = {
    {u"A", u""},      {u"dB", u"dB"},   {u"Hz", u"Hz"},   {u"C", u"Centered"},   {u"ms", u"ms"},
    {u"%", u"%"},     {u"s", u"Time"},  {u"V", u"Value"}, {u"N", u"Number"},     {u"t", u"Text"},
    {u"P", u"Pitch"}, {u"S", u"Steps"}, {u"T", u"Tempo"}, {u"\u00B0", u"Angle"},
};
constexpr int PlainValueKind = 7;  // this kind has no unit, so there is no choice between unit and plain number

}  // namespace

void TNameEditForm::Form(FormReader& f) {
  auto* form = static_cast<TNameEditForm*>(&f.Root);
  form->SetClientWidth(233);
  form->SetClientHeight(75);
  form->SetColor(Background);
  // Lets the form see Enter, F2 and F3 before the focused NameEdit does.
  form->KeyPreview = true;
  form->OnKeyDown = On<&TNameEditForm::KeyPressed>(form);
  f.Add<TNewCaption>(u"NewCaption", [&](TNewCaption& caption) {
    caption.QuickFont()->SetName("P_TitleBar");
    f.Add<TSysBtn>(u"CloseBtn", [](TSysBtn& button) { button.SetAlign(alLeft); });
    form->OkBtn = &f.Add<TSysBtn>(u"OkBtn", [](TSysBtn& button) {
      SetTitleButtonLook(button);
      button.SetBounds(22, 2, 21, 21);
      button.SetAlign(alLeft);
      button.SetCaption(u"b");
      button.SetHint(u"|Accept");
      button.SetSysCommand(scModalOk);
      button.AccelKey = VK_RETURN;
    });
  });
  form->NameEdit = &f.Add<TQuickEdit>(u"NameEdit", [](TQuickEdit& edit) {
    edit.SetAlign(alClient);
    edit.AlignWithMargins = true;
    // The 2 above and the 22 below are the same numbers that Arrange adds to the row height, so
    // they have to change together.
    edit.Margins.SetBounds(2, 2, 2, 22);
    edit.UseFont("P_Large", Text);
    edit.QuickFont()->SetHeight(19);
    edit.SetOptions(qmSingleLine | qmNoUnfocus);
    edit.SetAlpha(0);
    edit.SetBorderStyle(TQuickBorderStyle::bsNone);
    edit.SetTextMargins(1, 0);
  });
  form->ColorBtn = &f.Add<TQuickBtn>(u"Color1Btn", [&](TQuickBtn& button) {
    // Stays hidden unless Arrange finds a color in the request. KeyPressed takes the visibility as
    // the sign that there is a color to edit.
    button.SetVisible(false);
    button.SetAlign(alRight);
    button.AlignWithMargins = true;
    button.Margins.SetBounds(0, 2, 0, 2);
    button.SetParentColor(false);
    button.SetStyle(FS_ColorBtn);
    button.SetOptions(tbTransparent);
    button.Corners[0] = button.Corners[3] = BC_Arrow_Out_H;
    button.SetCursor(crHandPoint);
    button.SetHint(u"|^^F2 / F3^Select color");
    button.OnMouseDown = On<&TNameEditForm::ColorPressed>(form);
  });
  form->UnitPanel = &f.Add<TVectorPanel>(u"TypeInOptionsPanel", [&](TVectorPanel& panel) {
    panel.SetVisible(false);
    panel.SetBounds(0, 0, 42, 23);
    panel.SetStyle(psSober);
    panel.SetBorderStyle(TQuickBorderStyle::bsNone);
    const auto color = static_cast<TColor>(ReadableOn(Background, ButtonColor));
    // Both buttons share UnitClicked, which reads the kind from Tag. ShowUnits sets the Tag of
    // UnitBtn; that of PlainNumberBtn has to stay 0, the plain number.
    const auto add = [&](StringView name, int left) {
      return &f.Add<TQuickBtn>(name, [&](TQuickBtn& button) {
        button.SetBounds(left, 3, 19, 17);
        button.SetParentColor(false);
        button.SetColor(color);
        button.SetStyle(FS_SoberOutline);
        button.SetOptions(tbDirectClick | tbShowPressed | tbBorder | tbTransparent);
        button.BorderStyleEx = bsxSingle | bsxBlackFill;
        button.UseFont("P_SmallBold", color);
        button.OnClick = On<&TNameEditForm::UnitClicked>(form);
      });
    };
    form->UnitBtn = add(u"CustomEventTypeBtn", 2);
    form->PlainNumberBtn = add(u"DefaultEventTypeBtn", 22);
    form->PlainNumberBtn->SetCaption(ValueKinds[0].Label);
    form->PlainNumberBtn->SetHint(u"|Type in normalized value (0-1) or %");
  });
}

void TNameEditForm::Create(TComponent* owner) {
  Super::Create(owner);
  TranslateComponent(*this);
  ApplyStyleMetrics(fsFlat);
  SetStyle(fsFlat);
  Options |= wpNoFocusAnim;
  const auto faint = static_cast<TColor>(ReadableOn(Background, ColorAddBrightness(Background, 64)));
  NewCaption->SetTextColors(faint, faint);
  // The old font color has to be passed on before the second step replaces it.
  for (TSysBtn* button : {CloseBtn, OkBtn}) {
    button->SetColor(button->QuickFont()->Color());  // the color under the mouse
    button->QuickFont()->SetColor(faint);
  }
  const int height = NewCaption->Height();
  NewCaption->SetAlign(alNone);  // this restores an old height
  NewCaption->SetHeight(height);
}

// --- The dialog

bool TNameEditForm::Edit(int x, int y, TRequest& request) {
  // The handlers change this copy. The caller's request gets its results after ShowModal returns.
  request_ = request;
  SetCaption(request.Caption);
  NameEdit->SetText(request.Text);
  if (request.Color != NoNameColor) SetNameColor(request.Color);
  // The order matters: Arrange checks whether ShowUnits has made the panel visible, and Place
  // needs the size that Arrange sets.
  ShowUnits();
  Arrange();
  UseDefaultDispMetrics(this);
  Place(x, y);
  SetActiveControl(NameEdit);
  NameEdit->UpdateScrollers();  // controls are not notified of a new size while their window does not exist yet
  NameEdit->SelectAll();
  const bool accepted = ShowModal() == mrOk;
  if (accepted) {
    request.Text = NameEdit->Text();
    if (request.Color != NoNameColor) request.Color = ColorBtn->Color();
  }
  // Stands outside the test for acceptance, so a changed unit is reported after a cancel too.
  request.Kind = request_.Kind;
  // After a cancel, this is still the color that the caller passed in.
  if (request.Color != NoNameColor) AddToColorHistory(request.Color);
  return accepted;
}

void TNameEditForm::ShowUnits() {
  const int kind = request_.Kind;
  // Kinds from 1 to 13 have a unit. Any other number, such as 20, becomes 0, which Edit also hands
  // back to the caller, and the unit panel stays hidden.
  if (kind < 1 || kind >= static_cast<int>(std::size(ValueKinds))) {
    request_.Kind = 0;
    return;
  }
  UnitBtn->Tag = kind;
  UnitBtn->SetCaption(TranslateText(ValueKinds[kind].Label));
  UnitBtn->SetHint(TranslateText(u"|Type in value as:") + u" " + TranslateText(ValueKinds[kind].Name));
  PlainNumberBtn->SetDown(true);  // pressed buttons look faint: the other one is active
  PlainNumberBtn->SetVisible(kind != PlainValueKind);
  // The second button starts at 22, so a width of 21 ends the panel just before it.
  UnitPanel->SetWidth(kind == PlainValueKind ? 21 : 42);
  UnitPanel->Show();
}

/// Places the text at the top, with buttons and title below it, and units or color on the right.
void TNameEditForm::Arrange() {
  // With a row of 25, the height is 2 + 25 + 22 = 49 and the width 7 * 25 = 175. Units add 42 for
  // two buttons, and a color adds 49, a square as high as the dialog.
  const int row = NameEdit->QuickFont()->RowHeight(1), frame = FrameMargins().Top;
  const int height = 2 + row + 22;
  const bool units = UnitPanel->Visible(), color = request_.Color != NoNameColor;
  const int width = 7 * row + (units ? UnitPanel->Width() : 0) + (color ? height : 0);
  SetSizeLimits({0, 0}, {width, height});
  // The position is provisional; Place sets the real one.
  SetInnerBounds(MaxInt, MaxInt, width, height);
  int right = width;
  if (units) {
    right -= UnitPanel->Width();
    UnitPanel->SetBounds(frame + right, frame, UnitPanel->Width(), row);
    NameEdit->SetAlign(alLeft);
    NameEdit->SetWidth(right - 4);
    // The units are just one row high, so the title below them may use the full width again. The
    // color button is taller, and the title has to end before it.
    right = width;
  }
  if (color) {
    ColorBtn->Show();  // aligns the button, which changes its height
    ColorBtn->SetWidth(RoundToInt(ColorBtn->Height() * 0.85));
    right = ColorBtn->Left() - 6;
  }
  MakeFixedSize();
  // Uses the bounds of NameEdit after all alignment above, and overlaps its lower edge by one
  // pixel.
  NewCaption->SetBounds(frame, NameEdit->Top() + NameEdit->Height() - 1, right - frame, NewCaption->Height());
  NewCaption->SetTextLeft(OkBtn->Width() + CloseBtn->Width() + 6);
  NewCaption->TextRightGap = 2;
}

void TNameEditForm::Place(int x, int y) {
  const TRect inner = GetInnerRect();
  const int margin = FrameMargins().Top + 1;
  if (x == -1) {
    const TPoint pointer = GetCursorPos();
    const int inside = DispMetrics().ScaleFloor(9);  // the pointer is then at the lower right corner
    const TRect screen = Screen->MonitorFromPoint(pointer)->BoundsRect();
    // With the pointer at 500, a width of 217 and inside 9, x becomes 292. The maximum keeps the
    // left edge on the pointer's monitor.
    x = std::max(pointer.X - inner.Width() + inside, screen.Left);
    y = std::max(pointer.Y - inner.Height() + inside, screen.Top);
  } else {
    // The given y is the middle of the text line: an edit of height 25 with a top margin of 2
    // moves the window up by 12 + 2.
    y -= NameEdit->Height() / 2 + NameEdit->Margins.Top();
  }
  const TRect at = Screen->FitIntoWorkArea({x, y, x + inner.Width(), y + inner.Height()}, margin);
  SetInnerBounds(at.Left, at.Top, at.Width(), at.Height());
}

void TNameEditForm::KeyPressed(TObject*, std::uint16_t& key, TShiftState) {
  const bool color = ColorBtn->Visible();
  if (key == VK_RETURN) {
    SetModalResult(mrOk);
  } else if (key == VK_F1 + 1) {
    if (color) SelectRandomColor();
  } else if (key == VK_F1 + 2) {
    if (color) SetNameColor(ColorHistory[0].value_or(0));
  } else {
    return;
  }
  // Marks the key as handled, so that NameEdit does not get it as well. This includes F2 and F3
  // when there is no color.
  key = 0;
}

// --- The color

void TNameEditForm::SetNameColor(TColor value) {
  ColorBtn->SetColor(value);
  const TPickedColor shade = TPickedColor::Of(value);
  // The selection has a dark shade of the color.
  NameEdit->SetSelColor(SwapRedBlueOpaque(HSLToColor(shade.Hue, 0.38f, shade.Sat)));
}

void TNameEditForm::ColorPressed(TObject*, TMouseButton button, TShiftState, int, int) {
  if (button == mbRight) return SelectRandomColor();
  if (button == mbLeft || button == mbMiddle) PickColor();
}

void TNameEditForm::PickColor() {
  const Owned<TPaletteEditorForm> editor(New<TPaletteEditorForm>(nullptr));
  editor->Placement = {Left() + Width(), Top()};
  editor->CurColor = ColorBtn->Color();
  // The editor works on its own CurColor, so canceling it leaves the button and the selection as
  // they were.
  if (editor->Execute()) SetNameColor(editor->CurColor);
}

/// Selects one of the safe colors or, rarely, one of the two oldest colors of the history.
void TNameEditForm::SelectRandomColor() {
  // The two extra numbers stand for the last two history slots. With ten slots, GridColorCount
  // leads to slot 9 and GridColorCount + 1 to slot 8.
  const int index = RandomBelow(GridColorCount + 2);
  if (index < GridColorCount) return SetNameColor(GridColor(index, SafeColors).Color);
  const auto slot = ColorHistory.size() - 1 - static_cast<std::size_t>(index - GridColorCount);
  // An empty slot falls back to the color with which the dialog was opened.
  SetNameColor(ColorHistory[slot].value_or(request_.Color));
}

// --- The unit

void TNameEditForm::UnitClicked(TObject* sender) {
  auto* clicked = static_cast<TQuickBtn*>(sender);
  // The clicked button comes up and the other one goes down.
  for (TQuickBtn* button : {PlainNumberBtn, UnitBtn}) button->SetDown(button != clicked);
  const int kind = static_cast<int>(clicked->Tag);
  // The new kind is stored even if there is no converter. A click on the active kind leaves the
  // typed text alone.
  if (std::exchange(request_.Kind, kind) == kind || !request_.Convert) return;
  String text = NameEdit->Text();
  double value = 0;
  // Towards a unit, the typed number is parsed and Convert supplies the text. Towards the plain
  // number, Convert gets the text and supplies the value. Typing 0.5 and clicking the unit thus
  // passes 0.5 on and shows the text that comes back.
  if (kind != 0) ParseValueText(text, value);
  request_.Convert(request_.Context, kind, value, text);
  NameEdit->SetText(kind != 0 ? text : FloatToText(value));
  NameEdit->SelectAll();
}

// --- Entry points

namespace {

bool Edit(int x, int y, TNameEditForm::TRequest& request) {
  // The temporary owner keeps the form alive until Edit has returned, then destroys it.
  return Owned<TNameEditForm>(New<TNameEditForm>(nullptr))->Edit(x, y, request);
}

}  // namespace

bool EditNameColorDialog(int x, int y, const String& caption, String& name, TColor& color) {
  TNameEditForm::TRequest request{caption, name, color};
  if (!Edit(x, y, request)) return false;
  name = request.Text;
  color = request.Color;
  return true;
}

bool EditNameDialog(int x, int y, const String& caption, String& name) {
  // NoNameColor makes the dialog leave out the color button, and color comes back unchanged.
  TColor color = NoNameColor;
  return EditNameColorDialog(x, y, caption, name, color);
}

bool TypeInValueDialog(int x, int y, std::uint32_t context, const String& caption, String& text, int& kind,
                       TTypeInConvertProc convert) {
  TNameEditForm::TRequest request{caption, text, NoNameColor, kind, context, convert};
  const bool accepted = Edit(x, y, request);
  if (accepted) text = request.Text;
  // Copied in both cases, unlike the text.
  kind = request.Kind;
  return accepted;
}

}  // namespace meshlo
