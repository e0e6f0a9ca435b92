#include "host/Project.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "bindings/BridgeObjects.h"
#include "bindings/abi/ScreenMetric.h"
#include "platform/Files.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "window/Application.h"
#include "window/Dialogs.h"

namespace meshlo::host {

namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

constexpr int BetweenLooks = 250;  // milliseconds
constexpr auto BetweenCopies = 1s, InBackground = 10s;
constexpr int PartForCopies = 50;  // of all time, one in so many
constexpr auto ForPlugins = 3s;    // they may go on with what the user has begun

Project* open = nullptr;

/// A plug-in ends the program, or the toolkit does because the display is gone.
void OnExit() {
  if (!open) return;
  if (MainQueue::OnMainThread()) open->End();
  std::_Exit(1);  // other threads still play, on objects that would go now
}

}  // namespace

Project::Project(Session& session, EditorWindow& window, Keeper& keeper)
    : session_(session), window_(window), keeper_(keeper), timer_(New<TTimer>(nullptr)) {
  ShowName();
  window.OnSave = [this] { Save(); };
  window.OnClose = [this] {
    if (!MayClose()) return;
    ends_ = true;
    keeper_.Keep(session_.File, {});
    keeper_.EndSoon();
    LeaveLoop();
  };
  open = this;
  std::atexit(OnExit);
  keeper.AwaitEnd(static_cast<int>(Cocoa.QNScreenGetMetric(ScreenMetric::Connection)));
  timer_->SetInterval(BetweenLooks);
  timer_->SetOnTimer(On<&Project::Watch>(this));
}

Project::~Project() { open = nullptr; }

void Project::LeaveLoop() {
  timer_->SetEnabled(false);  // what the user does not want is copied no more
  Cocoa.QNApplicationTerminate(Application->Handle());
}

/// Asks the plug-ins for their settings when the user may have changed something, but not while a button is held.
void Project::Watch(TObject*) {
  if (Keeper::IsToldToEnd()) {
    End();  // now: the loop may wait for a plug-in's own dialog
    return LeaveLoop();
  }
  const std::int64_t idle = Cocoa.QNScreenGetMetric(ScreenMetric::IdleTime);
  const auto now = Clock::now(), touched = now - milliseconds(std::max<std::int64_t>(idle, 0));
  keeper_.ShowLife(std::max<Clock::duration>(touched - copied_, 0s), cost_);
  // A window of a plug-in's own counts as another program.
  const auto pause =
      std::max<Clock::duration>(Application->Active() ? BetweenCopies : InBackground, PartForCopies * cost_);
  if (touched + ForPlugins > copied_ && now > copied_ + pause && idle >= 0 && Application->ModalLevel() == 0)
    KeepCopy();
}

bool Project::KeepCopy() {
  copied_ = Clock::now();
  const During quiet(session_.Host.IsQuiet, true);
  const bool isKept = keeper_.Keep(session_.File, session_.UnsavedState());
  cost_ = Clock::now() - copied_;
  return isKept;
}

void Project::End() {
  if (std::exchange(ends_, true)) return;
  keeper_.EndSoon();
  if (KeepCopy()) return;
  const std::vector<std::byte> state = session_.UnsavedState();
  if (!state.empty()) session_.File.Keep(state);
}

void Project::ShowName() {
  const String name = ExtractFileName(ToUtf16(session_.File.Path));
  window_.SetTitle((name.empty() ? "" : ToUtf8(name) + " - ") + session_.Plug().Info->LongName);
}

bool Project::ChooseFile() {
  const Owned<TSaveDialog> dialog(New<TSaveDialog>(nullptr));
  dialog->Filter = u"Projects|*.state";
  dialog->FileName = ToUtf16(session_.File.Path);
  if (!dialog->Execute()) return false;
  session_.File = ProjectFile(ToUtf8(dialog->FileName));
  return true;
}

bool Project::Save() {
  if (session_.File.Path.empty() && !ChooseFile()) return false;
  while (true) {
    try {
      const std::vector<std::byte> state = session_.State();
      keeper_.Keep(session_.File, state);  // writing may take long
      session_.SaveState(state);
      keeper_.Keep(session_.File, {});
      ShowName();
      window_.ShowMessage("Saved: " + session_.File.Path);
      return true;
    } catch (const Exception& error) {
      const int answer = MessageDlg(error.Message() + u"\n\nThe project is not saved.", AlertType::Error,
                                    AlertButton::Retry | AlertButton::Ignore | AlertButton::Cancel,
                                    {u"Cancel", u"Try again", u"Save elsewhere"});
      if (answer == AlertAnswer::Cancel || (answer == AlertAnswer::Ignore && !ChooseFile())) return false;
    }
  }
}

bool Project::MayClose() {
  if (session_.UnsavedState().empty()) return true;
  const int answer = MessageDlg(u"Save the project?", AlertType::Confirmation,
                                AlertButton::Yes | AlertButton::No | AlertButton::Cancel, {u"Save", u"Don't save"});
  return answer == AlertAnswer::No || (answer == AlertAnswer::Yes && Save());
}

}  // namespace meshlo::host
