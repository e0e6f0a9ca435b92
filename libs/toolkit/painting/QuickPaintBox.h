#pragma once

#include "toolkit/look/BtnFrames.h"
#include "toolkit/painting/QuickGraphicControl.h"

namespace meshlo {

/// An area that its owner paints.
class TQuickPaintBox : public TQuickGraphicControl {
  MESHLO_CLASS(TQuickPaintBox, TQuickGraphicControl)
 public:
  TNotifyEvent OnPaint;

  using Super::Create;
  void Create(TComponent* owner) override;
  void ChangeScale(int m, int d) override;

  TQuickBorderStyle BorderStyle() const { return borderStyle_; }
  /// The owner also paints the border, which is outside the bounds. The style determines how much is repainted around
  /// them.
  void SetBorderStyle(TQuickBorderStyle value);

  TRect GetRepaintRect() override;
  TRect GetOpaqueRect() override;
  void PaintBackground() override { OnPaint(this); }

 private:
  void UpdateBorderSize();

  TQuickBorderStyle borderStyle_ = TQuickBorderStyle::bsNone;
  int borderSize_ = 0;
};

}  // namespace meshlo
