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

/// A message for a control, as OnMessage receives it.
struct TMsg {
  BridgeHandle Window = nullptr;
  std::uint32_t Message = 0;
  std::uint64_t WParam = 0;
  std::int64_t LParam = 0;
};

/// Aborts an operation without a message to the user.
MESHLO_EXCEPTION(EAbort, Exception);

/// The library's application object. It starts with a native application of its own, which AdoptExternalHandle replaces
/// by that of the host.
class TApplication : public TComponent {
  MESHLO_CLASS(TApplication, TComponent)
 public:
  TNotifyEvent OnActivate, OnDeactivate, OnHint, OnModalBegin, OnModalEnd, OnRestore, OnFinishedLaunching, OnNotice;
  Event<void(TObject* sender, bool& done)> OnIdle;
  Event<void(TMsg& message, bool& handled)> OnMessage;
  /// Called instead of ShowException.
  Event<void(TObject* sender, const Exception& exception)> OnException;
  Event<void(TCustomAction*action, bool&handled)> OnActionExecute, OnActionUpdate;
  TShortCutEvent OnShortCut;
  /// Called to find out the host's window. The handler sets `window` to the host's own identifier.
  Event<void(std::int64_t& window)> OnGetHostWindow;
  /// Called when the system asks the program to open a file. Without a handler, the name is stored in PendingFileName.
  Event<void(TObject* sender, const String& fileName, bool& handled)> OnOpenFile;
  String PendingFileName;
  TCustomForm* CloseQueryForm = nullptr;  // the form that is processing a request to close
  TCustomForm* MenuOwnerForm = nullptr;   // the form whose menu the application shows
  TCustomForm* MouseForm = nullptr;       // the form under the mouse before the last DoMouseIdle
  bool ShowHint = false;
  bool HintShortCuts = true;    // tool tips also show the shortcut of the control's action
  bool AutoDragDocking = true;  // true: the Ctrl key prevents docking during a drag; false: it enables docking
  String Title;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void DefaultHandler(TMessage& message) override;
  void Notification(TComponent* component, ComponentOperation operation) override;

  /// The path of the running program.
  const String& ExeName() const { return exeName_; }
  BridgeHandle Handle() const { return handle_; }
  /// Replaces the native application by that of the host. Only the first call has an effect.
  void AdoptExternalHandle(BridgeHandle hostApplication);
  bool HostHandleAdopted() const { return adopted_; }

  TCustomForm* MainForm() const { return mainForm_; }
  void SetMainForm(TCustomForm* value) { mainForm_ = value; }
  bool Active() const { return active_; }
  /// Reads from the system whether this program is the active one.
  void UpdateActive();
  /// NormalizeTopMosts lets other programs cover the windows that stay on top, and RestoreTopMosts raises them again.
  void NormalizeTopMosts();
  void RestoreTopMosts();
  bool Terminated() const { return terminated_; }
  void Terminate();
  /// Handles all pending events, for code that keeps the run loop waiting.
  void ProcessMessages();
  void UpdateMainMenu();
  int ModalLevel() const { return modalLevel_; }
  void ModalStarted();
  void ModalFinished();
  /// Minimizes the main form and hides all other windows. Restore shows them again.
  void Minimize();
  void Restore();

  const String& Hint() const { return hint_; }
  void SetHint(const String& value);
  /// Calls OnHint with this text as the hint, and then restores the previous hint.
  void BroadcastHint(const String& value);
  /// The control whose hint is shown already. Idle leaves the hint unchanged while the mouse is over this control.
  TControl* GetHintControl() const;
  void SetHintControl(TControl* value);

  /// Called when there are no events. Updates the hint, the control under the mouse and the actions, and calls OnIdle.
  void Idle();
  void StartIdleTimer();
  /// Finds the control under the mouse, notifies the old and the new one if it has changed, and returns it.
  TControl* DoMouseIdle();

  /// Handles an event of the library's own native application.
  void HandleAppEvent(TEventData& event);

  bool ExecuteAction(TCustomAction* action);
  bool UpdateAction(TCustomAction* action);
  bool HandleShortCut(TWMKey& message);
  /// Offers a message for a control to OnMessage. Returns whether it was handled there.
  bool HookMessage(BridgeHandle window, const TMessage& message);
  /// Sends a key to the control that has captured the mouse, or else to the one behind the window. Returns whether the
  /// key was consumed.
  bool DispatchKeyMessage(BridgeHandle window, const TMessage& message);
  /// The menu items for the system's own commands, 0 to 4. Borrowed.
  TMenuItem* CommandItem(int index) const;
  void SetCommandItem(int index, TMenuItem* item);
  /// Asks the module that owns the native application to show help. Returns whether it did.
  bool HelpContext(int context);
  /// Always false, because there are no other help commands.
  bool HelpCommand(int, std::int64_t) { return false; }
  void InvokeActiveControlHelp();

  /// Reports the current exception. Must be called in a catch block.
  void HandleException(TObject* sender);
  void ShowException(const Exception& exception);
  /// Takes the MB_ flags of Windows, and returns the code of the pressed button.
  int MessageBox(const String& text, const String& caption, int flags);

  /// Clears all references to a control that is being destroyed.
  void ControlDestroyed(TControl* control);
  /// Clears the control's mouse and focus state, because its view was destroyed.
  void ForgetInput(TControl* control);

 private:
  void RequestTermination(TEventData& event);
  void NotifyActiveChanged(bool active);
  void NotifyModalChange(TNotifyEvent event);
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

/// Incremented by every focus change, so that callers notice when a handler moves the focus again.
extern unsigned FocusChangeCount;

/// Set while another component shows the hints.
extern bool SuppressIdleHints;

/// The flags for MessageBox, and the button codes that it returns.
constexpr int MB_OK = 0, MB_OKCANCEL = 1, MB_ABORTRETRYIGNORE = 2, MB_YESNOCANCEL = 3, MB_YESNO = 4, MB_RETRYCANCEL = 5,
              MB_ICONERROR = 0x10, MB_ICONQUESTION = 0x20, MB_ICONWARNING = 0x30, MB_ICONINFORMATION = 0x40;
constexpr int IDOK = 1, IDCANCEL = 2, IDABORT = 3, IDRETRY = 4, IDIGNORE = 5, IDYES = 6, IDNO = 7;

}  // namespace meshlo
