#pragma once

#include <csignal>

namespace meshlo::host {

/// What tells a program to end: Ctrl+C, kill, and a terminal that is closed, unless nohup started the program.
inline void OnEndSignals(void (*handler)(int signal)) {
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
    if (std::signal(signal, handler) == SIG_IGN && signal == SIGHUP) std::signal(signal, SIG_IGN);
  }
}

}  // namespace meshlo::host
