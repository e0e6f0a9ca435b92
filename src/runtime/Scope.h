#pragma once

#include <utility>

namespace meshlo {

/// Runs its function when the block ends, also by an exception: `const AtExit unlock([&] { ... });`
template <class Function>
class AtExit {
 public:
  explicit AtExit(Function function) : function_(std::move(function)) {}
  ~AtExit() { function_(); }
  AtExit(const AtExit&) = delete;
  AtExit& operator=(const AtExit&) = delete;

 private:
  Function function_;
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
