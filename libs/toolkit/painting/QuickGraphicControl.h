#pragma once

#include "toolkit/painting/QuickControl.h"

namespace meshlo {

/// The base of small self-drawn controls, which have no view of their own.
class TQuickGraphicControl : public TQuickControl<TControl> {
  MESHLO_CLASS(TQuickGraphicControl, TQuickControl<TControl>)
 public:
  static std::span<const Property> Published();

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Dispatch(TMessage& message) override;

  /// Whether the control receives the mouse. Otherwise, the mouse goes to what is behind the control.
  bool Solid() const { return HasQuickOption(qoSolid); }
  void SetSolid(bool value);
  bool PreciseHitTest() const { return HasQuickOption(qoPreciseHitTest); }
  void SetPreciseHitTest(bool value) { SetQuickOption(qoPreciseHitTest, value); }
  bool HotMargins() const { return HasQuickOption(qoHotMargins); }
  void SetHotMargins(bool value);
  /// The area that receives the mouse, in the control's own coordinates.
  const TRect& HotRect() const { return hotRect_; }

  void SetBounds(int left, int top, int width, int height) override;
  void SetZOrderPosition(int position) override;
  void ChangeScale(int m, int d) override;
  void RequestAlign() override;
  TRect GetClientRect() override { return hotRect_; }
  void Invalidate() override { InvalidateControl(true, false); }
  void InvalidateControl(bool isVisible, bool isOpaque) override;
  /// `rect` is in the control's own coordinates.
  void InvalidateRect(const TRect& rect);

 protected:
  virtual void UpdateHotRect();
  void SetHotRect(const TRect& rect) { hotRect_ = rect; }

 private:
  TRect hotRect_;
};

}  // namespace meshlo
