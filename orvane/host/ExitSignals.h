#pragma once

#include <csignal>

namespace meshlo::host {

/// Sets the handler for all signals that ask a program to exit: Ctrl+C, kill, and a closed terminal. After a start with
/// nohup, a closed terminal is still ignored.
inline void OnExitSignals(void (*handler)(int signal)) {
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
    if (std::signal(signal, handler) == SIG_IGN && signal == SIGHUP) std::signal(signal, SIG_IGN);
  }
}

}  // namespace meshlo::host
