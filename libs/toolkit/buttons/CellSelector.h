#pragma once

#include <vector>

#include "platform/StringList.h"
#include "toolkit/buttons/CustomSelector.h"

namespace meshlo {

/// A set of TSelectorOption.
using TSelectorOptions = std::uint16_t;
enum TSelectorOption : TSelectorOptions {
  seCanSlide = 1,          // a drag selects the cells it crosses; without this, only a drag with the right button does
  seNoAutoMax = 2,         // the range does not follow the grid
  seAnimate = 4,           // the selection fades from cell to cell
  seEndless = 8,           // the value wraps around at the ends
  seAltOrder = 0x10,       // cells are counted down the columns
  seMustFit = 0x20,        // cells fill the control; without this, all have the same size
  seCacheCellRect = 0x40,  // caches the rectangles of the cells
  seMultiImage = 0x80,     // a new value repaints the whole control
  seShowDisabled = 0x100,
};

struct TCellInfo {
  TRect Rect;
  float Level = 0;  // how selected the cell looks, 0 to 1
};

/// Selects one cell of a grid. Paints nothing itself: it is placed over an image, or a descendant paints the cells.
class TNoPaintSelector : public TCustomSelector {
  MESHLO_CLASS(TNoPaintSelector, TCustomSelector)
 public:
  TStringList Hints;  // one for each cell; may be shorter

  static std::span<const Property> Published();

  using Super::Create;
  void Create(TComponent* owner) override;

  TSelectorOptions Options() const { return options_; }
  void SetOptions(TSelectorOptions value);
  int NumCols() const { return numCols_; }
  int NumRows() const { return numRows_; }
  /// Values below 1 count as 1.
  virtual void SetGrid(int cols, int rows);
  int CellWidth() const { return std::max(1, Width() / numCols_); }
  int CellHeight() const { return std::max(1, Height() / numRows_); }

  void ChangeValue(int value, bool notify) override;
  /// Returns the cell that is nearest to the point.
  int CellAt(int x, int y) const;
  TCellInfo GetCellInfo(int index) const;
  TRect CellRect(int index) const { return GetCellInfo(index).Rect; }
  void InvalidateCell(int index);

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  bool DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) override;

 protected:
  /// Updates the range and the cached cells after the size or the grid has changed.
  void UpdateCells();

 private:
  TRect ComputeCellRect(int index) const;
  TCellInfo* CachedCell(int index);
  void HitCell(int x, int y, bool select);
  void AnimationStep();
  static void Animate(void* self) { static_cast<TNoPaintSelector*>(self)->AnimationStep(); }

  TSelectorOptions options_ = 0;
  int numCols_ = 3, numRows_ = 3;
  std::vector<TCellInfo> cells_;  // cache, empty unless the options require it
};

using TOnPaintCell_PaintBoxSelector = Event<void(TObject* sender, int cellNum, float cellValue, const TRect& rect)>;

/// A selector whose cells are painted by OnPaintCell, the selected one last.
class TPaintBoxSelector : public TNoPaintSelector {
  MESHLO_CLASS(TPaintBoxSelector, TNoPaintSelector)
 public:
  TNotifyEvent OnPaint;  // paints the background of the cells
  TOnPaintCell_PaintBoxSelector OnPaintCell;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Resize() override;
  void PaintBackground() override;

 protected:
  virtual void PaintCell(int index, const TCellInfo& cell) { OnPaintCell(this, index, cell.Level, cell.Rect); }
  void PaintCells();
};

enum TCaptionAlign : std::uint8_t { tlaLeft, tlaRight };

/// A small switch: a lever on a rounded rail, with a caption for each position. It has one column, or one row of two
/// columns.
class TSwitchSelector : public TPaintBoxSelector {
  MESHLO_CLASS(TSwitchSelector, TPaintBoxSelector)
 public:
  TStringList Captions;
  TCaptionAlign CaptionAlign = tlaRight;  // the side on which the captions are

  static std::span<const Property> Published();

  using Super::Create;
  void Create(TComponent* owner) override;

  TColor BorderColor() const { return borderColor_; }
  void SetBorderColor(TColor value);
  void SetGrid(int cols, int rows) override;
  void PaintBackground() override;

 protected:
  void PaintCell(int index, const TCellInfo& cell) override;

 private:
  /// The rail of the lever: its thickness, its left edge, and the first and last position of the lever's center.
  struct TRail {
    double Size, Left, First, Last;
  };
  bool Horizontal() const { return NumCols() > NumRows(); }
  TRail GetRail() const;
  void PaintRail(const TRail& rail);

  TColor borderColor_ = clWindow;
};

}  // namespace meshlo
