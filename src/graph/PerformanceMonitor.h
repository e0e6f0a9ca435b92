#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "runtime/Relaxed.h"
#include "runtime/Text.h"

namespace meshlo {

/// A stopwatch that adds up processing times and reports the sum for each period of audio. Only one thread at a time
/// may measure. Any thread may read the value.
class TPerformanceItem {
 public:
  const String Name;

  /// `rate` is the number of samples per period. 0 and negative rates stand for 44100.
  TPerformanceItem(StringView name, std::int32_t rate);

  void Reset();
  void SetRate(std::int32_t rate);
  std::int32_t Rate() const { return rate_; }
  void Start();
  void Stop();
  /// Adds a time that the caller measured.
  void Add(double seconds) { accumulated_ += seconds; }
  /// Stops, and ends the period once enough samples have been counted.
  void StopAndCount(std::uint32_t samples);
  /// Returns the seconds per period, as the mean of the last two periods.
  double GetValue() const;

 private:
  std::int32_t rate_;
  std::int32_t counted_ = 0;
  bool stopped_ = true;
  double startTime_ = 0;
  double accumulated_ = 0;
  Relaxed<double> current_ = 0;
  Relaxed<double> previous_ = 0;
};

/// Performance items with a common period.
class TPerformanceMonitor {
 public:
  explicit TPerformanceMonitor(std::int32_t rate);

  /// The monitor owns the item.
  TPerformanceItem* AddItem(StringView name);
  void RemoveItem(TPerformanceItem* item);
  void ResetAll();
  void SetRate(std::int32_t rate);

 private:
  std::int32_t rate_;
  std::vector<std::unique_ptr<TPerformanceItem>> items_;
};

}  // namespace meshlo
