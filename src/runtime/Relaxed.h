#pragma once

#include <atomic>

namespace meshlo {

/// A value that one thread writes while another may read it, and that orders nothing else: a gain, a meter, a flag.
/// Costs as much as a plain one.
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
  /// For the one thread that writes.
  T operator|=(T bits) { return *this = *this | bits; }
  Relaxed& operator=(const Relaxed& other) {
    *this = T(other);
    return *this;
  }

 private:
  std::atomic<T> value_{};
};

}  // namespace meshlo
