#pragma once

#include "toolkit/painting/QuickWinControl.h"

namespace meshlo {

/// How panels and forms behave. A set.
using TWPControlOptions = std::uint16_t;
constexpr TWPControlOptions wpNoFlickerSizing = 1 << 1;
constexpr TWPControlOptions wpWheelOnCapture = 1 << 2;  // the wheel works while the mouse is captured
constexpr TWPControlOptions wpSnapChildren = 1 << 3;    // forms that touch an edge of the panel follow it
constexpr TWPControlOptions wpNoBorderAnimOnShow = 1 << 4;
constexpr TWPControlOptions wpNoFocusAnim = 1 << 5;
constexpr TWPControlOptions wpNoMaximizedBorder = 1 << 8;
constexpr TWPControlOptions wpSnapHResize = 1 << 9;  // a form at an edge of its panel grows with it
constexpr TWPControlOptions wpSnapVResize = 1 << 10;
constexpr TWPControlOptions wpMovable = 1 << 11;  // by its inner area
constexpr TWPControlOptions wpNoMoveFromClient = 1 << 12;
constexpr TWPControlOptions wpNoMoveResize = 1 << 13;

/// A panel in a plain colour.
class TWPControl : public TQuickCustomControl {
  MESHLO_CLASS(TWPControl, TQuickCustomControl)
 public:
  TWPControlOptions Options = 0;
  /// Paints in place of the colour.
  TNotifyEvent OnPaint;
  TNotifyEvent OnMove;

  using Super::Create;
  void Create(TComponent* owner) override;
  void SetBounds(int left, int top, int width, int height) override;
  void PaintBackground() override;

 private:
  void PlaceDockedForms(int oldWidth, int oldHeight);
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
