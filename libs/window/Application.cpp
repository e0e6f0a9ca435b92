#include "window/Application.h"

#include <cstdio>

#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "window/Action.h"
#include "window/Dialogs.h"
#include "window/Menu.h"
#include "window/MouseOwner.h"
#include "window/Screen.h"
#include "window/Timer.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TApplication)

TApplication* Application = nullptr;
unsigned FocusChangeCount = 0;
bool SuppressIdleHints = false;

namespace {

constexpr int IdleInterval = 50;

void ReportBridgeException() {
  if (Application) Application->HandleException(Application);
}

/// The help handler of the module that owns the native application.
using THelpEvent = std::uint8_t (*)(void* self, std::uint16_t command, std::int64_t data, std::uint8_t* callHelp);

bool CallHelpHandler(std::int64_t context) {
  void* const* handler = GlobalState().HelpHandler;
  if (!handler[0]) return false;
  std::uint8_t callHelp = 1;
  constexpr std::uint16_t HelpContextCommand = 1;
  return reinterpret_cast<THelpEvent>(handler[0])(handler[1], HelpContextCommand, context, &callHelp) != 0;
}

}  // namespace

void TApplication::Create(TComponent* owner) {
  Super::Create(owner);
  SetBridgeExceptionHandler(ReportBridgeException);
  handle_ = Cocoa.QNApplicationCreate();
  exeName_ = CFStringToString(Cocoa.QNModuleGetPath(ObjectGetPropPointer(handle_, ApplicationProp::Module)));
  ObjectSetEventHandler(handle_, On<&TApplication::HandleAppEvent>(this));
  runLoopObserver_ = Cocoa.QNRunLoopObserverCreate();
  ObjectSetEventHandler(runLoopObserver_, On<&TApplication::HandleRunLoop>(this));
}

void TApplication::Destroy() {
  Cocoa.QNObjectDispose(runLoopObserver_);
  if (!adopted_) ObjectSetEventHandler(handle_, {});
  Super::Destroy();
  Cocoa.QNApplicationRelease(std::exchange(handle_, nullptr));
  SetBridgeExceptionHandler(nullptr);
}

void TApplication::AdoptExternalHandle(BridgeHandle hostApplication) {
  if (adopted_ || !hostApplication || hostApplication == handle_) return;
  ObjectSetEventHandler(handle_, {});
  Cocoa.QNApplicationRelease(handle_);
  handle_ = hostApplication;
  Cocoa.QNApplicationRetain(handle_);
  adopted_ = true;
}

void TApplication::StartIdleTimer() {
  if (idleTimer_) return;
  idleTimer_ = New<TTimer>(this);
  idleTimer_->SetInterval(IdleInterval);
  idleTimer_->SetOnTimer(On<&TApplication::IdleTimerTick>(this));
}

void TApplication::IdleTimerTick(TObject*) { adopted_ ? idleTimer_->SetEnabled(false) : Idle(); }

void TApplication::HandleRunLoop(TEventData&) {
  if (MainQueue::OnMainThread()) RunBetweenEvents();
}

void TApplication::RunBetweenEvents() {
  MainQueue::RunQueued();
  // The host's idle processing only updates the controls of its own windows. Do it here for ours, even while the mouse
  // stands still, because the control under the mouse may change.
  if (adopted_) DoMouseIdle();
}

void TApplication::HandleAppEvent(TEventData& event) {
  switch (event.Kind) {
    case ObjectEvent::Posted:
      HookMessage(handle_, TakePostedMessage(event));
      return;
    case ApplicationEvent::ActiveChanged: {
      const bool before = active_;
      UpdateActive();
      if (active_ != before) NotifyActiveChanged(active_);
      return;
    }
    case ApplicationEvent::Activated:
    case ApplicationEvent::Deactivated:
      UpdateActive();
      return NotifyActiveChanged(event.Kind == ApplicationEvent::Activated);
    case ApplicationEvent::TerminateRequest:
      return RequestTermination(event);
    case ApplicationEvent::Notice:
      return OnNotice(this);
    case ApplicationEvent::ValidateCommand:
    case ApplicationEvent::ExecuteCommand: {
      TMenuItem* item = CommandItem(event.As<std::uint8_t>());
      event.Result = !item || !item->Visible() ? CommandState::Hidden
                     : !item->Enabled()        ? CommandState::Disabled
                                               : CommandState::Enabled;
      if (event.Kind == ApplicationEvent::ExecuteCommand && event.Result == CommandState::Enabled) item->Click();
      return;
    }
    case ApplicationEvent::Idle:
      return Idle();
    case ApplicationEvent::OpenFile:
      return OpenFile(event);
    case ApplicationEvent::FinishedLaunching:
      StartIdleTimer();
      return OnFinishedLaunching(this);
    default:
      return;
  }
}

void TApplication::UpdateActive() { active_ = ObjectGetPropBool(handle_, ApplicationProp::Active); }

void TApplication::RestoreTopMosts() {
  constexpr int Floating = 2;
  Cocoa.QNApplicationSetTopMosts(handle_, Floating);
}

void TApplication::NormalizeTopMosts() {
  constexpr int Normal = 0;
  Cocoa.QNApplicationSetTopMosts(handle_, Normal);
}

void TApplication::NotifyActiveChanged(bool active) {
  active ? RestoreTopMosts() : NormalizeTopMosts();
  (active ? OnActivate : OnDeactivate)(this);
}

void TApplication::OpenFile(TEventData& event) {
  const String name = CFStringToString(static_cast<BridgeString*>(event.Payload));
  event.Result = 1;  // not handled, if the handler throws
  bool handled = false;
  if (OnOpenFile) {
    OnOpenFile(this, name, handled);
  } else {
    PendingFileName = name;
  }
  event.Result = !handled;
}

TMenuItem* TApplication::CommandItem(int index) const {
  return index >= 0 && index < std::ssize(commandItems_) ? commandItems_[static_cast<std::size_t>(index)] : nullptr;
}

void TApplication::SetCommandItem(int index, TMenuItem* item) {
  commandItems_.at(static_cast<std::size_t>(index)) = item;
  FreeNotification(item);
}

void TApplication::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  if (operation != ComponentOperation::Remove) return;
  for (TMenuItem*& item : commandItems_) {
    if (item == component) item = nullptr;
  }
  if (component == idleTimer_) idleTimer_ = nullptr;
}

void TApplication::RequestTermination(TEventData& event) {
  if (terminated_) return;
  event.Result = 1;  // refuse if a handler throws
  if (mainForm_) {
    TCloseAction action = caHide;
    if (!mainForm_->CloseQuery()) return;
    mainForm_->DoClose(action);
    if (action == caNone) return;
  }
  event.Result = 0;
  terminated_ = true;
}

void TApplication::Terminate() {
  terminated_ = true;
  ++GlobalState().TerminateRequests;
  Cocoa.QNApplicationTerminate(handle_);
}

void TApplication::ProcessMessages() {
  Cocoa.QNApplicationProcessMessages(handle_);
  try {
    RunBetweenEvents();  // the run loop only does this when it starts to wait
  } catch (...) {
    HandleException(this);
  }
}

void TApplication::UpdateMainMenu() {
  TMainMenu* menu = mainForm_ ? mainForm_->Menu() : nullptr;
  MenuOwnerForm = menu ? mainForm_ : nullptr;
  Cocoa.QNApplicationSetMainMenu(handle_, menu ? menu->Items()->GetHandle() : nullptr, nullptr);
}

void TApplication::ModalStarted() {
  if (++modalLevel_ == 1) NotifyModalChange(OnModalBegin);
}

void TApplication::ModalFinished() {
  if (--modalLevel_ == 0) NotifyModalChange(OnModalEnd);
}

/// Reports exceptions of the handler, so that they cannot prevent a modal run from beginning or ending.
void TApplication::NotifyModalChange(TNotifyEvent event) {
  try {
    event(this);
  } catch (...) {
    HandleException(this);
  }
}

void TApplication::Minimize() {
  if (!mainForm_) return;
  mainForm_->SetWindowState(wsMinimized);
  const BridgeHandle main = mainForm_ ? mainForm_->NativeWindow() : nullptr;
  if (!main) return;
  const TBridgeList windows(Cocoa.QNApplicationGetWindows(handle_));
  for (std::int32_t i = 0; windows && i < windows->Count; ++i) {
    const BridgeHandle window = windows->HandleAt(i);
    if (window == main || !ObjectGetPropBool(window, WindowProp::Visible)) continue;
    hiddenWindows_.push_back(Cocoa.QNWindowGetNumber(window));
    Cocoa.QNWindowOrderOut(window);
  }
}

void TApplication::Restore() {
  if (restoring_) return;  // the main form calls this function again
  const During restoring(restoring_, true);
  if (mainForm_ && mainForm_->WindowState() == wsMinimized) {
    mainForm_->SetWindowState(mainForm_->StateBeforeMinimize());
    if (mainForm_) mainForm_->Show();
  }
  const auto hidden = std::exchange(hiddenWindows_, {});
  for (std::size_t i = hidden.size(); i-- > 0;) {
    if (const BridgeHandle window = Cocoa.QNWindowFromNumber(hidden[i])) Cocoa.QNWindowOrderBack(window);
  }
  if (mainForm_ && !hidden.empty()) mainForm_->SetFocus();
  OnRestore(this);
}

void TApplication::SetHint(const String& value) {
  if (hint_ == value) return;
  hint_ = value;
  OnHint(this);
}

TControl* TApplication::GetHintControl() const { return GlobalState().HintControl; }
void TApplication::SetHintControl(TControl* value) { GlobalState().HintControl = value; }

void TApplication::BroadcastHint(const String& value) {
  const During shown(hint_, value);
  OnHint(this);
}

void TApplication::Idle() {
  if (!SuppressIdleHints) {
    TControl* control = DoMouseIdle();
    if (!control) {
      SetHint({});
    } else if (GetHintControl() != control) {
      SetHint(GetLongHint(GetHint(control)));
    }
  }
  MainQueue::RunQueued();
  try {
    if (Screen && Screen->ActiveCustomForm) Screen->ActiveCustomForm->UpdateActions();
    bool done = true;
    OnIdle(this, done);
  } catch (...) {
    HandleException(this);
  }
}

String TApplication::GetHint(TControl* control) {
  while (control && control->Hint().empty()) control = control->Parent();
  if (!control) return {};
  if (!control->OnHint || GetCapture()) return control->Hint();
  control->OnHint(control);
  return {};
}

TControl* TApplication::DoMouseIdle() {
  if (TControl* capture = GetCaptureControl()) return capture;
  MouseForm = GetParentForm(GlobalState().MouseControl);
  TControl* target = FindDragTarget(GetCursorPos(), true);
  if (target == GlobalState().MouseControl) return target;
  // If one handler throws, the other control must still be notified.
  const auto notify = [this](TControl* control, std::uint32_t message) {
    try {
      if (control) control->Perform(message);
    } catch (...) {
      HandleException(this);
    }
  };
  notify(std::exchange(GlobalState().MouseControl, target), CM_MOUSELEAVE);
  notify(GlobalState().MouseControl, CM_MOUSEENTER);  // nullptr if a handler has freed it
  target = GlobalState().MouseControl;
  if (target) {
    target->Perform(CM_CURSORCHANGED);
  } else if (Screen) {
    SetCursor(Screen->GetCursors(crDefault));
  }
  return target;
}

bool TApplication::ExecuteAction(TCustomAction* action) {
  bool handled = false;
  OnActionExecute(action, handled);
  return handled;
}

bool TApplication::UpdateAction(TCustomAction* action) {
  bool handled = false;
  OnActionUpdate(action, handled);
  return handled;
}

bool TApplication::DispatchAction(std::uint32_t message, TCustomAction* action) {
  const auto parameter = reinterpret_cast<std::int64_t>(action);
  TCustomForm* active = Screen ? Screen->ActiveForm : nullptr;
  if (active && active->Perform(message, 0, parameter) == 1) return true;
  if (mainForm_ && mainForm_ != active && mainForm_->Perform(message, 0, parameter) == 1) return true;
  if (action->Enabled() && action->DisableIfNoHandler) action->SetEnabled(static_cast<bool>(action->OnExecute()));
  return false;
}

bool TApplication::HandleShortCut(TWMKey& message) {
  bool handled = false;
  OnShortCut(message, handled);
  return handled || (mainForm_ && mainForm_->Enabled() && modalLevel_ == 0 && mainForm_->HandleShortCut(message));
}

bool TApplication::HookMessage(BridgeHandle window, const TMessage& message) {
  if (!OnMessage) return false;
  TMsg record{window, message.Msg, message.WParam, message.LParam};
  bool handled = false;
  OnMessage(record, handled);
  return handled;
}

bool TApplication::DispatchKeyMessage(BridgeHandle window, const TMessage& message) {
  if (message.Msg < WM_KEYDOWN || message.Msg > WM_KEYLAST) return false;
  BridgeHandle target = GetCapture();
  if (!target) target = window;
  return SendMessage(target, CN_BASE + message.Msg, message.WParam, message.LParam) != 0;
}

bool TApplication::HelpContext(int context) { return CallHelpHandler(context); }

void TApplication::InvokeActiveControlHelp() {
  const TScreen* screen = GlobalState().Screen;
  if (!screen) screen = Screen;
  if (screen && screen->ActiveControl) HelpContext(screen->ActiveControl->HelpContext);
}

void TApplication::DefaultHandler(TMessage& message) {
  message.Result = 0;
  try {
    switch (message.Msg) {
      case CM_APPKEYDOWN:
        message.Result = HandleShortCut(message);
        return;
      case CM_INVOKEHELP:
        CallHelpHandler(message.LParam);
        return;
      case CM_ACTIONUPDATE:
      case CM_ACTIONEXECUTE:
        message.Result = DispatchAction(message.Msg, reinterpret_cast<TCustomAction*>(message.LParam));
        return;
      default:
        return;
    }
  } catch (...) {
    HandleException(this);
  }
}

void TApplication::HandleException(TObject* sender) {
  const auto report = [&](const Exception& exception) {
    OnException ? OnException(sender, exception) : ShowException(exception);
  };
  try {
    throw;
  } catch (const EAbort&) {
  } catch (const Exception& exception) {
    report(exception);
  } catch (const std::exception& exception) {
    report(Exception(exception.what()));
  } catch (...) {
    report(Exception("Unknown exception"));
  }
}

void TApplication::ShowException(const Exception& exception) {
  const std::string text = exception.what();
  const auto calls = exception.CallStack();
  const auto address = calls.empty() ? 0 : reinterpret_cast<std::uint64_t>(calls.front());
  std::fprintf(stderr, "Exception at address %s with message:\n%s\n", ToUtf8(IntToHex(address, 16)).c_str(),
               text.c_str());
  String message = exception.Message();
  if (!text.empty() && static_cast<unsigned char>(text.back()) > '.') message += u'.';
  if (MainQueue::OnMainThread()) {
    MessageDlg(message, AlertType::Error, AlertButton::Ok);
  } else {
    std::printf("%s\n", ToUtf8(message).c_str());
  }
}

int TApplication::MessageBox(const String& text, const String&, int flags) {
  constexpr std::uint16_t buttons[] = {AlertButton::Ok,
                                       AlertButton::Ok | AlertButton::Cancel,
                                       AlertButton::Abort | AlertButton::Retry | AlertButton::Ignore,
                                       AlertButton::Yes | AlertButton::No | AlertButton::Cancel,
                                       AlertButton::Yes | AlertButton::No,
                                       AlertButton::Retry | AlertButton::Cancel,
                                       AlertButton::Yes | AlertButton::No,
                                       AlertButton::Retry | AlertButton::Cancel};
  const bool error = flags & MB_ICONERROR, question = flags & MB_ICONQUESTION;
  const std::uint8_t type = error && question ? AlertType::Warning
                            : error           ? AlertType::Error
                            : question        ? AlertType::Confirmation
                                              : AlertType::Information;
  return MessageDlg(text, type, buttons[flags & 7]);
}

void TApplication::ControlDestroyed(TControl* control) {
  if (mainForm_ == control) mainForm_ = nullptr;
  if (CloseQueryForm == control) CloseQueryForm = nullptr;
  if (MenuOwnerForm == control) MenuOwnerForm = nullptr;
  if (MouseForm == control) MouseForm = nullptr;
  if (Screen) {
    for (TCustomForm* form : Screen->CustomForms()) form->ControlDestroyed(control);
  }
  ForgetInput(control);
}

void TApplication::ForgetInput(TControl* control) {
  MouseOwner::Forget(control);
  TApplicationGlobalState& state = GlobalState();
  if (state.MouseControl == control) state.MouseControl = nullptr;
  if (state.HintControl == control) state.HintControl = nullptr;
  if (Screen) Screen->Forget(control);
}

}  // namespace meshlo
