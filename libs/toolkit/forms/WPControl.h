#pragma once

#include "raster/DIBmp.h"
#include "toolkit/painting/QuickWinControl.h"

namespace meshlo {

/// A set of options for panels and forms.
using TWPControlOptions = std::uint16_t;
constexpr TWPControlOptions wpPlainBackground = 1 << 0;  // fills a form with its color instead of its wallpaper
constexpr TWPControlOptions wpNoFlickerSizing = 1 << 1;
constexpr TWPControlOptions wpWheelOnCapture = 1 << 2;  // the wheel works while the mouse is captured
constexpr TWPControlOptions wpSnapChildren = 1 << 3;    // forms at an edge of the panel stay at that edge
constexpr TWPControlOptions wpNoBorderAnimOnShow = 1 << 4;
constexpr TWPControlOptions wpNoFocusAnim = 1 << 5;
constexpr TWPControlOptions wpNoGlass = 1 << 6;
constexpr TWPControlOptions wpNoMaximizedBorder = 1 << 8;
constexpr TWPControlOptions wpSnapHResize = 1 << 9;  // a form at an edge of its panel is resized with the panel
constexpr TWPControlOptions wpSnapVResize = 1 << 10;
constexpr TWPControlOptions wpMovable = 1 << 11;  // the mouse can move the form
constexpr TWPControlOptions wpNoMoveFromClient = 1 << 12;
constexpr TWPControlOptions wpNoMoveResize = 1 << 13;

/// An image that fills a control. Its borders keep their width, and the part between them is repeated.
struct TWallpaper {
  TDIB* Image = nullptr;  // borrowed; if there is none, the owner's color fills the control
  TRect Borders;          // widths of the borders
  TPoint Offset;          // where the image begins
  TControl* Owner = nullptr;

  void Draw(TDIB& target, int width, int height, int alpha) const;
  void Scale(int m, int d);
};

/// A panel with a wallpaper or a plain color.
class TWPControl : public TExtraQuickCustomControl {
  MESHLO_CLASS(TWPControl, TExtraQuickCustomControl)
 public:
  TWPControlOptions Options = 0;
  /// Paints instead of the wallpaper.
  TNotifyEvent OnPaint;
  TNotifyEvent OnMove;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void SetBounds(int left, int top, int width, int height) override;
  void ChangeScale(int m, int d) override;
  void PaintBackground() override;

  TDIBmp* WallPaper() const { return wallPaper_; }
  /// Copies the image.
  void SetWallPaper(TDIBmp* value) { wallPaper_->Assign(value); }
  TWallpaper& Tiling() { return tiling_; }

 private:
  void WallPaperChanged(TObject*) { Invalidate(); }
  void PlaceDockedForms(int oldWidth, int oldHeight);

  TDIBmp* wallPaper_ = nullptr;  // owned
  TWallpaper tiling_;
};

/// The content of a window that belongs to the host. The control is its own paint host, and passes keys that it does
/// not handle to the view around it.
class TWPControlForm : public TWPControl {
  MESHLO_CLASS(TWPControlForm, TWPControl)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
  void MouseWheelHandler(TMessage& message) override;
};

/// Puts the control into `view`, one of the host's windows, and shows it. Without a view, the control is hidden.
void AttachAndShow(TWinControl* control, BridgeHandle view);

}  // namespace meshlo
