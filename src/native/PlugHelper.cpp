#include "native/PlugHelper.h"

#include <algorithm>

#include "native/NativePlug.h"
#include "platform/ExceptionReport.h"
#include "runtime/Scope.h"
#include "toolkit/buttons/CustomSelector.h"
#include "toolkit/look/AnimationTimer.h"
#include "window/Application.h"
#include "window/WinControl.h"
#include "window/WindowApi.h"

namespace meshlo {

TPlugHelper& PlugHelper() {
  static TPlugHelper helper;
  return helper;
}

void TPlugHelper::Add(TNativeVanticPlug& plug) {
  instances_.push_back(&plug);
  defaultInstance_ = &plug;
  if (!progress_) {  // never removed, because the last instance may be deleted on another thread
    progress_.emplace([this](const void*, std::int32_t value, std::int32_t total) {
      if (defaultInstance_) defaultInstance_->SendProgress(value, total);
    });
  }
  if (!Application) return;
  Application->OnException = On<&TPlugHelper::HandleException>(this);
  Application->OnHint = On<&TPlugHelper::ShowHint>(this);
  Application->OnNotice = On<&TPlugHelper::HandleNotice>(this);
  Application->OnGetHostWindow = On<&TPlugHelper::GetHostWindow>(this);
  SuppressIdleHints = true;  // Hover replaces the framework's own search
}

void TPlugHelper::Remove(TNativeVanticPlug& plug) {
  plug.KeepsTicking = false;
  EditorHidden(plug);
  std::erase(instances_, &plug);
  if (defaultInstance_ == &plug) defaultInstance_ = instances_.empty() ? nullptr : instances_.front();
  for (TNativeVanticPlug* other : instances_) other->OtherInstanceDestroyed(plug, other == instances_.front());
  if (!instances_.empty() || !Application) return;
  Application->OnException = nullptr;
  Application->OnHint = nullptr;
  Application->OnNotice = nullptr;
  Application->OnGetHostWindow = nullptr;
}

void TPlugHelper::StartTicks(TNativeVanticPlug& plug) {
  if (std::ranges::find(ticking_, &plug) == ticking_.end()) ticking_.push_back(&plug);
  RegisterAnimation(Tick, &plug);
}

/// The instance may have been deleted on another thread, which must not use the timer.
void TPlugHelper::Tick(void* plug) {
  const std::vector<TNativeVanticPlug*>& ticking = PlugHelper().ticking_;
  const auto found = std::ranges::find(ticking, plug);
  if (found == ticking.end()) {
    UnregisterAnimation(Tick, plug);
  } else {
    (*found)->GuardedUITick();
  }
}

void TPlugHelper::EditorShown(TNativeVanticPlug& plug) {
  StartTicks(plug);
  if (std::ranges::find(editors_, &plug) != editors_.end()) return;
  if (editors_.empty()) RegisterAnimation(Hover, this);
  editors_.push_back(&plug);
}

void TPlugHelper::EditorHidden(TNativeVanticPlug& plug) {
  if (!plug.KeepsTicking) std::erase(ticking_, &plug);
  if (std::erase(editors_, &plug) > 0 && editors_.empty()) UnregisterAnimation(Hover, this);
}

/// Makes the hint of the control under the mouse the application's hint, which calls ShowHint if it has changed. Later
/// hints belong to the same control until the mouse moves to another one.
void TPlugHelper::Hover(void* self) {
  if (!Application || GetCaptureControl()) return;
  TPlugHelper& helper = *static_cast<TPlugHelper*>(self);
  TControl* const control = Application->DoMouseIdle();
  if (!control) return helper.HoverNothing();
  helper.hovered_ = GlobalState().HintControl = control;
  if (control->OnHint) {
    control->OnHint(control);
  } else {
    Application->SetHint(control->Hint());
  }
}

/// Clears the hint, because the mouse has left the last control or that control was deleted. Deleting it also resets
/// HintControl.
void TPlugHelper::HoverNothing() {
  const TControl* const last = GlobalState().HintControl;
  const bool isOverOtherLibrary = last && last != hovered_;  // that library shows the hint of its own control
  const During muted(Application->OnHint, isOverOtherLibrary ? TNotifyEvent() : Application->OnHint);
  Application->SetHint({});
}

void TPlugHelper::ShowHint(TObject*) {
  if (instances_.empty()) return;
  // HintControl is reset when its control is deleted, and other libraries set it to controls of their own.
  const TControl* const control = GlobalState().HintControl == hovered_ ? hovered_ : nullptr;
  TNativeVanticPlug* const owner = FindOwner(control);
  const auto* const selector = owner ? dynamic_cast<const TCustomSelector*>(control) : nullptr;
  if (selector && !Application->Hint().empty()) {
    const std::int32_t param = owner->GetControlledParam(*selector);
    if (param >= 0) {
      owner->AccessParam(param, selector->Value(), ParamAccess::ShowHint);
      return;
    }
  }
  (owner ? owner : instances_.front())->ShowHint(GetLongHint(Application->Hint()));
}

/// Returns the instance whose editor contains the control.
TNativeVanticPlug* TPlugHelper::FindOwner(const TControl* control) const {
  for (; control; control = control->Parent()) {
    const auto* const window = dynamic_cast<const TWinControl*>(control);
    if (!window || !window->HandleAllocated()) continue;
    const auto found = std::find_if(instances_.rbegin(), instances_.rend(), [window](const TNativeVanticPlug* plug) {
      return plug->EditorHandle && plug->EditorHandle == window->Handle();
    });
    if (found != instances_.rend()) return *found;
  }
  return nullptr;
}

void TPlugHelper::HandleNotice(TObject*) { instances_.front()->Request(HostRequest::Request59); }

void TPlugHelper::HandleException(TObject*, const Exception& exception) {
  defaultInstance_->Request(HostRequest::ReportException, HostText(exception.Message()),
                            HostText(GetExceptionDetails(exception)));
}

}  // namespace meshlo
