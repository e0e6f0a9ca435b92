#pragma once

#include "bundle/elastic/Stretcher.h"

/// For a single voice or instrument. Repeats or skips parts of the sound at points where the waveform continues
/// smoothly, so that each period keeps its shape. Chords become rough.
class VoiceStretcher final : public Stretcher {
 public:
  /// `piece` is the number of frames that stay together: at least two periods of the lowest note.
  VoiceStretcher(std::size_t channels, int piece);

  void SetRatio(double ratio) override { ratio_ = ratio; }
  void Process(const float* const* source, std::int32_t frames, Sound& dest) override;
  void Reset() override;
  int Window() const override { return 3 * piece_; }

 private:
  std::int64_t FindContinuation(std::int64_t place) const;
  void AddPiece(std::int64_t from, Sound& dest) const;

  const int piece_;
  const int reach_;  // how far from its nominal position a piece may begin
  double ratio_ = 1;
  Sound sound_;             // the part of the source that may still be needed; begins with some silence
  std::int64_t count_ = 0;  // pieces written so far
  std::int64_t dropped_ = 0;
  std::int64_t next_ = 0;  // index in sound_ at which the last piece would continue
};
