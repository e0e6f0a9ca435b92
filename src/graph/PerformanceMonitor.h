#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "runtime/Relaxed.h"
#include "runtime/Text.h"

namespace meshlo {

/// A stopwatch that adds up the stretches it measures and gives a figure per period of audio. One thread at a time
/// measures; any thread may read the value.
class TPerformanceItem {
 public:
  const String Name;

  /// `rate`: samples per period; 44100 when 0 or below.
  TPerformanceItem(StringView name, std::int32_t rate);

  void Reset();
  void SetRate(std::int32_t rate);
  std::int32_t Rate() const { return rate_; }
  void Start();
  void Stop();
  /// A stretch that the caller measured.
  void Add(double seconds) { accumulated_ += seconds; }
  /// Ends the period when enough samples have been counted.
  void StopAndCount(std::uint32_t samples);
  /// Seconds per period, the mean of the last two.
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

/// Items that share one period.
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
