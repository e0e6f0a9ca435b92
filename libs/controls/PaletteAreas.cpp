/*
 * Draws the areas of the palette editor from the current color and turns mouse positions in them
 * back into colors. The paint handlers and the mouse code share their geometry through FieldOf,
 * LuminanceRows, HistoryCell and PresetAtCell, so a change there moves picture and hit area
 * together. The hue field is rendered once into field_ and copied at each paint, with the marker
 * on top. AreaPressed and AreaMoved check positions with IsOnContent and pass them to Pick, which
 * selects the color; dragged_ remembers the area that a press has started to drag.
 */
#include <cmath>

#include "bindings/abi/GlyphFont.h"
#include "controls/PaletteEditor.h"
#include "raster/Color.h"
#include "raster/SystemColors.h"

// The painted areas of the palette editor.

namespace meshlo {
namespace {

constexpr TPixel Ink = 0xFF191F23;
constexpr int Columns = 21, Rows = 25;  // the grid of presets
constexpr TPixel VgaColors[] = {0xFF000000, 0xFF0000C0, 0xFFC00000, 0xFFC000C0, 0xFF00C000, 0xFF00C0C0,
                                0xFFC0C000, 0xFFC0C0C0, 0xFF808080, 0xFF0000FF, 0xFFFF0000, 0xFFFF00FF,
                                0xFF00FF00, 0xFF00FFFF, 0xFFFFFF00, 0xFFFFFFFF};

// The area has to be a TQuickPaintBox, as the cast is unchecked.
TDIB& ImageOf(TObject* area) { return *static_cast<TQuickPaintBox*>(area)->QuickCanvas().DIB; }
TPixel TextOn(TColor color, float divisor) {
  return PixelOf(static_cast<TColor>(ColorShiftDamped(static_cast<TColor32>(color), true, divisor) & 0xFFFFFF));
}

TColor PresetAtCell(int column, int row) {
  // Mirrors the columns and rotates them by 5: column 0 reads grid column 25 % 21 = 4, column 4
  // reads 0 and column 5 reads 20. Each grid column holds 25 colors, so column 0, row 3 has the
  // index 4 * 25 + 3 = 103.
  const TPickedColor shade = GridColor((Columns - 1 - column + 5) % Columns * Rows + row, PresetColors);
  const TColor color = TPickedColor::OfShade(2 / 3.f - shade.Hue, shade.Sat, shade.Lum).Color;
  return static_cast<TColor>(ColorAddBrightness(static_cast<TColor32>(color), 20));
}

void PaintMarker(TDIB& image, TPointD at, const TDispMetrics& metrics) {
  const float radius = metrics.ScaleFloat(6);
  image.FillCircleAASubpixel(0xFF000000, float(at.X), float(at.Y), radius - metrics.ScaleFloat(1.3333f), radius, 0.67f);
}

}  // namespace

// An empty slot counts as middle gray, both when painted and when clicked. The slot must be a
// valid index, not the -1 of HistorySlotAt.
TColor TPaletteEditorForm::HistoryColor(int slot) {
  return ColorHistory[static_cast<std::size_t>(slot)].value_or(RGB(128, 128, 128));
}

// --- The field and the strip

void TPaletteEditorForm::RenderHueField() {
  if (mode_ == PresetGrid) return ColorPropertiesBox->Invalidate();
  if (!field_) field_.reset(New<TDIB>());
  // As wide as the marker's radius, so that a marker at the edge of the field still fits.
  // PaintHueField, IsOnContent and Pick have to use the same margin.
  const int margin = DispMetrics().ScaleFloor(6);
  const TPixel ground = PixelOf(ColorPropertiesBox->Color());
  // The picture does not depend on current_: a new color needs just a repaint, but a new size or
  // mode needs this call.
  FieldOf(HuePanel->Width(), HuePanel->Height(), margin, mode_).Draw(*field_, ground, mode_ == HueBox ? Ink : ground);
  ColorPropertiesBox->Invalidate();
}

void TPaletteEditorForm::PaintHueField(TObject* sender) {
  if (!field_) return;
  TDIB& image = ImageOf(sender);
  // The marker goes onto the copy, so field_ stays free of old markers.
  field_->DrawDIB(image, 0, 0, field_->BoundsRect());
  const int margin = DispMetrics().ScaleFloor(6);
  PaintMarker(image, FieldOf(HuePanel->Width(), HuePanel->Height(), margin, mode_).PlaceOf(current_), DispMetrics());
}

TRect TPaletteEditorForm::LuminanceRows() const {
  const TDispMetrics& metrics = DispMetrics();
  // Room for the marker's radius plus the frame. Unscaled, a panel of height 200 has its rows from
  // 7 to 193.
  const int margin = metrics.ScaleFloor(6) + metrics.ScaleFloor(1);
  return {metrics.ScaleFloor(1), margin, metrics.ScaleFloor(20), LuminancePanel->Height() - margin};
}

void TPaletteEditorForm::PaintLuminance(TObject* sender) {
  TDIB& image = ImageOf(sender);
  const TRect rows = LuminanceRows();
  // Fills a slightly larger area first; the rows then cover all but its frame.
  image.FillRectAlpha(Grown(rows, DispMetrics().ScaleFloor(1)), Ink);
  for (int y = rows.Top; y < rows.Bottom; ++y) {
    const float lum = 1 - static_cast<float>(y - rows.Top) / static_cast<float>(rows.Height());
    // While the lock is down, rows outside the range of SafeColors appear gray and darker, which
    // shows what is excluded.
    const bool gray = SafeLockBtn->Down() && (lum < SafeColors.MinLum || lum > SafeColors.MaxLum);
    const TPickedColor shade = TPickedColor::OfShade(current_.Hue, current_.Sat, gray ? 0.8f * lum : lum);
    const int luma = ColorLuma(static_cast<TColor32>(shade.Color));
    image.FillRectAlpha({rows.Left, y, rows.Right, y + 1}, PixelOf(gray ? RGB(luma, luma, luma) : shade.Color));
  }
  // Dividing the strip into Height() - 1 steps puts luminance 0 on the last row: with 186 rows,
  // 185 below the top. Pick inverts this same formula.
  PaintMarker(image, {(rows.Left + rows.Right) / 2.0, rows.Top + (1 - current_.Lum) * (rows.Height() - 1.0)},
              DispMetrics());
}

// --- Presets, the current color and the history

void TPaletteEditorForm::PaintPresets(TObject* sender) {
  TDIB& image = ImageOf(sender);
  const int width = PresetsPanel->Width(), height = PresetsPanel->Height();
  for (int column = 0; column < Columns; ++column) {
    for (int row = 0; row < Rows; ++row) {
      // Neighbors compute their common edge from the same product, so rounding leaves no gaps: at
      // width 100 the columns start at 0, 4, 9 and 14.
      const TRect cell{column * width / Columns, row * height / Rows, (column + 1) * width / Columns,
                       (row + 1) * height / Rows};
      image.FillRectAlpha(cell, PixelOf(PresetAtCell(column, row)));
    }
  }
  image.FrameRectAlpha({0, 0, width, height}, Ink, 256, DispMetrics().ScaleFloor(1));
}

void TPaletteEditorForm::PaintColor(TObject* sender) {
  TDIB& image = ImageOf(sender);
  const TDispMetrics& metrics = DispMetrics();
  const TRect all{0, 0, ColorPanel->Width(), ColorPanel->Height()}, inner = Grown(all, -metrics.ScaleFloor(1));
  image.FillRectAlpha(all, Ink);
  image.FillRectAlpha(inner, PixelOf(current_.Color));
  // The right half shows the nearest color inside SafeColors, which a click on this area selects.
  if (mode_ != PresetGrid) {
    TPickedColor safe = current_;
    safe.KeepInside(SafeColors);
    // KeepInside works on the shade, so Color has to be derived again before it is used.
    safe.UpdateColor();
    image.FillRectAlpha({all.Right / 2, inner.Top, inner.Right, inner.Bottom}, PixelOf(safe.Color));
  }
  TRect text{inner.Left + metrics.ScaleFloor(4), inner.Top, inner.Right - metrics.ScaleFloor(4), inner.Bottom};
  image.DrawTextRect(*HueLabel->QuickFont(), String(NearestColorName(current_.Color)) + u"\n" + CodeOf(current_.Color),
                     text, TextHCenter | TextVCenter | TextWordBreak, TextOn(current_.Color, 1));
}

TRect TPaletteEditorForm::HistoryCell(int slot) const {
  // Five columns and two rows. In a panel 100 wide, slot 7 lies in column 2 of the second row and
  // spans 40 to 58, as the gap of 2 is taken off at the right.
  const int width = HistoryPanel->Width() / 5, height = HistoryPanel->Height() / 2, gap = DispMetrics().ScaleFloor(2);
  const int x = slot % 5 * width, y = slot / 5 * height;
  return {x, y, x + width - gap, y + height - gap};
}

int TPaletteEditorForm::HistorySlotAt(int x, int y) const {
  for (int slot = 0; slot < static_cast<int>(ColorHistory.size()); ++slot) {
    if (HistoryCell(slot).Contains({x, y})) return slot;
  }
  // Also the result for the gaps between the cells.
  return -1;
}

void TPaletteEditorForm::PaintHistory(TObject* sender) {
  TDIB& image = ImageOf(sender);
  const TDispMetrics& metrics = DispMetrics();
  for (int slot = 0; slot < static_cast<int>(ColorHistory.size()); ++slot) {
    const TRect cell = HistoryCell(slot), inner = Grown(cell, -metrics.ScaleFloor(1));
    const TColor color = HistoryColor(slot);
    image.FillRectAlpha(cell, Ink);
    image.FillRectAlpha(inner, PixelOf(color));
    TRect text{inner.Left, inner.Top, inner.Right - metrics.ScaleFloor(2), inner.Bottom - metrics.LineWidth};
    image.DrawTextRect(*digitFont_, IntToText(slot), text, TextRight | TextBottom, TextOn(color, 1.1f));
  }
}

/// Draws a small picture for each mode, in gray and in color. The current mode is shown in color.
void TPaletteEditorForm::DrawModeIcons() {
  const TDispMetrics& metrics = DispMetrics();
  const int size = metrics.ScaleFloor(17), cell = metrics.ScaleFloor(4);
  for (std::size_t mode = 0; mode < icons_.size(); ++mode) {
    auto& [gray, colored] = icons_[mode];
    colored.reset(New<TDIB>());
    if (mode != PresetGrid) {
      FieldOf(size, size, 0, static_cast<TPickerMode>(mode)).Draw(*colored, 0, Ink);
    } else {
      colored->SetSize(size, size, 32);
      colored->FillRectAlpha(colored->BoundsRect(), Ink);
      // Fills four columns from top to bottom. Unscaled, color 6 lands at x = 5, y = 9 and is 3
      // wide, so one pixel of Ink remains between the squares.
      for (int i = 0; i < 16; ++i) {
        const int x = 1 + i / 4 * cell, y = 1 + i % 4 * cell;
        colored->FillRectAlpha({x, y, x + cell - 1, y + cell - 1}, VgaColors[i]);
      }
    }
    // Copied after the colored icon is complete, then turned gray.
    gray.reset(TDIB::CreateCopy(*colored).release());
    gray->GrayscaleRect(gray->BoundsRect());
  }
}

void TPaletteEditorForm::PaintModeIcon(TObject* sender) {
  auto* button = static_cast<TQuickBtn*>(sender);
  const auto mode = static_cast<std::size_t>(button->Tag);
  // Down() serves as the index: 0 is the gray icon, 1 the colored one. DrawModeIcons must have run
  // before, since the pointer is used unchecked.
  TDIB& icon = *icons_[mode][button->Down()];
  const int x = (button->Width() - icon.GetWidth()) / 2, y = (button->Height() - icon.GetHeight()) / 2;
  icon.DrawDIBAlpha(*button->QuickCanvas().DIB, x, y, icon.BoundsRect(), 256);
}

// --- The mouse

bool TPaletteEditorForm::IsOnContent(const TObject* area, int x, int y) {
  // A marker at the edge of the circle or strip can also be grabbed by its outer half.
  if (area == HuePanel && mode_ == HueCircle) {
    const int radius = HuePanel->Width() / 2;
    return std::hypot(x - radius, y - HuePanel->Height() / 2) <= radius + DispMetrics().ScaleFloor(3);
  }
  if (area == HuePanel) {
    return FieldOf(HuePanel->Width(), HuePanel->Height(), DispMetrics().ScaleFloor(6), mode_).Contains(x, y);
  }
  if (area == LuminancePanel) return true;
  // Presets and current color react everywhere, the history just inside its cells.
  return area != HistoryPanel || HistorySlotAt(x, y) >= 0;
}

void TPaletteEditorForm::Pick(const TObject* area, int x, int y) {
  if (area == HuePanel) {
    const THueField field = FieldOf(HuePanel->Width(), HuePanel->Height(), DispMetrics().ScaleFloor(6), mode_);
    // The field supplies hue and saturation for the luminance that is already selected.
    const TPickedColor shade = field.ColorAt(x, y, current_.Lum);
    SelectShade(shade.Hue, shade.Sat, shade.Lum);
  } else if (area == LuminancePanel) {
    const TRect rows = LuminanceRows();
    const float lum = 1 - static_cast<float>(y - rows.Top) / static_cast<float>(rows.Height() - 1);
    SelectShade(current_.Hue, current_.Sat, lum);
  } else if (area == PresetsPanel) {
    const int column = x * Columns / PresetsPanel->Width(), row = y * Rows / PresetsPanel->Height();
    // While dragging, the position can lie outside the panel. Negative values need their own test
    // because integer division rounds towards zero: x = -3 at width 210 would give column 0.
    if (x >= 0 && y >= 0 && column < Columns && row < Rows) SelectColor(PresetAtCell(column, row));
  } else if (area == HistoryPanel) {
    // AreaPressed lets through just points inside a cell and does not start a drag here, so the
    // slot is not -1.
    SelectColor(HistoryColor(HistorySlotAt(x, y)));
  } else {
    current_.KeepInside(SafeColors);
    current_.UpdateColor();
    UpdateControls();
  }
}

void TPaletteEditorForm::AreaPressed(TObject* sender, TMouseButton button, TShiftState shift, int x, int y) {
  // Ignore the second press of a double click: it accepts the color that the first press selected.
  if (button != mbLeft || (shift & ssDouble) || !IsOnContent(sender, x, y)) return;
  // History and current color react to the press alone; the other areas go on following the mouse.
  if (sender != HistoryPanel && sender != ColorPanel) dragged_ = sender;
  Pick(sender, x, y);
}

void TPaletteEditorForm::AreaMoved(TObject* sender, TShiftState, int x, int y) {
  static_cast<TControl*>(sender)->SetCursor(IsOnContent(sender, x, y) ? crHandPoint : crDefault);
  // A drag continues without the content test, so the marker still follows when the mouse leaves
  // the field.
  if (dragged_ == sender) Pick(sender, x, y);
}

}  // namespace meshlo
