#pragma once

#include <cstdint>

namespace meshlo {

/// Computes colors for parts of a waveform. It is part of the host's DSP library.
class IWaveformColouring {
 public:
  virtual void Prepare(float rate) = 0;
  /// Writes a value for each channel to `output`, from 0 for bass to 1 for treble. Always writes two values, and may
  /// write as many as it reads.
  virtual void Analyse(const float* frames, float* output, std::int32_t count, bool mono) = 0;
  virtual void Initialise(float rate) = 0;
  virtual void Reset() = 0;
  virtual void Reserved() = 0;
  virtual void Release() = 0;
};

/// The entry "WaveformColouring_CreateInstance".
using CreateWaveformColouringFunction = IWaveformColouring*();

}  // namespace meshlo
