/*
 * Builds the controls of the sample page and connects them to their handlers. Form is the entry
 * point: it creates the shared wheel menu first and then runs AddFileBox, AddStretching and
 * AddEffects, which nest their controls in panels made by AddPanel. Wheels get their common look
 * and handlers from AddWheel; BindWheel and BindBox also pair a control with a field of the
 * sample's record in wheels_ and boxes_, while the other controls are reached through their own
 * member pointers. AddLabel collects the names below the wheels in labels_, and FitLabels, which
 * has to run after Form, depends on the order in that list.
 */
#include <algorithm>
#include <cmath>
#include <cstddef>

#include "bindings/Clipboard.h"
#include "controls/DropSourceEx.h"
#include "editor/SampleSheet.h"
#include "hosting/ChannelSampleText.h"

// The controls of the page for a module's sample. Lengths are in pixels at 96 per inch.

namespace meshlo {
namespace {

constexpr TColor PageColor = 0x3B3731, PanelColor = 0x403C36, ButtonColor = 0x332F2A, ComboColor = 0x2F2B26;
constexpr TColor TitleColor = 0xC3BFB9, TextColor = 0xCBC7C1, ComboText = 0xADA89F, FaintColor = 0x656056,
                 LabelColor = 0x938F89;
// Each byte is the mean of the two colours, rounded down: 3B and 40 give 3D, 37 and 3C give 39, 31
// and 36 give 33. It has to be worked out again if PageColor, PanelColor or the alpha in AddPanel
// changes.
constexpr TColor PanelOnPage = 0x3D3933;  // PanelColor, half transparent on PageColor
constexpr TColor ScopeColor = 0x2B2721, WaveColor = 0xCAC6BE;

// Expands to the braces that initialise a TSampleField, so it fits only where that type is
// expected, as in an argument of BindWheel. Taking the size from the record lets fields of
// different widths share one binding, and Bits keeps its default of 0.
#define FIELD(name) \
  { offsetof(TSave_ChannelSampleParams, name), sizeof(TSave_ChannelSampleParams::name) }
// As FIELD, but with the bits that belong to the switch. Several boxes can therefore share one
// field, as those bound to Flags do, each with its own bit mask.
#define SWITCH(name, bits) \
  { offsetof(TSave_ChannelSampleParams, name), sizeof(TSave_ChannelSampleParams::name), bits }
// For a switch that has a field to itself, such as Normalize or FlipY, in contrast to the single
// flags within Flags.
constexpr std::uint32_t AllBits = 255;

// A template because it serves both the labels and the CLIP check box. The spacing is changed
// after UseFont, on the font that the control then has.
template <class Control>
void UseTinyFont(Control& control) {
  control.UseFont("P_Tiny2", LabelColor);
  control.QuickFont()->XSpacing = 0.8;  // tighter, so that long names fit
}

// Adapts ChannelSampleParamText to the signature of ValueTextHook. The context selects the
// setting, which is why AddEffects gives its percent wheels different values of ValueTextKind.
bool SampleText(std::uint32_t context, int kind, double& value, String& text) {
  return ChannelSampleParamText(static_cast<int>(context), kind > 0, value, text);
}

/// Converts the factor of the length, 25% to 400%.
bool FactorText(std::uint32_t, int kind, double& value, String& text) {
  // Above 0, the position of the wheel becomes text; otherwise the text is parsed back into a
  // position. Positions run from 0 to 1 on a logarithmic scale, so the middle is the unchanged
  // length.
  if (kind > 0) {
    // The result is in hundredths of a percent: position 0 gives 2500, 0.5 gives 10000 and 1 gives
    // 40000, that is 25%, 100% and 400%.
    const auto hundredths = std::lrint(std::exp2(4 * value - 2) * 10000);
    // Adding 100 and dropping the first digit keeps the leading zero of the fraction: 5 becomes
    // 105 and then "05". Without it, 100.05% would read 100.5%.
    text = IntToText(hundredths / 100) + u"." + IntToText(hundredths % 100 + 100).substr(1) + u"%";
    return true;
  }
  // Text that can't be parsed is reported as a failure before the logarithm is taken.
  if (!ParseValueText(text, value)) return false;
  // The inverse of the formula above, on a factor where 1 is the normal length: 2 gives 1 / 4 +
  // 0.5 = 0.75. Clamping first keeps the position within 0 to 1 and keeps zero and negative input
  // away from the logarithm.
  value = std::log2(std::clamp(value, 0.25, 4.0)) / 4 + 0.5;
  return true;
}

// Adds a panel in the common style and calls fill while the panel is being set up, so that
// controls added there are placed relative to its corner.
template <class Block>
void AddPanel(FormReader& f, StringView name, TRect bounds, StringView caption, Block fill) {
  f.Add<TVectorPanel>(name, [&](TVectorPanel& panel) {
    panel.SetBoundsRect(bounds);
    panel.SetStyle(psSober);
    panel.SetBorderStyle(TQuickBorderStyle::bsColorSingle);
    panel.SetParentColor(false);
    panel.SetColor(PanelColor);
    panel.SetAlpha(128);
    panel.UseFont("P_TitleBar", TitleColor);
    panel.SetCaptionHeight(19);
    panel.SetScrollOptions(panel.ScrollOptions() | sbFullCaption);
    panel.SetCaption(String(caption));
    // Runs last, so that the caller can override the settings above, as AddFileBox does with the
    // caption height and AddEffects with the left edge of the caption.
    fill(panel);
  });
}

}  // namespace

// Takes the middle of the wheel instead of a left edge: a wheel from 7 to 41 has its middle at 24,
// so the label runs from -6 to 54. Labels of neighbouring wheels may overlap, since they are
// transparent and FitLabels looks at the width of the text. Add the labels of a row one after
// another from left to right, because FitLabels compares each only with the one before it.
void TWrapperSmpSheetFrame::AddLabel(FormReader& f, StringView name, int center, int top, StringView text) {
  labels_.push_back(&f.Add<TQuickLabel>(name, [&](TQuickLabel& label) {
    constexpr int width = 60;
    label.SetOptions(loTransparent | loHCenter | loNoClicks);
    label.SetBounds(center - width / 2, top, width, 11);
    UseTinyFont(label);
    label.SetCaption(String(text));
  }));
}

// Goes through the labels once, first fitting each into its parent and then separating it from its
// left neighbour. Labels keep their middle, so a shortened name stays below its wheel.
void TWrapperSmpSheetFrame::FitLabels() {
  const auto middleOf = [](TQuickLabel& label) { return label.Left() + label.Width() / 2; };
  const auto widthOf = [](TQuickLabel& label) {
    int width = 0, height = 0;
    label.QuickFont()->TextExtent(label.Caption(), width, height);
    // Without an ellipsis the full text counts, even where it is wider than the label. Once a
    // label has been shortened, its own width is the limit, so later comparisons use what is
    // really visible.
    return label.Options() & loEndEllipsis ? std::min(width, label.Width()) : width;
  };
  const auto shorten = [&](TQuickLabel& label, int by) {
    if (by <= 0) return;
    // The width is measured before the ellipsis is switched on, because widthOf would otherwise
    // cap a long text at the label's old width and take off too much.
    const int width = widthOf(label) - by;
    label.SetOptions(label.Options() | loEndEllipsis);
    label.SetBounds(middleOf(label) - width / 2, label.Top(), width, label.Height());
  };
  TQuickLabel* last = nullptr;
  for (TQuickLabel* label : labels_) {
    const int middle = middleOf(*label);
    // A centred text can reach only as far as the nearer edge of the parent on both sides. With
    // the middle at 24, 48 pixels are available, so a text of 56 is shortened by 8.
    shorten(*label, widthOf(*label) - 2 * std::min(middle, label->Parent()->Width() - middle));
    // Only neighbours in the same row of the same panel can collide; the first label of a new row
    // or panel is not compared with the last one before it.
    if (last && last->Parent() == label->Parent() && last->Top() == label->Top()) {
      // Half of each width lies between the two middles. For texts of 48 pixels with middles at 24
      // and 66, this is 48 - 42 = 6.
      const int overlap = (widthOf(*last) + widthOf(*label)) / 2 - (middle - middleOf(*last));
      // Both lose the whole overlap, since only half of what a centred label loses is on the side
      // of its neighbour. In the example both shrink to 42 pixels and just touch.
      shorten(*last, overlap);
      shorten(*label, overlap);
    }
    last = label;
  }
}

// The root of the reader must be a TWrapperSmpSheetFrame, as the cast is not checked. WheelMenu
// has to be created before the panels because AddWheel hands the pointer to each wheel as it is
// made; a later menu would leave the wheels with nullptr.
void TWrapperSmpSheetFrame::Form(FormReader& f) {
  auto* sheet = static_cast<TWrapperSmpSheetFrame*>(&f.Root);
  sheet->SetBounds(0, 0, Size.X, Size.Y);
  sheet->SetParentColor(false);
  sheet->SetColor(PageColor);
  sheet->HelpContext = 42;
  sheet->WheelMenu = &f.Add<TQuickPopupMenu>(
      u"NAWheelMenu", [&](TQuickPopupMenu& menu) { menu.OnPopup = On<&TWrapperSmpSheetFrame::WheelMenuOpens>(sheet); });
  sheet->DropFileSource = &f.Add<TDropFileSourceEx>(
      u"DropFileSource", [](TDropFileSourceEx& source) { source.DragTypes = DropEffect::Copy | DropEffect::Link; });
  sheet->AddFileBox(f);
  sheet->AddStretching(f);
  sheet->AddEffects(f);
  constexpr TCursor waveformCursor = 206;
  sheet->WAVScope = &f.Add<THQWAVScope>(u"WAVScope", [&](THQWAVScope& scope) {
    scope.SetBounds(7, 171, 544, 127);
    // Anchored to all four sides, so the waveform takes up the extra space when the sheet is
    // resized.
    scope.SetAnchors(akLeft | akTop | akRight | akBottom);
    scope.SetCursor(waveformCursor);
    scope.SetHint(u"|^dWaveform");
    scope.ThemeID = u"forms.pluginform.smpsheet.wavscope";
    scope.BackColor = ScopeColor;
    scope.LineColor = WaveColor;
    scope.OnPaint = On<&TWrapperSmpSheetFrame::PaintScope>(sheet);
    scope.OnMouseDown = On<&TWrapperSmpSheetFrame::ScopePressed>(sheet);
    scope.OnMouseMove = On<&TWrapperSmpSheetFrame::ScopeDragged>(sheet);
  });
}

void TWrapperSmpSheetFrame::AddFileBox(FormReader& f) {
  AddPanel(f, u"GrooveBox", {7, 7, 275, 42}, u"", [&](TVectorPanel& panel) {
    // Replaces the 19 pixels set by AddPanel, as this box has no title and its controls start near
    // the top.
    panel.SetCaptionHeight(0);
    FileLabel = &f.Add<TQuickLabel>(u"FileLabel", [](TQuickLabel& label) {
      label.SetBounds(7, 10, 22, 15);
      label.SetOptions(loTransparent | loNoClicks);
      label.UseFont("P_NormalBold", TextColor);
      label.SetCaption(u"File");
    });
    FileNameLabel = &f.Add<TQuickLabel>(u"FileNameLabel", [](TQuickLabel& label) {
      label.SetBounds(33, 10, 153, 15);
      label.SetOptions(loTransparent | loPathEllipsis);
      label.UseFont("P_Normal", TextColor);
    });
    // The captions of these buttons are characters of the font P_CVGlyphs that stand for icons, so
    // they must not be translated. The buttons join without gaps: 192 + 32 = 224 and 224 + 19 =
    // 243.
    const auto add = [&](StringView name, int left, int width, StringView glyph, StringView hint) {
      return &f.Add<TQuickBtn>(name, [&](TQuickBtn& button) {
        button.SetBounds(left, 6, width, 23);
        button.SetStyle(FS_Sober);
        button.SetOptions(tbShowPressed | tbBorder | tbTransparent | tbNoAutoMargins);
        button.Spacing = 0;
        button.SetStayDown(false);
        button.SetParentColor(false);
        button.SetColor(ButtonColor);
        button.UseFont("P_CVGlyphs", TitleColor);
        button.SetCaption(String(glyph));
        button.SetHint(String(hint));
      });
    };
    OpenBtn = add(u"OpenBtn", 192, 32, u"r", u"|^dLoad sample file...");
    FindInBrowserBtn = add(u"FindInBrowserBtn", 224, 19, u"\uF068", u"|Locate sample in browser");
    RemoveBtn = add(u"RemoveBtn", 243, 19, u"m", u"|Remove sample");
    OpenBtn->OnClick = On<&TWrapperSmpSheetFrame::OpenClicked>(this);
    FindInBrowserBtn->OnClick = On<&TWrapperSmpSheetFrame::FindClicked>(this);
    RemoveBtn->OnClick = On<&TWrapperSmpSheetFrame::RemoveClicked>(this);
  });
}

// --- Time stretching

void TWrapperSmpSheetFrame::AddStretching(FormReader& f) {
  struct TLine {
    StringView Caption, Hint;
  };
  static constexpr TLine modes[] = {
      {u"-Realtime", u""},
      {u"Resample", u"Basic realtime resampling"},
      {u"Stretch", u"High quality realtime stretching"},
      {u"Stretch Pro", u"Elastic Pro with formant shifting"},
      {u"-Elastic", u""},
      {u"e3 generic", u"Elastic version 3, default mode"},
      {u"e3 mono", u"Elastic version 3, monophonic mode"},
      {u"-Special", u""},
      {u"Slice stretch", u"Elastic / slicing combo mode"},
      {u"Slice map", u"Slice map mode"},
      {u"-", u""},
      {u"Auto", u"Best mode"},
      {u"-Legacy elastic", u""},
      {u"e2 generic", u"Elastic version 2, default mode"},
      {u"e2 transient", u"Elastic version 2, transient mode"},
      {u"e2 mono", u"Elastic version 2, monophonic mode"},
      {u"e2 speech", u"Elastic version 2, speech mode"},
  };
  struct TTime {
    StringView Name, Caption, Hint;
    int Tag;
  };
  static constexpr TTime times[] = {
      {u"TSNoneMenu", u"(none)", u"", NoStretchTime},
      {u"TSAutoMenu", u"Autodetect...", u"Guess the length of this clip", OwnTempo},
      {u"TSFitToProjectTempo", u"Project tempo", u"", ProjectTempo},
      {u"QuickMenuItem1", u"-", u"", 0},
      {u"TS1BeatMenu", u"1 beat", u"", 1},
      {u"TS2BeatsMenu", u"2 beats", u"", 2},
      {u"TS1BarMenu", u"1 bar", u"", BarsFrom + 1},
      {u"TS2BarsMenu", u"2 bars", u"", BarsFrom + 2},
      {u"TS3BarsMenu", u"3 bars", u"", BarsFrom + 3},
      {u"TS4BarsMenu", u"4 bars", u"", BarsFrom + 4},
  };
  // Created before the panel because StretchTimeWheel takes the pointer below. The tag is what
  // tells the items apart in the common handler StretchTimeChosen: "2 beats" has 2 and "2 bars"
  // has 102.
  StretchTimeMenu = &f.Add<TQuickPopupMenu>(u"StretchTimeMenu", [&](TQuickPopupMenu& menu) {
    for (const TTime& time : times) {
      TQuickMenuItem* item = InsertQuickMenuItem(menu.Items(), -1, String(time.Caption),
                                                 On<&TWrapperSmpSheetFrame::StretchTimeChosen>(this));
      item->Name = time.Name;
      item->Tag = time.Tag;
      item->Hint = time.Hint;
    }
  });
  AddPanel(f, u"StretchPanel", {7, 50, 275, 163}, u"Time stretching", [&](TVectorPanel&) {
    // The range is in cents, an octave in each direction. The three wheels here come from AddWheel
    // and not BindWheel, so they are absent from wheels_ and have to be read and updated through
    // their members.
    PitchShiftWheel = AddWheel(f, u"PitchShiftWheel", {10, 40, 42, 72}, u"|Pitch shift", -1200, 1200, 0);
    PitchShiftWheel->SetOptions(PitchShiftWheel->Options() | wwCentered | wwPause);
    PitchShiftWheel->MoveSpeed = 160;
    PitchShiftWheel->SlowMotionDiv = 20;
    PitchShiftWheel->ValueTextKind = stPitch;
    PitchShiftWheel->ValueTextMode = 10;
    StretchMulWheel =
        AddWheel(f, u"StretchMulWheel", {52, 40, 84, 72}, u"|Time stretch (multiplicator)", -20000, 20000, 0);
    StretchMulWheel->SetOptions(StretchMulWheel->Options() | wwCentered | wwPause);
    StretchMulWheel->MoveSpeed = 1600;
    StretchMulWheel->SlowMotionDiv = 100;
    // Replaces SampleText, set by AddWheel. FactorText ignores its context, so this wheel needs no
    // ValueTextKind.
    StretchMulWheel->ValueTextHook = FactorText;
    StretchMulWheel->ValueTextMode = 5;
    StretchTimeWheel = AddWheel(f, u"StretchTimeWheel", {94, 40, 126, 72}, u"|Time stretch (time)", 0, 36864, 0);
    StretchTimeWheel->MoveSpeed = 768;
    // Replaces the common WheelMenu with the choice of lengths.
    StretchTimeWheel->SetPopupMenu(StretchTimeMenu);
    // The end is exclusive, so the upper limit of a range gets no pause. For the pitch this gives
    // -1100 to 1100 in steps of 100, with 0 among them.
    const auto everyStep = [](int first, int end, int step) {
      std::vector<int> values;
      for (int value = first; value < end; value += step) values.push_back(value);
      return values;
    };
    // The wheels pause at semitones, at half, normal and double length, and at whole bars.
    PitchShiftWheel->SetPauses(everyStep(-1100, PitchShiftWheel->Max(), 100));
    // A step of 10000 doubles or halves the length: -10000 is a quarter of the way from -20000 to
    // 20000, and FactorText turns 0.25 into 50%.
    StretchMulWheel->SetPauses({-10000, 0, 10000});
    // A bar is 768 units, so the range of 36864 covers 48 bars.
    StretchTimeWheel->SetPauses(everyStep(768, StretchTimeWheel->Max(), 768));
    for (TVectorWheel* wheel : {PitchShiftWheel, StretchMulWheel, StretchTimeWheel}) {
      wheel->SetOptions(wheel->Options() & ~wwNeedRelease);  // StretchingChanged always processes the sample
      // Takes the place of WheelReleased, while OnChange stays WheelChanged. Turning such a wheel
      // and letting it go thus lead to different handlers.
      wheel->OnRelease = On<&TWrapperSmpSheetFrame::StretchingChanged>(this);
    }
    AddLabel(f, u"TSPitchLabel", 26, 77, u"PITCH");
    AddLabel(f, u"QuickLabel10", 68, 77, u"MUL");
    AddLabel(f, u"QuickLabel11", 110, 77, u"TIME");
    f.Add<TQuickLabel>(u"StretchModeLabel", [](TQuickLabel& label) {
      label.SetBounds(140, 25, 118, 15);
      label.SetOptions(loTransparent | loNoClicks);
      label.UseFont("P_NormalBold", TextColor);
      label.SetCaption(u"Mode");
    });
    StretchModeSelect = &f.Add<TQuickCombo>(u"StretchModeSelect", [&](TQuickCombo& combo) {
      combo.SetBounds(140, 42, 118, 23);
      combo.SetStyle(FS_SoberCombo);
      combo.SetOptions(tbDownArrow | tbTransparent | tbBorder);
      SetAllCorners(combo.Corners, BC_Rounded_Light);
      combo.SetParentColor(false);
      combo.SetColor(ComboColor);
      combo.UseFont("P_NormalBold", ComboText);
      combo.SetHint(u"|Stretching method");
      // Each caption gets a hint, even an empty one, so that both lists keep the same indexes. An
      // entry added to only one of them would shift the hints of all later modes.
      for (const TLine& line : modes) {
        combo.Items.Add(String(line.Caption));
        combo.Hints.Add(String(line.Hint));
      }
      combo.SetDefaultValue(0);
      combo.OnChange = On<&TWrapperSmpSheetFrame::StretchingChanged>(this);
    });
    AutoStretchModeLabel = &f.Add<TQuickLabel>(u"AutoStretchModeLabel", [](TQuickLabel& label) {
      label.SetBounds(140, 75, 118, 14);
      label.SetOptions(loHCenter | loVCenterUpper | loNoClicks);
      label.SetStyle(QL_RoundedSubtle);
      label.SetParentColor(false);
      label.SetColor(FaintColor);
      label.UseFont("P_SmallBold", TextColor);
      label.SetVisible(false);
    });
  });
}

// --- Effects

void TWrapperSmpSheetFrame::AddEffects(FormReader& f) {
  AddPanel(f, u"FXPanel", {283, 7, 551, 163}, u"Precomputed effects", [&](TVectorPanel& panel) {
    // Moves the caption clear of the page selector, which takes up the first 46 pixels of the
    // title bar.
    panel.SetTextLeft(49);
    BindBox(f, u"CenterDCBox", {3, 25, 131, 48}, u"Remove DC offset", u"|Center vertically", SWITCH(CenterDC, AllBits));
    BindBox(f, u"NormalizeBox", {3, 47, 131, 70}, u"Normalize", u"|Normalize to 0dB", SWITCH(Normalize, AllBits));
    BindBox(f, u"ReverseSampleBox", {3, 69, 131, 92}, u"Reverse", u"|Flip horizontally",
            SWITCH(Flags, SampleFlag::Reverse));
    BindBox(f, u"FlipYBox", {131, 25, 259, 48}, u"Reverse polarity", u"|Flip vertically", SWITCH(FlipY, AllBits));
    BindBox(f, u"FadeBox", {131, 47, 259, 70}, u"Fade stereo", u"|Fade from left channel to right channel",
            SWITCH(Flags, SampleFlag::FadeLeftToRight));
    BindBox(f, u"ReverseStereoBox", {131, 69, 259, 92}, u"Swap stereo", u"|Swap left & right channels",
            SWITCH(Flags, SampleFlag::SwapChannels));

    constexpr int percent = 5;
    // The start and end are not bound to a field, unlike the wheels after them, so code that goes
    // through wheels_ does not reach them. By default they stand at opposite ends of the same
    // range.
    SmpStartWheel = AddWheel(f, u"SmpStartWheel", {7, 104, 41, 138}, u"|Sample start offset", 0, 16384, 0);
    SmpEndWheel = AddWheel(f, u"SmpEndWheel", {49, 104, 83, 138}, u"|Sample end offset", 0, 16384, 16384);
    for (TVectorWheel* wheel : {SmpStartWheel, SmpEndWheel}) wheel->MoveSpeed = 256;
    TVectorWheel* const attack =
        BindWheel(f, u"FXAttackWheel", {103, 104, 137, 138}, u"|Quick fade in", 0, 1024, 0, FIELD(Attack));
    TVectorWheel* const decay =
        BindWheel(f, u"FXDecayWheel", {142, 104, 176, 138}, u"|Quick fade out", 0, 1024, 0, FIELD(Decay));
    TVectorWheel* const smooth =
        BindWheel(f, u"FXSmoothLoopWheel", {189, 104, 223, 138}, u"|Crossfade loop", 0, 1024, 0, FIELD(SmoothLoop));
    TVectorWheel* const trim =
        BindWheel(f, u"FXTrimWheel", {228, 104, 262, 138}, u"|Silence trimming threshold", 0, 256, 0, FIELD(Trim));
    // The speeds follow the ranges, a sixteenth in both cases: 1024 / 16 = 64 here and 256 / 16 =
    // 16 for the trim.
    for (TVectorWheel* wheel : {attack, decay, smooth}) wheel->MoveSpeed = 64;
    trim->MoveSpeed = 16;
    std::uint32_t context = stFirstPercent;
    // The order of this list is not that on the screen. It assigns consecutive kinds, from
    // stFirstPercent for trim to stFirstPercent + 5 for the end, and SampleText passes them on to
    // select the conversion. Reordering the list would give the wheels each other's texts.
    for (TVectorWheel* wheel : {trim, smooth, attack, decay, SmpStartWheel, SmpEndWheel}) {
      wheel->ValueTextKind = context++;
      wheel->ValueTextMode = percent;
    }
    AddLabel(f, u"SmpStartLabel", 24, 141, u"SMP START");
    AddLabel(f, u"SmpEndLabel", 66, 141, u"LENGTH");
    AddLabel(f, u"QuickLabel12", 120, 141, u"IN");
    AddLabel(f, u"QuickLabel13", 159, 141, u"OUT");
    AddLabel(f, u"QuickLabel1", 206, 141, u"CROSSFADE");
    AddLabel(f, u"QuickLabel2", 245, 141, u"TRIM");

    // Called after the controls that the legacy panel has to cover have been added.
    AddLegacyEffects(f);
    EffectsPageSelect = &f.Add<TPaintBoxSelector>(u"EffectsTargetSelect", [&](TPaintBoxSelector& selector) {
      selector.SetBounds(0, 0, 46, 19);
      selector.SetGrid(2, 1);
      // Cell 0 stands for the page with the normal effects, which matches FXLegacyPanel being
      // hidden at first. The two must agree, or the selector would show the wrong page until it is
      // used.
      selector.SetDefaultValue(0);
      selector.SetTransparent(true);
      selector.SetParentColor(false);
      selector.SetColor(ScopeColor);
      selector.UseFont("CVGlyphsEx.cvfont", TitleColor);
      selector.QuickFont()->SetHeight(14);
      selector.OnChange = On<&TWrapperSmpSheetFrame::EffectsPageChanged>(this);
      selector.OnPaintCell = On<&TWrapperSmpSheetFrame::PaintEffectsPage>(this);
    });
  });
}

/// While this panel is visible, it covers the other effects.
void TWrapperSmpSheetFrame::AddLegacyEffects(FormReader& f) {
  FXLegacyPanel = &f.Add<TVectorPanel>(u"FXLegacyPanel", [&](TVectorPanel& panel) {
    // Lies just inside the parent, which is 268 by 156 pixels, and leaves the title bar with the
    // page selector free. It reaches down to 154, past the labels that end at 152.
    panel.SetBounds(1, 22, 265, 132);
    panel.SetStyle(psPaintBg);
    panel.SetBorderStyle(TQuickBorderStyle::bsNone);
    panel.SetParentColor(false);
    // The blended colour makes this panel look like the half transparent one around it while
    // hiding the controls beneath.
    panel.SetColor(PanelOnPage);
    panel.SetVisible(false);
    // All wheels of this page are 34 pixels square and bound to a field, so only the corner and
    // the range differ.
    const auto wheel = [&](StringView name, int left, int top, StringView hint, int min, int max, int value,
                           TSampleField field) {
      return BindWheel(f, name, {left, top, left + 34, top + 34}, hint, min, max, value, field);
    };
    wheel(u"FXPreampWheel", 7, 5, u"|Boosts the gain", 0, 256, 0, FIELD(Preamp));
    BindBox(f, u"PreampClipBox", {5, 54, 50, 71}, u"CLIP", u"|Add clipping at 0dB", SWITCH(Flags, SampleFlag::Clip));
    // Relies on BindBox having just appended the CLIP box, so no other box may be bound between
    // these two lines. It replaces the larger font set there, as the box is only 45 pixels wide.
    UseTinyFont(*boxes_.back().What);
    TVectorWheel* const tone = wheel(u"FXWheel", 49, 5, u"|Shifts the frequency balance", 0, 256, 128, FIELD(Tone));
    wheel(u"FXSineVolWheel", 97, 5, u"|Ring modulation mix", 0, 256, 0, FIELD(RingAmount));
    wheel(u"FXSineWheel", 137, 5, u"|Ring modulation frequency", 0, 256, 128, FIELD(RingFrequency));
    wheel(u"FXCutWheel", 188, 5, u"|Filter cutoff", 16, 1024, 1024, FIELD(Cutoff))->MoveSpeed = 128;
    wheel(u"FXResWheel", 227, 5, u"|Filter resonance", 0, 640, 0, FIELD(Resonance))->MoveSpeed = 80;
    wheel(u"FXReverbWheel", 49, 82, u"|Reverb amount", 0, 256, 0, FIELD(ReverbTime));
    TVectorWheel* const delay = wheel(u"FXStDelWheel", 97, 82, u"|Stereo delay", 0, 4096, 2048, FIELD(StereoDelay));
    delay->MoveSpeed = 256;
    TVectorWheel* const pogo = wheel(u"FX3Wheel", 227, 82, u"|Pogo effect", 0, 512, 256, FIELD(TimeWarp));
    // The defaults of these three are the middles of their ranges, 128 of 256, 2048 of 4096 and
    // 256 of 512, so they work in both directions from a neutral centre.
    for (TVectorWheel* centered : {tone, delay, pogo}) centered->SetOptions(centered->Options() | wwCentered | wwPause);
    RevTypeSelect = &f.Add<TSwitchSelector>(u"RevTypeSelect", [&](TSwitchSelector& selector) {
      selector.SetBounds(12, 85, 31, 30);
      selector.SetGrid(1, 2);
      selector.SetHint(u"|Reverb type ");
      selector.SetParentColor(false);
      selector.SetColor(0x2E2D27);
      selector.SetBorderColor(0x5B5548);
      selector.UseFont("P_Small", TextColor);
      // One entry for each of the two cells of the grid; the captions and hints are filled
      // together to keep their indexes equal.
      for (const StringView type : {u"A", u"B"}) {
        selector.Captions.Add(String(type));
        selector.Hints.Add(String(type));
      }
      selector.OnChange = On<&TWrapperSmpSheetFrame::ReverbTypeChanged>(this);
    });
    // Listed row by row from left to right, as FitLabels needs. The change of top from 42 to 119
    // keeps RES from being compared with REVERB.
    AddLabel(f, u"BoostLabel", 24, 42, u"BOOST");
    AddLabel(f, u"EQLabel", 66, 42, u"EQ");
    AddLabel(f, u"RMMixLabel", 114, 42, u"RM MIX");
    AddLabel(f, u"RMFreqLabel", 154, 42, u"RM FREQ");
    AddLabel(f, u"CutLabel", 205, 42, u"CUT");
    AddLabel(f, u"ResLabel", 244, 42, u"RES");
    AddLabel(f, u"ReverbLabel", 66, 119, u"REVERB");
    AddLabel(f, u"StereoDelayLabel", 114, 119, u"STEREO DELAY");
    AddLabel(f, u"PogoLabel", 244, 119, u"POGO");
  });
}

// --- Controls of the sample's settings

TVectorWheel* TWrapperSmpSheetFrame::AddWheel(FormReader& f, StringView name, TRect bounds, StringView hint, int min,
                                              int max, int value) {
  // The settings are defaults for all wheels of the page; callers change the options, speed, menu
  // or text conversion afterwards through the returned pointer.
  return &f.Add<TVectorWheel>(name, [&](TVectorWheel& wheel) {
    wheel.SetBoundsRect(bounds);
    wheel.SetOptions(wwSmoothing | wwNeedRelease);
    wheel.SetHotSides(2, 6);
    wheel.VectorOptions = vwPointerOnCap | vwAutoRailColor;
    wheel.RailStyle = VWR_FlatGauge;
    wheel.SetFillColor(0x30A8FF);
    wheel.SetFillPressedColor(0x317EFF);
    wheel.SetGearColor(0x4D483F);
    wheel.SetCapColor(0x4D4740);
    wheel.SetCapPressedColor(0x58514A);
    wheel.GearSize = 0.85f;
    wheel.StartAngle = wheel.EndAngle = TKnobAngles(0).Start;
    wheel.SetRulerSteps(0, 0);
    wheel.FXWhen = FX_OnOver;
    // The range comes before the default and the value, since several wheels use numbers far from
    // zero, such as 16384 for the end of the sample.
    wheel.SetRange(min, max);
    wheel.SetDefaultValue(value);
    wheel.SetValue(value);
    wheel.SetHint(String(hint));
    wheel.SetPopupMenu(WheelMenu);
    wheel.ValueTextHook = SampleText;
    // Connected after SetValue, so that setting the initial value can't reach WheelChanged and
    // count as an edit by the user.
    wheel.OnChange = On<&TWrapperSmpSheetFrame::WheelChanged>(this);
    wheel.OnRelease = On<&TWrapperSmpSheetFrame::WheelReleased>(this);
    wheel.OnHint = On<&TWrapperSmpSheetFrame::WheelHovered>(this);
  });
}

// Adds a wheel that stands for exactly one field of the record. The pair in wheels_ is what links
// the two, so handlers can find the field from the wheel and the wheel from the field.
TVectorWheel* TWrapperSmpSheetFrame::BindWheel(FormReader& f, StringView name, TRect bounds, StringView hint, int min,
                                               int max, int value, TSampleField field) {
  TVectorWheel* const wheel = AddWheel(f, name, bounds, hint, min, max, value);
  wheels_.push_back({wheel, field});
  return wheel;
}

// The counterpart of BindWheel for switches. It returns nothing; a caller that wants to adjust the
// box takes it from the end of boxes_.
void TWrapperSmpSheetFrame::BindBox(FormReader& f, StringView name, TRect bounds, StringView caption, StringView hint,
                                    TSampleField field) {
  // The box is fully set up before the pair is appended, so the setup itself can't look for the
  // box in boxes_.
  boxes_.push_back({&f.Add<TVectorCheckBox>(name,
                                            [&](TVectorCheckBox& box) {
                                              box.SetBoundsRect(bounds);
                                              box.SetOptions(tbDirectClick | tbHasDownGlyph | tbTransparent);
                                              box.Spacing = 3;
                                              box.CheckSize = 15;
                                              box.SetFXType(FX_Blend);
                                              box.UseFont("P_Normal", TextColor);
                                              box.SetCaption(String(caption));
                                              box.SetHint(String(hint));
                                              box.OnClick = On<&TWrapperSmpSheetFrame::BoxClicked>(this);
                                            }),
                    field});
}

}  // namespace meshlo
