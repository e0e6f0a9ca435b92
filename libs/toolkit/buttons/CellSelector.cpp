/*
 * Maps cell numbers to rectangles and back, and turns clicks, drags and wheel turns into a
 * selected value. HitCell finds the cell and passes it to ChangeValue, which stores the value,
 * repaints the old and new cells and may start the fade between them. The rectangles and levels in
 * cells_ depend on the grid, options and size, so a change of these has to be followed by
 * UpdateCells. Event handlers can destroy the control, which is why several methods check a
 * TControlWatch before they go on.
 */
#include "toolkit/buttons/CellSelector.h"

#include <cmath>
#include <utility>

#include "platform/Numbers.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/UISettings.h"
#include "window/Application.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TNoPaintSelector)
MESHLO_DEFINE_CLASS(TPaintBoxSelector)

std::span<const Property> TNoPaintSelector::Published() {
  static constexpr Property list[] = {PublishedField<&TNoPaintSelector::Hints>("Hints")};
  return list;
}

void TNoPaintSelector::Create(TComponent* owner) {
  Super::Create(owner);
  UpdateCells();
}

// --- The grid

void TNoPaintSelector::SetOptions(TSelectorOptions value) {
  if (std::exchange(options_, value) == value) return;
  UpdateCells();
  Invalidate();
}

void TNoPaintSelector::SetGrid(int cols, int rows) {
  numCols_ = std::max(1, cols);
  numRows_ = std::max(1, rows);
  UpdateCells();
  Invalidate();
}

// The range must be set first, because Max() determines the size of the cache. Rebuilding also
// sets the levels to their final values, which cuts short a fade in progress.
void TNoPaintSelector::UpdateCells() {
  if (!(options_ & seNoAutoMax)) {
    // Multiplies in 64 bits, as large grids could overflow an int. A grid of 3 by 3 gets the
    // maximum 8.
    const std::int64_t count = std::int64_t{numCols_} * numRows_;
    SetRange(Min(), static_cast<int>(std::min<std::int64_t>(count, MaxInt) - 1));
  }
  cells_.clear();
  if (!(options_ & (seAnimate | seCacheCellRect))) return;
  cells_.resize(static_cast<std::size_t>(std::max(0, Max() + 1)));
  for (int i = 0; i <= Max(); ++i) cells_[static_cast<std::size_t>(i)] = {ComputeCellRect(i), i == Value() ? 1.0f : 0};
}

TCellInfo* TNoPaintSelector::CachedCell(int index) {
  // Returns null for any index if the cache is off, so callers need another way to get the cell.
  return index >= 0 && index < static_cast<int>(cells_.size()) ? &cells_[static_cast<std::size_t>(index)] : nullptr;
}

TRect TNoPaintSelector::ComputeCellRect(int index) const {
  const bool down = (options_ & seAltOrder) != 0;
  // With 3 columns and 3 rows, index 5 is column 2, row 1, or with seAltOrder column 1, row 2.
  const int col = down ? index / numRows_ : index % numCols_, row = down ? index % numRows_ : index / numCols_;
  if (!(options_ & seMustFit)) {
    const int w = CellWidth(), h = CellHeight();
    return {col * w, row * h, (col + 1) * w, (row + 1) * h};
  }
  // Rounds edges rather than sizes, so neighbors share an edge. A width of 100 with 3 columns
  // gives edges at 0, 33, 67 and 100; the fixed size above would end at 99.
  const double w = double(Width()) / numCols_, h = double(Height()) / numRows_;
  return {RoundToInt(col * w), RoundToInt(row * h), RoundToInt((col + 1) * w), RoundToInt((row + 1) * h)};
}

TCellInfo TNoPaintSelector::GetCellInfo(int index) const {
  if (const TCellInfo* cell = const_cast<TNoPaintSelector*>(this)->CachedCell(index)) return *cell;
  return {ComputeCellRect(index), index == Value() ? 1.0f : 0};
}

int TNoPaintSelector::CellAt(int x, int y) const {
  const auto place = [&](int at, int size, int count, int cell) {
    // Use the center of the pixel, so that the boundaries match the rounded cell rectangles.
    const int number = options_ & seMustFit ? static_cast<int>((at + 0.5) * count / std::max(1, size)) : at / cell;
    return std::clamp(at < 0 ? 0 : number, 0, count - 1);
  };
  const int col = place(x, Width(), numCols_, CellWidth()), row = place(y, Height(), numRows_, CellHeight());
  return options_ & seAltOrder ? col * numRows_ + row : row * numCols_ + col;
}

void TNoPaintSelector::InvalidateCell(int index) {
  if (options_ & seMultiImage) {
    Invalidate();
  } else {
    InvalidateRect(CellRect(index));
  }
}

// --- The value

void TNoPaintSelector::ChangeValue(int value, bool notify) {
  value = options_ & seEndless ? WrapToRange(value) : ClampToRange(value);
  const int old = Value();
  if (value == old) return;
  // If the value glides, the levels stay as they are here and AnimationStep moves them. Otherwise
  // they must be set at once, or the cache would show the old selection.
  const bool glides = (options_ & seAnimate) && FancyAnimationsLevel >= 1 && !IsQuickControlHidden(this);
  const auto show = [&](int index, float level) {
    if (TCellInfo* cell = CachedCell(index); cell && !glides) cell->Level = level;
    InvalidateCell(index);
  };
  StoreValue(value);
  show(old, 0);
  show(value, 1);
  if (glides) RegisterAnimation(Animate, this, true);
  // Comes last: the handler sees the new value, and nothing here uses the control afterwards.
  if (notify) OnChange(this);
}

void TNoPaintSelector::AnimationStep() {
  constexpr float nearly = 0x1p-11f;
  const float rise = AnimationDecay(150), fall = AnimationDecay(450);
  bool moves = false;
  for (int i = 0; i < static_cast<int>(cells_.size()); ++i) {
    float& level = cells_[static_cast<std::size_t>(i)].Level;
    const float target = i == Value() ? 1 : 0;
    if (level == target) continue;
    // Keeps a fraction of the remaining distance at each step. With a factor of 0.5, a rising
    // level goes from 0 to 0.5 and then 0.75.
    level = target + (level - target) * (target > 0 ? rise : fall);
    // Snaps to the target, which the shrinking steps would otherwise only creep towards, keeping
    // the animation registered.
    if (std::abs(level - target) <= nearly) level = target;
    InvalidateCell(i);
    moves = true;
  }
  if (!moves) UnregisterAnimation(Animate, this);
}

// --- The mouse

void TNoPaintSelector::HitCell(int x, int y, bool select) {
  int cell = CellAt(x, y);
  // Hints can be shorter than the grid, so both the cell hit and the cell clamped to the range
  // must have an entry.
  if (const int hinted = ClampToRange(cell); cell < Hints.Count() && hinted >= 0 && hinted < Hints.Count()) {
    Application->BroadcastHint(GetLongHint(Hint().empty() ? Hints[hinted] : Hint() + u": " + Hints[hinted]));
  }
  if (!select) return;
  // With just two values, a click anywhere switches to the other one, even a click on the selected
  // cell.
  if (Max() == Min() + 1 && !(options_ & seCanSlide)) cell = Value() == Min() ? Max() : Min();
  // Cells outside the range are ignored, not clamped.
  if (cell >= Min() && cell <= Max()) ChangeValue(cell, true);
}

void TNoPaintSelector::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  Super::MouseDown(button, shift, x, y);
  if (!self || (button == mbRight && PopupMenu())) return;
  if (DefaultValue() != NoDefaultValue && (button == mbMiddle || (shift & ssAlt))) {
    // Ends the press right here, so that moving the mouse afterwards does not select a cell and
    // undo the reset.
    ResetToDefault();
    if (self) MouseUp(button, shift, x, y);
    if (self) SetMouseCapture(false);
    return;
  }
  // MouseMove selects cells only while the mouse is captured. MouseUp releases this capture.
  if (button != mbLeft) SetQuickCapture(this);
  HitCell(x, y, true);
}

void TNoPaintSelector::MouseMove(TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  const bool slides = (options_ & seCanSlide) != 0;
  // Selectors with two values are left out unless they slide, because each move of a right-button
  // drag would switch the value again. Without a drag, HitCell just shows the hint.
  if (slides || std::int64_t{Max()} - Min() > 1) HitCell(x, y, MouseCapture() && (slides || (shift & ssRight)));
  if (self) Super::MouseMove(shift, x, y);
}

void TNoPaintSelector::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  ReleaseQuickCapture(this);
  Super::MouseUp(button, shift, x, y);
}

bool TNoPaintSelector::DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) {
  const TControlWatch self(this);
  bool handled = false;
  OnMouseWheel(this, shift, wheelDelta, mousePos, handled);
  if (handled || !self || GetCaptureControl()) return true;
  const int notches = TakeWheelNotches(wheelDelta);
  if (notches == 0) return true;
  // Positive notches lower the value: from 4, one notch with Shift gives 2. ChangeValue clamps or
  // wraps the result.
  ChangeValue(Value() - notches * (shift & ssShift ? 2 : 1), true);
  if (self) OnRelease(this);
  return true;
}

// --- Painting

void TPaintBoxSelector::Create(TComponent* owner) {
  Super::Create(owner);
  QuickFont();
}

void TPaintBoxSelector::Resize() {
  const TControlWatch self(this);
  Super::Resize();
  // The cached rectangles were computed from the old size.
  if (self) UpdateCells();
}

void TPaintBoxSelector::PaintBackground() {
  OnPaint(this);
  if (OnPaintCell) PaintCells();
}

void TPaintBoxSelector::PaintCells() {
  for (int i = Min(); i <= Max(); ++i) {
    if (i != Value()) PaintCell(i, GetCellInfo(i));
  }
  PaintCell(Value(), GetCellInfo(Value()));
}

}  // namespace meshlo
