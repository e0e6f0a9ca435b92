#include "platform/ChildProcess.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string_view>
#include <vector>

#include "platform/Clock.h"
#include "platform/Files.h"
#include "runtime/DiskName.h"
#include "runtime/Scope.h"

namespace meshlo {
namespace {

constexpr std::uint32_t PollMilliseconds = 2;

std::vector<std::string> Environment(bool withX11) {
  // If these variables are not set, some libraries connect to the first display.
  std::vector<std::string> variables{"WAYLAND_DISPLAY=none", "QT_QPA_PLATFORM=offscreen"};
  if (!withX11) variables.emplace_back("DISPLAY=none");
  for (char** variable = environ; *variable; ++variable) {
    const std::string_view text = *variable, name = text.substr(0, text.find('=') + 1);
    const auto isSet = [name](const std::string& other) { return other.starts_with(name); };
    if (std::ranges::none_of(variables, isSet)) variables.emplace_back(text);
  }
  return variables;
}

std::vector<char*> Pointers(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (std::string& text : texts) pointers.push_back(text.data());
  pointers.push_back(nullptr);
  return pointers;
}

/// Returns 0 if the program cannot be started. errno then has the reason.
pid_t Start(std::vector<std::string> words, bool withX11) {
  posix_spawn_file_actions_t files;
  posix_spawnattr_t attributes;
  ::posix_spawn_file_actions_init(&files);
  ::posix_spawnattr_init(&attributes);
  const AtExit free([&] {
    ::posix_spawn_file_actions_destroy(&files);
    ::posix_spawnattr_destroy(&attributes);
  });
  for (const int file : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    ::posix_spawn_file_actions_addopen(&files, file, "/dev/null", O_RDWR, 0);
  }
  ::posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  sigset_t none, all;
  ::sigemptyset(&none);
  ::sigfillset(&all);
  ::posix_spawnattr_setsigmask(&attributes, &none);
  ::posix_spawnattr_setsigdefault(&attributes, &all);
  ::posix_spawnattr_setpgroup(&attributes, 0);
  ::posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

  std::vector<std::string> variables = Environment(withX11);
  pid_t process = 0;
  errno = ::posix_spawn(&process, words[0].c_str(), &files, &attributes, Pointers(words).data(),
                        Pointers(variables).data());
  return errno == 0 ? process : 0;
}

}  // namespace

String RunInBackground(StringView program, std::span<const std::string> arguments, bool withX11, double seconds,
                       const std::function<bool()>& abort) {
  std::vector<std::string> words{DiskName(program)};
  words.insert(words.end(), arguments.begin(), arguments.end());
  const pid_t process = Start(std::move(words), withX11);
  if (process == 0) throw EInOutError(u"Cannot start \"" + String(program) + u"\". " + ToUtf16(std::strerror(errno)));

  String problem;
  siginfo_t end{};
  const double deadline = GetPerformanceSeconds() + seconds;
  while (end.si_pid == 0 && problem.empty()) {
    // If the host ignores SIGCHLD, this fails as soon as the program has exited.
    if (::waitid(P_PID, static_cast<id_t>(process), &end, WEXITED | WNOHANG | WNOWAIT) != 0) return {};
    if (end.si_pid != 0) break;
    if (GetPerformanceSeconds() > deadline) problem = u"It did not respond in time";
    if (abort && abort()) problem = u"It was stopped";
    Sleep(PollMilliseconds);
  }
  ::kill(-process, SIGKILL);
  ::waitpid(process, nullptr, 0);
  if (problem.empty() && (end.si_code == CLD_KILLED || end.si_code == CLD_DUMPED)) {
    problem = u"It was terminated by signal " + IntToText(end.si_status);
  }
  return problem;
}

}  // namespace meshlo
