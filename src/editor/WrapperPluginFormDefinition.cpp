/*
 * Builds the controls of the window, gives them their first look and place, and ties their events
 * to the form's private handlers. The callbacks nest as the controls do, so the title bar's
 * buttons are added inside the title bar and the tabs inside their panel. Pointers go into the
 * form's members, through which the rest of the class reaches the controls. No plug-in is attached
 * at this point, so the buttons and the tab panel start hidden, and Attach and SetActiveSheet
 * later decide what is shown.
 */
#include "editor/SampleSheet.h"
#include "editor/WrapperPluginForm.h"
#include "toolkit/forms/NewCaption.h"
#include "window/DropFiles.h"

// The controls of a hosted plug-in's window. Lengths are in pixels at 96 per inch.

namespace meshlo {
namespace {

constexpr TColor CaptionText = 0xD3CFC9, FaintText = 0x9D9993, KeyboardGlyph = 0x837F79;
// Red is in the lowest byte: the value of Red has FF for red, 61 for green and 4F for blue.
constexpr TColor Green = 0x79F287, Orange = 0x40BCFF, Red = 0x4F61FF;
constexpr TColor TopColor = 0x2B2721, EditorColor = 0x231F19, PageColor = 0x3B3731, PageGlyph = 0xADA89F;

}  // namespace

void TWrapperPluginForm::Form(FormReader& f) {
  // The cast is not checked, so this function may only be given a reader whose root is a
  // TWrapperPluginForm.
  auto* form = static_cast<TWrapperPluginForm*>(&f.Root);
  form->SetBounds(0, 0, 563, 470);
  // Lets the form's KeyDown and KeyUp see keys while one of its controls has the focus.
  form->KeyPreview = true;
  form->SetFormStyle(fsStayOnTop);
  form->ScreenSnap = true;

  form->PresetPopup = &f.Add<TPresetMenu>(u"PresetPopup", [&](TPresetMenu& menu) {
    menu.SetAutoHotkeys(maManual);
    // Reads the member each time it is called, because callback_ is still null here. The menu
    // therefore also gets nullptr after Detach.
    menu.Plugin = [form] { return form->callback_; };
  });

  f.Add<TNewCaption>(u"NewCaption", [&](TNewCaption& caption) {
    caption.SetBounds(0, 0, 563, 23);
    caption.QuickFont()->SetName("P_TitleBar");
    caption.OnPaint = On<&TWrapperPluginForm::PaintCaption>(form);
    caption.OnMouseDown = On<&TWrapperPluginForm::CaptionPressed>(form);
    caption.OnDblClick = On<&TWrapperPluginForm::CaptionDoubleClicked>(form);

    const auto add = [&](StringView name, StringView text, TColor color, StringView hint) {
      return &f.Add<TQuickBtn>(name, [&](TQuickBtn& button) {
        SetTitleButtonLook(button);
        // The default is a plain push button. The two that switch something on and off turn this
        // on below, since their handlers read Down.
        button.SetStayDown(false);
        button.SetBounds(0, 0, 23, 21);
        button.SetCaption(String(text));
        button.SetColor(color);
        button.SetHint(String(hint));
        button.SetVisible(false);
      });
    };
    form->SettingsBtn = add(u"SettingsBtn", u"Y", Green, u"|^dMiscellaneous options");
    form->SettingsBtn->SetOptions(tbTransparent | tbDirectClick);
    form->SettingsBtn->SetStayDown(true);
    form->SettingsBtn->OnClick = On<&TWrapperPluginForm::SettingsClicked>(form);
    // The name given to the reader differs from the member's, so a search for one does not find
    // the other.
    form->KeystrokePriorityBtn = add(u"KeyboardFocusBtn", u"\uF4E7", CaptionText,
                                     u"|Allow the plugin to handle keystrokes before the host does");
    form->KeystrokePriorityBtn->SetStayDown(true);
    form->KeystrokePriorityBtn->QuickFont()->SetColor(KeyboardGlyph);
    form->KeystrokePriorityBtn->OnClick = On<&TWrapperPluginForm::KeystrokePriorityClicked>(form);
    form->PresetSelect = add(u"PresetSelect", u"Presets", Orange, u"|^dSelect preset");
    form->PresetSelect->SetHeight(17);
    form->PresetSelect->TextAlign = ttaRight;
    form->PresetSelect->Spacing = 6;
    form->PresetSelect->UseFont("P_TitleBar", FaintText);
    // Uses the release instead of a click because the handler has to know the button: left opens
    // the menu, right shows the plug-in in the browser.
    form->PresetSelect->OnMouseUp = On<&TWrapperPluginForm::PresetReleased>(form);
    form->PrevPresetBtn = add(u"PrevPresetBtn", u"\uF01E", Red, u"|^dPrevious preset");
    // PresetArrowClicked passes the Tag to StepPreset, so one handler serves both arrows, with -1
    // for back and 1 for forward.
    form->PrevPresetBtn->Tag = -1;
    form->NextPresetBtn = add(u"NextPresetBtn", u"\uF01F", Red, u"|^dNext preset");
    form->NextPresetBtn->Tag = 1;
    for (TQuickBtn* arrow : {form->PrevPresetBtn, form->NextPresetBtn}) {
      arrow->SetWidth(18);
      arrow->SetOptions(tbTransparent | tbNoAutoMargins);
      arrow->OnClick = On<&TWrapperPluginForm::PresetArrowClicked>(form);
      arrow->OnMouseDown = On<&TWrapperPluginForm::PresetArrowPressed>(form);
    }
    form->PrevPresetBtn->Corners[0] = form->PrevPresetBtn->Corners[3] = BC_Drop_H;
    form->NextPresetBtn->Corners[1] = form->NextPresetBtn->Corners[2] = BC_Drop_H;
    // These buttons are not made here, so they must exist before this callback runs. Without an
    // alignment they stay where code puts them.
    for (TSysBtn* button : {form->RollUpBtn, form->MaxBtn, form->CloseBtn}) button->SetAlign(alNone);
    form->RollUpBtn->SetVisible(true);
  });

  form->TopPanel = &f.Add<TVectorPanel>(u"TopPanel", [&](TVectorPanel& panel) {
    // The heights add up: 23 for the title bar and 45 for this panel make 68, where the pages
    // start, and their 402 fill the form's 470.
    panel.SetBounds(0, 23, 563, 45);
    panel.SetAlign(alTop);
    panel.AlignWithMargins = true;
    panel.Margins.SetBounds(1, 1, 1, 0);
    panel.ThemeID = u"forms.pluginform.toppanel";
    panel.SetParentColor(false);
    panel.SetColor(TopColor);
    panel.SetVisible(false);
    // Must be made before the pages, because addPage hands this pointer to each of them.
    form->SheetSelect = &f.Add<TQuickSheetSelector>(u"SheetSelect", [&](TQuickSheetSelector& selector) {
      selector.SetBounds(0, 0, 88, 45);
      selector.SetAlign(alLeft);
      selector.ThemeID = u"forms.pluginform.toppanel.sheetselect";
      selector.SetOptions(tsStayDown);
      selector.SetBtnStyle(FS_PanelTab);
      selector.SetBtnColor(TopColor);
      selector.SetBtnPressedColor(PageColor);
      selector.SetTextPressedColor(Green);
      selector.SetTextSpacing(20);
      selector.UseFont("P_CVGlyphs", PageGlyph);
      selector.OnChange = On<&TWrapperPluginForm::SheetChanged>(form);
    });
  });

  const auto addPage = [&](StringView name, StringView glyph, StringView hint, TColor color, auto fill) {
    return &f.Add<TVectorSheet>(name, [&](TVectorSheet& sheet) {
      sheet.SetBounds(0, 68, 563, 402);
      sheet.SetAlign(alClient);
      sheet.AlignWithMargins = true;
      sheet.Margins.SetBounds(1, 1, 1, 1);
      sheet.SetBorderStyle(TQuickBorderStyle::bsNone);
      sheet.SetParentColor(false);
      sheet.SetColor(color);
      sheet.SetCaption(String(glyph));
      sheet.SetBtnHint(String(hint));
      sheet.SetSelector(form->SheetSelect);
      // Runs last, so a page can change what was set for both above.
      fill(sheet);
    });
  };
  form->PluginSheet = addPage(u"PluginSheet", u"\uF06A", u"|Plugin editor", EditorColor, [&](TVectorSheet& sheet) {
    sheet.HelpContext = 1000;
    // The page fills the space that is left, so when the user resizes the window, this event
    // passes the new size on to the editor.
    sheet.OnResize = On<&TWrapperPluginForm::FitEditor>(form);
    form->EditorArea =
        &f.Add<TQuickWinControl>(u"EditorArea", [](TQuickWinControl& area) { area.SetTransparent(true); });
    form->NoEditorLabel = &f.Add<TQuickLabel>(u"NoEditorLabel", [](TQuickLabel& label) {
      label.SetAlign(alClient);
      label.AlignWithMargins = true;
      label.Margins.SetBounds(8, 0, 8, 0);
      label.SetOptions(loTransparent | loHCenter | loVCenter | loWordWrap | loNoClicks);
      label.UseFont("P_Normal", CaptionText);
      label.SetVisible(false);
    });
  });
  form->SmpSheet = addPage(u"SmpSheet", u"\uF06C", u"|Sample settings", PageColor, [&](TVectorSheet& sheet) {
    // SettingsSheet adds 1 to the tab's index, so this page is number 2 and the plug-in's page
    // number 1. Another order would change the meaning of the numbers that SetActiveSheet takes.
    sheet.SetSheetIndex(1);
    sheet.HelpContext = 42;
    sheet.ThemeID = u"forms.pluginform.smpsheet";
    form->SmpSheetFrame = &f.Add<TWrapperSmpSheetFrame>(u"SmpSheetFrame1",
                                                        [](TWrapperSmpSheetFrame& frame) { frame.SetAlign(alClient); });
  });

  // Only the handlers are set here. Files arrive after Create has registered the form with this
  // target, and Destroy ends that.
  form->DropFileTarget = &f.Add<TDropFileTarget>(u"DropFileTarget", [&](TDropFileTarget& target) {
    target.OnDragOver = On<&TWrapperPluginForm::FilesOver>(form);
    target.OnDrop = On<&TWrapperPluginForm::FilesDropped>(form);
  });
}

}  // namespace meshlo
