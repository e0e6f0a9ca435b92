#include <cstdio>
#include <cstdlib>

#include "plugindb/PluginVerifier.h"

// Loads one plug-in to learn what it is. The scanner starts it for each, so that none can hurt the host.

int main(int count, char** words) {
  if (count != 3) {
    std::fputs("Started by Meshlo, with the host's folder and a file for the answer.\n", stderr);
    return EXIT_FAILURE;
  }
  return meshlo::TVerifyProgram::Main(meshlo::ToUtf16(words[1]), meshlo::ToUtf16(words[2]));
}
