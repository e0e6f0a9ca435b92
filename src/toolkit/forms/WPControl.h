#pragma once

#include "raster/DIBmp.h"
#include "toolkit/painting/QuickWinControl.h"

namespace meshlo {

/// How panels and forms behave. A set.
using TWPControlOptions = std::uint16_t;
constexpr TWPControlOptions wpPlainBackground = 1 << 0;  // a form's colour in place of its wallpaper
constexpr TWPControlOptions wpNoFlickerSizing = 1 << 1;
constexpr TWPControlOptions wpWheelOnCapture = 1 << 2;  // the wheel works while the mouse is captured
constexpr TWPControlOptions wpSnapChildren = 1 << 3;    // forms that touch an edge of the panel follow it
constexpr TWPControlOptions wpNoBorderAnimOnShow = 1 << 4;
constexpr TWPControlOptions wpNoFocusAnim = 1 << 5;
constexpr TWPControlOptions wpNoGlass = 1 << 6;
constexpr TWPControlOptions wpNoMaximizedBorder = 1 << 8;
constexpr TWPControlOptions wpSnapHResize = 1 << 9;  // a form at an edge of its panel grows with it
constexpr TWPControlOptions wpSnapVResize = 1 << 10;
constexpr TWPControlOptions wpMovable = 1 << 11;  // by its inner area
constexpr TWPControlOptions wpNoMoveFromClient = 1 << 12;
constexpr TWPControlOptions wpNoMoveResize = 1 << 13;

/// A picture that fills a control. Its edges keep their width; what lies between them is repeated.
struct TWallpaper {
  TDIB* Image = nullptr;  // borrowed; without one the owner's colour fills the control
  TRect Borders;          // widths of the edges
  TPoint Offset;          // where the picture begins
  TControl* Owner = nullptr;

  void Draw(TDIB& target, int width, int height, int alpha) const;
  void Scale(int m, int d);
};

/// A panel with a wallpaper or a plain colour.
class TWPControl : public TExtraQuickCustomControl {
  MESHLO_CLASS(TWPControl, TExtraQuickCustomControl)
 public:
  TWPControlOptions Options = 0;
  /// Paints in place of the wallpaper.
  TNotifyEvent OnPaint;
  TNotifyEvent OnMove;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void SetBounds(int left, int top, int width, int height) override;
  void ChangeScale(int m, int d) override;
  void PaintBackground() override;

  TDIBmp* WallPaper() const { return wallPaper_; }
  /// Takes a copy.
  void SetWallPaper(TDIBmp* value) { wallPaper_->Assign(value); }
  TWallpaper& Tiling() { return tiling_; }

 private:
  void WallPaperChanged(TObject*) { Invalidate(); }
  void PlaceDockedForms(int oldWidth, int oldHeight);

  TDIBmp* wallPaper_ = nullptr;  // owned
  TWallpaper tiling_;
};

/// The content of a window of the host: its own paint host. Keys that it has no use for go on to the view around it.
class TWPControlForm : public TWPControl {
  MESHLO_CLASS(TWPControlForm, TWPControl)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
  void MouseWheelHandler(TMessage& message) override;
};

/// Hides the control while it has no parent. `view` is one of the host's windows.
void AttachAndShow(TWinControl* control, BridgeHandle view);

}  // namespace meshlo
