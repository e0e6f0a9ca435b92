#include "host/Keeper.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "host/ExitSignals.h"
#include "host/FileChecks.h"
#include "host/ProjectFile.h"
#include "platform/Files.h"
#include "plugin/SavedState.h"

namespace meshlo::host {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using std::chrono::system_clock;

constexpr auto AnswerTimeout = 5s;    // until an editor that was asked to exit begins to do so
constexpr auto CleanupTimeout = 10s;  // for plug-ins, which may write files of their own at the end
constexpr unsigned OrphanTimeout = 60;

enum class MessageKind { Alive, Work, Opened, Write, Failure, Exiting, ExitsNormally };

struct Message {
  MessageKind Kind;
  Keeper::Duration Missing{}, Pause{};
  std::size_t TextLength = 0, StateSize = 0;  // of what follows: a path or the text of a failure, and the unsaved work
};

// Used by signal handlers, in both processes.
std::atomic<int> exitSignal = 0;
std::atomic<pid_t> firstProcess = 0;

void RequestExit(int signal) {
  exitSignal = signal;
  if (firstProcess == ::getppid()) {
    ::kill(firstProcess, signal);
  } else if (firstProcess) {  // The first process was killed, and cannot end this one if it hangs.
    ::alarm(OrphanTimeout);
  }
}

bool IsInDebugger() {
  std::ifstream status("/proc/self/status");
  std::string word;
  while (status >> word && word != "TracerPid:") {
  }
  return status >> word && word != "0";
}

/// Returns whether the other end of the pipe is still open.
bool Put(int pipe, std::span<const std::byte> data) {
  while (!data.empty()) {
    const ssize_t count = ::write(pipe, data.data(), data.size());
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    data = data.subspan(static_cast<std::size_t>(count));
  }
  return true;
}

bool Send(int pipe, Message message, const std::string& text = {}, std::span<const std::byte> state = {}) {
  message.TextLength = text.size();
  message.StateSize = state.size();
  return Put(pipe, std::as_bytes(std::span(&message, 1))) && Put(pipe, std::as_bytes(std::span(text))) &&
         Put(pipe, state);
}

/// Continues the terminal after the user has stopped it with Ctrl+S, often by mistake. Otherwise the editor would hang
/// as soon as a plug-in prints something. TCOON has an effect only after TCOOFF.
void ContinueTerminal() {
  for (const int stream : {STDOUT_FILENO, STDERR_FILENO}) {
    ::tcflow(stream, TCOOFF);
    ::tcflow(stream, TCOON);
  }
}

/// Runs in the first process and watches over the editor.
class Watch {
 public:
  Watch(pid_t editor, int pipe) : editor_(editor), pipe_{.fd = pipe, .events = POLLIN, .revents = 0} {}

  /// Waits until the editor has ended, and writes the unsaved work. Returns the exit code for the program.
  int Run();
  /// Explains why the editor did not start, or describes how it ended and where the unsaved work is. Empty if the
  /// editor was closed or asked to exit, as at a logout.
  const std::string& CrashReport() const { return crashReport_; }

 private:
  void Wait(const sigset_t& signals);
  bool Read();
  void Take(const Message& message, const std::byte* data);
  void Save();
  int Conclude(int status);
  std::string Reason(int status) const;

  const pid_t editor_;
  pollfd pipe_;
  std::vector<std::byte> read_;  // the beginning of a message
  MessageKind stage_ = MessageKind::Alive;
  std::string project_;           // the project's file
  std::string opened_, written_;  // files with its unsaved work: the one that the user opened, and the latest one
  std::vector<std::byte> state_;  // the unsaved work; empty if there is none
  std::time_t changed_ = 0;       // when the unsaved work last changed
  Keeper::Duration missing_{}, pause_{}, silence_{};
  bool isExitRequested_ = false, isKilled_ = false, isWritten_ = false;
  std::string error_;  // why the unsaved work could not be written
  std::string crashReport_;
};

int Watch::Run() {
  // Signals are blocked except while Wait polls. SIGTTOU would stop a background job that continues the terminal.
  sigset_t signals, before;
  ::sigemptyset(&signals);
  for (const int signal : {SIGCHLD, SIGINT, SIGTERM, SIGHUP, SIGTTOU}) ::sigaddset(&signals, signal);
  ::sigprocmask(SIG_BLOCK, &signals, &before);
  std::signal(SIGCHLD, [](int) {});
  if (exitSignal) std::raise(exitSignal);  // It arrived too early to interrupt the first ppoll.
  int status = 0;
  while (::waitpid(editor_, &status, WNOHANG) == 0) Wait(before);
  while (Read()) {
  }
  ::sigprocmask(SIG_SETMASK, &before, nullptr);
  return Conclude(status);
}

void Watch::Wait(const sigset_t& signals) {
  constexpr timespec second{.tv_sec = 1, .tv_nsec = 0};
  const int count = ::ppoll(&pipe_, 1, &second, &signals);
  // Counts seconds of waiting instead of comparing times: both processes may have been stopped for a while.
  if (count == 0) silence_ += 1s;
  if (count == 0 && silence_ >= 2s) ContinueTerminal();
  while (count > 0 && Read()) silence_ = 0s;
  // Repeats the signal while the editor still runs normally: a plug-in may have replaced the handler.
  if (isExitRequested_ && count > 0 && stage_ == MessageKind::Alive) ::kill(editor_, exitSignal);
  if (exitSignal && !isExitRequested_) {
    isExitRequested_ = true;
    silence_ = 0s;
    Save();  // before the editor exits: during a shutdown there may be little time
    ::kill(editor_, exitSignal);
  }
  const bool isExiting = stage_ != MessageKind::Alive;
  if ((isExiting || isExitRequested_) && silence_ > (isExiting ? CleanupTimeout : AnswerTimeout) + 2 * pause_) {
    isKilled_ = true;
    ::kill(editor_, SIGKILL);
  }
}

/// Reads what is in the pipe. Returns false if it was empty.
bool Watch::Read() {
  std::byte piece[1 << 16];
  const ssize_t count = ::read(pipe_.fd, piece, sizeof piece);
  if (count == 0) pipe_.fd = -1;
  if (count <= 0) return false;
  read_.insert(read_.end(), piece, piece + count);
  Message message;
  while (read_.size() >= sizeof message) {
    std::memcpy(&message, read_.data(), sizeof message);
    const std::size_t size = sizeof message + message.TextLength + message.StateSize;
    if (read_.size() < size) {
      read_.reserve(size + sizeof piece);
      break;
    }
    Take(message, read_.data() + sizeof message);
    read_.erase(read_.begin(), read_.begin() + static_cast<std::ptrdiff_t>(size));
  }
  return true;
}

void Watch::Take(const Message& message, const std::byte* data) {
  const std::string text(reinterpret_cast<const char*>(data), message.TextLength);
  if (message.Kind == MessageKind::Alive) {
    missing_ = message.Missing;
    pause_ = message.Pause;
  } else if (message.Kind == MessageKind::Work) {
    const std::span state(data + text.size(), message.StateSize);
    project_ = text;
    // The user may save the project in the file that holds its unsaved work, which must then not go to the trash. Only
    // the names are compared, because the project's folder may not respond.
    if (std::filesystem::path(written_).filename() == std::filesystem::path(project_).filename()) written_.clear();
    if (state.empty()) {
      MoveToTrash(ToUtf16(std::exchange(written_, {})));
      // The user may have saved the project in the file that was opened. This is done last, and only if necessary,
      // because the project's folder may not respond.
      if (!opened_.empty() && !IsSameFile(opened_, project_)) MoveToTrash(ToUtf16(opened_));
      opened_.clear();
    }
    if (StateWithoutViews(state) != StateWithoutViews(state_)) {  // moving a view does not count as a change
      state_.assign(state.begin(), state.end());
      changed_ = system_clock::to_time_t(system_clock::now() - missing_);
      isWritten_ = false;
    }
    missing_ = {};
    if (isExitRequested_) Save();
  } else if (message.Kind == MessageKind::Opened) {
    opened_ = text;
    changed_ = FileDateTime(ToUtf16(text));
    isWritten_ = true;
  } else if (message.Kind == MessageKind::Write) {
    Save();
  } else if (message.Kind == MessageKind::Failure) {
    crashReport_ = text;
  } else {
    stage_ = message.Kind;
  }
}

void Watch::Save() {
  error_.clear();
  if (state_.empty() || isWritten_) return;
  try {
    const std::string file = WriteUnsavedWork(project_, state_, changed_);
    MoveToTrash(ToUtf16(std::exchange(written_, file)));
    isWritten_ = true;
  } catch (const std::exception& error) {
    error_ = error.what();
  }
}

std::string Watch::Reason(int status) const {
  if (isKilled_) {
    return stage_ == MessageKind::Alive ? "The editor did not respond." : "A plug-in kept the editor from closing.";
  }
  if (!WIFSIGNALED(status)) return "The editor closed unexpectedly: a plug-in ended it, or it lost its display.";
  // A crash, or the user: desktops send the same signals to close a program by force.
  return "The editor closed unexpectedly ("s + ::strsignal(WTERMSIG(status)) + ").";
}

int Watch::Conclude(int status) {
  Save();
  if (!written_.empty()) {  // Done last, because the project's folder may be on a network that does not respond.
    written_ = MoveNextToProject(project_, written_);
    MoveToTrash(ToUtf16(std::exchange(opened_, {})));
  }
  const int signal = WIFSIGNALED(status) ? WTERMSIG(status) : 0;
  // These signals end the editor only before it calls HandleExitRequests, when there is no work yet.
  if (signal == SIGINT || signal == SIGTERM || signal == SIGHUP) {
    std::signal(signal, SIG_DFL);
    std::raise(signal);
  }
  const bool isNormal = stage_ == MessageKind::ExitsNormally && !isKilled_;
  std::string text;
  const auto report = [&text](const std::string& sentence) { text += (text.empty() ? "" : " ") + sentence; };
  if (!isNormal) report(Reason(status));
  const std::string& unsaved = written_.empty() ? opened_ : written_;
  if (!unsaved.empty()) {
    report("Your unsaved work is in \"" + unsaved + "\". To continue with it, " +
           (project_.empty() ? "start the editor again." : "open the project again."));
  }
  if (unsaved.starts_with(MemoryFolder)) {
    report("The file is in memory, because the disk is full. Make room and save the project before you log out.");
  }
  if (!error_.empty()) {
    report("Your latest work could not be saved. " + error_);
  } else if (!isNormal && (!unsaved.empty() || missing_ > 0s)) {
    report("What you did in the last " + std::to_string(missing_ / 1s + 2) + " seconds may be missing.");
  } else if (!isNormal) {
    report("No work was lost.");
  }
  if (!text.empty()) std::cerr << "meshlo-host: " << text << std::endl;
  if (isExitRequested_) {
    crashReport_.clear();
  } else if (!isNormal || !crashReport_.empty()) {
    if (!crashReport_.empty() && !text.empty()) crashReport_ += "\n\n";
    crashReport_ += text;
  }
  return isNormal && error_.empty() && WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}

}  // namespace

Keeper::~Keeper() { Send(pipe_, {MessageKind::ExitsNormally}); }

void Keeper::Start(void (*showMessage)(const std::string& text)) {
  int ends[2];
  if (IsInDebugger() || ::pipe2(ends, O_CLOEXEC) != 0) return;
  // The parent may have ignored these signals, as a shell does for a script's background jobs.
  std::signal(SIGCHLD, SIG_DFL);
  // Before the fork: a signal that ended the first process immediately would leave the editor running.
  OnExitSignals([](int signal) { exitSignal = signal; });
  firstProcess = ::getpid();
  const pid_t second = ::fork();
  if (second > 0) {
    // Ctrl+\ and "killall -9 meshlo-host" end only the editor, so that this process can save the work.
    std::signal(SIGQUIT, SIG_IGN);
    ::prctl(PR_SET_NAME, "meshlo-keeper");
    ::close(ends[1]);
    ::fcntl(ends[0], F_SETFL, O_NONBLOCK);
    Watch watch(second, ends[0]);
    const int code = watch.Run();
    // A start from a menu has no terminal. The message box is a process of its own, so that scripts need not close it.
    const bool hasTerminal = ::open("/dev/tty", O_RDONLY | O_CLOEXEC) >= 0;
    if (!watch.CrashReport().empty() && !hasTerminal && ::fork() == 0 && ::daemon(1, 0) == 0) {
      OnExitSignals(SIG_DFL);
      showMessage(watch.CrashReport());
    }
    std::_Exit(code);
  }
  OnExitSignals(SIG_DFL);
  if (exitSignal) std::raise(exitSignal);  // It arrived during the fork.
  ::close(ends[0]);
  pipe_ = ends[1];
  ::prctl(PR_SET_PDEATHSIG, SIGTERM);
}

void Keeper::HandleExitRequests(int screen) {
  OnExitSignals(RequestExit);
  if (pipe_ < 0 || screen < 0) return;
  std::thread([screen] {
    pollfd connection{.fd = screen, .events = POLLRDHUP, .revents = 0};
    while (::poll(&connection, 1, -1) < 0) {
    }
    RequestExit(SIGTERM);
  }).detach();
}

bool Keeper::IsExitRequested() { return exitSignal != 0; }

void Keeper::ReportAlive(Duration missing, Duration pause) {
  OnExitSignals(RequestExit);  // a plug-in may have replaced the handlers
  Send(pipe_, {MessageKind::Alive, missing, pause});
}

bool Keeper::Keep(const std::string& project, std::span<const std::byte> state) {
  if (state.empty()) opened_.clear();
  return Send(pipe_, {MessageKind::Work}, project, state);
}

void Keeper::ReportOpened(const std::string& file) {
  opened_ = file;
  Send(pipe_, {MessageKind::Opened}, file);
}

void Keeper::Write() { Send(pipe_, {MessageKind::Write}); }

void Keeper::ReportFailure(const std::string& reason) { Send(pipe_, {MessageKind::Failure}, reason); }

void Keeper::BeginExit() { Send(pipe_, {MessageKind::Exiting}); }

}  // namespace meshlo::host
