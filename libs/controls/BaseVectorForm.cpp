/*
 * Builds the title bar that small dialogs share and decides where specially tagged controls go.
 * Form describes the layout through the reader: first the form with its alignment handlers, then
 * the caption, and inside it the buttons, which all pass through SetTitleButtonLook. During
 * alignment, HasSmallerTag gives the order of the controls and PlaceByTag moves those in its tag
 * range.
 */
#include "controls/BaseVectorForm.h"

#include "toolkit/forms/NewCaption.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TOVBaseVectorForm)

namespace {

constexpr TColor Background = 0x3B3731, CaptionText = 0xD3CFC9, FaintText = 0x938F89;
constexpr TColor Blue = 0xFEB438, Orange = 0x3796FF;

}  // namespace

// Chooses a glyph font, so captions are letters that stand for icons, and sets no color. Form
// calls it before it changes margins, options or font of a single button; a later call would undo
// those changes.
void TOVBaseVectorForm::SetTitleButtonLook(TQuickBtn& button) {
  button.AlignWithMargins = true;
  button.Margins.SetBounds(0, 1, 0, 1);
  button.SetCursor(crHandPoint);
  button.SetParentColor(false);
  button.SetOptions(tbTransparent);
  button.Spacing = 1;
  button.SetStyle(FS_SoberOutlineTransparent);
  button.SetFXType(FX_Blend);
  button.FXWhen = FX_OnOver;
  button.Corners.fill(BC_Bean);
  button.SetHotMargins(true);
  button.UseFont("P_CVGlyphs", CaptionText);
}

void TOVBaseVectorForm::Form(FormReader& f) {
  auto* form = static_cast<TOVBaseVectorForm*>(&f.Root);
  form->SetBounds(353, 656, 322, 253);
  form->SetColor(Background);
  form->SetBorderIcons(0);
  form->OnAlignInsertBefore = On<&TOVBaseVectorForm::HasSmallerTag>(form);
  form->OnAlignPosition = On<&TOVBaseVectorForm::PlaceByTag>(form);
  // The pointer is assigned when Add returns, so code in the callback has to use `caption`.
  form->NewCaption = &f.Add<TNewCaption>(u"NewCaption", [&](TNewCaption& caption) {
    caption.SetBounds(0, 0, 322, 26);
    caption.AlignWithMargins = true;
    caption.Margins.SetBounds(0, 0, 0, 0);
    caption.Padding.SetBounds(1, 1, 1, 2);
    caption.ThemeID = u"forms.titlebar:titlebar";
    caption.SetStyle(CS_Sober);
    caption.SetTextColors(CaptionText, FaintText);
    caption.SetTextLeft(4);
    caption.TextRightGap = 18;
    caption.UseFont("P_LargeTitleBar", CaptionText);

    // scNone marks the menu button, the only one on the left. The others step by their width of
    // 21, from 237 to 300, and the last ends at 321, one pixel inside the caption's 322.
    const auto add = [&](StringView name, StringView icon, TSysCommand command, int left, StringView hint) {
      return &f.Add<TSysBtn>(name, [&](TSysBtn& button) {
        SetTitleButtonLook(button);
        button.SetBounds(left, 2, 21, 21);
        button.SetAlign(command == scNone ? alLeft : alRight);
        if (command == scNone) button.Margins.SetBounds(0, 1, 1, 1);
        button.SetCaption(String(icon));
        button.SetHint(String(hint));
        button.SetSysCommand(command);
        button.SetVisible(command == scClose);
        button.SetColor(command == scClose || command == scNone ? Orange : Blue);
      });
    };
    form->CloseBtn = add(u"CloseBtn", u"m", scClose, 300, u"|^^Escape^Close");
    form->CloseBtn->AccelKey = 27;
    form->MaxBtn = add(u"MaxBtn", u"o", scMaximize, 279, u"|Maximize / restore");
    form->MinBtn = add(u"MinBtn", u"n", scMinimize, 258, u"|Minimize");
    form->RollUpBtn = add(u"CaptionizeBtn", u"q", scRollUp, 237, u"|Roll up / down");
    form->MenuBtn = add(u"MenuBtn", u"", scNone, 1, u"|Options");
    // Repeats tbTransparent, because this set follows the one from SetTitleButtonLook.
    form->MenuBtn->SetOptions(tbDirectClick | tbTransparent | tbDownArrow);
    form->MenuBtn->Spacing = 5;
    form->MenuBtn->PopupAlign = Popup_Bottom;
    form->MenuBtn->PopupButton = mbLeft;
    form->MenuBtn->QuickFont()->SetName("P_LargeTitleBar");
  });
}

void TOVBaseVectorForm::CreateNew(TComponent* owner) {
  Super::CreateNew(owner);
  SetControlDispMetrics(this, UnscaledDispMetrics);
}

void TOVBaseVectorForm::Create(TComponent* owner) {
  Super::Create(owner);
  MakeFixedSize();
}

// Has to be a strict comparison: with equal tags, neither control comes before the other.
bool TOVBaseVectorForm::HasSmallerTag(TWinControl*, TControl* first, TControl* second) {
  return first->Tag < second->Tag;
}

void TOVBaseVectorForm::PlaceByTag(TWinControl*, TControl* control, int& newLeft, int& newTop, int& newWidth, int&,
                                   TRect& alignRect, const TAlignInfo&) {
  constexpr int first = 100, last = 130;
  // Other tags keep the proposed position. With a right edge of 322 and a width of 40, tag 101
  // gets a left of 282.
  if (control->Tag < first || control->Tag > last) return;
  newTop = alignRect.Top - DispMetrics().LineWidth;
  newLeft = control->Tag == first ? alignRect.Left : alignRect.Right - newWidth;
}

}  // namespace meshlo
