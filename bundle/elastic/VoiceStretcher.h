#pragma once

#include "bundle/elastic/Stretcher.h"

/// For a single voice or instrument. Repeats or leaves out parts of the sound where its wave goes on as it was, so that
/// each wave keeps its form. Chords get rough.
class VoiceStretcher final : public Stretcher {
 public:
  /// `piece`: frames that stay together, at least two waves of the lowest note.
  VoiceStretcher(std::size_t channels, int piece);

  void SetRatio(double ratio) override { ratio_ = ratio; }
  void Process(const float* const* source, std::int32_t frames, Sound& dest) override;
  void Reset() override;
  int Window() const override { return 3 * piece_; }

 private:
  std::int64_t FindContinuation(std::int64_t place) const;
  void AddPiece(std::int64_t from, Sound& dest) const;

  const int piece_;
  const int reach_;  // how far from its place a piece may begin
  double ratio_ = 1;
  Sound sound_;             // what may still be needed of the source, after some silence
  std::int64_t count_ = 0;  // pieces so far
  std::int64_t dropped_ = 0;
  std::int64_t next_ = 0;  // where the sound would go on, in sound_
};
