#include <exception>
#include <iostream>

#include "host/Options.h"
#include "host/Render.h"

int main(int count, char** words) {
  using namespace meshlo::host;
  Options options;
  try {
    options = ParseOptions({words + 1, static_cast<std::size_t>(count > 0 ? count - 1 : 0)});
  } catch (const std::exception& error) {
    std::cerr << "meshlo-host: " << error.what() << "\n\n" << UsageText;
    return 1;
  }
  try {
    if (options.Command == "render") {
      Render(options);
      return 0;
    }
    std::cerr << "meshlo-host: \"" << options.Command << "\" does not work yet.\n";
  } catch (const std::exception& error) {
    std::cerr << "meshlo-host: " << error.what() << "\n";
  }
  return 1;
}
