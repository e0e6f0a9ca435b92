#pragma once

#include <signal.h>

#include <array>
#include <optional>
#include <type_traits>
#include <utility>

#include "platform/GuardServices.h"
#include "runtime/Exceptions.h"

// Every call into code that others wrote (plug-ins, format libraries) goes through GuardedCall:
//
//   const int latency = GuardedCall([&] { return plug->HandleMessage(id, 0, 0); });
//
// An exception, a bad access, a bad instruction, a division by zero, a trap or an abort inside becomes an EForeignCode
// that is raised here, so that the caller's locks unwind. What the foreign code held itself stays as it was; if that is
// the lock of the heap, the process ends, since it would wait for it for ever. The floating-point state is set to the
// program's own values before and after. Costs well below 100 ns; any thread, nested calls allowed.

namespace meshlo {

/// Foreign code failed. The message says how.
MESHLO_EXCEPTION(EForeignCode, Exception);

constexpr std::array GuardedSignals{SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP};

/// Takes the signals of these faults over, and hands them on to the earlier handlers while no guarded call runs. The
/// first guarded call does the same when nobody did before.
bool StartGuardedCalls();
void EndGuardedCalls();

/// While it lives, a plug-in is loaded: one that takes these signals for itself would switch the guard off for all.
class KeptSignals {
 public:
  KeptSignals();
  ~KeptSignals();
  KeptSignals(const KeptSignals&) = delete;
  KeptSignals& operator=(const KeptSignals&) = delete;

 private:
  std::array<struct sigaction, GuardedSignals.size()> handlers_;
};

/// What a host gives to its plug-ins.
const GuardServices* OwnGuardServices();

/// A plug-in has one while it lives. Its library uses what the last host gave in place of handlers of its own, and does
/// without when no such host is left: it may serve several, each of which may be unloaded before it.
class GuardOfHost {
 public:
  /// services: nullptr from a host that knows no such thing.
  explicit GuardOfHost(const GuardServices* services);
  ~GuardOfHost();
  GuardOfHost(const GuardOfHost&) = delete;
  GuardOfHost& operator=(const GuardOfHost&) = delete;

 private:
  void Follow(bool comes);

  const GuardServices* const services_;
};

namespace detail {
void RunGuarded(void (*call)(void*), void* data);
}

template <class Function>
auto GuardedCall(Function&& function) -> std::invoke_result_t<Function&> {
  using Result = std::invoke_result_t<Function&>;
  static_assert(!std::is_reference_v<Result>, "answer a pointer");
  if constexpr (std::is_void_v<Result>) {
    auto* body = &function;
    detail::RunGuarded([](void* data) { (**static_cast<decltype(body)*>(data))(); }, &body);
  } else {
    std::optional<Result> result;
    GuardedCall([&] { result.emplace(function()); });
    return std::move(*result);
  }
}

/// For destructors and other places that must go on: false when the foreign code failed.
template <class Function>
bool TryGuardedCall(Function&& function) {
  try {
    GuardedCall(function);
    return true;
  } catch (const EForeignCode&) {
    return false;
  }
}

/// For what a failed plug-in may still use, itself included: it stays as long as the process lives, and so does this
/// library with its code. Being noted down tells it from memory that was lost by mistake. Null is ignored.
void LeaveBehind(const void* object);

/// Our side of a call that comes from foreign code, which cannot pass exceptions on. When it fails, or meets bad memory
/// that it was given, the answer is a default.
template <class Function>
std::invoke_result_t<Function&> ServeForeign(Function&& function) {
  try {
    return GuardedCall(function);
  } catch (const EForeignCode&) {
    return std::invoke_result_t<Function&>();
  }
}

}  // namespace meshlo
