/*
 * Edits sample edges in place and searches for places to cut. DeclickEdge handles both ends with
 * the same code by giving each channel a start and a signed stride. The search walks outwards from
 * a position, first backwards and then forwards, and gathers candidates of three qualities in one
 * object, from which Run takes the best.
 */
#include "dsp/SampleEdit.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <numbers>
#include <optional>

namespace meshlo {
namespace {

/// Processes one channel. `edge` points to its outermost value, and `stride` leads inwards.
void DeclickChannel(float* edge, std::ptrdiff_t stride, int frames, double sampleRate, int regionLength) {
  // Zeros at the edge are skipped, so that the fade lands on the sound itself.
  int silent = 0;
  while (silent < frames && edge[silent * stride] == 0) ++silent;
  if (silent < frames) {
    edge += silent * stride;
    frames -= silent;
  }
  const int count = std::min(frames, regionLength);
  const int faded = std::min(count, static_cast<int>(std::lrint(sampleRate * 0.001)));
  double offset = 0;  // follows the signal slowly far from the edge, and immediately next to it
  // Runs from the inside towards the edge, so that `offset` has settled by the time the fade
  // begins. A count of 0 skips the loop, and with it the division by `count`.
  for (int k = 1; k <= count; ++k) {
    float& value = edge[(count - k) * stride];
    // Grows exponentially from about 2 / sampleRate to 44100 / sampleRate at the edge. The limit
    // of 1 below keeps `offset` from overshooting at lower rates.
    const double speed = 2 / sampleRate * std::exp(k * std::log(22050.0) / count);
    offset += (value - offset) * (speed < 1 ? speed : 1);
    const int step = k - (count - faded);
    // The divisor `faded + 1` spreads the fade so that the outermost value is nearly, but not
    // exactly, 0: with 48 faded frames its factor is about 0.001.
    const double fade = step > 0 ? (std::cos(step * std::numbers::pi / (faded + 1)) + 1) / 2 : 1;
    value = static_cast<float>((value - offset) * fade);
  }
}

// Candidates persist in the object, so each search needs a new one.
template <int Channels>
class CrossingSearch {
 public:
  CrossingSearch(const void* position, bool isFloat) : position_(position), isFloat_(isFloat) {}

  int Run(int backLimit, int forwardLimit) {
    Walk(-1, -backLimit);
    Walk(1, forwardLimit);
    return fullCrossing_ ? *fullCrossing_ : partialCrossing_ ? *partialCrossing_ : quietest_;
  }

 private:
  struct Frame {
    int Signs[Channels];
  };

  // Also records the quietest frame as a side effect. Values below 2^-14 get the sign 0, which for
  // 16-bit samples means -1, 0 and 1.
  Frame Evaluate(int offset) {
    constexpr double quiet = 0x1p-14;
    Frame frame;
    double energy = 0;
    for (int c = 0; c < Channels; ++c) {
      const double value = Value(std::ptrdiff_t{offset} * Channels + c);
      frame.Signs[c] = std::abs(value) < quiet ? 0 : value > 0 ? 1 : -1;
      energy += value * value;
    }
    if (energy < lowestEnergy_) {
      lowestEnergy_ = energy;
      quietest_ = offset;
    }
    return frame;
  }
  double Value(std::ptrdiff_t index) const {
    return isFloat_ ? static_cast<const float*>(position_)[index]
                    : static_cast<const std::int16_t*>(position_)[index] * (1.0 / 32768);
  }

  /// Replaces a candidate only if the new one is nearer.
  static void Offer(std::optional<int>& candidate, int offset) {
    // On a tie the earlier offer stays, so the backward walk wins.
    if (!candidate || std::abs(offset) < std::abs(*candidate)) candidate = offset;
  }

  // Reads up to and including the frame at `steps`, so that frame must exist.
  void Walk(int direction, int steps) {
    Frame last = Evaluate(0);
    for (int i = 1; i <= steps; ++i) {
      const Frame frame = Evaluate(i * direction);
      int crossings = 0;
      // A quiet frame counts as a crossing one step later, when it is `last`. The offset is thus
      // that of the quiet frame, or of the last one before the sign changes: signs +, +, - give
      // offset 1.
      for (int c = 0; c < Channels; ++c) crossings += last.Signs[c] == 0 || frame.Signs[c] == -last.Signs[c];
      const int offset = (i - 1) * direction;
      // Later frames are farther away, so the walk can end here.
      if (crossings == Channels) return Offer(fullCrossing_, offset);
      if (crossings > 0) Offer(partialCrossing_, offset);
      last = frame;
    }
  }

  const void* const position_;
  const bool isFloat_;
  std::optional<int> fullCrossing_, partialCrossing_;
  double lowestEnergy_ = std::numeric_limits<double>::infinity();
  int quietest_ = 0;
};

}  // namespace

void DeclickEdge(float* buffer, int frames, int channels, bool fromEnd, double sampleRate, float lengthScale) {
  const float seconds = fromEnd ? 0.04f : 0.005f;
  const int length = static_cast<int>(std::lrint(double{lengthScale} * seconds * sampleRate));
  for (int c = 0; c < channels; ++c) {
    DeclickChannel(buffer + c, fromEnd ? -channels : channels, frames, sampleRate, length);
  }
}

int FindZeroCrossingMono(const void* position, int backLimit, int forwardLimit, bool isFloat) {
  return CrossingSearch<1>(position, isFloat).Run(backLimit, forwardLimit);
}

int FindZeroCrossingStereo(const void* position, int backLimit, int forwardLimit, bool isFloat) {
  return CrossingSearch<2>(position, isFloat).Run(backLimit, forwardLimit);
}

}  // namespace meshlo
