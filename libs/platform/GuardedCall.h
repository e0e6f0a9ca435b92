#pragma once

#include <signal.h>

#include <array>
#include <optional>
#include <type_traits>
#include <utility>

#include "platform/GuardServices.h"
#include "runtime/Exceptions.h"

// All calls into foreign code, such as plug-ins and libraries that decode files, go through GuardedCall:
//
//   const int latency = GuardedCall([&] { return plug->HandleMessage(id, 0, 0); });
//
// If the code throws an exception, accesses invalid memory, executes an invalid instruction, divides by zero, traps or
// aborts, GuardedCall throws EForeignCode. The caller's own locks are then released as usual, but locks and memory of
// the foreign code are not. If the foreign code held the lock of the heap, the process is ended, because its next
// allocation would deadlock. The floating-point state is set to the program's own values before and after the call.
//
// A guarded call costs well below 100 ns. It may be made on any thread, and inside another one.

namespace meshlo {

/// Thrown if foreign code fails. The message describes the failure.
MESHLO_EXCEPTION(EForeignCode, Exception);

constexpr std::array GuardedSignals{SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP};

/// Installs handlers for these signals. Outside of guarded calls, they pass signals on to the earlier handlers. The
/// first guarded call does the same if this function has not been called.
bool StartGuardedCalls();
void EndGuardedCalls();

/// Restores the handlers of these signals when the block ends. Use it while a plug-in is being loaded: if the plug-in
/// replaced them by handlers of its own, guarded calls would no longer work.
class SavedSignalHandlers {
 public:
  SavedSignalHandlers();
  ~SavedSignalHandlers();
  SavedSignalHandlers(const SavedSignalHandlers&) = delete;
  SavedSignalHandlers& operator=(const SavedSignalHandlers&) = delete;

 private:
  std::array<struct sigaction, GuardedSignals.size()> handlers_;
};

/// Returns the guard that this library shares with the plug-ins that it hosts.
const GuardServices* OwnGuardServices();

/// Makes the library of a plug-in use the guard of its host instead of its own signal handlers. Each plug-in has one of
/// these. The library may serve several hosts, which may be unloaded before it. It uses the guard of the latest one,
/// and its own signal handlers when none is left.
class HostGuard {
 public:
  /// services: nullptr if the host has no guard to share
  explicit HostGuard(const GuardServices* services);
  ~HostGuard();
  HostGuard(const HostGuard&) = delete;
  HostGuard& operator=(const HostGuard&) = delete;

 private:
  void Register(bool adding);

  const GuardServices* const services_;
};

namespace detail {
void RunGuarded(void (*call)(void*), void* data);
}

template <class Function>
auto GuardedCall(Function&& function) -> std::invoke_result_t<Function&> {
  using Result = std::invoke_result_t<Function&>;
  static_assert(!std::is_reference_v<Result>, "return a pointer instead");
  if constexpr (std::is_void_v<Result>) {
    auto* body = &function;
    detail::RunGuarded([](void* data) { (**static_cast<decltype(body)*>(data))(); }, &body);
  } else {
    std::optional<Result> result;
    GuardedCall([&] { result.emplace(function()); });
    return std::move(*result);
  }
}

/// Returns false if the foreign code fails, for destructors and other places that must continue.
template <class Function>
bool TryGuardedCall(Function&& function) {
  try {
    GuardedCall(function);
    return true;
  } catch (const EForeignCode&) {
    return false;
  }
}

/// Keeps an object until the process ends, because a plug-in that has failed may still use it. The object can also be
/// the plug-in itself. This library then stays loaded as well, because the plug-in may call its code. The object is
/// recorded, so that leak checkers do not report it. nullptr is ignored.
void KeepUntilExit(const void* object);

/// For functions that foreign code calls, because exceptions must not pass into foreign code. If `function` fails, for
/// example because it was given an invalid pointer, a default value is returned.
template <class Function>
std::invoke_result_t<Function&> ServeForeign(Function&& function) {
  try {
    return GuardedCall(function);
  } catch (const EForeignCode&) {
    return std::invoke_result_t<Function&>();
  }
}

}  // namespace meshlo
