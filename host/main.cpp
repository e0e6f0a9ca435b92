#include <fcntl.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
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

/// A file that takes the place of a closed standard stream gets all that is printed. Nothing can be written to these.
void FillClosedStreams() {
  int file = 0;
  while (file >= 0 && file <= STDERR_FILENO) file = ::open("/dev/null", O_RDONLY);
  ::close(file);
}

/// A service may be started without one. The user's folders would be looked for in "/", and some plug-ins crash.
void FindHome() {
  const char* const home = std::getenv("HOME");
  if (home && *home) return;
  const passwd* const user = ::getpwuid(::getuid());
  ::setenv("HOME", user ? user->pw_dir : "/", 1);
}

/// Hosted plug-ins run code of their own while the process ends. One that crashes or stays there takes nothing back.
int EndWith(int code) {
  constexpr unsigned longest = 10;  // seconds
  static int answer;
  answer = code;
  const auto end = [](int) { std::_Exit(answer); };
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
    std::cerr << "meshlo-host: " << error.what() << " For a list of all options, use \"meshlo-host --help\".\n";
    return 1;
  }
  // No work is lost to a message that nobody reads. A list ends with its reader.
  if (options.Command != "plugins") std::signal(SIGPIPE, SIG_IGN);
  try {
    if (options.Command == "render") return EndWith(Render(options) ? 0 : 2);
    if (options.Command == "edit") {
      Edit(options);
      return EndWith(0);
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
