/*
 * Builds the controls of the dialog: Form hands the reader to a short-lived TDefinition, whose
 * Build sizes the form, fills the properties box with areas, wheels and buttons, and puts two
 * command buttons below it. Controls that the form needs later are stored in its pointers, and
 * events are bound to the form, because TDefinition is gone after Build. Tags link the controls to
 * the logic: that of a wheel is its TValue and that of a mode button its TPickerMode, so the
 * tables here must keep the order of those enumerations.
 */
#include "controls/PaletteEditor.h"
#include "toolkit/forms/NewCaption.h"
#include "window/WindowApi.h"

// The layout of the palette editor.

namespace meshlo {

namespace {

// TColor has blue in the highest of the three bytes, so Background is red 0x4D, green 0x56 and
// blue 0x5C.
constexpr TColor Background = 0x5C564D, BoxColor = 0x4B453C, LabelColor = 0xC3BFB9, IconColor = 0xD3CFC9;

}  // namespace

/// Adds the controls and sets their look.
class TPaletteEditorForm::TDefinition {
 public:
  // The cast is not checked: the root of the reader must be a TPaletteEditorForm. Being a nested
  // class gives access to the private handlers of the form.
  explicit TDefinition(FormReader& reader) : reader_(reader), form_(static_cast<TPaletteEditorForm*>(&reader.Root)) {}

  void Build() {
    form_->SetClientWidth(351);
    form_->SetClientHeight(538);
    form_->SetColor(Background);
    form_->HelpContext = 181;
    // The form receives keys before the focused control does, so the digits and D work wherever
    // the focus is.
    form_->KeyPreview = true;
    form_->OnKeyDown = On<&TPaletteEditorForm::KeyPressed>(form_);
    reader_.Add<TNewCaption>(u"NewCaption", [](TNewCaption& caption) {
      caption.SetAlign(alNone);
      caption.SetBounds(5, 3, 343, 26);
    });
    form_->ColorPropertiesBox = &reader_.Add<TVectorPanel>(u"ColorPropertiesBox", [&](TVectorPanel& box) {
      box.SetBounds(11, 30, 329, 456);
      box.SetColor(BoxColor);
      box.SetStyle(psSober);
      box.SetBorderStyle(TQuickBorderStyle::bsNone);
      // These three run inside the callback of the box, and their coordinates fit its 329 by 456
      // pixels: the luminance strip, for example, ends at 329.
      AddAreas();
      AddSelectors();
      AddButtons();
    });
    form_->ResetBtn = AddCommand(u"ResetBtn", u"Reset", u"|Reset current color", 11);
    form_->ResetBtn->Corners[1] = form_->ResetBtn->Corners[2] = BC_Arrow_Out_H;
    form_->ResetBtn->OnClick = On<&TPaletteEditorForm::ResetClicked>(form_);
    form_->OkBtn = AddCommand(u"OkBtn", u"Accept", u"|Apply changes and close", 280);
    form_->OkBtn->Corners[0] = form_->OkBtn->Corners[3] = BC_Arrow_Out_H;
    // This button has a command instead of an OnClick handler. Execute takes over the color only
    // if the modal result is mrOk.
    form_->OkBtn->SetSysCommand(scModalOk);
    form_->OkBtn->AccelKey = VK_RETURN;
  }

 private:
  TQuickPaintBox* AddArea(StringView name, StringView hint, const TRect& bounds, const TNotifyEvent& paint) {
    return &reader_.Add<TQuickPaintBox>(name, [&](TQuickPaintBox& area) {
      area.SetBoundsRect(bounds);
      area.SetHint(String(hint));
      area.OnPaint = paint;
      // The five areas share these handlers, which get the area as the sender. Only the paint
      // handler differs.
      area.OnMouseDown = On<&TPaletteEditorForm::AreaPressed>(form_);
      area.OnMouseMove = On<&TPaletteEditorForm::AreaMoved>(form_);
      area.OnMouseUp = On<&TPaletteEditorForm::AreaReleased>(form_);
      area.OnDblClick = On<&TPaletteEditorForm::Accept>(form_);
    });
  }

  void AddAreas() {
    form_->HuePanel =
        AddArea(u"HuePanel", u"|Set hue/saturation", {11, 39, 267, 295}, On<&TPaletteEditorForm::PaintHueField>(form_));
    form_->HuePanel->SetTransparent(true);
    form_->LuminancePanel = AddArea(u"LuminancePanel", u"|Set luminance", {293, 39, 329, 295},
                                    On<&TPaletteEditorForm::PaintLuminance>(form_));
    form_->LuminancePanel->SetTransparent(true);
    // Takes back what AddArea has set, so that a double click on the strip does not accept the
    // color as it does in the other areas.
    form_->LuminancePanel->OnDblClick = nullptr;
    form_->PresetsPanel = AddArea(u"PresetsPanel", u"|Choose from a preset list of colors", {17, 41, 314, 294},
                                  On<&TPaletteEditorForm::PaintPresets>(form_));
    form_->ColorPanel = AddArea(u"ColorPanel", u"|Current color (click to make safe)", {17, 359, 115, 441},
                                On<&TPaletteEditorForm::PaintColor>(form_));
    form_->HistoryPanel = AddArea(u"HistoryPanel", u"|Previously used colors", {17, 305, 189, 346},
                                  On<&TPaletteEditorForm::PaintHistory>(form_));
    form_->HistoryPanel->SetTransparent(true);
  }

  void AddSelectors() {
    struct Selector {
      const char16_t *Name, *Hint;
      int Max;
    };
    // The maximums belong to the scaling in WheelValues and ShadeWith and must change together
    // with it. Hue ends at 359 because its 360 values start at 0.
    constexpr Selector selectors[] = {
        {u"Hue", u"|^dHue", 359}, {u"Saturation", u"|^dSaturation", 240}, {u"Luminance", u"|^dLuminance", 240},
        {u"Red", u"|^dRed", 255}, {u"Green", u"|^dGreen", 255},           {u"Blue", u"|^dBlue", 255},
    };
    for (int i = 0; i < 6; ++i) {
      const Selector& selector = selectors[i];
      // The first three wheels form the left column and the others the right one. Green, with i =
      // 4, gets left 267, top 359 + 1 * 30 = 389 and a label from 225 to 265. The left wheels end
      // at 179 + 46 = 225, so the right labels have no more room than 40.
      const int left = i < 3 ? 179 : 267, top = 359 + i % 3 * 30, room = i < 3 ? 62 : 40;
      reader_.Add<TQuickLabel>(String(selector.Name) + u"Label", [&](TQuickLabel& label) {
        label.SetBounds(left - room - 2, top, room, 24);
        label.SetAlignment(taRightJustify);
        label.SetOptions(loVCenter | loEndEllipsis | loTransparent | loNoClicks | loNoMoveUp);
        label.UseFont("P_NormalBold", LabelColor);
        label.SetCaption(selector.Name);
        if (i == 0) form_->HueLabel = &label;
      });
      form_->Selectors[static_cast<std::size_t>(i)] =
          &reader_.Add<TVectorDigiWheel>(String(selector.Name) + u"Selector", [&](TVectorDigiWheel& wheel) {
            wheel.SetBounds(left, top, 46, 24);
            // SelectorChanged and SelectorPressed read from the tag which value to change, and the
            // latter also looks up the name with it.
            wheel.Tag = i;
            wheel.SetRange(0, selector.Max);
            wheel.SetHint(selector.Hint);
            wheel.SetOptions(wwSmoothing | wwIncMode);
            wheel.MoveSpeed = 1;
            wheel.SlowMotionDiv = 4;
            wheel.Style = VDWS_Simple;
            wheel.ArrowStyle = VDWA_Hollow;
            wheel.Corners.fill(BC_Cushion_Light_H);
            wheel.FXWhen = FX_OnOver;
            wheel.SetHotSides(0, 2);
            wheel.SetParentColor(false);
            wheel.SetColor(0x433C72);
            wheel.UseFont("P_DigitWheel", 0xB0DBEC);
            wheel.OnChange = On<&TPaletteEditorForm::SelectorChanged>(form_);
            wheel.OnMouseDown = On<&TPaletteEditorForm::SelectorPressed>(form_);
          });
    }
  }

  void AddButtons() {
    constexpr StringView modes[] = {u"CircleBtn", u"BoxBtn", u"PresetBtn"};
    constexpr StringView hints[] = {u"|Hue circle", u"|Hue box", u"|Preset colors"};
    for (int i = 0; i < 3; ++i) {
      const auto mode = static_cast<std::size_t>(i);
      // The buttons adjoin: 8 to 37, 37 to 66 and 66 to 95. Their caption is empty because
      // PaintModeIcon draws an icon in its place.
      TQuickBtn* button = AddSwitch(modes[mode], u"", hints[mode], {8 + 29 * i, 9, 37 + 29 * i, 38}, 0x535BFF);
      // ModeClicked casts the tag to the new mode, and SetMode compares it to find the button to
      // hold down.
      button->Tag = i;
      button->OnClick = On<&TPaletteEditorForm::ModeClicked>(form_);
      button->OnPaintCaption = On<&TPaletteEditorForm::PaintModeIcon>(form_);
      form_->ModeBtns[mode] = button;
    }
    // The handlers of this button and the next one read Down(), so both need the lasting state
    // that AddAction turns off with SetStayDown(false).
    form_->SnapBtn = AddSwitch(u"SnapBtn", u"\uF027", u"|Snap hue/saturation", {264, 10, 290, 35}, 0xA3E47A);
    form_->SnapBtn->OnClick = On<&TPaletteEditorForm::SnapClicked>(form_);
    form_->SafeLockBtn = AddSwitch(u"SafeLockBtn", u"\uF45C", u"|Lock to safe colors", {291, 10, 317, 35}, 0x40BCFF);
    form_->SafeLockBtn->OnClick = On<&TPaletteEditorForm::SafeLockClicked>(form_);

    form_->RandomiseBtn = AddAction(u"RandomiseBtn", u"\uF0C2", u"|Random safe color", {224, 309, 256, 338});
    // Must follow AddAction, which sets the font for letters. This caption is a glyph code, unlike
    // the "#" and "D" of its neighbors.
    form_->RandomiseBtn->QuickFont()->SetName("P_CVGlyphs");
    form_->RandomiseBtn->OnClick = On<&TPaletteEditorForm::RandomClicked>(form_);
    // Starts at 255 while the button before it ends at 256. The overlap of one pixel lets the two
    // borders coincide.
    form_->TypeInBtn = AddAction(u"TypeInBtn", u"#", u"|Type in HTML color value", {255, 309, 285, 338});
    form_->TypeInBtn->OnClick = On<&TPaletteEditorForm::TypeInClicked>(form_);
    // The caption is also the key that KeyPressed accepts for the default color.
    form_->DefaultBtn = AddAction(u"DefaultBtn", u"D", u"|Apply default color", {284, 309, 314, 338});
    form_->DefaultBtn->OnClick = On<&TPaletteEditorForm::DefaultClicked>(form_);
  }

  TQuickBtn* AddButton(StringView name, StringView caption, StringView hint, const TRect& bounds) {
    return &reader_.Add<TQuickBtn>(name, [&](TQuickBtn& button) {
      button.SetBoundsRect(bounds);
      button.SetCaption(String(caption));
      button.SetHint(String(hint));
      // Without this and the next call, the color and font of the parent would replace those set
      // here and by the callers.
      button.SetParentColor(false);
      button.SetParentFont(false);
      button.QuickFont()->SetColor(IconColor);
    });
  }

  TQuickBtn* AddSwitch(StringView name, StringView icon, StringView hint, const TRect& bounds, TColor color) {
    TQuickBtn* button = AddButton(name, icon, hint, bounds);
    button->SetColor(color);
    button->SetOptions(tbDirectClick | tbTransparent | tbOwnPopupProp);
    button->SetStyle(FS_SoberOutlineTransparent);
    button->SetFXType(FX_Blend);
    button->FXWhen = FX_OnOver;
    button->QuickFont()->SetName("P_CVGlyphs");
    return button;
  }

  TQuickBtn* AddAction(StringView name, StringView caption, StringView hint, const TRect& bounds) {
    TQuickBtn* button = AddButton(name, caption, hint, bounds);
    button->SetStayDown(false);
    button->SetColor(0x47423A);
    button->SetOptions(tbShowPressed | tbBorder | tbTransparent);
    button->SetStyle(FS_SoberDarkBottom);
    button->BorderStyleEx = bsxDoubleAlt | bsxOpaque | bsxMiter | bsxGradient;
    button->SetHighVisibility(HV_Off);
    button->QuickFont()->SetName("P_NormalBold");
    return button;
  }

  TSysBtn* AddCommand(StringView name, StringView caption, StringView hint, int left) {
    return &reader_.Add<TSysBtn>(name, [&](TSysBtn& button) {
      // Starts 11 pixels below the box, which ends at 30 + 456 = 486. Reset begins at the left
      // edge of the box, and Accept ends at 280 + 60 = 340, its right edge.
      button.SetBounds(left, 497, 60, 29);
      button.SetAnchors(akLeft | akBottom);
      button.SetCaption(String(caption));
      button.SetHint(String(hint));
      button.SetParentColor(false);
      button.SetColor(0x3B3731);
      button.SetStyle(FS_Sober);
      button.SetOptions(tbShowPressed | tbBorder | tbTransparent);
      button.BorderStyleEx = bsxSingle | bsxOpaque;
      button.UseFont("P_Normal", LabelColor);
    });
  }

  FormReader& reader_;
  TPaletteEditorForm* const form_;
};

// The temporary object lives until Build returns. The callbacks given to Add refer to it and to
// local variables, so they must not be kept for later.
void TPaletteEditorForm::Form(FormReader& f) { TDefinition(f).Build(); }

}  // namespace meshlo
