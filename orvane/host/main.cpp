#include <fcntl.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <exception>
#include <iostream>
#include <new>
#include <span>
#include <string_view>

#include "host/Edit.h"
#include "host/Options.h"
#include "host/PluginList.h"
#include "host/Render.h"
#include "platform/GuardedCall.h"
#include "platform/Version.h"

namespace {

/// Opens /dev/null in place of closed standard streams. Otherwise the next file that is opened would receive everything
/// that is printed.
void FillClosedStreams() {
  int file = 0;
  while (file >= 0 && file <= STDERR_FILENO) file = ::open("/dev/null", O_RDONLY);
  ::close(file);
}

/// Sets HOME if a service has started the program without it. Otherwise the user's folders would be expected in "/",
/// and some plug-ins would crash.
void FindHome() {
  const char* const home = std::getenv("HOME");
  if (home && *home) return;
  const passwd* const user = ::getpwuid(::getuid());
  ::setenv("HOME", user ? user->pw_dir : "/", 1);
}

/// Returns the exit code. Hosted plug-ins may still run code while the process exits. If one of them crashes or hangs
/// there, the process ends with the same code.
int ExitWith(int code) {
  constexpr unsigned longest = 10;  // seconds
  static int exitCode;
  exitCode = code;
  const auto end = [](int) { std::_Exit(exitCode); };
  for (const int signal : meshlo::GuardedSignals) std::signal(signal, end);
  std::signal(SIGALRM, end);
  ::alarm(longest);
  return code;
}

}  // namespace

int main(int count, char** arguments) {
  using namespace meshlo::host;
  FillClosedStreams();
  FindHome();
  const std::span<const char* const> words(arguments + 1, static_cast<std::size_t>(count > 0 ? count - 1 : 0));
  const auto has = [&words](std::string_view word) { return std::ranges::find(words, word) != words.end(); };
  if (has("--help") || has("-h") || (!words.empty() && words[0] == std::string_view("help"))) {
    std::cout << UsageText;
    return 0;
  }
  if (has("--version")) {
    std::cout << "meshlo-host " << meshlo::ToUtf8(meshlo::GetOwnProductVersion()) << "\n";
    return 0;
  }
  Options options;
  try {
    options = ParseOptions(words);
  } catch (const std::exception& error) {
    std::cerr << "meshlo-host: " << error.what() << " For a list of all options, use \"" << program_invocation_name
              << " --help\".\n";
    return 1;
  }
  // A closed pipe must not end the program and lose work. A list may end when its reader does.
  if (options.Command != "plugins") std::signal(SIGPIPE, SIG_IGN);
  try {
    if (options.Command == "render") return ExitWith(Render(options) ? 0 : 2);
    if (options.Command == "edit") {
      Edit(options);
      return ExitWith(0);
    }
    ListPlugins(options.Scan, options.Retry);
    return 0;
  } catch (const std::bad_alloc&) {
    std::cerr << "meshlo-host: There is not enough memory.\n";
  } catch (const std::exception& error) {
    std::cerr << "meshlo-host: " << error.what() << "\n";
  }
  return 1;
}
