#pragma once

#include <exception>
#include <utility>

namespace meshlo {

/// Runs its function when the block ends, also by an exception: `const AtExit unlock([&] { ... });`
/// The function may fail as the block itself may; after an exception its own is dropped.
template <class Function>
class AtExit {
 public:
  explicit AtExit(Function function) : function_(std::move(function)) {}
  ~AtExit() noexcept(false) {
    if (std::uncaught_exceptions() == exceptions_) {
      function_();
      return;
    }
    try {
      function_();
    } catch (...) {
    }
  }
  AtExit(const AtExit&) = delete;
  AtExit& operator=(const AtExit&) = delete;

 private:
  Function function_;
  const int exceptions_ = std::uncaught_exceptions();
};

/// Gives a variable another value until the block ends: `const During loading(loading_, true);`
template <class T>
class During {
 public:
  template <class Value>
  During(T& variable, Value&& value)
      : variable_(variable), before_(std::exchange(variable, std::forward<Value>(value))) {}
  ~During() { variable_ = std::move(before_); }
  During(const During&) = delete;
  During& operator=(const During&) = delete;

 private:
  T& variable_;
  T before_;
};

}  // namespace meshlo
