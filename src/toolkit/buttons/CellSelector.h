#pragma once

#include <vector>

#include "platform/StringList.h"
#include "toolkit/buttons/CustomSelector.h"

namespace meshlo {

/// A set.
using TSelectorOptions = std::uint16_t;
enum TSelectorOption : TSelectorOptions {
  seCanSlide = 1,          // a drag selects what it crosses; else only one with the right button does
  seNoAutoMax = 2,         // the range is not that of the grid
  seAnimate = 4,           // the selection glides
  seEndless = 8,           // counts on from the other end
  seAltOrder = 0x10,       // cells are counted down the columns
  seMustFit = 0x20,        // cells of any size fill the control; else they are equal
  seCacheCellRect = 0x40,  // keeps the cells between changes of the grid
  seMultiImage = 0x80,     // a new value shows in the whole control
  seShowDisabled = 0x100,
};

struct TCellInfo {
  TRect Rect;
  float Level = 0;  // how selected it looks, 0 to 1
};

/// Lets one cell of a grid be selected. It paints nothing: it lies over a picture, or a descendant paints it.
class TNoPaintSelector : public TCustomSelector {
  MESHLO_CLASS(TNoPaintSelector, TCustomSelector)
 public:
  TStringList Hints;  // one for each cell, as far as they go

  static std::span<const Property> Published();

  using Super::Create;
  void Create(TComponent* owner) override;

  TSelectorOptions Options() const { return options_; }
  void SetOptions(TSelectorOptions value);
  int NumCols() const { return numCols_; }
  int NumRows() const { return numRows_; }
  /// At least 1 of each.
  virtual void SetGrid(int cols, int rows);
  int CellWidth() const { return std::max(1, Width() / numCols_); }
  int CellHeight() const { return std::max(1, Height() / numRows_); }

  void ChangeValue(int value, bool notify) override;
  /// The nearest cell to the point.
  int CellAt(int x, int y) const;
  TCellInfo GetCellInfo(int index) const;
  TRect CellRect(int index) const { return GetCellInfo(index).Rect; }
  void InvalidateCell(int index);

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  bool DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) override;

 protected:
  /// The range, and the cells that are kept, after the size or the grid changed.
  void UpdateCells();

 private:
  TRect ComputeCellRect(int index) const;
  TCellInfo* CachedCell(int index);
  void HitCell(int x, int y, bool select);
  void AnimationStep();
  static void Animate(void* self) { static_cast<TNoPaintSelector*>(self)->AnimationStep(); }

  TSelectorOptions options_ = 0;
  int numCols_ = 3, numRows_ = 3;
  std::vector<TCellInfo> cells_;  // empty unless the options ask for it
};

using TOnPaintCell_PaintBoxSelector = Event<void(TObject* sender, int cellNum, float cellValue, const TRect& rect)>;

/// A selector that its owner paints, cell by cell and the selected one last.
class TPaintBoxSelector : public TNoPaintSelector {
  MESHLO_CLASS(TPaintBoxSelector, TNoPaintSelector)
 public:
  TNotifyEvent OnPaint;  // what lies behind the cells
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

/// A small switch: a lever on a rounded rail, with a caption for each position. It has one row or one column, and two
/// columns at most.
class TSwitchSelector : public TPaintBoxSelector {
  MESHLO_CLASS(TSwitchSelector, TPaintBoxSelector)
 public:
  TStringList Captions;
  TCaptionAlign CaptionAlign = tlaRight;  // the side of the captions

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
  /// Where the levers go: along the middle of a rail as wide as a row.
  struct TRail {
    double Size, Left, First, Last;
  };
  bool Horizontal() const { return NumCols() > NumRows(); }
  TRail GetRail() const;
  void PaintRail(const TRail& rail);

  TColor borderColor_ = clWindow;
};

}  // namespace meshlo
