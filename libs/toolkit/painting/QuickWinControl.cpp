/*
 * Connects controls that have a native view to the host that paints them. A change of bounds or
 * visibility therefore invalidates the host and its paint list, and mouse hits depend on qoSolid.
 * The free functions scroll children, change their order and release the focus. Handlers may free
 * a control, so a TControlWatch is checked before the control is used again.
 */
#include "toolkit/painting/QuickWinControl.h"

#include "window/Form.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickWinControl)
MESHLO_DEFINE_CLASS(TExtraQuickCustomControl)

std::span<const Property> TQuickWinControl::Published() {
  static constexpr Property list[] = {
      PublishedField<&TQuickWinControl::ThemeID>("ThemeID"),
      PublishedProperty<&TQuickWinControl::NoScroll, &TQuickWinControl::SetNoScroll>("NoScroll"),
  };
  return list;
}

void TQuickWinControl::Create(TComponent* owner) {
  Super::Create(owner);
  InitQuickControl(qoSolid);
}

void TQuickWinControl::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_NCHITTEST:
      // HTTRANSPARENT makes Windows look for another window of the same thread below, so the mouse
      // passes through a control without qoSolid.
      message.Result = HasQuickOption(qoSolid) ? HTCLIENT : HTTRANSPARENT;
      return;
    case CM_HITTEST:
      message.Result = HasQuickOption(qoSolid);
      return;
    case WM_CAPTURECHANGED: {
      const TControlWatch self(this);
      // After the capture is lost, the real release may never arrive. This ends the press, and the
      // CanceledPress position distinguishes it from a normal release.
      if (!HasQuickCapture(this)) MouseUp(mbLeft, 0, CanceledPress.X, CanceledPress.Y);
      if (self) Super::Dispatch(message);
      return;
    }
    case CM_VISIBLECHANGED: {
      const TControlWatch self(this);
      Super::Dispatch(message);
      if (!self) return;
      InvalidateParentPaintList(this);
      return InvalidateThroughHost(this);
    }
    default:
      return Super::Dispatch(message);
  }
}

void TQuickWinControl::SetBounds(int left, int top, int width, int height) {
  if (BoundsRect() == TRect{left, top, left + width, top + height}) return;
  const TControlWatch self(this);
  // The host must repaint both the area that the control leaves and the one it enters, so it is
  // invalidated before and after the move.
  if (HandleAllocated() && Visible()) InvalidateThroughHost(this);
  Super::SetBounds(left, top, width, height);
  if (!self) return;
  InvalidateParentPaintList(this);
  if (!HandleAllocated()) return;
  if (Visible()) InvalidateThroughHost(this);
}

void TQuickWinControl::Update() {
  TControl* host = FindPaintHost(this).Control;
  // The pixels belong to the host, so pending painting is carried out there unless this control is
  // itself the host.
  if (host == this) return Super::Update();
  host->Update();
}

void TExtraQuickCustomControl::SetOnDropFiles(const TOnDropFilesEvent& value) {
  onDropFiles_ = value;
  // An empty event creates no target. Once created, the target is kept and only registered or
  // unregistered.
  if (!dropTarget_) {
    if (!value) return;
    dropTarget_ = New<TDropFileTarget>(this);
    dropTarget_->OnDrop = On<&TExtraQuickCustomControl::FilesDropped>(this);
  }
  if (value) {
    dropTarget_->Register(this);
  } else {
    dropTarget_->Unregister(this);
  }
}

void TExtraQuickCustomControl::FilesDropped(TObject*, TShiftState, TPoint point, std::int32_t&) {
  if (!dropTarget_->Files.empty()) onDropFiles_(dropTarget_->Files, point);
}

void SetSolidTransparent(TQuickWinControl* control, bool solid) {
  const TQuickOptions options = control->QuickOptions() | qoTransparent;
  control->SetQuickOptions(solid ? options | qoSolid : options & ~qoSolid);
  control->Invalidate();
}

void ScrollChildren(TWinControl* control, int dx, int dy) {
  if (dx == 0 && dy == 0) return;
  const TControlWatch alive(control);
  for (TControl* child : control->Children()) {
    if (!IsScrollableChild(child)) continue;
    const TRect moved = child->BoundsRect().Moved(dx, dy);
    if (child->HandleAllocated()) {
      SetBoundsAligning(child, moved.Left, moved.Top, moved.Width(), moved.Height());
    } else {
      child->StoreBounds(moved);  // its pixels are moved, so it needs no repaint
    }
  }
  // Places the aligned children, which the loop left out. The control is checked again afterwards,
  // because realigning may free it.
  if (alive) control->Realign();
  if (alive) InvalidateHostPaintList(control);
}

void SetZOrderRelative(TWinControl* control, TWinControl* other, bool after) {
  const TWinControl* parent = control->Parent();
  if (!parent || parent != other->Parent() || control == other) return;
  const auto& siblings = parent->WinControlList();
  const auto place = [&](const TWinControl* c) {
    return static_cast<int>(std::ranges::find(siblings, c) - siblings.begin());
  };
  // With siblings A, B, C, putting A after C gives from 0, to 2 and target 2 + 1 - 1 = 2, so the
  // order becomes B, C, A. Putting C before A gives target 0.
  const int from = place(control), to = place(other);
  // If the control came before `other`, its removal moves `other` up by one.
  const int target = to + (after ? 1 : 0) - (from < to ? 1 : 0);
  // Z-order positions count the entries of ControlList first. With three of them, target 2 becomes
  // position 5.
  control->SetZOrderPosition(static_cast<int>(parent->ControlList().size()) + target);
}

void ReleaseFocusToForm(TWinControl* control) {
  TCustomForm* form = control->Focused() ? GetParentForm(control) : nullptr;
  if (form) form->FocusControl(nullptr);
}

}  // namespace meshlo
