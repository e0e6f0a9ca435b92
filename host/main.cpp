#include <fcntl.h>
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

namespace {

/// A file that takes the place of a closed standard stream gets all that is printed. Nothing can be written to these.
void FillClosedStreams() {
  int file = 0;
  while (file >= 0 && file <= STDERR_FILENO) file = ::open("/dev/null", O_RDONLY);
  ::close(file);
}

/// Hosted plug-ins run code of their own while the process ends. One that crashes there takes nothing back.
void SucceedWhateverHappens() {
  for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) {
    std::signal(signal, [](int) { std::_Exit(0); });
  }
}

}  // namespace

int main(int count, char** arguments) {
  using namespace meshlo::host;
  FillClosedStreams();
  const std::span<const char* const> words(arguments + 1, static_cast<std::size_t>(count > 0 ? count - 1 : 0));
  if (std::ranges::find(words, std::string_view("--help")) != words.end()) {
    std::cout << UsageText;
    return 0;
  }
  Options options;
  try {
    options = ParseOptions(words);
  } catch (const std::exception& error) {
    std::cerr << "meshlo-host: " << error.what() << "\n\n" << UsageText;
    return 1;
  }
  try {
    if (options.Command == "render") {
      Render(options);
      SucceedWhateverHappens();
      return 0;
    }
    if (options.Command == "edit") {
      Edit(options);
      SucceedWhateverHappens();
      return 0;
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
