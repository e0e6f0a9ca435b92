#include "toolkit/painting/QuickControl.h"

#include <cmath>

#include "platform/Numbers.h"
#include "runtime/Scope.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/TouchTools.h"
#include "window/WindowApi.h"

namespace meshlo {

template <class Base>
void TQuickControl<Base>::InitQuickControl(TQuickOptions options) {
  this->Canvas = quickCanvas_ = New<TQuickControlCanvasEx>(this);
  SetQuickOptions(options | qoNoFlicker);
}

template <class Base>
void TQuickControl<Base>::Destroy() {
  RemoveAnimationsOf(this);
  ReleaseQuickCapture(this);
  Base::Destroy();
  this->Canvas = nullptr;
  FreeAndNil(quickCanvas_);
  FreeAndNil(quickFont_);
}

template <class Base>
void TQuickControl<Base>::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case CM_PARENTFONTCHANGED:
      Base::Dispatch(message);
      return TakeParentQuickFont();
    case CM_PARENTTABLETOPTIONSCHANGED:
      Base::Dispatch(message);
      if (this->Touch.TabletOptions & toFlickFallbackKeys) {
        this->Touch.InteractiveGestures = 0;
        this->Touch.InteractiveGestureOptions &= ~igoParentPassthrough;
      }
      return;
    default:
      return Base::Dispatch(message);
  }
}

template <class Base>
void TQuickControl<Base>::Loaded() {
  Base::Loaded();
  if (!quickFont_) return;
  if (this->ParentFont()) {
    this->Perform(CM_PARENTFONTCHANGED);
  } else {
    quickFont_->AssignWindowFont(*this->Font());
  }
}

template <class Base>
void TQuickControl<Base>::ChangeScale(int m, int d) {
  if (quickFont_ && !this->ParentFont()) {
    const During quiet(quickFont_->OnChange, TNotifyEvent());
    quickFont_->SetHeight(static_cast<float>(m) * quickFont_->Height() / static_cast<float>(d));
  }
  Base::ChangeScale(m, d);
}

template <class Base>
void TQuickControl<Base>::SetQuickOptions(TQuickOptions value) {
  constexpr TQuickOptions listed = qoTransparent | qoNoOwnPaint | qoPaintOverChildren;
  const TQuickOptions changed = std::exchange(QuickCanvas().QuickOptions, value) ^ value;
  if (value & qoTransparent) {
    this->ControlStyle = (this->ControlStyle | csTransparent) & ~csOpaque;
  } else {
    this->ControlStyle = (this->ControlStyle | csOpaque) & ~csTransparent;
  }
  if (!(changed & listed)) return;
  InvalidateHostPaintList(this);
  if (this->Parent()) InvalidateThroughHost(this);
}

template <class Base>
TQuickFont* TQuickControl<Base>::QuickFont() {
  if (!quickFont_) {
    quickFont_ = NewBy<TQuickFont>(&TQuickFont::CreateForControl);
    quickFont_->OnChange = On<&TQuickControl::QuickFontChanged>(this);
  }
  return quickFont_;
}

template <class Base>
void TQuickControl<Base>::SetQuickFont(const TQuickFont& font) {
  QuickFont()->AssignFont(font);
  this->Invalidate();
}

template <class Base>
void TQuickControl<Base>::UseFont(std::string_view name, TColor color) {
  this->SetParentFont(false);
  QuickFont()->SetName(name);
  QuickFont()->SetColor(color);
}

template <class Base>
void TQuickControl<Base>::QuickFontChanged(TObject*) {
  if (this->IsReading()) return;
  this->SetParentFont(false);
  this->Perform(CM_FONTCHANGED);
}

template <class Base>
void TQuickControl<Base>::TakeParentQuickFont() {
  auto* parent = dynamic_cast<TQuickControl<TWinControl>*>(this->Parent());
  if (!this->ParentFont() || this->IsLoading() || !quickFont_ || !parent || !parent->HasQuickFont()) return;
  quickFont_->AssignFont(*parent->QuickFont());
  this->SetParentFont(true);
}

template <class Base>
void TQuickControl<Base>::SetShowDisabled(bool value) {
  if (ShowDisabled() == value) return;
  if (IsQuickControlHidden(this)) {
    UnregisterAnimation(ShowDisabledAnimStep, this);
    disabledLevel_ = value;
    SetControlOpacity(this, value ? 100 : 256);
    return;
  }
  disabledLevel_ = value ? std::abs(disabledLevel_) : -std::abs(disabledLevel_);
  RegisterAnimation(ShowDisabledAnimStep, this, true);
}

template <class Base>
void TQuickControl<Base>::DisabledStep() {
  constexpr float dimming = 156;  // reduces the opacity from 256 to 100 in the disabled look
  constexpr float nearEnd = 1 / dimming;
  bool done;
  if (disabledLevel_ >= 0) {
    disabledLevel_ = (disabledLevel_ - 1) * AnimationDecay(600) + 1;
    done = disabledLevel_ >= 1 - nearEnd;
    if (done) disabledLevel_ = 1;
  } else {
    disabledLevel_ *= AnimationDecay(300);
    done = disabledLevel_ >= -nearEnd;
    if (done) disabledLevel_ = 0;
  }
  if (done) UnregisterAnimation(ShowDisabledAnimStep, this);
  SetControlOpacity(this, 256 - RoundToInt(std::abs(disabledLevel_) * dimming));
}

template <class Base>
void TQuickContainer<Base>::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_PAINT:
      return PaintQuickView(this, reinterpret_cast<const TPaintContext*>(message.WParam));
    case WM_ERASEBKGND:
      if (this->HasQuickOption(qoEraseBackground)) return Base::Dispatch(message);
      message.Result = 1;
      return;
    case WM_TOUCH:
      TouchEngine->HandleTouchMessage(this, message);
      return Base::Dispatch(message);
    case CM_CONTROLCHANGE: {
      auto* child = reinterpret_cast<TControl*>(message.WParam);
      if (message.LParam) {
        if (!child->IsForm) SetControlDispMetrics(child, &this->DispMetrics());
        InvalidateHostPaintList(this);
        InvalidateThroughHost(child);
      } else {
        InvalidateThroughHost(child);
        ForgetPaintItem(this, child);
      }
      return Base::Dispatch(message);
    }
    default:
      return TQuickControl<Base>::Dispatch(message);
  }
}

template <class Base>
void TQuickContainer<Base>::SetZOrderPosition(int position) {
  Base::SetZOrderPosition(position);
  InvalidateParentPaintList(this);
  if (this->Parent()) InvalidateThroughHost(this);
}

template <class Base>
void TQuickContainer<Base>::AlignControls(TControl* control, TRect& rect) {
  const TControlWatch self(this);
  Base::AlignControls(control, rect);
  if (self) InvalidateHostPaintList(this);
}

template <class Base>
bool TQuickContainer<Base>::CountsForExtents(TControl* child) {
  return Base::CountsForExtents(child) && !(GetQuickOptionsOf(child) & qoNoScroll);
}

template <class Base>
void TQuickContainer<Base>::InvalidateRect(const TRect& rect) {
  const TRect visible = Intersection(rect, this->GetRepaintRect());
  if (!this->HandleAllocated() || visible.Empty()) return;
  if (UsesQuickPaintList(this) && this->Parent()) {
    InvalidatePaintItem(this->Parent(), this, visible.Moved(this->Left(), this->Top()));
  } else {
    this->InvalidateViewRect(visible);
  }
}

template class TQuickControl<TControl>;
template class TQuickControl<TWinControl>;
template class TQuickControl<TForm>;
template class TQuickContainer<TWinControl>;
template class TQuickContainer<TForm>;

namespace {

TControl* quickCaptureControl = nullptr;

void UseDispMetrics(TWinControl* control, TDispMetrics* metrics) {
  const TDispMetrics* old = &GetControlDispMetrics(control);
  if (old == metrics) return;
  const int before = old->GraphicsPPI;
  SetControlDispMetrics(control, metrics);
  if (before == metrics->GraphicsPPI) return;
  const TPaintListLock lock(control);
  control->ScaleBy(metrics->GraphicsPPI, before);
}

}  // namespace

TDispMetrics& GetControlDispMetrics(const TControl* control) {
  const TQuickControlCanvasEx* canvas = QuickCanvasOf(control);
  return canvas ? *canvas->DispMetrics : *DefaultDispMetrics;
}

void SetControlDispMetrics(TControl* control, TDispMetrics* metrics) {
  TQuickControlCanvasEx* canvas = QuickCanvasOf(control);
  if (!canvas) return;
  canvas->DispMetrics = metrics;
  if (!control->IsWindowed) return;
  const auto* container = static_cast<TWinControl*>(control);
  for (int i = 0; i < container->ControlCount(); ++i) SetControlDispMetrics(container->GetControl(i), metrics);
}

void UseDefaultDispMetrics(TWinControl* control) { UseDispMetrics(control, DefaultDispMetrics); }
void UseMenuDispMetrics(TWinControl* control) { UseDispMetrics(control, MenuDispMetrics); }

TColor GetParentBackgroundColor(const TControl* control) {
  return control->Parent() ? control->Parent()->GetBackgroundColor() : static_cast<TColor>(0xFF000000);
}

TQuickOptions GetQuickOptionsOf(const TControl* control) {
  const TQuickControlCanvasEx* canvas = QuickCanvasOf(control);
  return canvas ? canvas->QuickOptions : 0;
}

void SetControlOpacity(TControl* control, int value) {
  const int old = std::exchange(control->Opacity, value);
  if (old == value) return;
  const bool listed = (old < 256) != (value < 256) || (old < 1) != (value < 1);
  if (listed && (control->ControlStyle & (csOpaque | csAcceptsControls))) InvalidateParentPaintList(control);
  InvalidateThroughHost(control);
}

bool IsQuickControlHidden(const TControl* control) {
  const TWinControl* holder = control->IsWindowed ? static_cast<const TWinControl*>(control) : control->Parent();
  return control->IsLoading() || !control->Parent() || !control->Visible() || !holder->HandleAllocated() ||
         !IsWindowVisible(holder->Handle());
}

void SetBoundsAligning(TControl* control, int left, int top, int width, int height) {
  if (!control->Parent() || !control->Parent()->AlignDisabled()) return control->SetBounds(left, top, width, height);
  const DeletionSafeDuring state(control, control->ControlState, control->ControlState | csAligning);
  const DeletionSafeDuring bounds(control, control->AligningBounds, true);
  control->SetBounds(left, top, width, height);
}

bool IsScrollableChild(const TControl* control) {
  return !(GetQuickOptionsOf(control) & qoNoScroll) && control->Align() == alNone;
}

bool IsTouchChild(const TControl* control) {
  constexpr TQuickOptions wanted = qoSolid | qoTouchTarget;
  return (GetQuickOptionsOf(control) & wanted) == wanted && control->Visible() && control->Enabled();
}

bool IsIgnoredExtraMouseEvent(const TControl* control, TShiftState shift) {
  return (control->ControlStyle & csTouch) && (shift & ssTouch) && !(shift & ssSuper);
}

TShiftState SyntheticClickShiftState() { return KeyboardStateToShiftState() | ssLeft | ssSuper | ssTouch; }

void SetQuickCapture(TControl* control) {
  if (!control->MouseCapture()) control->SetMouseCapture(true);
  quickCaptureControl = control;
}

void ReleaseQuickCapture(TControl* control) {
  if (quickCaptureControl != control) return;
  quickCaptureControl = nullptr;
  control->SetMouseCapture(false);
}

bool HasQuickCapture(const TControl* control) { return quickCaptureControl == control && control->MouseCapture(); }

void ForwardMouseWheel(TControl* control, TMessage& message, bool asMessage) {
  const TPoint point = LParamToPoint(message.LParam);
  TControl* target = FindDragTarget(point, false);
  if (!target || target == control) return;
  if (asMessage) {
    message.Result = target->Perform(CM_MOUSEWHEEL, message.WParam, message.LParam);
  } else if (target->DoMouseWheel(LowWord(message.WParam), HighWord(message.WParam), point)) {
    message.Result = 1;
  }
}

void ForwardContextMenu(TControl* control, TMessage message) { control->TControl::Dispatch(message); }

void ForwardGestureEvent(TControl* target, TControl* source, const TGestureEventInfo& info, bool& handled) {
  const auto move = [&](TPoint point) { return target->ScreenToClient(source->ClientToScreen(point)); };
  TGestureEventInfo moved = info;
  moved.Location = move(info.Location);
  if (info.GestureID == GesturePressAndTap) moved.TapLocation = move(info.TapLocation);
  target->DoGesture(moved, handled);
}

}  // namespace meshlo
