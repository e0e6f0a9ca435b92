/*
 * Carries a form through its whole life. Create builds it from its definitions with creating_ set,
 * and DoCreate applies the visibility that was held back meanwhile. Requests to close arrive as
 * messages at Dispatch and run through CloseNow and CloseAndAct, where the handlers may refuse.
 * Freeing is queued on the main queue, so a handler can ask for it while the form is still in use.
 * ShowModal keeps a ModalRun on its stack; modalRun_ points to it, and the closing and freeing
 * steps check it to leave the last part to ShowModal.
 */
#include "window/Form.h"

#include <algorithm>

#include "raster/GraphicsObjects.h"
#include "raster/Icon.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "window/Action.h"
#include "window/Application.h"
#include "window/ControlCanvas.h"
#include "window/Menu.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

// The life of a form: made, shown, run modally, closed, freed.

namespace meshlo {

MESHLO_DEFINE_CLASS(TCustomForm)
MESHLO_DEFINE_CLASS(TForm)

TCustomForm::TCustomForm() = default;
TCustomForm::~TCustomForm() = default;

/// What a modal run changes for its time.
struct TCustomForm::ModalRun {
  // Must stay the first member: the initializer of ViewBefore reads it.
  TCustomForm* Form;  // nullptr when it was freed meanwhile
  BridgeHandle ViewBefore = std::exchange(GlobalState().ModalView, Form->Handle());

  explicit ModalRun(TCustomForm* form) : Form(form) {
    Application->ModalStarted();
    Form->modalRun_ = this;
    // The list works as a stack with the newest entry in front, so nested runs give back the
    // focused forms in reverse order.
    Screen->SaveFocusedList.insert(Screen->SaveFocusedList.begin(), Screen->FocusedForm);
    Screen->FocusedForm = Form;
  }
  ~ModalRun() {
    auto& saved = Screen->SaveFocusedList;
    Screen->FocusedForm = saved.empty() ? nullptr : saved.front();
    // The list can be empty here, because BeforeDestruction takes a dying form out of it.
    if (!saved.empty()) saved.erase(saved.begin());
    if (Form) Form->modalRun_ = nullptr;
    Application->ModalFinished();
    GlobalState().ModalView = ViewBefore;
  }
  ModalRun(const ModalRun&) = delete;
  ModalRun& operator=(const ModalRun&) = delete;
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
  SetVisible(false);
  SetColor(clBtnFace);
  SetParentColor(false);
  SetParentFont(false);
  SetCtl3D(true);
}

void TCustomForm::Create(TComponent* owner) {
  CreateNew(owner);
  {
    // While this is set, SetVisible only notes the wanted value. It has to end before DoCreate
    // below, which would otherwise just note the value again and show nothing.
    const During creating(creating_, true);
    LoadForm(*this, TForm::Info);
    HandleNeeded();
  }
  if (OldCreateOrder) DoCreate();
}

void TCustomForm::AfterConstruction() {
  Super::AfterConstruction();
  if (!OldCreateOrder) DoCreate();
  if (Visible()) Show();
}

void TCustomForm::BeforeDestruction() {
  // A modal run that ends later would otherwise make a freed form the focused one.
  if (Screen) std::erase(Screen->SaveFocusedList, this);
  if (Visible()) Hide();
  if (!OldCreateOrder) DoDestroy();
  Super::BeforeDestruction();
}

void TCustomForm::Destroy() {
  // The run lives in ShowModal and outlasts the form; with nullptr it knows that it must not touch
  // the form again.
  if (modalRun_) modalRun_->Form = nullptr;
  // SetModalResult and FreeLater queue calls that hold this pointer, and they must not run after
  // the form is gone.
  MainQueue::Remove(this);
  // Asked before the teardown begins and used after it, so that the program ends only when the
  // form has been taken down.
  const bool isMain = Application && Application->MainForm() == this;
  SetParentWindow(nullptr);
  if (Application) {
    TApplicationGlobalState& state = GlobalState();
    if (state.KeyForm == this) state.KeyForm = nullptr;
    if (state.WindowCapture == this) state.WindowCapture = nullptr;
    if (Application->MenuOwnerForm == this) Application->UpdateMainMenu();
  }
  if (OldCreateOrder) DoDestroy();
  DestroyHandle();
  if (Screen) Screen->RemoveForm(this);
  Super::Destroy();
  Canvas = nullptr;
  FreeAndNil(formCanvas_);
  FreeAndNil(icon_);
  if (isMain) Application->Terminate();
}

void TCustomForm::DoCreate() {
  try {
    OnCreate(this);
  } catch (...) {
    if (!HandleCreateException()) throw;
  }
  // Reached too when OnCreate failed and the application handled the exception: the form is then
  // shown all the same.
  if (visibleWanted_) SetVisible(true);
}

bool TCustomForm::HandleCreateException() {
  if (Application) Application->HandleException(this);
  return Application != nullptr;
}

void TCustomForm::DoDestroy() {
  try {
    OnDestroy(this);
  } catch (...) {
    if (Application) Application->HandleException(this);
  }
}

void TCustomForm::Loaded() {
  Super::Loaded();
  // The field is emptied first, so that SetActiveControl does not find the control already in
  // place.
  if (TWinControl* first = std::exchange(activeControl_, nullptr)) {
    SetActiveControl(first);
  } else {
    FocusActiveControl();
  }
}

void TCustomForm::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  // On removal the cast finds a list only while its destructors have not begun; otherwise its
  // entry would stay behind.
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
    // Despite its name this one closes the form, with all the questions to the handlers;
    // CM_FREEFORM is the one that frees.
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
      // Handling the message can free the form, so the members may be read afterwards only if the
      // watch still holds.
      const TControlWatch self(this);
      Super::Dispatch(message);
      // Inside another form it stands for the control that had the keys last.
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
    visibleWanted_ = value;
    return;
  }
  if (value && PopupMode == pmExplicit && formStyle_ != fsHidesOnDeactivate) SetFormStyle(fsStayOnTop);
  Super::SetVisible(value);
}

void TCustomForm::Show() {
  SetVisible(true);
  BringToFront();
  Invalidate();
  if (!nativeWindow_) active_ = true;
}

void TCustomForm::SetPosition(TPosition value) {
  if (position_ == value) return;
  position_ = value;
  if (!Visible() || creating_) return;
  // Hiding and showing again leads through CMShowingChanged, which places a form that has a window
  // of its own.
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
  // A position is used up by the first placing, so a form that is hidden and shown again stays
  // where it was moved to.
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
      auto* owner = dynamic_cast<TCustomForm*>(Owner());
      area = formOrMonitor(owner ? owner : main);
      break;
    }
    default:
      return;
  }
  // In an area from 0 to 1920 and 0 to 1040, a form of 320 by 240 gets its left edge at (1920 -
  // 320) / 2 = 800 and its top at (1040 - 240) / 2 = 400.
  SetBounds((area.Left + area.Right - Width()) / 2, (area.Top + area.Bottom - Height()) / 2, Width(), Height());
}

void TCustomForm::CMShowingChanged() {
  try {
    Showing() ? DoShow() : DoHide();
  } catch (...) {
    // With an application the error is reported and the window still follows the new state below.
    if (!Application) throw;
    Application->HandleException(this);
  }
  if (!nativeWindow_) {
    if (HandleAllocated()) ObjectSetPropBool(Handle(), ViewProp::Shown, Showing());
    return;
  }
  if (Showing()) {
    PlaceByPosition();
    ObjectSetPropBool(nativeWindow_, WindowProp::BecomesKey, ActivatesWhenShown || IsModal());
  }
  // In a modal run ShowModal brings up the window itself.
  if (!IsModal()) ObjectSetPropBool(nativeWindow_, WindowProp::Shown, Showing());
  if (Showing()) Perform(WM_SIZE, 0xFFFFFFFF, PointToLParam({ClientWidth(), ClientHeight()}));
}

int TCustomForm::ShowModal() {
  HandleNeeded();
  if (!nativeWindow_ || IsModal()) return modalResult_;
  CancelCapture();
  // SetModalResult queues the closing only when it starts from mrNone, so a result left from an
  // earlier run would keep this one from ending.
  modalResult_ = mrNone;
  {
    ModalRun run(this);
    // Comes after the run is set up, because CMShowingChanged asks IsModal. OnShow may free the
    // form, hence the checks of run.Form from here on.
    Show();
    if (run.Form) PostMessage(Handle(), WM_NCACTIVATE, 1);
    // A form that gets a new window meanwhile goes on in that.
    for (BridgeHandle shown = nullptr; run.Form && nativeWindow_ && nativeWindow_ != shown;) {
      shown = nativeWindow_;
      GlobalState().ModalView = Handle();
      Cocoa.QNWindowShowModal(shown, 0);
    }
    if (run.Form) Hide();
    if (!run.Form) return mrCancel;
  }
  // Waits until the run is over: FreeNow does not free a form that is still modal.
  if (freeOnClose_) Release();
  return modalResult_;
}

void TCustomForm::SetModalResult(int value) {
  // Only the first result queues the closing, and the caller can finish before it starts. With
  // mrOk and then mrYes set in one handler, the form is asked once and the result is mrYes.
  if (modalResult_ == mrNone && value != mrNone && IsModal()) {
    MainQueue::Queue([this] { Perform(CM_RELEASE); }, this);
  }
  modalResult_ = value;
}

void TCustomForm::Close() {
  if (IsModal()) return SetModalResult(mrCancel);
  Perform(CM_RELEASE);
}

bool TCustomForm::CloseQuery() {
  // Clears the entry also when the handler throws.
  const AtExit asked([] {
    if (Application) Application->CloseQueryForm = nullptr;
  });
  if (Application) Application->CloseQueryForm = this;
  bool canClose = true;
  OnCloseQuery(this, canClose);
  return canClose;
}

/// The protocol of closing; true when the window is to go.
bool TCustomForm::CloseAndAct() {
  TWinControl* focused = activeControl_;
  SetActiveControl(nullptr);
  TCloseAction action = caNone;
  // Gives the focus back when the form stays, also after an exception.
  const AtExit refocus([&] {
    if (action != caNone || !focused) return;
    std::vector<TWinControl*> controls;  // the handlers may have freed it
    GetTabOrderList(controls);
    if (std::ranges::find(controls, focused) != controls.end()) SetActiveControl(focused);
  });
  if (!CloseQuery()) return false;
  // The handler works on a separate variable: if it throws, action is still caNone and the focus
  // returns.
  TCloseAction wanted = caHide;
  DoClose(wanted);
  action = wanted;
  if (action == caNone) return false;
  if (Application && Application->MainForm() == this) {
    Application->Terminate();
    return false;
  }
  freeOnClose_ = action == caFree;
  // A modal form is closed instead of minimised, as its caller waits for the run to end.
  if (action != caMinimize || IsModal()) return true;
  SetWindowState(wsMinimized);
  return false;
}

void TCustomForm::CloseNow() {
  if (!CloseAndAct()) return;
  if (nativeWindow_) Cocoa.QNWindowClose(nativeWindow_);
  Hide();
  // For a modal form ShowModal does this after its run.
  if (freeOnClose_ && !IsModal()) Release();
}

void TCustomForm::Release() {
  // The flag lets repeated calls queue the freeing only once.
  if (!IsDestroying() && !std::exchange(released_, true)) FreeLater();
}

void TCustomForm::FreeLater() {
  const auto free = [this] {
    if (!TControlWatch::AnyIn(this)) Perform(CM_FREEFORM);
  };
  MainQueue::Queue(free, this);
}

void TCustomForm::FreeNow() {
  if (!IsModal()) return Free();
  // The modal run still needs the form.
  released_ = false;
  freeOnClose_ = true;
  SetModalResult(mrCancel);
}

void TCustomForm::PaintWindow(TPaintContext* context) {
  if (!context || !OnPaint) return;
  const AtExit painted([canvas = formCanvas_] {
    // The context goes before the lock does, so the next one to lock the canvas does not draw into
    // a finished painting.
    canvas->SetHandle(nullptr);
    canvas->Unlock();
  });
  formCanvas_->Lock();
  formCanvas_->SetHandle(context);
  formCanvas_->SetBrush(Brush());
  OnPaint(this);
}

void TCustomForm::Resizing(int state) {
  constexpr int OnlySize = 255;
  // 255 keeps the window state and only asks for a new layout; 2 stores wsMaximized and asks for
  // one too, while 1 stores wsMinimized and leaves the controls as they are.
  if (state != OnlySize) windowState_ = static_cast<TWindowState>(state);
  if (state != wsMinimized) RequestAlign();
}

}  // namespace meshlo
