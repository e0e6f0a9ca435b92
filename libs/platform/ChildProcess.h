#pragma once

#include <functional>
#include <span>
#include <string>

#include "runtime/Text.h"

namespace meshlo {

/// Runs a program without input or output, waits until it exits, and kills the processes that it left running. The
/// program has no display, or only that of X11 if `withX11` is true. Returns an empty string if the program exits by
/// itself. Otherwise returns what went wrong: it was ended by a signal, ran longer than `seconds`, or was stopped by
/// `abort`. That function is called every few milliseconds, and returns true to stop the program. Throws EInOutError if
/// the program cannot be started. May be called on any thread.
String RunInBackground(StringView program, std::span<const std::string> arguments, bool withX11, double seconds,
                       const std::function<bool()>& abort = nullptr);

}  // namespace meshlo
