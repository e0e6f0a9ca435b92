#pragma once

#include <exception>
#include <utility>

namespace meshlo {

/// Calls a function when the block ends, even if it ends with an exception: `const AtExit unlock([&] { ... });`
/// The function may throw an exception itself, which is dropped if the block already ended with one.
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

/// Changes a variable, and restores the old value when the block ends: `const During loading(loading_, true);`
template <class T>
class During {
 public:
  template <class Value>
  During(T& variable, Value&& value)
      : variable_(variable), oldValue_(std::exchange(variable, std::forward<Value>(value))) {}
  ~During() { variable_ = std::move(oldValue_); }
  During(const During&) = delete;
  During& operator=(const During&) = delete;

 private:
  T& variable_;
  T oldValue_;
};

}  // namespace meshlo
