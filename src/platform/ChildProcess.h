#pragma once

#include <functional>
#include <span>
#include <string>

#include "runtime/Text.h"

namespace meshlo {

/// Runs a program without input, output and display, and waits for its end. Whatever it started itself ends with it.
/// Any thread. The answer says in words how it went wrong: it was ended by a signal, took longer than `seconds`. Empty
/// when it ended by itself. Raises EInOutError when it could not be started. `abort` is asked now and then.
String RunInBackground(StringView program, std::span<const std::string> arguments, double seconds,
                       const std::function<bool()>& abort = nullptr);

}  // namespace meshlo
