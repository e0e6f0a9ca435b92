#include <cstdio>
#include <cstdlib>

#include "plugindb/PluginVerifier.h"

// Loads one plug-in to find out what it is. The scanner starts this program for each plug-in, so that a crash cannot
// affect the host.

int main(int count, char** words) {
  if (count != 3) {
    std::fputs("Meshlo starts this program to check a plug-in. Arguments: the host's folder and a request file.\n",
               stderr);
    return EXIT_FAILURE;
  }
  return meshlo::TVerifyProgram::Main(meshlo::ToUtf16(words[1]), meshlo::ToUtf16(words[2]));
}
