#pragma once

#include <sys/wait.h>

#include <cstdio>
#include <string>

struct ProgramOutcome {
  int Code = -1;       // the exit code, or -1 if a signal ended the program
  std::string Output;  // standard output
};

/// Quotes a path for the shell.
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

/// Runs a shell command and waits for it.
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
