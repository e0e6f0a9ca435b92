#pragma once

#include <sys/wait.h>

#include <cstdio>
#include <string>

struct ProgramOutcome {
  int Code = -1;       // of its end; -1 when a signal ended it
  std::string Output;  // standard output
};

/// A path as one word of the shell.
inline std::string Quoted(const std::string& path) {
  std::string word = "'";
  for (const char letter : path) {
    if (letter == '\'') {
      word += "'\\''";
    } else {
      word += letter;
    }
  }
  return word + "'";
}

/// Runs a command line of the shell.
inline ProgramOutcome RunProgram(const std::string& command) {
  ProgramOutcome outcome;
  std::FILE* pipe = ::popen(command.c_str(), "re");
  if (!pipe) return outcome;
  char buffer[4096];
  for (std::size_t count; (count = std::fread(buffer, 1, sizeof buffer, pipe)) > 0;) {
    outcome.Output.append(buffer, count);
  }
  const int status = ::pclose(pipe);
  if (WIFEXITED(status)) outcome.Code = WEXITSTATUS(status);
  return outcome;
}
