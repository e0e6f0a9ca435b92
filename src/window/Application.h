#pragma once

#include <array>

#include "bindings/BridgeObjects.h"
#include "runtime/Component.h"
#include "runtime/Exceptions.h"
#include "window/Form.h"

namespace meshlo {

class TCustomAction;
class TMenuItem;
class TTimer;

/// A message on its way to a control, as the application's hook sees it.
struct TMsg {
  BridgeHandle Window = nullptr;
  std::uint32_t Message = 0;
  std::uint64_t WParam = 0;
  std::int64_t LParam = 0;
};

/// Ends the work at hand without a word to the user.
MESHLO_EXCEPTION(EAbort, Exception);

/// The library's application object. It begins with a native application of its own and takes over the host's when
/// that is handed in.
class TApplication : public TComponent {
  MESHLO_CLASS(TApplication, TComponent)
 public:
  TNotifyEvent OnActivate, OnDeactivate, OnHint, OnModalBegin, OnModalEnd, OnRestore, OnFinishedLaunching,
      OnApplicationEvent1002;
  Event<void(TObject* sender, bool& done)> OnIdle;
  Event<void(TMsg& message, bool& handled)> OnMessage;
  /// In place of the message that ShowException would show.
  Event<void(TObject* sender, const Exception& exception)> OnException;
  Event<void(TCustomAction*action, bool&handled)> OnActionExecute, OnActionUpdate;
  TShortCutEvent OnShortCut;
  /// The window of the program that this library is a part of, as that one names it.
  Event<void(std::int64_t& window)> OnGetHostWindow;
  /// The system wants a file to be opened. Without a handler its name waits in PendingFileName.
  Event<void(TObject* sender, const String& fileName, bool& handled)> OnOpenFile;
  String PendingFileName;
  TCustomForm* CloseQueryForm = nullptr;  // the one that is asked whether it may close
  TCustomForm* MenuOwnerForm = nullptr;   // the one whose menu the application shows
  TCustomForm* MouseForm = nullptr;       // the one that the mouse was over before the last idle work
  bool ShowHint = false;
  bool HintShortCuts = true;    // tool tips also tell the shortcut of the control's action
  bool AutoDragDocking = true;  // the Control key keeps a dragged control from docking; false: lets it dock
  String Title;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void DefaultHandler(TMessage& message) override;
  void Notification(TComponent* component, ComponentOperation operation) override;

  /// The file of the program that runs.
  const String& ExeName() const { return exeName_; }
  BridgeHandle Handle() const { return handle_; }
  /// The host's native application takes the place of the own one; a second call changes nothing.
  void AdoptExternalHandle(BridgeHandle hostApplication);
  bool HostHandleAdopted() const { return adopted_; }

  TCustomForm* MainForm() const { return mainForm_; }
  void SetMainForm(TCustomForm* value) { mainForm_ = value; }
  bool Active() const { return active_; }
  /// Asks the system whether this is the active program.
  void UpdateActive();
  /// Windows that stay on top do so only while the program is the active one.
  void NormalizeTopMosts();
  void RestoreTopMosts();
  bool Terminated() const { return terminated_; }
  void Terminate();
  /// Handles the events that are there, for work of the program that keeps the run loop waiting.
  void ProcessMessages();
  void UpdateMainMenu();
  int ModalLevel() const { return modalLevel_; }
  void ModalStarted();
  void ModalFinished();
  /// Hides the windows of the application, and shows them again.
  void Minimize();
  void Restore();

  const String& Hint() const { return hint_; }
  void SetHint(const String& value);
  /// Tells OnHint a text without keeping it.
  void BroadcastHint(const String& value);
  /// The control whose hint is shown; Idle leaves it alone while the mouse is over that one.
  TControl* GetHintControl() const;
  void SetHintControl(TControl* value);

  /// Work for when nothing happens: hints, the control under the mouse, OnIdle.
  void Idle();
  void StartIdleTimer();
  /// Tells the controls which of them is under the mouse, and returns it.
  TControl* DoMouseIdle();

  /// Events of the window library for the own native application.
  void HandleAppEvent(TEventData& event);

  bool ExecuteAction(TCustomAction* action);
  bool UpdateAction(TCustomAction* action);
  bool IsShortCut(TWMKey& message);
  /// OnMessage's answer to a message that goes to a control.
  bool HookMessage(BridgeHandle window, const TMessage& message);
  /// Offers a key to the nearest control behind the window; true when it was consumed.
  bool IsKeyMsg(BridgeHandle window, const TMessage& message);
  /// The items behind the system's own commands, 0 to 4. Borrowed.
  TMenuItem* CommandItem(int index) const;
  void SetCommandItem(int index, TMenuItem* item);
  /// The module that owns the application shows help, if it does; false when it does not.
  bool HelpContext(int context);
  /// There are no other help commands.
  bool HelpCommand(int, std::int64_t) { return false; }
  void InvokeActiveControlHelp();

  /// Call in a catch block.
  void HandleException(TObject* sender);
  void ShowException(const Exception& exception);
  /// The MB_ flags of Windows; returns the code of the pressed button.
  int MessageBox(const String& text, const String& caption, int flags);

  /// Nothing refers to the control any more.
  void ControlDestroyed(TControl* control);
  /// Its view is gone: it has neither mouse nor focus.
  void ForgetInput(TControl* control);

 private:
  void RequestTermination(TEventData& event);
  void TellActive(bool active);
  void TellOfModalRun(TNotifyEvent event);
  void OpenFile(TEventData& event);
  void HandleRunLoop(TEventData& event);
  void RunBetweenEvents();
  void IdleTimerTick(TObject* sender);
  bool DispatchAction(std::uint32_t message, TCustomAction* action);
  String GetHint(TControl* control);

  BridgeHandle handle_ = nullptr;
  BridgeHandle runLoopObserver_ = nullptr;
  TCustomForm* mainForm_ = nullptr;
  std::vector<std::int64_t> hiddenWindows_;
  std::array<TMenuItem*, 5> commandItems_{};
  TTimer* idleTimer_ = nullptr;
  String hint_, exeName_;
  int modalLevel_ = 0;
  bool active_ = false;
  bool adopted_ = false;
  bool terminated_ = false;
  bool restoring_ = false;
};

/// Exists while the window framework runs.
extern TApplication* Application;

/// Counts the changes of the focus, so that a handler that causes another one is noticed.
extern unsigned FocusChangeCount;

/// Set while the host shows hints itself.
extern bool SuppressIdleHints;

/// MB_ flags and the buttons' codes, as MessageBox takes and answers them.
constexpr int MB_OK = 0, MB_OKCANCEL = 1, MB_ABORTRETRYIGNORE = 2, MB_YESNOCANCEL = 3, MB_YESNO = 4, MB_RETRYCANCEL = 5,
              MB_ICONERROR = 0x10, MB_ICONQUESTION = 0x20, MB_ICONWARNING = 0x30, MB_ICONINFORMATION = 0x40;
constexpr int IDOK = 1, IDCANCEL = 2, IDABORT = 3, IDRETRY = 4, IDIGNORE = 5, IDYES = 6, IDNO = 7;

}  // namespace meshlo
