#pragma once

#include "toolkit/painting/QuickControl.h"
#include "window/DropFiles.h"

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

/// The file names and where in the control they were dropped.
using TOnDropFilesEvent = Event<void(const std::vector<String>& files, TPoint point)>;

class TExtraQuickCustomControl : public TQuickWinControl {
  MESHLO_CLASS(TExtraQuickCustomControl, TQuickWinControl)
 public:
  int FillAlpha = 256;

  /// An empty event refuses files again.
  void SetOnDropFiles(const TOnDropFilesEvent& value);

 private:
  void FilesDropped(TObject* sender, TShiftState shift, TPoint point, std::int32_t& effect);

  TOnDropFilesEvent onDropFiles_;
  TDropFileTarget* dropTarget_ = nullptr;  // owned, made for the first event
};

/// What passes the mouse on shows what lies beneath it, too.
void SetSolidTransparent(TQuickWinControl* control, bool solid);

/// Moves the children that are neither aligned nor fixed. ScrollQuickControl then moves their pixels.
void ScrollChildren(TWinControl* control, int dx, int dy);
/// Puts the control directly behind (or, `after`, in front of) another one.
void SetZOrderRelative(TWinControl* control, TWinControl* other, bool after);
void ReleaseFocusToForm(TWinControl* control);

}  // namespace meshlo
