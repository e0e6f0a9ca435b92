#pragma once

#include "toolkit/painting/QuickControl.h"
#include "window/DropFiles.h"

namespace meshlo {

/// A self-drawn control with a native view and children. Unless the control is a paint host, a host above it paints it,
/// and its view only receives the mouse.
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

/// Receives the file names and the position in the control at which they were dropped.
using TOnDropFilesEvent = Event<void(const std::vector<String>& files, TPoint point)>;

class TExtraQuickCustomControl : public TQuickWinControl {
  MESHLO_CLASS(TExtraQuickCustomControl, TQuickWinControl)
 public:
  int FillAlpha = 256;

  /// An empty event disables dropping files.
  void SetOnDropFiles(const TOnDropFilesEvent& value);

 private:
  void FilesDropped(TObject* sender, TShiftState shift, TPoint point, std::int32_t& effect);

  TOnDropFilesEvent onDropFiles_;
  TDropFileTarget* dropTarget_ = nullptr;  // owned, created for the first event
};

/// Makes the control transparent. `solid` sets whether it receives the mouse.
void SetSolidTransparent(TQuickWinControl* control, bool solid);

/// Moves all children, except aligned ones and those with qoNoScroll. Their pixels are moved separately, by
/// ScrollQuickControl.
void ScrollChildren(TWinControl* control, int dx, int dy);
/// Puts the control directly behind (or, `after`, in front of) another one.
void SetZOrderRelative(TWinControl* control, TWinControl* other, bool after);
void ReleaseFocusToForm(TWinControl* control);

}  // namespace meshlo
