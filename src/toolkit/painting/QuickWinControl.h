#pragma once

#include "toolkit/painting/QuickControl.h"

namespace meshlo {

/// A self-drawn control with a view and with children. Unless it is a paint host, the host above it paints it, and its
/// view only takes the mouse.
class TQuickWinControl : public TQuickContainer<TWinControl> {
  MESHLO_CLASS(TQuickWinControl, TQuickContainer<TWinControl>)
 public:
  static std::span<const Property> Published();

  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;

  void SetBounds(int left, int top, int width, int height) override;
  void Update() override;
};

using TQuickCustomControl = TQuickWinControl;

/// Moves the children that are neither aligned nor fixed. ScrollQuickControl then moves their pixels.
void ScrollChildren(TWinControl* control, int dx, int dy);
void ReleaseFocusToForm(TWinControl* control);

}  // namespace meshlo
