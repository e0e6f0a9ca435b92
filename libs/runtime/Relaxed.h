#pragma once

#include <atomic>

namespace meshlo {

/// A value that one thread writes while others may read it, such as a gain, a meter or a flag. It does not order
/// accesses to other variables, and is as fast as a plain value.
template <class T>
class Relaxed {
 public:
  Relaxed() = default;
  Relaxed(T value) : value_(value) {}
  Relaxed(const Relaxed& other) : value_(T(other)) {}

  operator T() const { return value_.load(std::memory_order_relaxed); }
  T operator=(T value) {
    value_.store(value, std::memory_order_relaxed);
    return value;
  }
  /// Not atomic: only the writing thread may call this.
  T operator|=(T bits) { return *this = *this | bits; }
  Relaxed& operator=(const Relaxed& other) {
    *this = T(other);
    return *this;
  }

 private:
  std::atomic<T> value_{};
};

}  // namespace meshlo
