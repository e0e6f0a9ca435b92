#include "graph/PerformanceMonitor.h"

#include "platform/Clock.h"

namespace meshlo {

static std::int32_t PeriodOf(std::int32_t rate) { return rate > 0 ? rate : 44100; }

TPerformanceItem::TPerformanceItem(StringView name, std::int32_t rate) : Name(name), rate_(PeriodOf(rate)) {}

void TPerformanceItem::Reset() {
  counted_ = 0;
  stopped_ = true;
  startTime_ = accumulated_ = 0;
  current_ = 0;
  previous_ = 0;
}

void TPerformanceItem::SetRate(std::int32_t rate) {
  rate_ = rate;
  Reset();
}

void TPerformanceItem::Start() {
  startTime_ = GetPerformanceSeconds();
  stopped_ = false;
}

void TPerformanceItem::Stop() {
  if (stopped_) return;
  stopped_ = true;
  accumulated_ += GetPerformanceSeconds() - startTime_;
}

void TPerformanceItem::StopAndCount(std::uint32_t samples) {
  Stop();
  counted_ += static_cast<std::int32_t>(samples);
  if (counted_ < rate_) return;
  previous_ = current_;
  // The last block can reach beyond the end of the period. Only the share of the time that falls within the period
  // counts; the rest is kept for the next one.
  const double period = counted_ == rate_ ? accumulated_ : accumulated_ * rate_ / counted_;
  current_ = period;
  accumulated_ -= period;
  counted_ -= rate_;
}

double TPerformanceItem::GetValue() const {
  const double current = current_, previous = previous_;
  return previous > 0 ? (current + previous) / 2 : current;
}

TPerformanceMonitor::TPerformanceMonitor(std::int32_t rate) : rate_(PeriodOf(rate)) {}

TPerformanceItem* TPerformanceMonitor::AddItem(StringView name) {
  return items_.emplace_back(std::make_unique<TPerformanceItem>(name, rate_)).get();
}

void TPerformanceMonitor::RemoveItem(TPerformanceItem* item) {
  std::erase_if(items_, [&](const auto& owned) { return owned.get() == item; });
}

void TPerformanceMonitor::ResetAll() {
  for (const auto& item : items_) item->Reset();
}

void TPerformanceMonitor::SetRate(std::int32_t rate) {
  rate_ = rate;
  for (const auto& item : items_) item->SetRate(rate);
}

}  // namespace meshlo
