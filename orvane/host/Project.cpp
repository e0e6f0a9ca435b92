#include "host/Project.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <optional>
#include <utility>

#include "bindings/abi/ScreenMetric.h"
#include "platform/Files.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "window/Application.h"
#include "window/Dialogs.h"

namespace meshlo::host {

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using std::chrono::milliseconds;

constexpr int WatchInterval = 250;  // milliseconds
constexpr auto CopyInterval = 1s, BackgroundCopyInterval = 10s;
constexpr int CopyShare = 50;        // copies may take 1/50 of the time on average
constexpr auto CopyCredit = 1min;    // copies may use up their share of this time in advance
constexpr auto PluginActivity = 3s;  // a plug-in may need that long to finish what the user has started

Project* open = nullptr;

/// Runs when a plug-in calls exit(), or the toolkit does because it lost the display.
void OnExit() {
  if (!open) return;
  if (MainQueue::OnMainThread()) open->End();
  std::_Exit(1);  // Destructors would delete objects that the audio thread still uses.
}

std::string FileName(const std::string& path) { return ToUtf8(ExtractFileName(ToUtf16(path))); }

std::string TimeText(std::time_t time) {
  char text[64];
  std::tm local{};
  std::strftime(text, sizeof text, "%H:%M on %A, %d %B", ::localtime_r(&time, &local));
  return text;
}

/// Asks the user where to save. Returns nothing if the user cancels.
std::optional<ProjectFile> ChooseFile(const std::string& proposed) {
  const Owned<TSaveDialog> dialog(New<TSaveDialog>(nullptr));
  dialog->Filter = u"Projects|*.state";
  dialog->FileName = ToUtf16(proposed);
  if (!dialog->Execute()) return {};
  return ProjectFile(ToUtf8(dialog->Files.front()));
}

}  // namespace

bool OfferUnsavedWork(Options& options) {
  UnsavedFiles files = FindUnsavedWork(options.Save);
  if (options.Save.empty()) files.merge(FindUnsavedWork(options.State));  // for example of a write-protected project
  for (const auto& [time, unsaved] : files) {
    const std::optional<int> lock = LockFile(unsaved);
    if (!lock) continue;  // open in another window
    const std::time_t saved = FileDateTime(ToUtf16(options.Save));
    std::string text = "There is unsaved work from " + TimeText(time) + ", in \"" + FileName(unsaved) + "\". ";
    if (saved != 0)
      text += "The project was saved "s + (time < saved ? "after" : "before") + " that, at " + TimeText(saved) + ".";
    // A warning makes "Decide later" the default button. Without a file to save to, the work may be from any project.
    const bool isDoubtful = time < saved || options.Save.empty();
    const int answer = MessageDlg(ToUtf16(text), isDoubtful ? AlertType::Warning : AlertType::Confirmation,
                                  AlertButton::Yes | AlertButton::No | AlertButton::Cancel,
                                  {u"Open unsaved work", u"Move to trash", u"Decide later"});
    if (answer == AlertAnswer::Yes) {
      options.State = unsaved;
      options.Add.clear();
      return true;
    }
    if (answer == AlertAnswer::No) MoveToTrash(ToUtf16(unsaved));
    ::close(*lock);
  }
  return false;
}

Project::Project(Session& session, EditorWindow& window, Keeper& keeper)
    : session_(session), window_(window), keeper_(keeper), timer_(New<TTimer>(nullptr)) {
  ShowName();
  window.OnSave = [this] { Save(); };
  window.OnClose = [this] {
    if (!MayClose()) return;
    hasEnded_ = true;
    keeper_.Keep(session_.File.Path, {});
    keeper_.BeginExit();
    LeaveLoop();
  };
  open = this;
  std::atexit(OnExit);
  keeper.HandleExitRequests(static_cast<int>(Cocoa.QNScreenGetMetric(ScreenMetric::Connection)));
  timer_->SetInterval(WatchInterval);
  timer_->SetOnTimer(On<&Project::Watch>(this));
}

Project::~Project() { open = nullptr; }

void Project::LeaveLoop() {
  timer_->SetEnabled(false);  // The user may have chosen not to save, so make no more copies.
  Cocoa.QNApplicationTerminate(Application->Handle());
}

/// Copies the unsaved work if the user may have changed something, but not while a mouse button is held.
void Project::Watch(TObject*) {
  if (Keeper::IsExitRequested()) {
    End();  // before leaving the loop, which may have to wait for a plug-in's own dialog
    return LeaveLoop();
  }
  const std::int64_t idle = Cocoa.QNScreenGetMetric(ScreenMetric::IdleTime);
  const auto now = Clock::now();
  // While a plug-in loads, neither this function nor the user's keys are handled. These keys take effect only now.
  const bool isLate = now > watched_ + 2 * milliseconds(WatchInterval);
  touched_ = std::max(touched_, now - milliseconds(isLate ? 0 : std::max<std::int64_t>(idle, 0)));
  if (touched_ + PluginActivity <= copied_) copied_ = now;  // nothing can have changed
  keeper_.ReportAlive(touched_ > copied_ ? now - copied_ : 0s, copyTime_);
  // The application also counts as inactive while the user works in a window that a plug-in made itself.
  const auto interval = Application->Active() ? CopyInterval : BackgroundCopyInterval;
  const auto next = std::max(copied_ + copyTime_ + interval, earliestCopy_);
  if (touched_ + PluginActivity > copied_ && now > next && idle >= 0 && Application->ModalLevel() == 0) KeepCopy();
  watched_ = Clock::now();
}

bool Project::KeepCopy() {
  copied_ = Clock::now();
  const During quiet(session_.Host.IsQuiet, true);
  const bool isKept = keeper_.Keep(session_.File.Path, session_.UnsavedState());
  copyTime_ = Clock::now() - copied_;
  earliestCopy_ = std::max(earliestCopy_, copied_ - CopyCredit) + CopyShare * copyTime_;
  return isKept;
}

void Project::End() {
  if (std::exchange(hasEnded_, true)) return;
  keeper_.BeginExit();
  if (KeepCopy()) return;
  const std::vector<std::byte> state = session_.UnsavedState();  // The first process was killed.
  if (state.empty()) return;
  const std::string& project = session_.File.Path;
  MoveNextToProject(project, WriteUnsavedWork(project, state, std::time(nullptr)));
  MoveToTrash(ToUtf16(keeper_.OpenedFile()));
}

void Project::ShowName() {
  const std::string name = FileName(session_.File.Path);
  window_.SetTitle((name.empty() ? "" : name + " - ") + session_.Plug().Info->LongName);
}

bool Project::Save() {
  std::optional<ProjectFile> file = session_.File;
  if (file->Path.empty()) file = ChooseFile({});
  while (file) {
    try {
      const std::vector<std::byte> state = session_.State();
      // The keeper receives the state first. If the disk then hangs and the user ends the editor, no work is lost.
      // Until the project is saved, that work belongs to the old file.
      keeper_.Keep(session_.File.Path, state);
      session_.SaveState(state, *file);
      keeper_.Keep(session_.File.Path, {});
      copied_ = Clock::now();
      ShowName();
      window_.ShowMessage("Saved: " + session_.File.Path);
      return true;
    } catch (const Exception& error) {
      const int answer = MessageDlg(error.Message() + u"\n\nThe project was not saved.", AlertType::Error,
                                    AlertButton::Retry | AlertButton::Ignore | AlertButton::Cancel,
                                    {u"Cancel", u"Try again", u"Save elsewhere"});
      if (answer == AlertAnswer::Cancel) return false;
      if (answer == AlertAnswer::Ignore) file = ChooseFile(file->Path);
    }
  }
  return false;
}

bool Project::MayClose() {
  if (session_.UnsavedState().empty()) return true;
  const int answer = MessageDlg(u"Save the project?", AlertType::Confirmation,
                                AlertButton::Yes | AlertButton::No | AlertButton::Cancel, {u"Save", u"Don't save"});
  if (answer == AlertAnswer::Yes) return Save();
  if (answer != AlertAnswer::No) return false;
  // Writes the work to a file, which OnClose moves to the trash.
  KeepCopy();
  keeper_.Write();
  return true;
}

}  // namespace meshlo::host
