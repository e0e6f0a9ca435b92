/*
 * Takes a form from construction through showing and closing to deletion. Creation loads the form
 * definition while visibility is only noted, and applies it after OnCreate. A close request asks
 * the handlers in CloseAndAct, then hides, minimizes or releases the form, or ends the program if
 * it is the main form. Deletion goes through MainQueue, so that it doesn't happen under a running
 * handler. Handlers can free the form at many points, so methods that go on after calling one hold
 * a watch and stop when it is empty.
 */
#include "window/Form.h"

#include "raster/GraphicsObjects.h"
#include "raster/Icon.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "window/Action.h"
#include "window/Application.h"
#include "window/ControlCanvas.h"
#include "window/Menu.h"
#include "window/MouseOwner.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

// The life cycle of a form: creation, showing, modal runs, closing and deletion.

namespace meshlo {

MESHLO_DEFINE_CLASS(TCustomForm)
MESHLO_DEFINE_CLASS(TForm)

TCustomForm::TCustomForm() = default;
TCustomForm::~TCustomForm() = default;

/// A modal run of a form. Changes the focus and modal state until it ends, and handles requests to close the form.
class TCustomForm::ModalRun {
 public:
  // The previous modal view is kept, so that a nested run gives it back to the outer one when it
  // ends.
  explicit ModalRun(TCustomForm* form)
      : form_(form), viewBefore_(std::exchange(GlobalState().ModalView, form->Handle())) {
    Application->ModalStarted();
    form->modalRun_ = this;
    form->modalResult_ = mrNone;
    // The list works as a stack with its top at the front: nested runs push here and pop in the
    // destructor.
    Screen->SaveFocusedList.insert(Screen->SaveFocusedList.begin(), Screen->FocusedForm);
    Screen->FocusedForm = form;
  }
  ~ModalRun() {
    auto& saved = Screen->SaveFocusedList;
    // The list can be empty, because BeforeDestruction takes out a form that is being destroyed.
    Screen->FocusedForm = saved.empty() ? nullptr : saved.front();
    if (!saved.empty()) saved.erase(saved.begin());
    if (form_) form_->modalRun_ = nullptr;
    Application->ModalFinished();
    GlobalState().ModalView = viewBefore_;
  }
  ModalRun(const ModalRun&) = delete;
  ModalRun& operator=(const ModalRun&) = delete;

  /// Returns when the window has been closed, or the form freed.
  void Run() {
    form_->Show();
    if (form_) PostMessage(form_->Handle(), WM_NCACTIVATE, 1);
    // If the form gets a new window during the run, the run continues there.
    for (BridgeHandle shown = nullptr; form_ && !form_->released_ && !closed_ && form_->nativeWindow_ != shown;) {
      // Suppose the run starts with window A and the form changes to window B. When the call for A
      // returns, nativeWindow_ differs from `shown`, so B is run next. If the window is still B
      // after that, the loop ends.
      shown = form_->nativeWindow_;
      GlobalState().ModalView = form_->Handle();
      Cocoa.QNWindowShowModal(shown, 0);
    }
    if (form_) form_->Hide();
  }

  void RequestClosing() {
    // Setting the result several times queues one closing.
    if (std::exchange(closeRequested_, true)) return;
    const auto close = [form = form_.Get()] {
      // The queue runs this later, when the run may have ended or the request may have been
      // withdrawn by Refused.
      if (form->modalRun_ && form->modalRun_->closeRequested_) form->Perform(CM_RELEASE);
    };
    MainQueue::Queue(close, form_);
  }
  /// Can be called before a new window is shown.
  void Closed() { closed_ = true; }
  // Clearing the flag lets a later modal result request closing again.
  void Refused() {
    closeRequested_ = false;
    form_->modalResult_ = mrNone;
  }

 private:
  TWatch<TCustomForm> form_;
  BridgeHandle viewBefore_;
  bool closeRequested_ = false;
  bool closed_ = false;
};

void TCustomForm::CreateNew(TComponent* owner) {
  Super::Create(owner);
  IsForm = true;
  UsesControlView = true;
  ControlStyle = csAcceptsControls | DefaultControlStyle;
  SetBounds(0, 0, 320, 240);
  formCanvas_ = New<TControlCanvas>();
  formCanvas_->Control = this;
  Canvas = formCanvas_;
  icon_ = New<TIcon>();
  GlassFrame.Create(this);
  HorzScrollBar.Visible = VertScrollBar.Visible = false;
  if (Screen) {
    PixelsPerInch = Screen->PixelsPerInch();
    Screen->AddForm(this);
  }
  // Create has not set creating_ yet, so this takes effect at once instead of being noted for
  // DoCreate.
  SetVisible(false);
  SetColor(clBtnFace);
  SetParentColor(false);
  SetParentFont(false);
  SetCtl3D(true);
}

void TCustomForm::Create(TComponent* owner) {
  CreateNew(owner);
  {
    // While this is set, SetVisible only stores the value. The form thus can't appear before its
    // controls are loaded and OnCreate has run.
    const During creating(creating_, true);
    LoadForm(*this, TForm::Info);
    HandleNeeded();
    if (Screen) SetFont(Screen->GetSystemFont(ControlSize()));
  }
  if (OldCreateOrder) DoCreate();
}

void TCustomForm::AfterConstruction() {
  Super::AfterConstruction();
  if (!OldCreateOrder) DoCreate();
  if (Visible()) Show();
}

void TCustomForm::BeforeDestruction() {
  // Otherwise the end of a modal run could make the destroyed form the focused one again.
  if (Screen) std::erase(Screen->SaveFocusedList, this);
  if (Visible()) Hide();
  if (!OldCreateOrder) DoDestroy();
  Super::BeforeDestruction();
}

void TCustomForm::Destroy() {
  // Queued closing and freeing calls hold a plain pointer to the form and must not run after this.
  MainQueue::Remove(this);
  const bool isMain = Application && Application->MainForm() == this;
  SetParentWindow(nullptr);
  if (Application) {
    TApplicationGlobalState& state = GlobalState();
    if (state.KeyForm == this) state.KeyForm = nullptr;
    if (Application->MenuOwnerForm == this) Application->UpdateMainMenu();
  }
  if (OldCreateOrder) DoDestroy();
  DestroyHandle();
  if (Screen) Screen->RemoveForm(this);
  Super::Destroy();
  // Canvas points to the same object as formCanvas_, which is freed next.
  Canvas = nullptr;
  FreeAndNil(formCanvas_);
  FreeAndNil(icon_);
  if (isMain) Application->Terminate();
}

void TCustomForm::DoCreate() {
  try {
    OnCreate(this);
  } catch (...) {
    // Without an Application nobody can report the error, so it goes on to the creator of the
    // form. After a handled error, the form still becomes visible if its definition says so.
    if (!HandleCreateException()) throw;
  }
  if (visibleWhenCreated_) SetVisible(true);
}

bool TCustomForm::HandleCreateException() {
  if (Application) Application->HandleException(this);
  return Application != nullptr;
}

void TCustomForm::DoDestroy() {
  try {
    OnDestroy(this);
  } catch (...) {
    // An error in OnDestroy must not stop the destruction. Without an Application it is dropped.
    if (Application) Application->HandleException(this);
  }
}

void TCustomForm::Loaded() {
  Super::Loaded();
  // Loading has only stored the control. The field is cleared first so that SetActiveControl sees
  // a change from no control to this one.
  if (TWinControl* first = std::exchange(activeControl_, nullptr)) {
    SetActiveControl(first);
  } else {
    FocusActiveControl();
  }
}

void TCustomForm::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  if (auto* list = dynamic_cast<TCustomActionList*>(component)) {
    if (operation == ComponentOperation::Insert) {
      actionLists_.push_back(list);
    } else {
      std::erase(actionLists_, list);
    }
  } else if (operation == ComponentOperation::Remove && component == menu_) {
    SetMenu(nullptr);
  }
}

void TCustomForm::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_CLOSE:
    // Despite its name, this message asks to close the form. The deletion requested by Release
    // arrives as CM_FREEFORM.
    case CM_RELEASE:
      return CloseNow();
    case WM_NCCALCSIZE:
      return WMNCCalcSize(message);
    case CM_DIALOGNAVKEY:
      return CMDialogNavKey(message);
    case CM_COLORCHANGED:
      Super::Dispatch(message);
      if (nativeWindow_) ObjectSetPropInt(nativeWindow_, WindowProp::BackgroundColor, Color());
      return;
    case CM_FREEFORM:
      return FreeNow();
    case CM_TEXTCHANGED:
      if (nativeWindow_) ObjectSetPropString(nativeWindow_, WindowProp::Title, Caption());
      return;
    case WM_SETFOCUS: {
      const TControlWatch self(this);
      Super::Dispatch(message);
      // A form inside another one passes the focus on to its active control.
      if (self && Parent() && activeControl_) activeControl_->Perform(WM_SETFOCUS);
      return;
    }
    case CM_SHOWINGCHANGED:
      return CMShowingChanged();
    case CM_ACTIONUPDATE:
    case CM_ACTIONEXECUTE:
      return CMAction(message);
    default:
      return Super::Dispatch(message);
  }
}

void TCustomForm::SetVisible(bool value) {
  if (creating_) {
    visibleWhenCreated_ = value;
    return;
  }
  if (value && PopupMode == pmExplicit && formStyle_ != fsHidesOnDeactivate) SetFormStyle(fsStayOnTop);
  Super::SetVisible(value);
}

void TCustomForm::Show() {
  const TControlWatch self(this);
  SetVisible(true);
  if (!self) return;
  BringToFront();
  Invalidate();
  if (!nativeWindow_) active_ = true;
}

void TCustomForm::SetPosition(TPosition value) {
  if (position_ == value) return;
  position_ = value;
  if (!Visible() || creating_) return;
  // The position is applied only when the form is shown, so a visible form has to be shown again.
  Hide();
  Show();
}

void TCustomForm::PlaceByPosition() {
  if (!Screen) return;
  TRect area;
  const auto formOrMonitor = [](TCustomForm* form) {
    return form ? form->BoundsRect() : Screen->MainMonitor()->WorkAreaRect();
  };
  TCustomForm* main = Application ? Application->MainForm() : nullptr;
  // A position is used once. Later showings find poDefault and leave the form where it is.
  switch (std::exchange(position_, poDefault)) {
    case poScreenCenter:
      area = Screen->MainMonitor()->WorkAreaRect();
      break;
    case poDesktopCenter:
      area = Screen->DesktopRect();
      break;
    case poMainFormCenter:
      area = formOrMonitor(main);
      break;
    case poOwnerFormCenter: {
      // An owner that is not a form is replaced by the main form, and a missing main form by the
      // work area of the main monitor.
      auto* owner = dynamic_cast<TCustomForm*>(Owner());
      area = formOrMonitor(owner ? owner : main);
      break;
    }
    default:
      return;
  }
  // Adding both edges also works for areas that don't start at 0. For an area from 25 to 1080 and
  // a height of 240, Top becomes (25 + 1080 - 240) / 2 = 432.
  SetBounds((area.Left + area.Right - Width()) / 2, (area.Top + area.Bottom - Height()) / 2, Width(), Height());
}

void TCustomForm::CMShowingChanged() {
  const TControlWatch self(this);
  try {
    // If a handler fails and the error is reported, the window is still shown or hidden below.
    Showing() ? DoShow() : DoHide();
  } catch (...) {
    if (!Application) throw;
    Application->HandleException(this);
  }
  if (!self) return;
  if (!nativeWindow_) {
    if (HandleAllocated()) ObjectSetPropBool(Handle(), ViewProp::Shown, Showing());
    return;
  }
  if (Showing()) {
    // Placed before the window appears, so that it doesn't jump.
    PlaceByPosition();
    ObjectSetPropBool(nativeWindow_, WindowProp::BecomesKey, ActivatesWhenShown || IsModal());
  }
  // The window of a modal form is shown by ModalRun::Run instead.
  if (!IsModal()) ObjectSetPropBool(nativeWindow_, WindowProp::Shown, Showing());
  if (self && Showing()) Perform(WM_SIZE, 0xFFFFFFFF, PointToLParam({ClientWidth(), ClientHeight()}));
}

int TCustomForm::ShowModal() {
  HandleNeeded();
  // A form inside a parent can't run modally, and a second call during a run doesn't start
  // another. Both return the stored result at once.
  if (!nativeWindow_ || IsModal()) return modalResult_;
  const TWatch self(this);
  MouseOwner::Cancel();
  // The temporary object is destroyed at the end of this statement, so the form is no longer modal
  // in the lines below.
  if (self) ModalRun(this).Run();
  if (!self) return mrCancel;
  if (released_) {
    // Release has already set released_ and would do nothing now, so the deletion is queued
    // directly.
    FreeLater();
  } else if (freeOnClose_) {
    // CloseNow leaves a modal form with caFree alone, because this function still needs it.
    Release();
  }
  return modalResult_;
}

void TCustomForm::SetModalResult(int value) {
  modalResult_ = value;
  if (value != mrNone && modalRun_ && !IsDestroying()) modalRun_->RequestClosing();
}

void TCustomForm::Close() {
  // This takes the same queued way as a dialog button that sets a result.
  if (IsModal()) return SetModalResult(mrCancel);
  Perform(CM_RELEASE);
}

bool TCustomForm::CloseQuery() {
  const AtExit asked([] {
    if (Application) Application->CloseQueryForm = nullptr;
  });
  if (Application) Application->CloseQueryForm = this;
  bool canClose = true;
  OnCloseQuery(this, canClose);
  return canClose;
}

/// Calls the handlers that can refuse or change the closing. Returns whether the window must be closed.
bool TCustomForm::CloseAndAct() {
  const TControlWatch self(this);
  const TWatch focused(activeControl_);
  SetActiveControl(nullptr);
  TCloseAction action = caNone;
  // `action` stays caNone until DoClose has returned. The focus is therefore given back after a
  // refusal and also after an exception in a handler.
  const AtExit refused([&] {
    if (!self || action != caNone) return;
    if (focused && ContainsControl(focused)) SetActiveControl(focused);
    if (modalRun_) modalRun_->Refused();
  });
  if (!CloseQuery() || !self) return false;
  TCloseAction wanted = caHide;
  DoClose(wanted);
  if (!self) return false;
  action = wanted;
  if (action == caNone) return false;
  // Closing the main form ends the program, whatever action other than caNone was chosen.
  if (Application && Application->MainForm() == this) {
    Application->Terminate();
    return false;
  }
  freeOnClose_ = action == caFree;
  // A modal form is closed even if caMinimize was chosen, since its caller is waiting for the run
  // to end.
  if (action != caMinimize || IsModal()) return true;
  SetWindowState(wsMinimized);
  return false;
}

void TCustomForm::CloseNow() {
  const TControlWatch self(this);
  if (!CloseAndAct()) return;
  // Must precede the closing of the window, so that Run doesn't start another round if the form
  // has a new window.
  if (modalRun_) modalRun_->Closed();
  if (nativeWindow_) Cocoa.QNWindowClose(nativeWindow_);
  if (self) Hide();
  if (self && freeOnClose_ && !IsModal()) Release();
}

void TCustomForm::Release() {
  // Only the first call queues the deletion.
  if (!IsDestroying() && !std::exchange(released_, true)) FreeLater();
}

void TCustomForm::FreeLater() {
  const auto free = [this] {
    // A living TControlWatch means that a method of the form or of a control in it is still
    // running.
    if (!TControlWatch::AnyIn(this)) Perform(CM_FREEFORM);
  };
  MainQueue::Queue(free, this);
}

void TCustomForm::FreeNow() {
  if (!IsModal()) return Free();
  // The caller of ShowModal still needs the form. End the modal run, which then frees the form.
  modalResult_ = mrCancel;
  Cocoa.QNWindowClose(nativeWindow_);
}

void TCustomForm::PaintWindow(TPaintContext* context) {
  if (!context || !OnPaint) return;
  // The context belongs to this paint call. The canvas lets go of it before it is unlocked, even
  // if OnPaint throws.
  const AtExit painted([canvas = formCanvas_] {
    canvas->SetHandle(nullptr);
    canvas->Unlock();
  });
  formCanvas_->Lock();
  formCanvas_->SetHandle(context);
  formCanvas_->SetBrush(Brush());
  OnPaint(this);
}

void TCustomForm::Resizing(int state) {
  // OnlySize reports a new size without a change of state. The other values are those of
  // TWindowState.
  if (state != OnlySize) windowState_ = static_cast<TWindowState>(state);
  // Controls keep their layout while the form is minimized.
  if (state != wsMinimized) RequestAlign();
}

}  // namespace meshlo
