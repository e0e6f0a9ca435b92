#include "bundle/elastic/VoiceStretcher.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/Vectorized.h"

namespace {

MESHLO_VECTORIZED float Product(const float* a, const float* b, int count) {
  constexpr int width = 16;
  float sums[width] = {};
  int done = 0;
  for (; done + width <= count; done += width) {
    for (int k = 0; k < width; ++k) sums[k] += a[done + k] * b[done + k];
  }
  for (; done < count; ++done) sums[0] += a[done] * b[done];
  float sum = 0;
  for (const float part : sums) sum += part;
  return sum;
}

}  // namespace

VoiceStretcher::VoiceStretcher(std::size_t channels, int piece)
    : piece_(std::max(piece, 2)), reach_(piece_ / 2), sound_(channels) {
  Reset();
}

void VoiceStretcher::Reset() {
  for (auto& channel : sound_) channel.assign(static_cast<std::size_t>(reach_), 0);
  count_ = dropped_ = 0;
  next_ = reach_;
}

void VoiceStretcher::Process(const float* const* source, std::int32_t frames, Sound& dest) {
  for (std::size_t c = 0; c < sound_.size(); ++c) sound_[c].insert(sound_[c].end(), source[c], source[c] + frames);
  const auto size = static_cast<std::int64_t>(sound_[0].size());
  // The middle of each piece should come from the corresponding point of the source. Before the source, sound_ contains
  // half a piece of silence.
  const auto placeOf = [&] {
    return std::llrint((static_cast<double>(count_) + 0.5) * piece_ / ratio_) + reach_ - piece_ / 2 - dropped_;
  };
  std::int64_t place = placeOf();
  for (; std::max(place + reach_, next_) + piece_ <= size; place = placeOf()) {
    // The best continuation is where the last piece ended, as long as that is near the nominal position.
    const std::int64_t from = std::abs(place - next_) <= reach_ ? next_ : FindContinuation(place);
    AddPiece(from, dest);
    next_ = from + piece_;
    ++count_;
  }
  const std::int64_t done = std::clamp<std::int64_t>(std::min(place - reach_, next_), 0, size);
  for (auto& channel : sound_) channel.erase(channel.begin(), channel.begin() + done);
  dropped_ += done;
  next_ -= done;
}

/// Returns the position near `place` at which the waveform is most similar to the continuation of the last piece.
std::int64_t VoiceStretcher::FindContinuation(std::int64_t place) const {
  std::int64_t best = place;
  double highest = 0;
  for (std::int64_t from = std::max<std::int64_t>(place - reach_, 0); from <= place + reach_; ++from) {
    double product = 0, power = 1e-20;
    for (const auto& channel : sound_) {
      const float* const values = channel.data() + from;
      product += Product(values, channel.data() + next_, piece_);
      power += Product(values, values, piece_);
    }
    const double likeness = product / std::sqrt(power);
    if (likeness <= highest) continue;
    highest = likeness;
    best = from;
  }
  return best;
}

/// Appends a piece that fades from the continuation of the last piece to the sound at `from`.
void VoiceStretcher::AddPiece(std::int64_t from, Sound& dest) const {
  for (std::size_t c = 0; c < sound_.size(); ++c) {
    const float *const before = sound_[c].data() + next_, *const after = sound_[c].data() + from;
    for (int i = 0; i < piece_; ++i) {
      const double part = (1 - std::cos(std::numbers::pi * (i + 0.5) / piece_)) / 2;
      dest[c].push_back(static_cast<float>(std::lerp(double{before[i]}, double{after[i]}, part)));
    }
  }
}
