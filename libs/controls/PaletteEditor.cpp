/*
 * Keeps one picked color, current_, in step with six number wheels, the buttons, the keyboard and
 * the modal result. Handlers that change the color build a new TPickedColor, apply the snapping
 * and safe-color restrictions where these count, and finish in UpdateControls, which writes the
 * wheels and repaints. The mode and both switches live in Remembered, which is shared by the
 * instances, so a new dialog opens the way the last one was left. Execute restores them before the
 * window appears and copies current_ to CurColor only if the user accepts.
 */
#include "controls/PaletteEditor.h"

#include <algorithm>
#include <cmath>

#include "controls/BaseVectorWheel.h"
#include "controls/NameEdit.h"
#include "platform/Numbers.h"
#include "settings/Translation.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

// The selection of colors in the palette editor. PaletteAreas.cpp draws its areas and handles the mouse there.

namespace meshlo {

MESHLO_DEFINE_CLASS(TPaletteEditorForm)

namespace {

constexpr TColor DefaultColor = RGB(0x48, 0x51, 0x56);

/// The settings of the last dialog.
struct {
  TPickerMode Mode = HueCircle;
  bool SafeLock = true, Snap = true;
} Remembered;

/// The first value of the wheel is 1 degree, and the last one is red.
int HueToWheel(float hue) { return (RoundToInt(hue * 360) + 359) % 360; }
// Reverses HueToWheel: 359 gives 360 % 360 = 0, which is red, and 119 gives 120 / 360, which is
// green. One step past the end still works, since 360 gives the same hue as 0.
float WheelToHue(int value) { return static_cast<float>((value + 1) % 360) / 360; }

// The order is that of TValue, because wheel tags index this array. Saturation and lightness are
// scaled to 240, the maximum of their wheels, and ShadeWith divides by the same number.
std::array<int, 6> WheelValues(const TPickedColor& color) {
  return {HueToWheel(color.Hue),  RoundToInt(color.Sat * 240), RoundToInt(color.Lum * 240),
          GetRValue(color.Color), GetGValue(color.Color),      GetBValue(color.Color)};
}

/// Reads the last six hexadecimal digits, or fewer if there is nothing else but blanks.
bool ReadCode(StringView text, TColor& color) {
  std::uint32_t pixel = 0;
  int digits = 0;
  // Goes backwards, so that the last digit lands in the lowest four bits and a short text such as
  // "FFF" becomes 0x000FFF.
  for (std::size_t i = text.size(); i-- > 0 && digits < 6;) {
    if (text[i] <= u' ') continue;
    const int digit = HexDigitValue(text[i]);
    if (digit < 0) return false;
    pixel |= static_cast<std::uint32_t>(digit) << 4 * digits++;
  }
  // The code has red in the high byte, but TColor has it in the low one. The caller's color stays
  // untouched if nothing was read.
  if (digits > 0) color = static_cast<TColor>(ExchangeRedBlue(pixel));
  return digits > 0;
}

}  // namespace

String TPaletteEditorForm::CodeOf(TColor color) {
  return u"#" + IntToHex(ExchangeRedBlue(static_cast<std::uint32_t>(color)) & 0xFFFFFF, 6);
}

void TPaletteEditorForm::Create(TComponent* owner) {
  Super::Create(owner);
  TranslateComponent(*this);
  SetCaption(TranslateText(u"Color selector"));
  UseDefaultDispMetrics(this);
}

bool TPaletteEditorForm::Execute() {
  initialColor_ = CurColor & 0xFFFFFF;
  DrawModeIcons();
  digitFont_.reset(New<TQuickFont>());
  digitFont_->SetName("P_Small");
  digitFont_->SetHeight(DispMetrics().ScaleFloat(10));
  SnapBtn->SetDown(Remembered.Snap);
  SafeLockBtn->SetDown(Remembered.SafeLock);
  SetMode(Remembered.Mode);
  // SetMode has to come first, because snapping depends on mode_. This call fills current_ and the
  // default values of the wheels.
  ResetClicked(nullptr);

  const int margin = FrameMargins().Top + 1 + DispMetrics().ScaleFloor(5);
  const TRect area = GetMonitor()->WorkAreaRect();
  TPoint at{(area.Left + area.Right - Width()) / 2, (area.Top + area.Bottom - Height()) / 2};
  if (Placement.X != -1) at = Placement;
  SetBoundsRect(Screen->FitIntoWorkArea({at.X, at.Y, at.X + Width(), at.Y + Height()}, margin));

  if (ShowModal() != mrOk) return false;
  CurColor = current_.Color;
  AddToColorHistory(CurColor);
  return true;
}

// --- Selection

/// Applies the restrictions of the buttons for safe colors and snapping.
void TPaletteEditorForm::ApplyRestrictions(TPickedColor& shade) const {
  // Clamping precedes snapping, so the saturation ends on a sixth: 0.499 * 6 rounds to 3, which
  // gives 0.5. Color is not touched; callers that want it to follow call UpdateColor.
  if (Remembered.SafeLock) shade.KeepInside(SafeColors);
  if (Remembered.Snap) shade.Snap(mode_ == HueCircle);
}

void TPaletteEditorForm::SelectShade(float hue, float sat, float lum) {
  current_ = TPickedColor::OfShade(hue, sat, lum);
  ApplyRestrictions(current_);
  // OfShade computed Color before the restrictions moved the shade, so it has to be computed
  // again.
  current_.UpdateColor();
  UpdateControls();
}

/// Selects exactly this color. Only its position in the field and the strip follows the restrictions.
void TPaletteEditorForm::SelectColor(TColor color) {
  current_ = TPickedColor::Of(color);
  ApplyRestrictions(current_);
  UpdateControls();
}

void TPaletteEditorForm::UpdateControls() {
  const std::array<int, 6> values = WheelValues(current_);
  // One change can move several wheels: a new lightness also alters red, green and blue.
  for (std::size_t i = 0; i < Selectors.size(); ++i) Selectors[i]->ChangeValue(values[i], false);
  ColorPropertiesBox->Invalidate();
}

void TPaletteEditorForm::SetMode(TPickerMode mode) {
  mode_ = Remembered.Mode = mode;
  const bool presets = mode == PresetGrid;
  for (TControl* control : {static_cast<TControl*>(HuePanel), static_cast<TControl*>(LuminancePanel),
                            static_cast<TControl*>(SnapBtn), static_cast<TControl*>(SafeLockBtn)}) {
    control->SetVisible(!presets);
  }
  PresetsPanel->SetVisible(presets);
  for (TQuickBtn* button : ModeBtns) button->SetDown(button->Tag == mode);
  RenderHueField();
}

// With a margin of 0 both restriction flags are false, whatever the buttons say.
THueField TPaletteEditorForm::FieldOf(int width, int height, int margin, TPickerMode mode) const {
  return {mode,
          width,
          height,
          margin,
          DispMetrics().Scale,
          margin > 0 && Remembered.Snap,
          margin > 0 && Remembered.SafeLock};
}

// Leaves current_ as it is. SafeLockClicked selects the shade again afterwards.
void TPaletteEditorForm::SetSafeLock(bool value) {
  Remembered.SafeLock = value;
  SafeLockBtn->SetDown(value);
  RenderHueField();
}

void TPaletteEditorForm::KeyPressed(TObject*, std::uint16_t& key, TShiftState) {
  // A wheel processes digits itself while it is held.
  for (const TVectorDigiWheel* wheel : Selectors) {
    if (wheel->Pressed()) return;
  }
  // The number pad has its own key codes, so VK_NUMPAD3 and '3' both give 3. Keys below '0' give a
  // negative number and are passed on.
  const int digit = key >= VK_NUMPAD0 ? key - VK_NUMPAD0 : key - '0';
  if (key == 'D') {
    DefaultClicked(nullptr);
  } else if (digit >= 0 && digit <= 9) {
    SelectColor(HistoryColor(digit));
  } else {
    return;
  }
  key = 0;
}

void TPaletteEditorForm::SnapClicked(TObject*) {
  Remembered.Snap = SnapBtn->Down();
  RenderHueField();
  // Moves only hue, saturation and lightness. Color keeps its value, unlike in SafeLockClicked,
  // where SelectShade computes it anew.
  ApplyRestrictions(current_);
  UpdateControls();
}

void TPaletteEditorForm::SafeLockClicked(TObject*) {
  SetSafeLock(SafeLockBtn->Down());
  SelectShade(current_.Hue, current_.Sat, Remembered.SafeLock ? current_.Lum : 0.5f);
}

void TPaletteEditorForm::RandomClicked(TObject*) {
  if (!Remembered.SafeLock) return SelectShade(RandomPart(), RandomPart(), RandomPart());
  // Draws from the grid of the safe band instead of from the full ranges. SelectShade can still
  // snap the result.
  const TPickedColor shade = GridColor(RandomBelow(GridColorCount), SafeColors);
  SelectShade(shade.Hue, shade.Sat, shade.Lum);
}

void TPaletteEditorForm::DefaultClicked(TObject*) {
  // Bypasses the restrictions, so the wheels show the values of the default color itself even
  // while snapping is on.
  current_ = TPickedColor::Of(DefaultColor);
  UpdateControls();
}

void TPaletteEditorForm::ResetClicked(TObject*) {
  SelectColor(initialColor_);
  // The defaults come from the unrestricted color, while SelectColor may have put the wheels at a
  // snapped position.
  const std::array<int, 6> defaults = WheelValues(TPickedColor::Of(initialColor_));
  for (std::size_t i = 0; i < Selectors.size(); ++i) Selectors[i]->SetDefaultValue(defaults[i]);
}

void TPaletteEditorForm::TypeInClicked(TObject*) {
  String text = CodeOf(current_.Color);
  TColor color = 0;
  if (EditNameDialog(-1, -1, TranslateText(u"#RRGGBB Value"), text) && ReadCode(text, color)) SelectColor(color);
}

TPickedColor TPaletteEditorForm::ShadeWith(int wheel, int value) const {
  if (wheel > Luminance) {
    std::array<int, 3> parts{GetRValue(current_.Color), GetGValue(current_.Color), GetBValue(current_.Color)};
    // The search in SelectorChanged can run past the end of a wheel, so 256 has to become 255
    // here.
    parts[static_cast<std::size_t>(wheel - Red)] = std::clamp(value, 0, 255);
    TPickedColor shade = TPickedColor::Of(RGB(parts[0], parts[1], parts[2]));
    // If only snapping is on, a color set by red, green or blue is kept exactly.
    if (Remembered.SafeLock) {
      ApplyRestrictions(shade);
      shade.UpdateColor();
    }
    return shade;
  }
  const float part = static_cast<float>(value) / 240;
  TPickedColor shade =
      TPickedColor::OfShade(wheel == Hue ? WheelToHue(value) : current_.Hue, wheel == Saturation ? part : current_.Sat,
                            wheel == Luminance ? part : current_.Lum);
  ApplyRestrictions(shade);
  shade.UpdateColor();
  return shade;
}

void TPaletteEditorForm::SelectorChanged(TObject* sender) {
  const auto* wheel = static_cast<TVectorDigiWheel*>(sender);
  const auto tag = static_cast<int>(wheel->Tag);
  const auto valueOf = [tag](const TPickedColor& shade) { return WheelValues(shade)[static_cast<std::size_t>(tag)]; };
  int value = wheel->Value();
  const int before = valueOf(current_), way = value < before ? -1 : 1;
  const auto advances = [&](const TPickedColor& shade) {
    int change = valueOf(shade) - before;
    // From 359 to 0 the plain difference is -359; (-359 + 540) % 360 - 180 = 1, a step forward.
    if (tag == Hue) change = (change + 540) % 360 - 180;  // the shorter way round the circle
    return change * way > 0;
  };
  constexpr int largestStep = 8;  // if the mouse wheel is turned quickly
  const bool isStep = !wheel->Dragged() && std::abs(value - before) <= largestStep;
  // Suppose snapping is on and the saturation is 80, or 2 / 6. A step to 81 rounds back to 80. The
  // loop then counts up to 101 at the latest, where 101 / 240 * 6 = 2.525 rounds to 3, and the
  // wheel lands on 120.
  TPickedColor shade = ShadeWith(tag, value);
  // The restrictions could undo a small step. Continue to the next value that they allow.
  for (int tries = wheel->Max(); isStep && tries > 0 && !advances(shade); --tries) shade = ShadeWith(tag, value += way);
  // If no value ahead is allowed, current_ stays and UpdateControls turns the wheel back.
  if (!isStep || advances(shade)) current_ = shade;
  UpdateControls();
}

void TPaletteEditorForm::SelectorPressed(TObject* sender, TMouseButton button, TShiftState, int, int) {
  constexpr StringView names[] = {u"Hue", u"Saturation", u"Luminance", u"Red", u"Green", u"Blue"};
  if (button != mbRight) return;
  auto* wheel = static_cast<TVectorDigiWheel*>(sender);
  String text = IntToText(wheel->Value());
  const String name = TranslateText(names[wheel->Tag]);
  if (EditNameDialog(-1, -1, FormatText(TranslateText(u"Set %s"), {name}), text)) {
    const std::int64_t value = TextToInt(text, -1);
    // Checked in 64 bits before the cast, so that a huge number cannot wrap into the range. The
    // restrictions may still lead to another value than the typed one.
    if (value >= 0 && value <= wheel->Max()) {
      current_ = ShadeWith(static_cast<int>(wheel->Tag), static_cast<int>(value));
      UpdateControls();
    }
  }
  wheel->CancelPress();
}

}  // namespace meshlo
