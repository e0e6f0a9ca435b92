#include "host/Keeper.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iostream>
#include <string>
#include <thread>
#include <vector>

#include "host/EndSignals.h"

namespace meshlo::host {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;

constexpr auto ForAnswer = 5s;    // of an editor that is told to end
constexpr auto ForPlugins = 10s;  // they may write files of their own at the end
constexpr unsigned ForOrphan = 60;

enum class News { Life, Work, EndsSoon, EndsInOrder };

struct Message {
  News Kind;
  Keeper::Duration Lacks{}, Pause{};
  // Of work. The file's name follows, and the state.
  std::size_t NameLength = 0;
  std::size_t StateSize = 0;
  std::size_t FileContent = 0;
};

// For signal handlers, in both processes.
std::atomic<int> endSignal = 0;
std::atomic<pid_t> firstProcess = 0;

void TellToEnd(int signal) {
  endSignal = signal;
  if (firstProcess == ::getppid()) {
    ::kill(firstProcess, signal);
  } else if (firstProcess) {  // killed: nobody else ends this one if it hangs
    ::alarm(ForOrphan);
  }
}

bool IsInDebugger() {
  std::ifstream status("/proc/self/status");
  std::string word;
  while (status >> word && word != "TracerPid:") {
  }
  return status >> word && word != "0";
}

/// False when nobody reads.
bool Put(int pipe, std::span<const std::byte> data) {
  while (!data.empty()) {
    const ssize_t count = ::write(pipe, data.data(), data.size());
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    data = data.subspan(static_cast<std::size_t>(count));
  }
  return true;
}

bool Send(int pipe, const Message& message, std::string_view name = {}, std::span<const std::byte> state = {}) {
  return Put(pipe, std::as_bytes(std::span(&message, 1))) && Put(pipe, std::as_bytes(std::span(name))) &&
         Put(pipe, state);
}

/// What the first process does.
class Watch {
 public:
  Watch(pid_t editor, int news) : editor_(editor), news_{.fd = news, .events = POLLIN, .revents = 0} {}

  /// Until the editor has ended. Answers the program's exit code.
  int Run();

 private:
  void Wait(const sigset_t& signals);
  bool Read();
  void Take(const Message& message, const std::byte* data);
  void Save();
  int Conclude(int status);
  std::string Reason(int status) const;

  const pid_t editor_;
  pollfd news_;
  std::vector<std::byte> read_;  // the beginning of a message
  News last_ = News::Life;
  ProjectFile file_;
  std::string name_;  // that the editor knows
  std::vector<std::byte> state_;
  Keeper::Duration lacks_{}, pause_{}, silence_{};
  bool isTold_ = false, isKilled_ = false, isSaved_ = false, hasFailed_ = false;
};

int Watch::Run() {
  // Signals come only while it waits.
  sigset_t signals, before;
  ::sigemptyset(&signals);
  for (const int signal : {SIGCHLD, SIGINT, SIGTERM, SIGHUP}) ::sigaddset(&signals, signal);
  ::sigprocmask(SIG_BLOCK, &signals, &before);
  std::signal(SIGCHLD, [](int) {});
  OnEndSignals([](int signal) { endSignal = signal; });
  int status = 0;
  while (::waitpid(editor_, &status, WNOHANG) == 0) Wait(before);
  while (Read()) {
  }
  ::sigprocmask(SIG_SETMASK, &before, nullptr);
  return Conclude(status);
}

void Watch::Wait(const sigset_t& signals) {
  constexpr timespec second{.tv_sec = 1, .tv_nsec = 0};
  const int count = ::ppoll(&news_, 1, &second, &signals);
  if (count == 0) silence_ += 1s;  // not a time: what is stopped hears nothing
  while (count > 0 && Read()) silence_ = 0s;
  if (isTold_ && count > 0 && last_ == News::Life) ::kill(editor_, endSignal);  // a plug-in kept it from hearing that
  if (endSignal && !isTold_) {
    isTold_ = true;
    silence_ = 0s;
    Save();  // at once: who ends all programs may not wait for long
    ::kill(editor_, endSignal);
  }
  const bool ends = last_ != News::Life;
  if ((ends || isTold_) && silence_ > (ends ? ForPlugins : ForAnswer) + 2 * pause_) {
    isKilled_ = true;
    ::kill(editor_, SIGKILL);
  }
}

/// False when there is nothing.
bool Watch::Read() {
  std::byte piece[1 << 16];
  const ssize_t count = ::read(news_.fd, piece, sizeof piece);
  if (count == 0) news_.fd = -1;
  if (count <= 0) return false;
  read_.insert(read_.end(), piece, piece + count);
  Message message;
  while (read_.size() >= sizeof message) {
    std::memcpy(&message, read_.data(), sizeof message);
    const std::size_t size = sizeof message + message.NameLength + message.StateSize;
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
  if (message.Kind == News::Life) {
    lacks_ = message.Lacks;
    pause_ = message.Pause;
  } else if (message.Kind == News::Work) {
    name_.assign(reinterpret_cast<const char*>(data), message.NameLength);
    if (!isSaved_) {  // else it has a file by now
      file_.Path = name_;
      file_.Content = message.FileContent;
    }
    state_.assign(data + message.NameLength, data + message.NameLength + message.StateSize);
    lacks_ = {};
    if (isTold_) Save();
  } else {
    last_ = message.Kind;
  }
}

void Watch::Save() {
  if (state_.empty()) return;
  try {
    file_.Keep(state_);
    isSaved_ = true;
    hasFailed_ = false;
  } catch (const std::exception& error) {
    std::cerr << "meshlo-host: " << error.what() << std::endl;
    hasFailed_ = true;
  }
}

std::string Watch::Reason(int status) const {
  if (isKilled_) {
    return last_ == News::Life ? "The editor did not answer." : "A plug-in kept the program from ending.";
  }
  if (!WIFSIGNALED(status)) return "The editor has ended by itself, as when its display is gone or a plug-in ends it.";
  // By a fault, or by the user: to force a window to quit, desktops send the same signals.
  return "The editor has ended: "s + ::strsignal(WTERMSIG(status)) + ".";
}

int Watch::Conclude(int status) {
  Save();
  const int signal = WIFSIGNALED(status) ? WTERMSIG(status) : 0;
  if (signal == SIGINT || signal == SIGTERM || signal == SIGHUP) {  // there was no work yet
    std::signal(signal, SIG_DFL);
    std::raise(signal);
  }
  const bool inOrder = last_ == News::EndsInOrder && !isKilled_;
  std::string text;
  if (!inOrder) text = " " + Reason(status);
  if (hasFailed_) {
    text += " The project is not saved.";
  } else if (isSaved_ && (!inOrder || file_.Path != name_)) {
    text += " The project is kept as \"" + file_.Path + "\".";
    if (!inOrder) text += " What was done in the last " + std::to_string(lacks_ / 1s + 2) + " seconds may be missing.";
  }
  if (!text.empty()) std::cerr << "meshlo-host:" << text << std::endl;
  return inOrder && !hasFailed_ && WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}

}  // namespace

Keeper::~Keeper() { Send(news_, {News::EndsInOrder}); }

void Keeper::Start() {
  int ends[2];
  if (IsInDebugger() || ::pipe2(ends, O_CLOEXEC) != 0) return;
  // Who starts the program may have had no interest in them, as a script that leaves it in the background.
  std::signal(SIGCHLD, SIG_DFL);
  OnEndSignals(SIG_DFL);
  firstProcess = ::getpid();
  const pid_t second = ::fork();
  if (second > 0) {
    ::close(ends[1]);
    ::fcntl(ends[0], F_SETFL, O_NONBLOCK);
    std::_Exit(Watch(second, ends[0]).Run());
  }
  ::close(ends[0]);
  news_ = ends[1];
  ::prctl(PR_SET_PDEATHSIG, SIGTERM);
}

void Keeper::AwaitEnd(int screen) {
  OnEndSignals(TellToEnd);
  if (news_ < 0 || screen < 0) return;
  std::thread([screen] {
    pollfd connection{.fd = screen, .events = POLLRDHUP, .revents = 0};
    while (::poll(&connection, 1, -1) < 0) {
    }
    TellToEnd(SIGTERM);
  }).detach();
}

bool Keeper::IsToldToEnd() { return endSignal != 0; }

void Keeper::ShowLife(Duration lacks, Duration pause) {
  OnEndSignals(TellToEnd);  // a plug-in may have taken them
  Send(news_, {News::Life, lacks, pause});
}

bool Keeper::Keep(const ProjectFile& file, std::span<const std::byte> state) {
  return Send(news_, {News::Work, {}, {}, file.Path.size(), state.size(), file.Content}, file.Path, state);
}

void Keeper::EndSoon() { Send(news_, {News::EndsSoon}); }

}  // namespace meshlo::host
